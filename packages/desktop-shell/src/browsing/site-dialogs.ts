// A site's `alert`, `confirm`, `prompt` and its question before it is left. The tab stands still until each is answered.
// Its server's question for a password is put in the same way.
import type { PageDialog, Session } from "../engine";
import { logAs } from "../failures";
import { fillName, type ShellTexts } from "../texts";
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
    };
  return {
    title: fillName(texts.siteSays, site),
    text: message.slice(0, LONGEST_TEXT),
    fields: type === "prompt" ? [{ label: "", value: defaultPrompt, secret: false }] : [],
    buttons: [...(again ? [texts.noMoreDialogs] : []), ...(type === "alert" ? [] : [texts.cancel]), texts.ok],
  };
}

export class SiteDialogs {
  private open: Open | undefined;
  private lastClosed = 0;
  private silenced = false;
  private asksForPassword = false;

  constructor(private readonly options: SiteDialogsOptions) {}

  follow(session: Session): void {
    session.on("Page.javascriptDialogOpening", (dialog) => {
      this.withdraw();
      const silenced = this.silenced && dialog.type !== "beforeunload";
      const timer = setTimeout(() => this.answer(false), silenced ? SILENCED_MS : UNSEEN_MS).unref();
      this.open = { session, dialog, timer };
      if (!silenced) this.show();
    });
    for (const event of ["Page.javascriptDialogClosed", "Inspector.targetCrashed", "ended"] as const)
      session.on(event, () => this.withdraw());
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
  async askForPassword(origin: string): Promise<{ username: string; password: string } | null> {
    const world = this.options.window()?.page.world;
    if (!world) return null;
    const texts = this.options.texts();
    const field = { value: "", secret: false };
    const question = {
      title: fillName(texts.signInTo, URL.canParse(origin) ? new URL(origin).host : origin),
      text: texts.signInDetail,
      fields: [
        { ...field, label: texts.userName },
        { ...field, label: texts.password, secret: true },
      ],
      buttons: [texts.cancel, texts.signIn],
    };
    this.asksForPassword = true;
    const answer = await world.call("askForSite", this.options.viewId, question).catch(() => undefined);
    this.asksForPassword = false;
    const [username = "", password = ""] = answer?.typed ?? [];
    return answer?.button === 1 ? { username, password } : null;
  }

  /** The app takes the page elsewhere: what it asks now must not hold that up. */
  dismiss(): void {
    if (this.asksForPassword) this.options.window()?.page.world.tell("withdrawQuestion", this.options.viewId);
    this.silenced ||= this.open !== undefined;
    this.answer(false);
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
