// What differs between the operating systems.
import type { Bitmap } from "../hidden-page";
import type { FolderName, LoginItem, MenuItem } from "../types";

export interface PlatformSetting {
  readonly name: string;
  readonly title: string;
  readonly appId: string;
  readonly environment: NodeJS.ProcessEnv;
  /** The program and arguments that start the app. */
  readonly command: readonly string[];
}

export interface NoticeWish {
  readonly title: string;
  readonly body: string;
  /** The word on the button that some desktops draw for a click. */
  readonly action: string;
  readonly icon: () => Promise<Bitmap>;
  tell(event: "clicked" | "closed"): void;
}

export interface TrayWish {
  readonly tooltip: string;
  readonly images: () => Promise<Bitmap[]>;
  activate(): void;
  run(item: MenuItem): void;
}

export interface PlatformTray {
  setMenu(items: readonly MenuItem[]): void;
  destroy(): void;
}

/** The system's own side of one of the engine's windows. Nothing happens to one that was not found. */
export interface SystemWindow {
  /** What stands wherever the engine has not drawn yet. */
  setBackground(background: string): void;
  /** Lets it into the task bar. */
  list(): void;
  /** It has closed. */
  forget(): void;
}

export interface SystemWindows {
  /** The engine's next window. */
  expect(background: string): SystemWindow;
}

export interface Platform {
  readonly hasDisplay: boolean;
  /** What "CmdOrCtrl" means. */
  readonly commandKey: "control" | "meta";
  /** False where the page has buttons of its own for the application menu. */
  readonly drawsMenuBar: boolean;
  /** The system's Quit reaches the browser instead of the app. */
  readonly quitsWithEngine: boolean;
  /** Where a browser may be, best first. */
  browsers(): string[];
  folder(name: FolderName): string;
  drives(): string[];
  languages(): string[];
  lockSocket(name: string): string;
  /** An address or an absolute path, with its default program. Fails with a sentence. */
  open(target: string): Promise<void>;
  reveal(path: string): Promise<void>;
  trash(path: string): Promise<void>;
  readonly loginItem: LoginItem;
  /** False, or absent: the engine has to show it. */
  notify?(notice: NoticeWish): Promise<boolean>;
  /** Absent: the shell has no tray on this system. */
  createTray?(tray: TrayWish): PlatformTray;
  /** Absent: windows are only what the engine makes of them. */
  watchWindows?(): SystemWindows;
  close?(): void;
}
