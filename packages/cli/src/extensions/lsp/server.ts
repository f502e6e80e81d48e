// One running language server. A file is open only for one question, so the server never holds an outdated text.
import { basename, extname, resolve } from "node:path";
import { Writable } from "node:stream";
import { pathToFileURL } from "node:url";
import { proxyVariables } from "@tolvan-ai/ai";
import { errorMessage, isRecord, type PipedProgram, rejectOnAbort, startProgram } from "@tolvan-ai/base";
import { createMessageConnection, type MessageConnection } from "vscode-jsonrpc/node";
import { expandHome } from "../../environment";
import { pathOfUri } from "./answers";
import type { ServerConfig } from "./config";
import { changesBetween, type FileTimes } from "./files";

/**
 * Bounds every wait in `waitFor`, the first greeting included. When it runs out, the whole server
 * is ended, not just the one question.
 */
const ANSWER_LIMIT_S = 60;
/** Servers publish what is quick to find first, and the rest a moment later. */
const DIAGNOSTICS_QUIET_MS = 1000;
/**
 * In characters, counted from the end, because the last output before a crash goes into the
 * message of the `close` handler.
 */
const STDERR_KEPT = 600;

const CAPABILITIES = {
  workspace: { configuration: true, symbol: {}, didChangeWatchedFiles: { dynamicRegistration: true } },
  textDocument: {
    hover: { contentFormat: ["markdown", "plaintext"] },
    documentSymbol: { hierarchicalDocumentSymbolSupport: true },
    publishDiagnostics: {},
    diagnostic: {},
  },
};

/** Where the protocol's name of a language is not its files' extension. */
const LANGUAGES = Object.entries({
  typescript: ["ts", "mts", "cts"],
  typescriptreact: ["tsx"],
  javascript: ["js", "mjs", "cjs"],
  javascriptreact: ["jsx"],
  python: ["py", "pyi"],
  rust: ["rs"],
  ruby: ["rb"],
  csharp: ["cs"],
  kotlin: ["kt", "kts"],
  cpp: ["cc", "cxx", "h", "hpp"],
  shellscript: ["sh", "bash"],
});

/**
 * "/a/B.TSX" becomes "tsx" and gives "typescriptreact". An extension that the table lacks, such as
 * "go", is its own answer, and a path without one gives an empty string.
 */
function languageOf(path: string): string {
  const extension = extname(path).slice(1).toLowerCase();
  return LANGUAGES.find(([, extensions]) => extensions.includes(extension))?.[0] ?? extension;
}

export interface SourceFile {
  readonly path: string;
  readonly text: string;
}

export const documentOf = ({ path }: SourceFile) => ({ textDocument: { uri: pathToFileURL(path).href } });

export class LanguageServer {
  private readonly program: PipedProgram;
  private readonly connection: MessageConnection;
  /** Its reason says what became of the server. */
  private readonly gone = new AbortController();
  /**
   * Undefined until the first `catchUp`, which takes that as the sign that the server has not been
   * greeted.
   */
  private files: FileTimes | undefined;
  /**
   * Known once `initialize` is answered. It decides whether `diagnostics` asks for a report or
   * waits for one to be published.
   */
  private givesDiagnostics = false;
  /**
   * There is one slot, so only one wait for published diagnostics can run at a time; a second
   * would take over the listener of the first.
   */
  private onPublished: ((path: string, diagnostics: unknown) => void) | undefined;
  /**
   * Counts over all files, so a file that is opened again has a higher version than before.
   */
  private version = 0;

  constructor(
    private readonly config: ServerConfig,
    private readonly root: string,
    { project, proxy }: { project: string; proxy: string | undefined },
  ) {
    // A command with a slash is a path from the project, not from `root`, where the program runs:
    // "./bin/ls" in project /p is /p/bin/ls. A bare name is passed on as it is.
    const command = /[\\/]/.test(config.command) ? resolve(project, expandHome(config.command)) : config.command;
    this.program = startProgram(command, config.args, { cwd: root, env: { ...process.env, ...proxyVariables(proxy) } });
    const { child } = this.program;
    let stderr = "";
    child.stderr.setEncoding("utf8").on("data", (text: string) => {
      stderr = (stderr + text).slice(-STDERR_KEPT);
    });
    child.on("error", (error) => void this.end(`could not start: ${error.message}`));
    // `close` comes after the output streams have ended, so `stderr` is complete here, which it
    // need not be on `exit`.
    child.on("close", (code, signal) => void this.end(`ended (${signal ?? `exit code ${code}`}). ${stderr.trim()}`));
    this.connection = createMessageConnection(child.stdout, lenient(child.stdin));
    // Servers wait for these answers: no settings of ours, and yes to whatever they register.
    this.connection.onRequest((method, params) => {
      // The protocol wants one setting for each item asked for: two items get [null, null]. Any
      // other request gets a plain null.
      const asked = method === "workspace/configuration" && isRecord(params) && params["items"];
      return Array.isArray(asked) ? asked.map(() => null) : null;
    });
    this.connection.onNotification("textDocument/publishDiagnostics", (params: unknown) => {
      // What is published while no question waits for it is dropped.
      if (isRecord(params)) this.onPublished?.(pathOfUri(String(params["uri"])), params["diagnostics"]);
    });
    this.connection.listen();
  }

