// Answers the engine's requests: the app's own pages and its schemes. No other document is ever loaded.
import { TaskQueues } from "@tolvan-ai/base";
import type { PausedRequest, Session } from "../engine";
import { logAs } from "../failures";
import type { SchemeAnswer, ShellOptions } from "../types";
import { type Answer, NOT_FOUND, toAnswer } from "./answer";
import { pageFiles } from "./page-files";

/** The browser's own documents: its PDF viewer, the helper, the developer tools. */
export const BROWSERS_OWN = /^(chrome-extension|devtools|blob):/;
const SCHEME_HOST = /^https:\/\/([^/?#]+)\.([a-z][a-z\d-]*)\.invalid(?=[/?#]|$)(.*)$/s;

/** A stranger's page can ask for thousands of large files at once, and each answer is in memory until the engine has it. */
const ANSWERS_AT_ONCE = 4;

const BLANK = toAnswer(
  {
    status: 200,
    headers: { "Content-Type": "text/html; charset=utf-8" },
    body: '<!doctype html><meta name="color-scheme" content="light dark">',
  },
  [],
);

export class Site {
  readonly appPrefix: string;
  /** An empty page of the shell's own. */
  readonly blankAddress: string;
  private readonly answers = new Map<string, SchemeAnswer>();
  private readonly lanes = new TaskQueues();
  private asked = 0;
  private readonly files: ((path: string) => Promise<Answer>) | undefined;

  constructor(private readonly options: Pick<ShellOptions, "title" | "pages" | "schemes" | "icon">) {
    const { title, pages, schemes } = options;
    const domain = `${title.toLowerCase().replace(/[^a-z\d]+/g, "-")}.invalid`;
    this.appPrefix = "folder" in pages ? `https://app.${domain}/` : `${new URL(pages.address).origin}/`;
    this.blankAddress = `https://shell.${domain}/`;
    this.files = "folder" in pages ? pageFiles(pages.folder, schemes) : undefined;
  }

  answerScheme(scheme: string, answer: SchemeAnswer): void {
    if (!this.options.schemes.includes(scheme)) throw new Error(`The scheme "${scheme}" was not registered.`);
    this.answers.set(scheme, answer);
  }

  /** Whether a window may show this address of the engine. */
  has(address: string): boolean {
    return address.startsWith(this.appPrefix) || address.startsWith(this.blankAddress) || this.isOfScheme(address);
  }

  isOfScheme(address: string): boolean {
    return this.schemeOf(address) !== undefined;
  }

  /** The address as the app knows it: the way back from `engineAddress`. */
  appAddress(address: string): string {
    return this.schemeOf(address) ? address.replace(SCHEME_HOST, "$2://$1$3") : address;
  }

  serve(paused: PausedRequest, browser: Session): Promise<void> {
    const respond = () => this.respond(paused, browser);
    if (paused.resourceType === "Document" || !this.isOfScheme(paused.request.url)) return respond();
    return this.lanes.run(`${paused.frameId} ${this.asked++ % ANSWERS_AT_ONCE}`, respond);
  }

  private async respond({ requestId, request: { url } }: PausedRequest, browser: Session): Promise<void> {
    if (BROWSERS_OWN.test(url) || (!this.files && url.startsWith(this.appPrefix)))
      return browser.tell("Fetch.continueRequest", { requestId });
    if (!this.has(url)) return browser.tell("Fetch.failRequest", { requestId, errorReason: "BlockedByClient" });
    try {
      await browser.send("Fetch.fulfillRequest", { requestId, ...(await this.answer(url)) });
    } catch (error) {
      logAs(`Failed to answer a request to ${new URL(url).host}`)(error);
      browser.tell("Fetch.failRequest", { requestId, errorReason: "Failed" });
    }
  }

  private schemeOf(address: string): string | undefined {
    const scheme = SCHEME_HOST.exec(address)?.[2];
    return this.options.schemes.find((known) => known === scheme);
  }

  private async answer(address: string): Promise<Answer> {
    const { pathname } = new URL(address);
    if (address === this.blankAddress) return BLANK;
    const scheme = this.schemeOf(address);
    if (scheme) {
      const answer = this.answers.get(scheme);
      return answer ? toAnswer(await answer(this.appAddress(address)), this.options.schemes) : NOT_FOUND;
    }
    const file = (address.startsWith(this.appPrefix) && (await this.files?.(pathname))) || NOT_FOUND;
    if (file !== NOT_FOUND || pathname !== "/favicon.ico") return file;
    // A window's icon is its page's; this is asked for where the page names none.
    return toAnswer({ status: 200, headers: { "Content-Type": "image/png" }, body: this.options.icon }, []);
  }
}
