// What a tab's page wrote to its console and which requests it made, gathered from its debugger's events.
import { field, listField, numberField, stringField } from "../base/fields";

/**
 * Each map filled through `keep` has this limit to itself, so 500 console entries and 500 requests
 * can stand side by side.
 */
const LOG_LIMIT = 500;
/** A page can log megabytes in one call, and a hundred entries go to the model at once. */
const TEXT_LIMIT = 4_000;

export interface ConsoleEntry {
  /**
   * Console entries and requests draw on one counter, so sorting by id puts both lists in the
   * order in which their events came.
   */
  readonly id: number;
  readonly level: "error" | "warning" | "info" | "debug" | "log";
  readonly text: string;
  /** "file:line", or the file alone. */
  readonly source: string | null;
}

export interface NetworkEntry {
  readonly id: number;
  readonly method: string;
  readonly url: string;
  /**
   * Stays null when a request fails before any response has come.
   */
  readonly status: number | null;
  readonly statusText: string;
  readonly failed: string | null;
  /** Null while the request is open. */
  readonly ms: number | null;
}

/** Each list oldest first. */
interface BrowserLog {
  readonly console: readonly ConsoleEntry[];
  readonly network: readonly NetworkEntry[];
}

/**
 * A request enters `open` and `network` together under a new id. Its response replaces the entry
 * in both, and its end moves it from `open` to `ended`. Entries are replaced rather than changed,
 * so lists already handed out by `current` stay as they were.
 */
export class BrowserLogRecorder {
  private readonly console = new Map<number, ConsoleEntry>();
  private readonly network = new Map<number, NetworkEntry>();
  /** This and `ended` go by the protocol's request id; `start` is in seconds. */
  private readonly open = new Map<string, { entry: NetworkEntry; readonly start: number }>();
  /** The browser's complaint about a request may come after its end. */
  private readonly ended = new Map<string, NetworkEntry>();
  /**
   * Not reset by `clear`, or new entries could overwrite old ones of the same id in `restore`.
   */
  private nextId = 0;
  private cleared: BrowserLog = { console: [], network: [] };

  current(): BrowserLog {
    return { console: [...this.console.values()], network: [...this.network.values()] };
  }

  /** The page leaves. */
  clear(): void {
    // The copy must come before the maps are emptied. Events of requests that were open until now
    // find nothing in `open` afterwards and are ignored.
    this.cleared = this.current();
    for (const kept of [this.console, this.network, this.open, this.ended]) kept.clear();
  }

  /** It has stayed after all, as after a download. */
  restore(): void {
    // What has come since `clear` is set aside and added behind the older entries, which keeps the
    // lists oldest first. With 400 cleared and 200 new entries, the first 100 of the old ones drop
    // out.
    const { console, network } = this.current();
    this.console.clear();
    this.network.clear();
    for (const entry of [...this.cleared.console, ...console]) keep(this.console, entry.id, entry);
    for (const entry of [...this.cleared.network, ...network]) keep(this.network, entry.id, entry);
  }

  handle(method: string, params: unknown): void {
    if (method === "Runtime.consoleAPICalled")
      this.addConsole(consoleLevel(field(params, "type")), consoleText(params), source(field(params, "stackTrace")));
    else if (method === "Runtime.exceptionThrown") this.exceptionThrown(field(params, "exceptionDetails"));
    else if (method === "Log.entryAdded") this.entryAdded(field(params, "entry"));
    else if (method === "Network.requestWillBeSent") this.requestStarted(params);
    else if (method === "Network.responseReceived") this.responseReceived(params);
    else if (method === "Network.loadingFinished") this.finish(params, {});
    else if (method === "Network.loadingFailed") this.finish(params, { failed: failureOf(params) });
  }

  private addConsole(level: ConsoleEntry["level"], text: string, source: string | null): void {
    const id = ++this.nextId;
    keep(this.console, id, { id, level, text: bounded(text), source });
  }

  private exceptionThrown(details: unknown): void {
    // A description usually carries the stack after its first line. "Uncaught" and "TypeError: x
    // is not a function" become one line; without a description the text stands alone.
    const [thrown] = (stringField(field(details, "exception"), "description") ?? "").split("\n", 1);
    const text = [stringField(details, "text") ?? "Uncaught", thrown].filter(Boolean).join(" ");
    this.addConsole("error", text, source(field(details, "stackTrace")) ?? location(details));
  }

  private entryAdded(entry: unknown): void {
    const requestId = stringField(entry, "networkRequestId") ?? "";
    const request = this.open.get(requestId)?.entry ?? this.ended.get(requestId);
    // With a status the line is built from the request, such as "GET /a 404 (Not Found)". Without
    // one, the browser's own text is used.
    const text = request?.status ? answerText(request) : (stringField(entry, "text") ?? "");
    this.addConsole(logLevel(field(entry, "level")), text, request ? null : location(entry));
  }

