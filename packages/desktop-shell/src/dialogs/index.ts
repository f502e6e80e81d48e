// Dialogs. They are drawn in the window that asked, one after the other.
import { basename, dirname, isAbsolute } from "node:path";
import { TaskQueue } from "@tolvan-ai/base";
import { GoneError, logAs } from "../failures";
import type { Platform } from "../platform";
import type { ShellTexts } from "../texts";
import type { AppWindow, Dialogs, MessageOptions, Size } from "../types";
import { ShellWindow } from "../windows";
import type { FileDialogRequest, FileQuestions, Place } from "../world-messages";
import { fileQuestions, isFolder } from "./files";

interface DialogsOptions {
  readonly platform: Platform;
  readonly title: string;
  texts(): ShellTexts;
  /** A window of the shell's own, on its empty page. */
  openWindow(title: string, size: Size): Promise<ShellWindow>;
}

/**
 * Only `mode` has to be given; `files` fills in the rest.
 */
type FileWish = Pick<FileDialogRequest, "mode"> &
  Partial<Omit<FileDialogRequest, "folder">> & { folder?: string | undefined };

const MESSAGE_SIZE = { width: 480, height: 200 };
const FILES_SIZE = { width: 760, height: 540 };

/**
 * File dialogs of every kind meet in `files`, and messages join them in `show`, which picks the
 * window to draw in and turns a lost window into null. The public methods translate that null into
 * their own way of saying "cancelled".
 */
export class ShellDialogs implements Dialogs {
  /**
   * One queue for each window, held weakly so that it does not keep a closed window in memory.
   */
  private readonly turns = new WeakMap<ShellWindow, TaskQueue>();
  private readonly questions: FileQuestions;
  /**
   * Shared by all windows, and changed only when a file dialog ends with a path.
   */
  private lastFolder: string | undefined;

  constructor(private readonly options: DialogsOptions) {
    // `texts` is passed on as a function, so a later change of the app's words also reaches the
    // messages about failures.
    this.questions = fileQuestions(options.platform.folder("home"), options.texts);
  }

  readonly pickFolder: Dialogs["pickFolder"] = (window, { create = false, folder } = {}) =>
    this.onePath(window, { mode: "folder", create, folder });

  readonly pickFile: Dialogs["pickFile"] = (window, { hidden = false, filter = null, folder } = {}) =>
    this.onePath(window, { mode: "file", hidden, filter, folder });

  /**
   * Of a relative path such as "other.md" just the name is used, and `startFolder` picks the
   * folder.
   */
  readonly saveFile = (window: AppWindow | null, { path, unasked = false }: { path: string; unasked?: boolean }) =>
    this.onePath(window, {
      mode: "save",
      unasked,
      create: true,
      name: basename(path),
      folder: isAbsolute(path) ? dirname(path) : undefined,
    });

  readonly message = async (window: AppWindow | null, options: MessageOptions): Promise<number> => {
    const alone = { title: options.title, size: MESSAGE_SIZE };
    // The last argument tells the page whether the dialog has a window to itself.
    const chosen = await this.show(window, alone, (host) => host.page.world.call("message", options, host !== window));
    return chosen ?? options.cancel;
  };

  /** The page's own file inputs get the same dialog. */
  serve(window: ShellWindow): void {
    window.page.on("files-wanted", ({ backendNodeId, several }) => {
      const hand = (files: string[]) => {
        // Cancelling leaves the input with the files it had.
        if (files.length === 0) return;
        window.later(({ session }) => session.send("DOM.setFileInputFiles", { backendNodeId, files }));
      };
      void this.pickForInput(window, several).then(hand);
    });
  }

  /** For a file input; none when cancelled. */
  async pickForInput(window: ShellWindow, several: boolean): Promise<string[]> {
    // A cancelled dialog and a failed one both end as an empty list, so `serve` needs no error
    // handling of its own.
    return (await this.files(window, { mode: "file", several }).catch(logAs("Failed to show a dialog"))) ?? [];
  }

