// The desktop around the windows: opening and revealing, notices, the tray.
import { access } from "node:fs/promises";
import { resolve } from "node:path";
import { errorMessage } from "@tolvan-ai/base";
import { Emitter } from "./emitter";
import { type Engine, HELPER_FILES } from "./engine";
import { logAs } from "./failures";
import type { Bitmap, HiddenPage } from "./hidden-page";
import type { Platform } from "./platform";
import type { ShellTexts } from "./texts";
import type { MenuItem, Notice, Notifications, Tray, TrayOptions } from "./types";

interface DesktopOptions {
  readonly platform: Platform;
  readonly display: boolean;
  readonly icon: Uint8Array;
  readonly hiddenPage: HiddenPage;
  engine(): Promise<Engine>;
  texts(): ShellTexts;
  run(item: MenuItem): void;
}

type NoticeEvent = "clicked" | "closed";

interface NoticeText {
  readonly title: string;
  readonly body: string;
}

export interface OpenTray extends Tray {
  items: readonly MenuItem[];
  activate(): void;
}

export class Desktop implements Notifications {
  /** Without a display nothing reaches the desktop; what was asked is kept here instead. */
  readonly unseen = {
    addresses: [] as string[],
    paths: [] as string[],
    revealed: [] as string[],
    notices: [] as (NoticeText & { click(): void })[],
  };
  readonly trays = new Set<OpenTray>();
  private icon: Bitmap | undefined;

  constructor(private readonly options: DesktopOptions) {}

  /**
   * Without a display the address is recorded as given, malformed or not, since the check of its
   * form comes after. `URL.canParse` tolerates spaces around an address, so they are trimmed
   * before the platform gets it.
   */
  openExternal(address: string): void {
    if (!this.options.display) this.unseen.addresses.push(address);
    // Anything else could be taken for an option, or for a file to run.
    else if (URL.canParse(address))
      this.options.platform.open(address.trim()).catch(logAs("Failed to open an address"));
    else console.error("Failed to open an address: it is malformed.");
  }

  /**
   * Resolves to an empty string on success and to a message on failure. A missing path and a
   * failed opening both end as text, so callers must look at the result and not wait for a
   * rejection. The existence check also applies without a display.
   */
  async openPath(path: string): Promise<string> {
    try {
      await access(path);
    } catch {
      return `${path} does not exist.`;
    }
    if (this.options.display) return this.options.platform.open(resolve(path)).then(() => "", errorMessage);
    this.unseen.paths.push(path);
    return "";
  }

  reveal(path: string): void {
    if (this.options.display) this.options.platform.reveal(resolve(path)).catch(logAs(`Failed to reveal ${path}`));
    else this.unseen.revealed.push(path);
  }

  supported(): boolean {
    return this.options.display;
  }

  /**
   * Returns at once, before the desktop has taken the notice, so a failure reaches the log and not
   * the caller. Without a display, `click` in the kept entry plays the user's click.
   */
  show({ title, body }: NoticeText): Notice {
    const notice = new Emitter<Record<NoticeEvent, undefined>>();
    const tell = (event: NoticeEvent) => notice.emit(event, undefined);
    if (this.options.display) this.notify({ title, body }, tell).catch(logAs("Failed to show a notification"));
    else this.unseen.notices.push({ title, body, click: () => tell("clicked") });
    return notice;
  }

  createTray({ images, tooltip, onClick }: TrayOptions): Tray {
    const { platform, display, hiddenPage, run } = this.options;
    // Without `onClick` an empty item is still handed to `run`, which then decides what a plain
    // click does.
    const activate = () => run(onClick ? { click: onClick } : {});
    const decode = () => Promise.all(images.map(({ png }) => hiddenPage.decode(png)));
    // Stays undefined without a display or on a platform that has no trays. The tray object below
    // works all the same and keeps its items.
    const shown = display ? platform.createTray?.({ tooltip, images: decode, activate, run }) : undefined;
    const tray: OpenTray = {
      items: [],
      activate,
      setMenu: (items) => {
        // Membership in `trays` marks a tray as alive: a menu set after `destroy` is dropped, and
        // a second `destroy` finds nothing to delete.
        if (!this.trays.has(tray)) return;
        tray.items = items;
        shown?.setMenu(items);
      },
      destroy: () => {
        if (this.trays.delete(tray)) shown?.destroy();
      },
    };
    this.trays.add(tray);
    return tray;
  }

  close(): void {
    // Each `destroy` removes its tray from the set during the loop. A JavaScript set allows that
    // without skipping the rest.
    for (const tray of this.trays) tray.destroy();
    this.options.platform.close?.();
  }

  /**
   * Tries the platform first. Where that has no `notify`, or it gives a falsy result, the engine's
   * helper shows the notice instead.
   */
  private async notify(text: NoticeText, tell: (event: NoticeEvent) => void): Promise<void> {
    const { platform, hiddenPage, texts, engine } = this.options;
    // Passed on as a function, so the icon is decoded when the notifier asks for it, and the
    // result is kept for later notices.
    const icon = async () => (this.icon ??= await hiddenPage.decode(this.options.icon));
    if (await platform.notify?.({ ...text, action: texts().open, icon, tell })) return;

    const helper = await (await engine()).helper;
    const wish = { type: "basic", iconUrl: HELPER_FILES.icon, title: text.title, message: text.body };
    const id = await helper.call("notifications.create", wish);
    // The helper reports clicks on any notice, hence the comparison of ids. This listener stays
    // after a click and goes when the notice closes, together with the one for closing.
    const stopClicks = helper.on("notifications.onClicked", (clicked) => clicked === id && tell("clicked"));
    const stop = helper.on("notifications.onClosed", (closed) => {
      if (closed !== id) return;
      stopClicks();
      stop();
      tell("closed");
    });
  }
}
