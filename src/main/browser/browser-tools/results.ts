// What the model reads after each operation, and the details by which the transcript labels the step.
import { namesUser } from "@tolvan-ai/base";
import { type ToolResult, textResult } from "@tolvan-ai/cli";
import { unreachable } from "../../../shared/unreachable";
import type { ConsoleEntry, NetworkEntry } from "../browser-log";
import type {
  ActOutcome,
  BrowserPageState,
  DragOutcome,
  EvaluateOutcome,
  HistoryAction,
  LogOutcome,
  NavigateOutcome,
  OpenPageOutcome,
  PressOutcome,
  ReadOutcome,
  Refused,
  ResizeOutcome,
  ScreenshotOutcome,
  SelectOutcome,
  TypeOutcome,
  WaitCondition,
  WaitOutcome,
} from "../browser-service";
import { type ElementTarget, elementText, type Refusal } from "../page-agent";
import { notAllowed } from "../site-approval";

/**
 * The most entries that a console or network result lists. Both cut after filtering and keep the
 * end of the list, so the oldest matches go first: of 130 matching entries, the first 30 are left
 * out. The descriptions of browser_console and browser_network quote this number, so changing it
 * here changes what the model is told too.
 */
export const LOG_LINES = 100;

/**
 * `pageResult` puts this on its own line below the result's text, together with the flag that ends
 * the run. The words tell the model why it was stopped and what to ask of the user.
 */
const SIGN_IN_STOP =
  "This is a sign-in page: it asks for a password or a one-time code. Stop here and ask the user to sign in in the Browser pane and then tell you to go on. Never ask for their password or code.";
/**
 * Goes below the page line of a key press whose outcome is marked `blocked`. The result stays a
 * success, because the press itself was not refused.
 */
const KEYS_BLOCKED =
  "The page moved the focus to a password or one-time-code field, or into a frame, while the keys arrived; Tolvan stopped them there. The user types into those.";
/**
 * Keyed by the values of `HistoryAction`, so `navigateResult` looks its sentence up without
 * branching. An action added to that type needs an entry here.
 */
const WENT = { back: "Went back.", forward: "Went forward.", reload: "Reloaded the page." };

/** What follows the element's text. */
const REFUSALS = {
  disabled: "is disabled.",
  secret:
    "is a password or one-time-code field. Tolvan never types into those: ask the user to type it in the Browser pane.",
  "not-editable": "takes no typing.",
  hidden: "has no size on the page: it is hidden. Read the page again with browser_read.",
  "not-focusable": "takes no keyboard focus. Press keys on a field, or on the page without a reference.",
  "lost-focus": "lost the focus while the keys arrived, so Tolvan stopped them. Read the page again with browser_read.",
  "not-select": "is not a <select>: click it with browser_click, then click its option.",
  "one-option": "takes one option only.",
  "not-file": "is not a file input.",
  "one-file": "takes one file only.",
};

/**
 * Strings only: a number has to be converted before it goes in, as `openResult` does with the
 * port.
 */
type Details = Readonly<Record<string, string>>;

/**
 * Settles the cases from the fewest facts to the most: a denied page has only an address, an
 * opened one has its page and perhaps a server, and the two kinds left both have a server that did
 * not come up. `tabList` is used only when that server has ended.
 */
