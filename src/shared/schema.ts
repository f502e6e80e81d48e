// The words in which requests are declared, and the parameters that several families share.
import { type Static, type TObject, type TProperties, type TSchema, type TUnsafe, Type } from "@sinclair/typebox";
import { APPROVAL_TIERS } from "./decisions";
import { THINKING_LEVELS } from "./models";

/**
 * Ties a schema that is there at run time to an answer type that only the compiler sees.
 */
export interface RequestSchema<Params extends TSchema, Answer> {
  readonly params: Params;
  /** Carries the answer's type; no value stands here. */
  readonly answer?: [Answer];
}

/** A request with these parameters. It answers null unless `answers` names another type. */
export function request<Fields extends TProperties>(
  fields: Fields,
): RequestSchema<TObject<Fields>, null> & { answers<Answer>(): RequestSchema<TObject<Fields>, Answer> } {
  // `answers` hands back this same schema, so calling it changes the type and nothing that is
  // checked.
  const params = Type.Object(fields);
  return { params, answers: () => ({ params }) };
}

/**
 * Without arguments even "" passes. An empty pattern counts as none, but a `maxLength` of 0 is
 * kept.
 */
export function text(minLength = 0, maxLength?: number, pattern?: string) {
  return Type.String({ minLength, ...(maxLength !== undefined && { maxLength }), ...(pattern && { pattern }) });
}

/**
 * A pattern may match anywhere in the text, so one meant for the whole of it needs its own ^ and
 * $.
 */
export function matching(pattern: string) {
  return Type.String({ pattern });
}

/**
 * Both bounds are themselves allowed; without `maximum` there is no upper one.
 */
export function whole(minimum: number, maximum?: number) {
  return Type.Integer({ minimum, ...(maximum !== undefined && { maximum }) });
}

export function between(minimum: number, maximum: number) {
  return Type.Number({ minimum, maximum });
}

/**
 * The mapped array no longer tells the compiler which literals it holds, so `Unsafe` states their
 * union again. What is checked is still the union of literals.
 */
export function oneOf<const Values extends readonly (string | number)[]>(values: Values): TUnsafe<Values[number]> {
  return Type.Unsafe<Values[number]>(Type.Union(values.map((value) => Type.Literal(value))));
}

/**
 * Null has to be given: a field declared this way is not optional, and leaving it out fails.
 */
export function orNull<Schema extends TSchema>(schema: Schema) {
  return Type.Union([schema, Type.Null()]);
}

export function list<Schema extends TSchema>(schema: Schema, maxItems: number, minItems = 0) {
  return Type.Unsafe<readonly Static<Schema>[]>(Type.Array(schema, { minItems, maxItems }));
}

/** A record whose keys have a length within the bounds. */
export function keyed<Schema extends TSchema>(shortest: number, longest: number, value: Schema) {
  // `[\s\S]` also takes line breaks, which a dot would not. Without `additionalProperties: false`,
  // a key of the wrong length would be let through with its value unchecked.
  return Type.Record(matching(`^[\\s\\S]{${shortest},${longest}}$`), value, { additionalProperties: false });
}

/**
 * `kind` comes after the spread, so a field of that name cannot replace the literal.
 */
export function variant<const Kind extends string, Fields extends TProperties>(kind: Kind, fields: Fields) {
  return Type.Object({ ...fields, kind: Type.Literal(kind) });
}

export const YesNo = Type.Boolean();
export const Id = text(1);
/**
 * This and the next two are plain fields to spread into a request, not schemas by themselves.
 */
export const SessionId = { sessionId: Id };
export const WorkspaceId = { workspaceId: Id };
export const ProjectFolder = { folder: orNull(Id) };
export const SessionOrApp = orNull(Id);
export const ModelRefSchema = Type.Object({ provider: Id, id: Id });
export const ThinkingLevelSchema = oneOf(THINKING_LEVELS);
export const ApprovalTierSchema = oneOf(APPROVAL_TIERS);
export const ImageAttachmentSchema = Type.Object({
  mimeType: oneOf(["image/png", "image/jpeg", "image/gif", "image/webp"]),
  data: text(1, 28_000_000),
});
export const AnswerText = text(0, 100_000);
export const RepoPath = text(1, 4096);
export const FilePath = text(1, 4096);
/**
 * Unlike the two paths above, this one may be empty.
 */
export const FolderPath = text(0, 4096);
export const LineNumber = whole(0);
/** A custom provider. */
export const PlainName = matching("^[A-Za-z0-9][A-Za-z0-9._-]{0,63}$");
