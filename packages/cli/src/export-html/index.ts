// Writes a session's whole tree as one page that needs nothing else.
import { createHash } from "node:crypto";
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import type { InWords, SentenceKey } from "@tolvan-ai/base";
import { currentTheme } from "../api/theme";
import { getPackageDir } from "../environment";
import { type SessionEntry, type SessionManager, titleWords } from "../session-manager";
import { entryView, type Words } from "./entries";
import { escapeHtml, loadMarkdown } from "./markup";

const ENTRIES_AT_ONCE = 50;
const MAX_TITLE = 80;
const FILTERS = ["default", "no-tools", "user", "labeled", "all"] as const;

/**
 * Only the text is escaped. `value` must be a number or one of this module's own words.
 */
const option = (value: string | number, text: string) => `<option value="${value}">${escapeHtml(text)}</option>`;
/**
 * The translation of "exported.language" has to be a valid language tag, because `toLocaleString`
 * throws on a malformed one. It also fills the page's `lang`.
 */
const shownTime = (iso: string, words: Words) => escapeHtml(new Date(iso).toLocaleString(words("exported.language")));

/**
 * Gives undefined for all but the user's messages, so that callers can fall back with `??`.
 */
function typedText(entry: SessionEntry): string | undefined {
  if (entry.type !== "message" || entry.message.role !== "user") return undefined;
  return titleWords(entry).replace(/\s+/g, " ").slice(0, MAX_TITLE);
}

/** The current branch first, then every other by the last thing the user said on it. */
function branchOptions(entries: readonly SessionEntry[], leafId: string | null, words: Words): string {
  // An entry that is nobody's parent ends a branch.
  const parents = new Set(entries.map((entry) => entry.parentId));
  const lastSaid = new Map<string | null, string | undefined>();
  // One pass is enough only because a parent stands before its children: each entry takes its own
  // text or what its parent has already inherited. A reply to "fix it" is thus titled "fix it",
  // and so is the tool result below it.
  for (const entry of entries) lastSaid.set(entry.id, typedText(entry) ?? lastSaid.get(entry.parentId));
  const others = entries.map(({ id }, at) =>
    parents.has(id) || id === leafId
      ? ""
      : option(at, words("exported.otherBranch", { title: lastSaid.get(id) ?? id })),
  );
  // An option's value is the position of the branch's last entry, the same numbering as
  // `data-parent`. Without a leaf it is -1.
  const current = entries.findIndex((entry) => entry.id === leafId);
  return [option(current, words("exported.thisBranch")), ...others, option("", words("exported.allBranches"))].join("");
}

async function* articles(entries: readonly SessionEntry[], words: Words): AsyncGenerator<string> {
  const wording = { markdown: await loadMarkdown(), words };
  const places = new Map<string | null, number>(entries.map((entry, at) => [entry.id, at]));
  // A label is an entry of its own that comes after its target, so all are gathered before the
  // first article is made. The last one for a target wins, and an empty one takes the label away.
  const labels = new Map(entries.flatMap((entry) => (entry.type === "label" ? [[entry.targetId, entry.label]] : [])));
  for (const [at, entry] of entries.entries()) {
    // Lets other work run before entries 0, 50, 100 and so on, as rendering a long session would
    // else hold up the process.
    if (at % ENTRIES_AT_ONCE === 0) await setImmediate();
    const { kind, title, html } = entryView(entry, wording);
    const label = labels.get(entry.id);
    const about = `<b>${escapeHtml(title)}</b><time>${shownTime(entry.timestamp, words)}</time>${label ? `<mark>${escapeHtml(label)}</mark>` : ""}`;
    // The attributes hold only fixed words and numbers, so they need no escaping. A parent that is
    // not among the entries counts as -1, a root.
    const data = `data-kind="${kind}" data-parent="${places.get(entry.parentId) ?? -1}"${label ? " data-labeled" : ""}`;
    yield `<article ${data}><div class="about">${about}</div>${html}</article>\n`;
  }
}

async function* page(session: SessionManager, words: Words): AsyncGenerator<string> {
  const [style, script] = await Promise.all([viewerFile("viewer.css"), viewerFile("viewer.js")]);
  const entries = session.getEntries();
  const label = (key: SentenceKey) => escapeHtml(words(key));
  // The session's name, else the first thing the user typed that is not empty, else a general
  // word.
  const title = escapeHtml(
    session.getSessionName() ?? entries.map(typedText).find(Boolean) ?? words("exported.session"),
  );
  // The browser hashes exactly what stands between the tags. A space or line break added around
  // the style or the script below would make it refuse them.
  const source = (text: string) => `'sha256-${createHash("sha256").update(text).digest("base64")}'`;
  // Everything is forbidden but embedded images and the two inline blocks with these hashes, so a
  // script or handler that came in with the session's text would not run.
  const policy = `default-src 'none'; img-src data:; style-src ${source(style)}; script-src ${source(script)}; base-uri 'none'; form-action 'none'`;
  const filters = FILTERS.map((filter) => option(filter, words(`exported.filter.${filter}`)));
  yield `<!doctype html>
<html lang="${label("exported.language")}" data-theme="${escapeHtml(currentTheme().name)}">
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="${policy}">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${title}</title>
<style>${style}</style>
<header><h1>${title}</h1><p>${escapeHtml(session.getCwd())} · ${shownTime(session.getHeader().timestamp, words)}</p></header>
<div class="controls"><div>
<select id="branch" aria-label="${label("exported.branch")}">${branchOptions(entries, session.getLeafId(), words)}</select>
<select id="filter" aria-label="${label("exported.filter")}">${filters.join("")}</select>
<input id="search" type="search" aria-label="${label("exported.search")}" placeholder="${label("exported.search")}"><output id="count" data-text="${label("exported.count")}"></output>
</div></div>
<main>`;
  yield* articles(entries, words);
  // The script stands last, when all the articles it works on are in the document.
  yield `</main>\n<script>${script}</script>\n</html>\n`;
}

/** With line feeds only, as a browser sees it when it checks the hash. */
async function viewerFile(name: string): Promise<string> {
  return (await readFile(join(getPackageDir(), "viewer", name), "utf8")).replaceAll("\r\n", "\n");
}

/**
 * `writeFile` takes the page piece by piece as the generator yields it, so the whole is never held
 * as one string. If an entry fails midway, the promise rejects and the file keeps what was written
 * until then.
 */
export async function exportHtml(session: SessionManager, file: string, inWords: InWords): Promise<void> {
  const words: Words = (key, values = {}) => inWords([{ key, values }]);
  await writeFile(file, page(session, words));
}
