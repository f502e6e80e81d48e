// The operations of the tool "lsp", each as the requests that answer it.
import { relative } from "node:path";
import { isInside, readTextFile } from "@tolvan-ai/base";
import { truncateLine } from "../../tools";
import { diagnosticsIn, type Finding, hoverIn, locationsIn, type Position, symbolsIn } from "./answers";
import { documentOf, type LanguageServer, type SourceFile } from "./server";

const MAX_FINDINGS = 200;
const MAX_SOURCE_BYTES = 8 * 1024 ** 2;
/**
 * The pair of carriage return and line feed comes first, or it would count as two breaks and shift
 * every later line.
 */
const LINE_BREAK = /\r\n?|\n/;

/**
 * What the model asked, counted from 1 as an editor shows it. Servers count from 0; positionIn
 * converts on the way in and written on the way out.
 */
export interface Question {
  readonly operation: "definition" | "references" | "hover" | "symbols" | "diagnostics";
  readonly query?: string | undefined;
  /** Counted from 1, as is `character`. */
  readonly line?: number | undefined;
  readonly character?: number | undefined;
}

export interface Asking {
  readonly server: LanguageServer;
  readonly root: string;
  readonly signal: AbortSignal;
}

export async function readSource(path: string): Promise<SourceFile> {
  return { path, text: await readTextFile(path, MAX_SOURCE_BYTES) };
}

/** Where a name first stands as a whole word, from a place on. */
function findName({ text }: SourceFile, name: string, from: Position): Position | undefined {
  // The name is escaped since it may hold a "$", and the lookarounds treat "$" as part of a word,
  // which \b would not. So "refund" is found neither in "refundAll" nor in "$refund".
  const word = new RegExp(`(?<![\\w$])${name.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&")}(?![\\w$])`, "g");
  for (const [offset, line] of text.split(LINE_BREAK).slice(from.line).entries()) {
    // A global pattern starts at lastIndex, so this is set for each line: at the given column in
    // the first, at 0 in those after it.
    word.lastIndex = offset === 0 ? from.character : 0;
    const character = word.exec(line)?.index;
    if (character !== undefined) return { line: from.line + offset, character };
  }
  return undefined;
}

async function outline(file: SourceFile, { server, signal }: Asking): Promise<Finding[]> {
  return symbolsIn(await server.request("textDocument/documentSymbol", documentOf(file), signal), file.path);
}

async function positionIn(file: SourceFile, { query, line, character }: Question, asking: Asking): Promise<Position> {
  if (line && character) return { line: line - 1, character: character - 1 };
  if (!query) throw new Error("Name the symbol in query, or give line and character.");
  // A name often stands in a comment before it is declared.
  const declared = line ? undefined : (await outline(file, asking)).find(({ symbol }) => symbol === query);
  // Starts at the declaration if the outline has one, else at the given line, else at the top of
  // the file.
  const found = findName(file, query, declared ?? { line: (line ?? 1) - 1, character: 0 });
  // findName goes on past the given line, so a hit further down is turned away here.
  if (!found || (line && found.line !== line - 1))
    throw new Error(`${query} is not in that ${line ? "line" : "file"}.`);
  return found;
}

/**
 * One line for each finding, with its path, place and text. Gives an empty string for no findings,
 * which callers pass on as "nothing found".
 */
async function written(findings: readonly Finding[], root: string): Promise<string> {
  const files = new Map<string, string[]>();
  const lines: string[] = [];
  for (const { path, line, character, label } of findings.slice(0, MAX_FINDINGS)) {
    // Only findings without a label need the file's text. It is read once for each path, however
    // many findings lie in it; a file that cannot be read leaves the text empty but keeps the
    // place.
    if (label === undefined && !files.has(path)) {
      files.set(
        path,
        await readSource(path).then(
          ({ text }) => text.split(LINE_BREAK),
          () => [],
        ),
      );
    }
    const { text } = truncateLine(label ?? files.get(path)?.[line]?.trim() ?? "");
    // Paths inside the project are shortened, while a place outside, such as in a library, keeps
    // its full path.
    lines.push(`${isInside(root, path) ? relative(root, path) : path}:${line + 1}:${character + 1}: ${text}`);
  }
  // With 203 findings, 200 are listed and this line says that 3 more are not shown.
  if (findings.length > MAX_FINDINGS) lines.push(`[${findings.length - MAX_FINDINGS} more are not shown.]`);
  return lines.join("\n");
}

/**
 * Must run while the server has the file open, which askFile sees to. Diagnostics and symbols need
 * no position and are done before one is looked for.
 */
async function askOpenFile(file: SourceFile, question: Question, asking: Asking): Promise<string> {
  const { server, root, signal } = asking;
  const { operation, query = "" } = question;
  if (operation === "diagnostics")
    return written(diagnosticsIn(await server.diagnostics(file, signal), file.path), root);
  if (operation === "symbols") {
    // An absent query is the empty string, which every name includes, so the whole outline is
    // kept.
    const matches = ({ symbol = "" }: Finding) => symbol.toLowerCase().includes(query.toLowerCase());
    return written((await outline(file, asking)).filter(matches), root);
  }
  const position = await positionIn(file, question, asking);
  const params = {
    ...documentOf(file),
    position,
    ...(operation === "references" && { context: { includeDeclaration: true } }),
  };
  // The remaining operations are named like the protocol's methods, so "hover" becomes
  // "textDocument/hover". Renaming one would change the request.
  const answer = await server.request(`textDocument/${operation}`, params, signal);
  return operation === "hover" ? hoverIn(answer) : written(locationsIn(answer), root);
}

/** Empty when the server finds nothing. */
export function askFile(file: SourceFile, question: Question, asking: Asking): Promise<string> {
  return asking.server.withOpen(file, () => askOpenFile(file, question, asking));
}

/** Finds the symbol by its name. `sample` is opened meanwhile: many servers know only the projects of open files. */
export async function askProject(sample: SourceFile, question: Question, asking: Asking): Promise<string> {
  const { server, root, signal } = asking;
  const { operation, query = "" } = question;
  // The file is held open only for this request; the file in which the symbol is found is opened
  // later by askFile.
  const answer = await server.withOpen(sample, () => server.request("workspace/symbol", { query }, signal));
  const symbols = symbolsIn(answer, sample.path);
  if (operation === "symbols") return written(symbols, root);
  // Servers match loosely here, so that "refu" also brings "refund". For anything but a list of
  // symbols, only the exact name counts.
  const [found, ...others] = symbols.filter(({ symbol }) => symbol === query);
  if (!found) return "";
  if (others.length > 0) {
    // Choosing one would be a guess, so the places are listed and the model asks again with one of
    // them.
    return `Several symbols have this name. Ask with filePath and line for one:\n${await written([found, ...others], root)}`;
  }
  const file = await readSource(found.path);
  // Some servers give the start of the whole declaration.
  const { line, character } = findName(file, query, found) ?? found;
  return askFile(file, { operation, line: line + 1, character: character + 1 }, asking);
}