  private async onePath(window: AppWindow | null, wish: FileWish): Promise<string | null> {
    return (await this.files(window, wish))?.[0] ?? null;
  }

  private files(window: AppWindow | null, wish: FileWish): Promise<string[] | null> {
    return this.show(window, { title: this.options.title, size: FILES_SIZE }, async (host) => {
      const { world } = host.page;
      const [folder, places] = await Promise.all([this.startFolder(wish.folder), this.places()]);
      const plain = { unasked: false, name: "", create: false, several: false, hidden: false, filter: null };
      // Later parts win: the wish over the defaults, and the folder that was checked over the
      // wished one. A key that is present in the wish but undefined would also hide its default,
      // so the callers above fill in theirs.
      const request = { ...plain, ...wish, folder, places };
      // The file system is open to a window only while its dialog is.
      const stop = world.on("question", ({ id, question, folder, typed }) => {
        // The question's `id` goes back with the answer, as several questions may be under way at
        // once.
        const reply = async () => world.tell("reply", id, await this.questions[question](folder, typed));
        reply().catch(logAs("Failed to answer a file dialog"));
      });
      const paths = await world.call("files", request, host !== window).finally(stop);
      // Remembers the parent even of a chosen folder: after `/a/b` the next dialog starts in `/a`.
      // An empty answer leaves the memory as it was.
      if (paths[0]) this.lastFolder = dirname(paths[0]);
      return paths;
    });
  }

  /** Null when the window closes, or its page is replaced, before the answer. */
  private async show<Answer>(
    window: AppWindow | null,
    alone: { title: string; size: Size },
    draw: (host: ShellWindow) => Promise<Answer>,
  ): Promise<Answer | null> {
    try {
      // The `await` matters here and below: without it a rejection would pass by the `catch`, and
      // a closed window would fail the caller instead of giving null.
      if (window instanceof ShellWindow) return await this.inTurn(window, () => draw(window));
      const host = await this.options.openWindow(alone.title, alone.size);
      // A window opened for one dialog waits in no queue, and is destroyed whether the drawing
      // succeeds or fails.
      return await draw(host).finally(() => host.destroy());
    } catch (error) {
      if (error instanceof GoneError) return null;
      throw error;
    }
  }

  private inTurn<Answer>(window: ShellWindow, draw: () => Promise<Answer>): Promise<Answer> {
    const turn = this.turns.get(window) ?? new TaskQueue();
    this.turns.set(window, turn);
    // The window is brought forward inside the turn, so a dialog that still waits does not raise
    // it early.
    return turn.run(() => {
      // A question must not wait where nobody can see it.
      if (window.isMinimized()) window.restore();
      if (!window.isFocused()) window.show();
      return draw();
    });
  }

  /**
   * The wished folder comes first, then the last one used, then the documents. Home is the last
   * resort and is returned without a check.
   */
  private async startFolder(given: string | undefined): Promise<string> {
    const { folder } = this.options.platform;
    for (const candidate of [given, this.lastFolder, folder("documents")])
      if (candidate && (await isFolder(candidate))) return candidate;
    return folder("home");
  }

  private async places(): Promise<Place[]> {
    const { platform } = this.options;
    const texts = this.options.texts();
    const own = (["home", "documents", "downloads"] as const).map((kind) => ({
      kind,
      name: texts[kind],
      path: platform.folder(kind),
    }));
    const drives = platform
      .drives()
      .map((path): Place => ({ kind: "drive", name: path === "/" ? texts.computer : path, path }));
    const places: Place[] = [];
    // The first place with a path keeps it: if documents were the same folder as home, just "home"
    // would be listed. Places that do not exist or do not answer are left out.
    for (const place of [...own, ...drives])
      if (!places.some(({ path }) => path === place.path) && (await isFolder(place.path))) places.push(place);
    return places;
  }
}
