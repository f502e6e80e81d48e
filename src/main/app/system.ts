// What the handlers and services ask of the user's desktop.
import { join } from "node:path";
import type { ModelRuntime } from "@tolvan-ai/ai";
import { type Maker, startOf } from "@tolvan-ai/base";
import type { AppWindow, Shell } from "desktop-shell";

/** A cancelled dialog gives null. */
interface SystemDialogs {
  pickFolder(window: AppWindow): Promise<string | null>;
  saveFile(window: AppWindow, name: string): Promise<string | null>;
  /** `kind` names these files in the dialog. */
  openSessionFile(window: AppWindow, kind: string): Promise<string | null>;
  pickKeyFile(window: AppWindow, folder: string): Promise<string | null>;
  confirm(window: AppWindow, question: Question): Promise<boolean>;
}

interface Question {
  readonly message: string;
  readonly detail: string;
  readonly yes: string;
  readonly no: string;
}

export interface System {
  readonly dialogs: SystemDialogs;
  /** The folder of sessions started without a project. */
  readonly defaultFolder: string;
  /** Opens a web address in the user's browser; any other address is dropped. */
  openIfWeb(address: string): void;
  /** Opens a file or folder in the system's app for it; fails with the system's reason. */
  openPath(path: string): Promise<void>;
  reveal(path: string): void;
  trash(path: string): Promise<void>;
  copy(text: string): Promise<void>;
  /** False: the system cannot read this image. */
  copyImage(image: { readonly mimeType: string; readonly data: string }): Promise<boolean>;
}

export interface StartOptions {
  /** The file of the window bridge script. */
  readonly bridge: string;
  /** Other addresses than the maker's own. */
  readonly maker?: Maker | undefined;
  /** Adds providers of the embedding program to the catalog's and every session's model runtime. */
  readonly registerProviders?: ((runtime: ModelRuntime) => void) | undefined;
}

export function systemOf(shell: Shell): System {
  return {
    dialogs: {
      pickFolder: (window) => shell.dialogs.pickFolder(window, { create: true }),
      saveFile: (window, path) => shell.dialogs.saveFile(window, { path }),
      openSessionFile: (window, name) => shell.dialogs.pickFile(window, { filter: { name, extensions: ["jsonl"] } }),
      pickKeyFile: (window, folder) => shell.dialogs.pickFile(window, { folder, hidden: true }),
      async confirm(window, { yes, no, ...texts }) {
        const options = { title: "Tolvan", ...texts, buttons: [yes, no], cancel: 1 };
        return (await shell.dialogs.message(window, options)) === 0;
      },
    },
    defaultFolder: join(shell.folder("documents"), "Tolvan"),
    openIfWeb(address) {
      if (/^https?:\/\//.test(address)) shell.openExternal(address);
    },
    async openPath(path) {
      const failure = await shell.openPath(path);
      if (failure) throw new Error(failure);
    },
    reveal: (path) => shell.reveal(path),
    trash: (path) => shell.trash(path),
    copy: (text) => shell.clipboard.writeText(text),
    copyImage: ({ mimeType, data }) => shell.clipboard.writeImage(Buffer.from(data, "base64"), mimeType),
  };
}

const IMAGE_EXTENSIONS = new Map([
  ["image/jpeg", "jpg"],
  ["image/gif", "gif"],
  ["image/webp", "webp"],
  ["image/svg+xml", "svg"],
]);

export function imageExtension(mimeType: string): string {
  return IMAGE_EXTENSIONS.get(mimeType) ?? "png";
}

/** A session's title as a file name that every platform takes. */
export function fileName(title: string): string {
  return startOf(title.replace(/[\\/:*?"<>|\n\r\t]+/g, "-"), 80) || "session";
}