export function openResult(outcome: OpenPageOutcome, tabList: string): ToolResult {
  if (outcome.kind === "denied") return denied({ url: outcome.url });
  if (outcome.kind === "opened") {
    const { tab, page, server } = outcome;
    // Ends in a space because the next sentence follows directly. A server "web" on port 5173
    // gives "The dev server web answers on port 5173. "; without a server the text starts at
    // "Opened".
    const answers = server ? `The dev server ${server.name} answers on port ${server.port}. ` : "";
    // Takes `pageNotes` and not `pageLine`, since this sentence already gives the title and the
    // address.
    const text = `${answers}Opened ${page.url} in tab ${tab}: “${page.title}”.${pageNotes(page)}`;
    // Stays undefined when no server was involved, and spreading undefined adds nothing. The
    // details then hold no command and no port.
    const started = server && { command: server.command, port: String(server.port) };
    return pageResult(text, page.signIn, { tab, url: page.url, ...started });
  }
  // Safe to read only here: the kinds without a server, or with an optional one, have returned
  // above.
  const { name, port, status } = outcome.server;
  if (outcome.kind === "server-silent")
    return failure(
      `The dev server ${name} runs, but nothing answers on port ${port} after ${outcome.seconds}s. Check its Terminal tab "${name}" with terminal_read.`,
      { server: name },
    );
  // Exit code 1 with the line "port in use" reads "exited with code 1: port in use"; without a
  // line the colon goes too. A status of another kind reads as stopped.
  const end =
    status.kind === "exited"
      ? `exited with code ${status.code}${status.line ? `: ${status.line}` : ""}`
      : "was stopped";
  return failure(
    `The dev server ${name} ${end}. Its output is in the Terminal tab "${name}"; read it with terminal_read.\n${tabList}`,
    { server: name },
  );
}

export function readResult({ tab, url, read: { title, text, more }, signIn }: ReadOutcome): ToolResult {
  // `more` counts the lines that were left out, not those given. With 40 the text ends in "… 40
  // more lines past what fits here."; with 0 nothing is added.
  const cut = more > 0 ? `\n… ${more} more lines past what fits here.` : "";
  const page = `Tab ${tab} · ${title || "(no title)"}\n${url}\n\n${text || "(The page shows no text.)"}${cut}`;
  return pageResult(page, signIn, { tab, url });
}

/** `done` words the action for an element's text. */
export function actResult(outcome: ActOutcome, done: (element: string) => string): ToolResult {
  // Returns before `done` is called, so a caller can word its sentence as if the action had
  // happened.
  if (outcome.kind === "refused") return refusedResult(outcome);
  return doneResult(done(elementText(outcome.target)), outcome, { target: stepTarget(outcome.target) });
}

/**
 * Builds only the end of the sentence and leaves the rest to `actResult`. A submitted form gives
 * "Typed into … and submitted it."; with an obstacle it gives "Typed into …. Its form was not
 * submitted: …", followed by the obstacle's own words.
 */
export function typeResult(outcome: TypeOutcome): ToolResult {
  if (outcome.kind === "refused") return refusedResult(outcome);
  const { changed, sent, obstacle } = outcome;
  // Has a wording even when nothing was sent; the check of `sent` further down keeps it out of the
  // sentence then.
  const then = sent === "submitted" ? " and submitted it" : " and pressed Enter";
  const notes = [
    changed !== null && ` The page made “${changed}” of the text.`,
    obstacle !== null && ` Its form was not submitted: ${obstacle}`,
  ];
  // The claim of having sent something needs both a `sent` value and no obstacle, or the sentence
  // would contradict the note behind it. Each note brings its own leading space, hence the empty
  // separator.
  const done = `${sent && obstacle === null ? then : ""}.${notes.filter(Boolean).join("")}`;
  return actResult(outcome, (element) => `Typed into ${element}${done}`);
}

/**
 * Keeps the text part in front of the picture, so the model reads which tab it is looking at
 * first.
 */
export function screenshotResult({ tab, png }: ScreenshotOutcome): ToolResult {
  const { content, details } = textResult(`Screenshot of tab ${tab}.`, { tab });
  return { content: [...content, { type: "image", data: png, mimeType: "image/png" }], details };
}

/**
 * Filters before it cuts, so the limit counts matches: five errors among 300 entries are all
 * listed, even when they came first. Warnings count as errors here.
 */
export function consoleResult(log: LogOutcome<ConsoleEntry>, errorsOnly: boolean): ToolResult {
  const entries = log.entries.filter(({ level }) => !errorsOnly || level === "error" || level === "warning");
  const lines = entries.slice(-LOG_LINES).map(consoleLine).join("\n");
  return logResult(log, `Console of tab ${log.tab}:\n${lines || "Nothing was logged since the page loaded."}`);
}

/**
 * A plain, case-sensitive search within the address; patterns have no meaning in it. As with the
 * console, the limit applies to what matched.
 */
