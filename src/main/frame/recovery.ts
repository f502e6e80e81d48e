// Going on after a window or the process has ended: a lost window opens again, drafts find a window to stay in, and
// the user is told what happened.
import { join } from "node:path";
import { sentencesOf } from "@tolvan-ai/base";
import type { AppWindow, Shell } from "desktop-shell";
import type { KeptDraft, Resumption } from "../../shared/ipc";
import { inWords, listTitles, type Translate } from "../../shared/strings";
import { DraftStore } from "./draft-store";
import type { Windows } from "./windows";

/** A window that is lost this often within the time would only flicker if it went on opening. */
const MOST_LOSSES = 3;
const WITHIN_MS = 60_000;

export interface RecoveryOptions {
  readonly shell: Shell;
  readonly windows: Windows;
  readonly t: Translate;
  /** The session that this page shows. */
  shown(pageId: number): string | null;
  /** Settles when the stored sessions can be opened. */
  readonly listed: Promise<unknown>;
  titleOf(sessionId: string): string;
  /** Of all sessions, open or stored. Null where some of them could not be listed. */
  sessionIds(): string[] | null;
}

interface Inheritance {
  /** The page whose drafts wait for this one. */
  readonly from: number;
  readonly sessionId: string | null;
  /** When the windows before this one were lost. */
  readonly losses: readonly number[];
}

export class Recovery {
  readonly drafts: DraftStore;
  private readonly notices: string[] = [];
  private readonly inheritances = new WeakMap<AppWindow, Inheritance>();
  private readonly resumed = new WeakSet<AppWindow>();
  private readonly awaited = new Set<number>();

  constructor(private readonly options: RecoveryOptions) {
    const { shell, t } = options;
    this.drafts = new DraftStore(join(shell.dataFolder, "drafts"), (error) =>
      this.tell(t("recovery.draftsNotKept", { error: inWords(sentencesOf(error), t) })),
    );
    for (const file of this.drafts.damaged) this.tell(t("recovery.draftUnreadable", { file }));
    // One thing may keep many from being read.
    const [unread] = this.drafts.unread;
    if (unread) this.tell(t("recovery.draftsUnread", { error: inWords(sentencesOf(unread), t) }));
    shell.on("window-lost", (window) => this.replace(window));
    shell.on("page-created", (page) => {
      page.on("new-document", () => this.drafts.pass(page.id, null));
      page.on("destroyed", () => this.awaited.has(page.id) || this.handOn(page.id, options.windows.panelHome(page)));
    });
  }

  /** Shows in a window now, else in the next that opens. */
  tell(notice: string): void {
    this.notices.push(notice);
    this.wake(null);
  }

  /** Puts a message into its session's box: now, or in the next window that opens. */
  giveBack(sessionId: string, drafts: readonly KeptDraft[]): void {
    for (const draft of drafts) this.drafts.leave(draft);
    this.wake(sessionId);
  }

  async resume(window: AppWindow): Promise<Resumption> {
    const { t, listed, sessionIds, titleOf } = this.options;
    const inherited = this.resumed.has(window) ? undefined : this.inheritances.get(window);
    this.resumed.add(window);
    if (inherited) this.release(inherited.from);
    if (this.drafts.waitForSessions()) {
      await listed;
      const ids = sessionIds();
      if (ids) this.drafts.moveStrays(new Set(ids));
    }
    const drafts = this.drafts.pass(null, window.page.id, ({ sessionId }) => this.canShow(window, sessionId));
    const interrupted = this.drafts.takeInterrupted();
    const notices = this.notices.splice(0);
    if (inherited) notices.unshift(t("recovery.windowReopened"));
    if (interrupted.length > 0) {
      await listed;
      const titles = listTitles(interrupted.map(titleOf), t);
      notices.unshift(t(interrupted.length === 1 ? "recovery.interruptedOne" : "recovery.interruptedMany", { titles }));
    }
    return { drafts, notices, sessionId: inherited?.sessionId ?? interrupted[0] ?? null };
  }

  private replace(lost: AppWindow): void {
    const { windows, shown } = this.options;
    // A panel goes back into its session's window.
    if (windows.isPanelWindow(lost)) return;
    const now = Date.now();
    const losses = [...(this.inheritances.get(lost)?.losses ?? []), now].filter((time) => now - time < WITHIN_MS);
    if (losses.length >= MOST_LOSSES) {
      this.giveUp();
      return;
    }
    const from = lost.page.id;
    // After a second loss the session is left closed: showing it may be what brings the page down.
    const sessionId = losses.length === 1 ? shown(from) : null;
    this.awaited.add(from);
    // By then the lost window has closed and saved its place.
    setImmediate(() => {
      const window = windows.openLike(lost);
      this.inheritances.set(window, { from, sessionId, losses });
      window.on("closed", () => {
        this.handOn(from);
        // It never loaded: the engine does not start any more.
        if (window.page.address === "") this.giveUp();
      });
    });
  }

  private giveUp(): void {
    const { shell, windows, t } = this.options;
    const notice = shell.notifications.show({ title: t("recovery.gaveUp"), body: t("recovery.gaveUpDetail") });
    notice.on("clicked", () => windows.showMainWindow());
  }

  private release(pageId: number): KeptDraft[] {
    this.awaited.delete(pageId);
    return this.drafts.pass(pageId, null);
  }

  private handOn(pageId: number, home?: AppWindow): void {
    for (const sessionId of new Set(this.release(pageId).map((draft) => draft.sessionId))) this.wake(sessionId, home);
  }

  /** A window without the list of sessions would keep the others' drafts from the next one that has it. */
  private canShow(window: AppWindow, sessionId: string | null): boolean {
    const { windows, shown } = this.options;
    const only = windows.onlySession(window);
    const reachable = [only, shown(window.page.id), this.inheritances.get(window)?.sessionId];
    return only === null || (sessionId !== null && reachable.includes(sessionId));
  }

  /** Has a window ask for what waits: best one that shows the session, and of several `home` or the one with the focus. */
  private wake(sessionId: string | null, home?: AppWindow): void {
    const { shell, windows, shown } = this.options;
    const open = shell.windows().filter((window) => !windows.isPanelWindow(window));
    const rank = (window: AppWindow) => (window === home ? 2 : Number(window.isFocused()));
    const ordered = open.toSorted((a, b) => rank(b) - rank(a));
    const window =
      ordered.find(({ page }) => sessionId !== null && shown(page.id) === sessionId) ??
      ordered.find((each) => this.canShow(each, sessionId)) ??
      ordered[0];
    if (window) windows.sendCommand({ kind: "resume" }, window);
  }
}
