// A site's `alert`, `confirm`, `prompt` and its question before it is left. The tab stands still until each is answered.
// Its server's question for a password is put in the same way.
import type { PageDialog, Session } from "../engine";
import { logAs } from "../failures";
import { fillName, type ShellTexts } from "../texts";
import type { Credentials } from "../types";
import type { ShellWindow } from "../windows";
import type { SiteQuestion } from "../world-messages";

const UNSEEN_MS = 10_000;
/** Keeps a loop of silenced dialogs from taking a processor. */
const SILENCED_MS = 50;
const LONGEST_TEXT = 3000;

interface SiteDialogsOptions {
  readonly viewId: number;
  /** The one that shows the view. */
  window(): ShellWindow | undefined;
  texts(): ShellTexts;
}

interface Open {
  readonly session: Session;
  readonly dialog: PageDialog;
  readonly timer: NodeJS.Timeout;
  shownIn?: ShellWindow;
}

function toQuestion(
  { type, url, message, defaultPrompt = "" }: PageDialog,
  again: boolean,
  texts: ShellTexts,
): SiteQuestion {
  const site = (URL.canParse(url) && new URL(url).host) || texts.webPage;
  if (type === "beforeunload")
    return {
      title: fillName(texts.leaveQuestion, site),
      text: texts.leaveDetail,
      fields: [],
      buttons: [texts.cancel, texts.leave],
      over: texts.questionOver,
    };
  return {
    title: fillName(texts.siteSays, site),
    text: message.slice(0, LONGEST_TEXT),
    fields: type === "prompt" ? [{ label: "", value: defaultPrompt, secret: false }] : [],
    buttons: [...(again ? [texts.noMoreDialogs] : []), ...(type === "alert" ? [] : [texts.cancel]), texts.ok],
    over: texts.questionOver,
  };
}

export class SiteDialogs {
  private open: Open | undefined;
  private lastClosed = 0;
  private silenced = false;
  /** The answers that servers wait for, by origin. One question stands at a time. */
  private servers = new Map<string, Promise<Credentials | null>>();
  private passwordAskedIn: ShellWindow | undefined;
  private lastRefused = 0;
  private refusesServers = false;

  constructor(private readonly options: SiteDialogsOptions) {}

  follow(session: Session): void {
    session.on("Page.javascriptDialogOpening", (dialog) => {
      this.withdraw();
      // In the place of a question for a password, it would be given what the user still types.
      const silenced = this.servers.size > 0 || (this.silenced && dialog.type !== "beforeunload");
      const timer = setTimeout(() => this.answer(false), silenced ? SILENCED_MS : UNSEEN_MS).unref();
      this.open = { session, dialog, timer };
      if (!silenced) this.show();
    });
    for (const event of ["Page.javascriptDialogClosed", "Inspector.targetCrashed", "ended"] as const)
      session.on(event, () => this.withdraw());
    session.on("ended", () => this.withdrawPasswordQuestions());
  }

  /** Shows the one that waits, where the view has a window. */
  show(): void {
    const { open } = this;
    const window = this.options.window();
    if (!open || open.shownIn || !window) return;
    clearTimeout(open.timer);
    open.shownIn = window;
    const texts = this.options.texts();
    const question = toQuestion(open.dialog, Date.now() - this.lastClosed < UNSEEN_MS, texts);
    void window.page.world
      .call("askForSite", this.options.viewId, question)
      .catch(logAs("Failed to show a page's dialog"))
      .then((answer) => {
        if (this.open !== open) return;
        this.silenced ||= question.buttons[answer?.button ?? -1] === texts.noMoreDialogs;
        this.answer(answer?.button === question.buttons.length - 1, answer?.typed[0]);
      });
  }

  /** Null: the user gives none, or does not see the page. */
  askForPassword(origin: string): Promise<Credentials | null> {
    const { servers } = this;
    const asked = servers.get(origin);
    if (asked !== undefined) return asked; // by another frame
    const before = [...servers.values()].at(-1);
    const answer = Promise.resolve(before)
      .then(() => this.putPasswordQuestion(origin, servers))
      .finally(() => servers.delete(origin));
    servers.set(origin, answer);
    return answer;
  }

  private async putPasswordQuestion(origin: string, servers: SiteDialogs["servers"]): Promise<Credentials | null> {
    const window = this.options.window();
    if (!window || this.refusesServers || servers !== this.servers) return null;
    const texts = this.options.texts();
    const field = { value: "", secret: false };
    // A page can ask again and again, by frames that it reloads.
    const again = Date.now() - this.lastRefused < UNSEEN_MS;
    const question = {
      title: fillName(texts.signInTo, URL.canParse(origin) ? new URL(origin).host : origin),
      text: texts.signInDetail,
      fields: [
        { ...field, label: texts.userName },
        { ...field, label: texts.password, secret: true },
      ],
      buttons: [...(again ? [texts.noMoreDialogs] : []), texts.cancel, texts.signIn],
      over: texts.questionOver,
    };
    this.passwordAskedIn = window;
    const answer = await window.page.world.call("askForSite", this.options.viewId, question).catch(() => undefined);
    if (servers !== this.servers) return null;
    this.passwordAskedIn = undefined;
    const [username = "", password = ""] = answer?.typed ?? [];
    if (answer?.button === question.buttons.length - 1) return { username, password };
    this.lastRefused = Date.now();
    this.refusesServers = question.buttons[answer?.button ?? -1] === texts.noMoreDialogs;
    return null;
  }

  /** The app takes the page elsewhere: what it asks now must not hold that up. */
  dismiss(): void {
    this.withdrawPasswordQuestions();
    this.silenced ||= this.open !== undefined;
    this.answer(false);
  }

  private withdrawPasswordQuestions(): void {
    this.servers = new Map();
    this.refusesServers = false;
    this.lastRefused = 0;
    this.passwordAskedIn?.page.world.tell("withdrawQuestion", this.options.viewId);
    this.passwordAskedIn = undefined;
  }

  /** A page that reloads itself stays silenced; one that the app has loaded may speak again. */
  allowAgain(): void {
    this.silenced = false;
  }

  private answer(accept: boolean, promptText = ""): void {
    const { open } = this;
    this.withdraw();
    // It may have closed meanwhile, which is as good.
    open?.session.send("Page.handleJavaScriptDialog", { accept, promptText }).catch(() => {});
  }

  private withdraw(): void {
    const { open } = this;
    if (!open) return;
    this.open = undefined;
    this.lastClosed = Date.now();
    clearTimeout(open.timer);
    open.shownIn?.page.world.tell("withdrawQuestion", this.options.viewId);
  }
}