export function networkResult(log: LogOutcome<NetworkEntry>, filter: string): ToolResult {
  const entries = log.entries.filter(({ url }) => url.includes(filter));
  const lines = entries.slice(-LOG_LINES).map(networkLine).join("\n");
  return logResult(log, `Requests of tab ${log.tab}:\n${lines || "No requests since the page loaded."}`);
}

/**
 * Having no history is a failure, so that the model does not go on as if the page had changed. A
 * denied address keeps the tab in its details, which `openResult` cannot give for a page it never
 * opened.
 */
export function navigateResult(outcome: NavigateOutcome, action: HistoryAction): ToolResult {
  const { tab } = outcome;
  if (outcome.kind === "no-history") return failure(`Tab ${tab} has no page to go ${action} to.`, { tab });
  if (outcome.kind === "denied") return denied({ tab, url: outcome.url });
  return doneResult(WENT[action], outcome, { url: outcome.page.url });
}

/**
 * Goes to `pageResult` directly instead of through `doneResult`, because the note on blocked keys
 * has to stand below the page line. Without a target the keys went to the page, and the details
 * then have no `target` at all.
 */
export function pressResult(outcome: PressOutcome, keys: string): ToolResult {
  if (outcome.kind === "refused") return refusedResult(outcome);
  const { tab, target, blocked, page } = outcome;
  const pressed = `Pressed ${keys} on ${target ? elementText(target) : "the page"}. ${pageLine(page)}`;
  const details = { tab, ...(target && { target: stepTarget(target) }) };
  return pageResult(blocked ? `${pressed}\n${KEYS_BLOCKED}` : pressed, page.signIn, details);
}

export function selectResult(outcome: SelectOutcome): ToolResult {
  if (outcome.kind === "refused") return refusedResult(outcome);
  const { chosen, target } = outcome;
  return doneResult(`Selected ${quoted(chosen)} in ${elementText(target)}.`, outcome, { target: stepTarget(target) });
}

/**
 * Both ends share the one `target` detail, such as “Card” → “Done”. An element without a name
 * appears there by its role.
 */
export function dragResult(outcome: DragOutcome): ToolResult {
  if (outcome.kind === "refused") return refusedResult(outcome);
  const { from, to } = outcome;
  const target = `${stepTarget(from)} → ${stepTarget(to)}`;
  return doneResult(`Dragged ${elementText(from)} onto ${elementText(to)}.`, outcome, { target });
}

/**
 * Takes the condition as well as the outcome, since the outcome says how the wait ended but not
 * what was waited for.
 */
export function waitResult(outcome: WaitOutcome, wait: WaitCondition): ToolResult {
  const { tab } = outcome;
  if (outcome.kind === "bad-selector") {
    // The type checker cannot tell that this outcome belongs to a selector wait, so the kind is
    // tested again to reach `selector`.
    const selector = wait.kind === "selector" ? wait.selector : "";
    return failure(`The page cannot use "${selector}" as a CSS selector: ${outcome.error}`, { tab });
  }
  // The words end just before the number: waiting for "Saved" gives “Saved” showed after 2s., or
  // “Saved” did not show within 10s. when the time ran out.
  const sentence = `${waitWords(wait, outcome.kind === "met")} ${outcome.seconds}s.`;
  if (outcome.kind === "met") return doneResult(sentence, outcome, {});
  return failure(`${sentence} ${pageLine(outcome.page)}`, { tab });
}

/**
 * Only a value reports the page's notes and can end the run at a sign-in page. The other kinds are
 * failures, and the two refusals say what to do instead, so that the model does not simply repeat
 * the call.
 */