  get isGone(): boolean {
    return this.gone.signal.aborted;
  }

  /** Comes before each question: greets a new server, and tells a running one what has changed on disk. */
  async catchUp(files: FileTimes, signal: AbortSignal): Promise<void> {
    // Undefined on the first call, which leads to `initialize`; an empty list means that nothing
    // changed, and then nothing is sent.
    const changes = this.files && changesBetween(this.files, files);
    this.files = files;
    if (!changes) await this.initialize(signal);
    else if (changes.length > 0) this.notify("workspace/didChangeWatchedFiles", { changes });
  }

  /**
   * Only the server's own refusal gets this prefix. An abort or a time limit rejects in `waitFor`,
   * outside this catch, and keeps its own reason.
   */
  request(method: string, params: object, signal: AbortSignal): Promise<unknown> {
    return this.waitFor(signal, () =>
      this.connection.sendRequest(method, params).catch((error) => {
        throw new Error(`The language server "${this.config.name}" refused: ${errorMessage(error)}`);
      }),
    );
  }

  /**
   * The server sees `file.text`, not what is on disk. `work` must do all its asking before its
   * promise settles, since the file is closed then, also after a failure.
   */
  async withOpen<Result>(file: SourceFile, work: () => Promise<Result>): Promise<Result> {
    const { textDocument } = documentOf(file);
    const content = { languageId: languageOf(file.path), version: ++this.version, text: file.text };
    this.notify("textDocument/didOpen", { textDocument: { ...textDocument, ...content } });
    try {
      return await work();
    } finally {
      this.notify("textDocument/didClose", { textDocument });
    }
  }

  /** Of a file that was opened in this very tick. */
  async diagnostics(file: SourceFile, signal: AbortSignal): Promise<unknown> {
    // The server can be asked, so there is no need to guess when it has finished. A report that is
    // no object gives undefined.
    if (this.givesDiagnostics) {
      const report = await this.request("textDocument/diagnostic", documentOf(file), signal);
      return isRecord(report) ? report["items"] : undefined;
    }
    let quiet: NodeJS.Timeout | undefined;
    // The listener is set before anything is awaited, so the answer to a `didOpen` sent in the
    // same tick cannot arrive ahead of it.
    const published = new Promise((resolve) => {
      this.onPublished = (path, diagnostics) => {
        if (path !== file.path) return;
        // Each publication replaces the one before and restarts the wait: with lists at 0 ms and
        // 400 ms, the second is returned at 1400 ms. If none ever comes, the limit in `waitFor`
        // ends the server.
        clearTimeout(quiet);
        quiet = setTimeout(resolve, DIAGNOSTICS_QUIET_MS, diagnostics);
      };
    });
    return this.waitFor(signal, () => published).finally(() => {
      this.onPublished = undefined;
    });
  }

  end(what = "was stopped."): Promise<void> {
    // Aborting comes before `dispose`, so waiting questions learn this reason. A controller keeps
    // its first reason: after a time limit, the `close` event calls this again but does not
    // replace the message.
    this.gone.abort(new Error(`The language server "${this.config.name}" ${what}`.trim()));
    this.connection.dispose();
    return this.program.end();
  }

  private async initialize(signal: AbortSignal): Promise<void> {
    const uri = pathToFileURL(this.root).href;
    const workspaceFolders = [{ uri, name: basename(this.root) }];
    const params = { processId: process.pid, rootUri: uri, workspaceFolders, capabilities: CAPABILITIES };
    // A server whose greeting failed or was cancelled cannot be used. Ending it sets `isGone`, so
    // that the next question starts another one.
    const answer = await this.request("initialize", params, signal).catch(async (error) => {
      await this.end();
      throw error;
    });
    const offered = isRecord(answer) && answer["capabilities"];
    // The protocol allows an object of options here, and even an empty one counts as yes.
    this.givesDiagnostics = isRecord(offered) && Boolean(offered["diagnosticProvider"]);
    this.notify("initialized", {});
  }

  private notify(method: string, params: object): void {
    // `withOpen` still closes its file after the server has died; that message is dropped here.
    if (!this.isGone) void this.connection.sendNotification(method, params);
  }

  private async waitFor<Result>(signal: AbortSignal, work: () => Promise<Result>): Promise<Result> {
    const timer = setTimeout(() => this.end(`did not answer within ${ANSWER_LIMIT_S} seconds.`), ANSWER_LIMIT_S * 1000);
    try {
      // The caller's signal gives up only this wait, while `gone` ends the waits of all. The timer
      // works through `gone` too.
      return await rejectOnAbort(AbortSignal.any([signal, this.gone.signal]), work);
    } finally {
      // Otherwise the timer of an answered question would later end a healthy server.
      clearTimeout(timer);
    }
  }
}

/** A write to a server that has died fails, and the library would throw that where nobody catches it. Its end tells why. */
function lenient(stdin: Writable): Writable {
  stdin.on("error", () => {});
  // `done` is called without the error, so the connection takes each write as done, but only once
  // the real stream has dealt with it.
  return new Writable({ write: (chunk, _encoding, done) => void stdin.write(chunk, () => done()) });
}
