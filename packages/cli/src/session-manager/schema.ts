// The border at which lines of a session file become headers and entries. It asks only for what readers rely on.
import { type TProperties, Type } from "@sinclair/typebox";
import { type TypeCheck, TypeCompiler } from "@sinclair/typebox/compiler";
import type { SessionEntry, SessionHeader } from "./entries";

const text = Type.String();
/**
 * Demands that `key` holds exactly `tag`, next to the given fields. Further properties are let
 * through, as TypeBox objects are open by default, so a line with a field unknown here still
 * passes.
 */
const tagged = (key: string, tag: string, fields: TProperties = {}) =>
  Type.Object({ [key]: Type.Literal(tag), ...fields });

const Parts = Type.Array(
  Type.Union([
    tagged("type", "text", { text }),
    tagged("type", "toolCall", { id: text, name: text, arguments: Type.Object({}) }),
    tagged("type", "thinking", { thinking: text }),
    tagged("type", "image", { data: text, mimeType: text }),
  ]),
);
/**
 * Only user and custom messages may hold a bare string. Assistant messages and tool results need
 * an array of parts, which may be empty.
 */
const Content = Type.Union([text, Parts]);
const Usage = Type.Object({ input: Type.Number(), output: Type.Number(), cost: Type.Object({ total: Type.Number() }) });
const NestedCall = Type.Object({ id: text, name: text, status: text, error: Type.Optional(text) });
/**
 * A role that is not among these fails the whole entry, and parseSession then counts its line as
 * damaged.
 */
const Message = Type.Union([
  tagged("role", "assistant", { content: Parts, usage: Usage }),
  tagged("role", "toolResult", {
    toolCallId: text,
    content: Parts,
    usage: Type.Optional(Usage),
    nestedCalls: Type.Optional(Type.Object({ calls: Type.Array(NestedCall) })),
  }),
  tagged("role", "user", { content: Content }),
  tagged("role", "custom", { customType: text, content: Content }),
  tagged("role", "bashExecution", { command: text, output: text }),
  tagged("role", "system"),
]);

/**
 * The shared fields and one of the variants must both match. `parentId` may be null, for a root,
 * but not absent.
 */
const Entry = Type.Intersect([
  Type.Object({ id: text, parentId: Type.Union([text, Type.Null()]), timestamp: text }),
  Type.Union([
    tagged("type", "message", { message: Message, words: Type.Optional(text) }),
    tagged("type", "custom", { customType: text }),
    tagged("type", "custom_message", { customType: text, content: Content }),
    tagged("type", "compaction", { summary: text, usage: Type.Optional(Usage) }),
    tagged("type", "branch_summary", { summary: text, usage: Type.Optional(Usage) }),
    tagged("type", "model_change", { provider: text, modelId: text }),
    tagged("type", "thinking_level_change", { thinkingLevel: text }),
    tagged("type", "context_edit", { targetId: text, replacement: Type.Union([Type.Null(), Message]) }),
    tagged("type", "label", { targetId: text, label: Type.Optional(Type.Union([text, Type.Null()])) }),
    tagged("type", "session_info", { name: text }),
    tagged("type", "usage", { provider: text, model: text, usage: Usage }),
  ]),
]);

/**
 * Takes any number as version, so that a header of a newer program passes here and readHeader can
 * refuse it with an error of its own.
 */
const Header = tagged("type", "session", { version: Type.Number(), id: text, timestamp: text, cwd: text });

/**
 * Compiled at the first check and then kept, as one check serves all lines of all files.
 */
let entryCheck: TypeCheck<typeof Entry> | undefined;
let headerCheck: TypeCheck<typeof Header> | undefined;

/**
 * Takes whatever tryParseJson returned. A header is no entry, which lets the summary in list.ts
 * filter all lines of a file, the first included, through this check.
 */
export function isEntry(value: unknown): value is SessionEntry {
  entryCheck ??= TypeCompiler.Compile(Entry);
  return entryCheck.Check(value);
}

export function isHeader(value: unknown): value is SessionHeader {
  headerCheck ??= TypeCompiler.Compile(Header);
  return headerCheck.Check(value);
}