export function evaluateResult(outcome: EvaluateOutcome): ToolResult {
  const { tab } = outcome;
  switch (outcome.kind) {
    case "value": {
      const { json, more, page } = outcome;
      // Here `more` counts characters, whereas in `readResult` it counts lines.
      const cut = more > 0 ? `\n… ${more} more characters past what fits here.` : "";
      return pageResult(`Value in tab ${tab}:\n${json}${cut}${pageNotes(page)}`, page.signIn, { tab });
    }
    case "threw":
      return failure(`The code threw: ${outcome.error}`, { tab });
    case "not-local":
      return failure(
        `browser_evaluate runs code only on pages of this machine (localhost and the loopback addresses); ${outcome.url} is not one. On other sites the page holds the user's sign-ins: read it with browser_read instead.`,
        { tab },
      );
    case "sign-in":
      return failure(
        `${outcome.url} is a sign-in page: it asks for a password or a one-time code, and Tolvan runs no code on it. Ask the user to sign in in the Browser pane and then tell you to go on.`,
        { tab },
      );
    default:
      return unreachable(outcome);
  }
}

/**
 * A null `viewport` means that the page follows the pane again. The pane's size is given either
 * way, so the model can tell how far the two differ.
 */
export function resizeResult({ tab, viewport, pane }: ResizeOutcome): ToolResult {
  const paneSize = `${pane.width}×${pane.height}`;
  const text = viewport
    ? `The page in tab ${tab} now lays out at ${viewport.width}×${viewport.height} pixels (the pane is ${paneSize}); browser_screenshot shows it at that size. Resize without a size to go back.`
    : `The page in tab ${tab} follows the pane's size again (${paneSize}).`;
  return textResult(text, { tab });
}

/** The result with `hide` applied to all its words. */
export function censored(told: ToolResult, hide: (text: string) => string): ToolResult {
  // Parts that are not text, such as a screenshot's image, pass through unchanged.
  const content = told.content.map((part) => (part.type === "text" ? { ...part, text: hide(part.text) } : part));
  // Details are covered as well as the text, because they repeat addresses and element names. Each
  // value becomes a string, and missing details become an empty object.
  const details = Object.entries(told.details ?? {}).map(([name, value]) => [name, hide(String(value))]);
  // The spread keeps flags such as `isError` and `terminate`; without it a failure would turn into
  // a success.
  return { ...told, content, details: Object.fromEntries(details) };
}

function failure(text: string, details: Details): ToolResult {
  return { ...textResult(text, details), isError: true };
}

/** At a sign-in page it ends the run. */
function pageResult(text: string, signIn: boolean, details: Details): ToolResult {
  if (!signIn) return textResult(text, details);
  // Three things go together here: the instruction for the model, the `signIn` detail for the
  // transcript, and `terminate`, which ends the run.
  return { ...textResult(`${text}\n${SIGN_IN_STOP}`, { ...details, signIn: "stopped" }), terminate: true };
}

/**
 * The common ending of actions that took place: the sentence, where the page is now, and the stop
 * at a sign-in page. It supplies `tab` itself, so callers pass only their further details.
 */
function doneResult(done: string, { tab, page }: { tab: string; page: BrowserPageState }, more: Details): ToolResult {
  return pageResult(`${done} ${pageLine(page)}`, page.signIn, { tab, ...more });
}

function denied(details: Details & { url: string }): ToolResult {
  return failure(notAllowed(details.url), details);
}

function pageLine(page: BrowserPageState): string {
  return `The page is now “${page.title}” (${page.url}).${pageNotes(page)}`;
}

/**
 * Each note begins with its own line break, so the result can be appended straight to a sentence,
 * and it is empty when there is nothing to tell. A failed load hides the note on loading. The full
 * stop at the end of the failure's text is cut off because the sentence adds one.
 */
function pageNotes({ failed, loading, blocked, opened, cancelled }: BrowserPageState): string {
  const notes = [
    failed === null
      ? loading && "The page is still loading."
      : `The page failed to load: ${failed.replace(/\.$/, "")}.`,
    blocked !== null && blockedNote(blocked),
    cancelled !== null &&
      `The page showed the dialog “${cancelled.message}”, ${cancelled.seen ? "and the user cancelled it." : "which nobody saw, so it closed as if cancelled. A question can be answered only while the user sees the tab."}`,
    opened !== null && `The page opened another one in a new tab, ${opened}. Give that as tab to go on there.`,
  ];
  return notes.map((note) => (note ? `\n${note}` : "")).join("");
}

