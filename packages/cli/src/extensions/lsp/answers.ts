// Reads what language servers answer. The protocol allows several shapes for each; what has none of them is left out.
import { fileURLToPath } from "node:url";
import { type Static, Type } from "@sinclair/typebox";
import { Value } from "@sinclair/typebox/value";
import { isRecord } from "@tolvan-ai/base";

const SYMBOL_KINDS =
  "file module namespace package class method property field constructor enum interface function variable constant string number boolean array object key null member struct event operator type-parameter".split(
    " ",
  );
const SEVERITIES = ["error", "warning", "note", "hint"];
/** A file's outline shows its declarations and their members, not what is local to these. */
const OUTLINE_DEPTH = 2;

/** Counted from 0. */
const Position = Type.Object({ line: Type.Integer(), character: Type.Integer() });
export type Position = Static<typeof Position>;
const Range = Type.Object({ start: Position });
const Location = Type.Object({ uri: Type.String(), range: Range });
const Link = Type.Object({ targetUri: Type.String(), targetSelectionRange: Range });
const named = { name: Type.String(), kind: Type.Integer() };
const PlacedSymbol = Type.Object({ ...named, location: Location });
const OutlineSymbol = Type.Object({ ...named, selectionRange: Range, children: Type.Optional(Type.Unknown()) });
const Diagnostic = Type.Object({ range: Range, message: Type.String(), severity: Type.Optional(Type.Integer()) });

export interface Finding extends Position {
  readonly path: string;
  /** What stands there; the line of the file where absent. */
  readonly label?: string;
  readonly symbol?: string;
}

const listOf = (answer: unknown): unknown[] => [answer ?? []].flat();

/** The address itself for what is no file, such as a class in an archive. */
export function pathOfUri(uri: string): string {
  try {
    return fileURLToPath(uri).replace(/^[a-z]:/, (drive) => drive.toUpperCase());
  } catch {
    return uri;
  }
}

export function locationsIn(answer: unknown): Finding[] {
  return listOf(answer).flatMap((item) => {
    if (Value.Check(Link, item)) return { ...item.targetSelectionRange.start, path: pathOfUri(item.targetUri) };
    return Value.Check(Location, item) ? { ...item.range.start, path: pathOfUri(item.uri) } : [];
  });
}

/** `path` is the file that was asked about, which an outline does not repeat. */
export function symbolsIn(answer: unknown, path: string, outer: readonly string[] = []): Finding[] {
  const about = ({ name, kind }: { name: string; kind: number }) => ({
    symbol: name,
    label: `${SYMBOL_KINDS[kind - 1] ?? "symbol"} ${[...outer, name].join(".")}`,
  });
  return listOf(answer).flatMap((item) => {
    if (Value.Check(PlacedSymbol, item)) return locationsIn(item.location).map((at) => ({ ...at, ...about(item) }));
    if (!Value.Check(OutlineSymbol, item) || outer.length >= OUTLINE_DEPTH) return [];
    const own = { ...item.selectionRange.start, path, ...about(item) };
    return [own, ...symbolsIn(item.children, path, [...outer, item.name])];
  });
}

export function diagnosticsIn(answer: unknown, path: string): Finding[] {
  return listOf(answer)
    .filter((item) => Value.Check(Diagnostic, item))
    .map(({ range, message, severity = 1 }) => ({
      ...range.start,
      path,
      label: `${SEVERITIES[severity - 1] ?? "error"}: ${message}`,
    }));
}

export function hoverIn(answer: unknown): string {
  const parts = listOf(isRecord(answer) ? answer["contents"] : undefined);
  const texts = parts.map((part) => (isRecord(part) ? part["value"] : part));
  return texts
    .filter((text) => typeof text === "string")
    .join("\n\n")
    .trim();
}