  private requestStarted(params: unknown): void {
    const requestId = stringField(params, "requestId");
    const request = field(params, "request");
    const url = stringField(request, "url");
    const start = numberField(params, "timestamp");
    // Without a start time no duration could be given. A data: address holds its own content and
    // needs no server; its later events find no open request.
    if (!requestId || !url || start === undefined || url.startsWith("data:")) return;
    // A redirect comes as a new start under the same request id. The earlier hop must be finished
    // first, or the `set` below would replace it in `open` while its entry stayed without an end.
    // Each hop gets its own entry.
    const redirect = statusOf(field(params, "redirectResponse"));
    if (redirect) this.finish(params, redirect);
    const method = stringField(request, "method") ?? "GET";
    const id = ++this.nextId;
    const entry = { id, method, url: bounded(url), status: null, statusText: "", failed: null, ms: null };
    this.open.set(requestId, { entry, start });
    keep(this.network, id, entry);
  }

  private responseReceived(params: unknown): void {
    const request = this.open.get(stringField(params, "requestId") ?? "");
    const status = statusOf(field(params, "response"));
    if (!request || !status) return;
    request.entry = { ...request.entry, ...status };
    keep(this.network, request.entry.id, request.entry);
  }

  private finish(params: unknown, change: Partial<NetworkEntry>): void {
    const requestId = stringField(params, "requestId") ?? "";
    const request = this.open.get(requestId);
    const end = numberField(params, "timestamp");
    if (!request || end === undefined) return;
    // From 12.5 to 12.734 seconds gives 234 ms; an end before the start gives 0.
    const entry = { ...request.entry, ...change, ms: Math.max(0, Math.round((end - request.start) * 1000)) };
    this.open.delete(requestId);
    keep(this.ended, requestId, entry);
    keep(this.network, entry.id, entry);
  }
}

/** Replaces the value where it stands, or adds it as the newest and drops the oldest beyond the limit. */
function keep<Key, Value>(kept: Map<Key, Value>, key: Key, value: Value): void {
  // Setting a key that exists keeps its place in the map, so an updated request stays where it
  // began.
  kept.set(key, value);
  if (kept.size <= LOG_LIMIT) return;
  const [oldest = key] = kept.keys();
  kept.delete(oldest);
}

function bounded(text: string): string {
  // A slice would keep the whole text in memory; going through bytes also mends a pair that the cut has split.
  return text.length > TEXT_LIMIT ? `${Buffer.from(text.slice(0, TEXT_LIMIT))}…` : text;
}

function consoleLevel(type: unknown): ConsoleEntry["level"] {
  if (type === "assert") return "error";
  return type === "error" || type === "warning" || type === "info" || type === "debug" ? type : "log";
}

/**
 * The browser's own entries have a level "verbose", which becomes "debug" here, whereas unknown
 * console calls become "log".
 */
function logLevel(level: unknown): ConsoleEntry["level"] {
  return level === "error" || level === "warning" || level === "info" ? level : "debug";
}

function consoleText(params: unknown): string {
  const textOf = (arg: unknown) => {
    const value = field(arg, "value");
    if (value !== undefined) return typeof value === "string" ? value : JSON.stringify(value);
    // NaN and big integers come as unserializable values, objects by their description, and
    // undefined by its type alone: logging "n", 1 and undefined gives "n 1 undefined".
    return stringField(arg, "unserializableValue") ?? stringField(arg, "description") ?? stringField(arg, "type") ?? "";
  };
  return listField(params, "args").map(textOf).join(" ");
}

function source(stackTrace: unknown): string | null {
  return location(listField(stackTrace, "callFrames")[0]);
}

function location(place: unknown): string | null {
  const url = stringField(place, "url");
  if (!url) return null;
  // "/js/app.js?v=3" gives "app.js". Empty parts are skipped, so an address ending in a slash
  // gives the part before it.
  const file = bounded(
    url
      .replace(/[?#].*/s, "")
      .split("/")
      .findLast(Boolean) ?? url,
  );
  const line = numberField(place, "lineNumber");
  // Stack frames count lines from 0: 11 is shown as 12.
  return line === undefined ? file : `${file}:${line + 1}`;
}

function statusOf(response: unknown): Pick<NetworkEntry, "status" | "statusText"> | undefined {
  const status = numberField(response, "status");
  return status === undefined ? undefined : { status, statusText: stringField(response, "statusText") ?? "" };
}

function failureOf(params: unknown): string {
  // An empty error text also becomes "failed".
  return field(params, "canceled") === true ? "canceled" : stringField(params, "errorText") || "failed";
}

function answerText({ method, url, status, statusText }: NetworkEntry): string {
  // HTTP/2 sends no status text; the brackets are then left out.
  return `${method} ${url} ${status}${statusText && ` (${statusText})`}`;
}