function blockedNote(address: string): string {
  // Needs an absolute address, since `new URL` throws on anything else. An address that names a
  // user gets other advice, as it has to be changed before it is opened.
  const [what, how] = namesUser(new URL(address))
    ? ["an address with a user name or a password", "Leave those out and open it"]
    : ["a site the user has not allowed", "Open it"];
  return `The page tried to go to ${address}, ${what}, and stayed here. ${how} with browser_open to ask the user.`;
}

/**
 * The short label for the transcript, whereas `elementText` words the element for the model.
 */
function stepTarget({ role, name }: ElementTarget): string {
  return name ? `“${name}”` : role;
}

function quoted(labels: readonly string[]): string {
  return labels.map((label) => `“${label}”`).join(", ");
}

/**
 * A missing element is told apart first because it has only the reference that was asked for, and
 * no target to name or to put into the details.
 */
function refusedResult({ tab, refusal }: Refused): ToolResult {
  if (refusal.kind !== "missing") return failure(refusalText(refusal), { tab, target: stepTarget(refusal.target) });
  return failure(
    `No element [${refusal.ref}] on the page: it changed since you read it. Read it again with browser_read.`,
    { tab },
  );
}

/**
 * Kinds whose sentence needs a further fact have a case of their own; the rest share the lookup in
 * `REFUSALS`. A new kind needs one or the other, or the lookup no longer type-checks.
 */
function refusalText(refusal: Exclude<Refusal, { kind: "missing" }>): string {
  const element = elementText(refusal.target);
  switch (refusal.kind) {
    case "covered":
      return `${elementText(refusal.by)} covers the middle of ${element}, so the pointer would reach it instead. Close or move what covers it first.`;
    case "exchanged":
      return `[${refusal.ref}] is ${element} by now. Read the page again with browser_read.`;
    case "other-form":
      return `${element} takes only text of the form “${refusal.example}”. It still holds what it held.`;
    case "frame":
      return `The focus is inside ${element}, a frame Tolvan does not read. Press keys on an element of the page instead.`;
    case "no-option":
      return `${element} has no option “${refusal.value}”. Its options: ${quoted(refusal.options)}.`;
    default:
      return `${element} ${REFUSALS[refusal.kind]}`;
  }
}

/** The sentence up to its seconds. */
function waitWords(wait: WaitCondition, met: boolean): string {
  // A plain wait in seconds has one wording, whatever `met` says.
  switch (wait.kind) {
    case "seconds":
      return "Waited";
    case "text":
      return `“${wait.text}” ${met ? "showed after" : "did not show within"}`;
    case "text-gone":
      return `“${wait.text}” ${met ? "was gone after" : "still shows after"}`;
    case "selector":
      return met
        ? `An element matching ${wait.selector} showed after`
        : `No element matching ${wait.selector} showed within`;
    default:
      return unreachable(wait);
  }
}

/**
 * Takes logs of either sort, as it reads only the tab and the reason for stopping. A stopped
 * recording is still a success, since the entries up to then hold; the added line keeps the model
 * from reading later silence as "nothing happened".
 */
function logResult({ tab, stopped }: LogOutcome<unknown>, text: string): ToolResult {
  if (stopped === null) return textResult(text, { tab });
  return textResult(
    `${text}\nTolvan stopped recording this tab when its debugger let go of the page (${stopped}); nothing after that is here. Open the page again with browser_open and new_tab to record it.`,
    { tab },
  );
}

function consoleLine({ level, text, source }: ConsoleEntry): string {
  return `[${level}] ${text}${source === null ? "" : ` (${source})`}`;
}

/**
 * A failure takes the place of any status, and no status yet means pending. Status 200 with "OK"
 * after 12 ms ends in "→ 200 OK · 12 ms"; the trim drops the space that an empty status text would
 * leave.
 */
function networkLine({ method, url, status, statusText, failed, ms }: NetworkEntry): string {
  const answer = status === null ? "pending" : `${status} ${statusText}`.trim();
  return `${method} ${url} → ${failed === null ? answer : `failed: ${failed}`}${ms === null ? "" : ` · ${ms} ms`}`;
}
