// The helper: an extension without any logic, in whose worker the shell makes the browser's own calls for windows,
// zoom, notifications and screens.
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { Emitter } from "../emitter";
import { GoneError } from "../failures";
import type { Session } from "./connection";

/** A public key only; it keeps the helper's id the same wherever its folder lies. */
const KEY =
  "MIIBIjANBgkqhkiG9w0BAQEFAAOCAQ8AMIIBCgKCAQEAwcwNfU6OIDIkCtF5bIrHYSjUx7g3Asq5FE3x+C8qIfUjRpN4O8wWnQ73xFF7bsNnEVV5E2WVfqi/IyGnhoOaucojvgSuwfVK6u7Xmnbdi062FoHOJOVDu6XJkEvVmgV+dF36sU5m/ZIlXfwLw3oJE+BzbQgMz7Up9gWESEYVbwS5Jl6axcJGDgFbcrGcKn5p714UZhtNLvCLht2DkA/AVPbJXQU+89vv7L/xeNa2YsnclQzt6ko1JhyStdNX9VcKnELrKt+3xNkxNedRNVXhR9P4kWCYcHcRzSgZ+jxEoIm5aF+uVpLxh9ULpK/QGgmHDU6BfuDIcT5jPqDb2LakpQIDAQAB";

export const HELPER_FILES = { worker: "shell-helper.js", page: "page.html", icon: "icon.png" };

interface HelperCalls {
  "windows.create": { id: number; tabs: [{ id: number }] };
  "windows.update": unknown;
  "windows.remove": unknown;
  "windows.getAll": { id: number; focused: boolean }[];
  "tabs.getZoom": number;
  "tabs.setZoom": unknown;
  "notifications.create": string;
  "offscreen.createDocument": unknown;
}

interface HelperEvents {
  "windows.onFocusChanged": number;
  "windows.onBoundsChanged": { id: number };
  "tabs.onZoomChange": { tabId: number; newZoomFactor: number };
  "notifications.onClicked": string;
  "notifications.onClosed": string;
  "system.display.onDisplayChanged": undefined;
}

const EVENTS: readonly (keyof HelperEvents)[] = [
  "windows.onFocusChanged",
  "windows.onBoundsChanged",
  "tabs.onZoomChange",
  "notifications.onClicked",
  "notifications.onClosed",
  "system.display.onDisplayChanged",
];

const PERMISSIONS = ["notifications", "tabs", "offscreen", "clipboardWrite", "clipboardRead", "system.display"];
/** With these, every request takes a longer way through the browser. */
const FOR_PASSWORDS = {
  permissions: [...PERMISSIONS, "webRequest", "webRequestAuthProvider"],
  host_permissions: ["<all_urls>"],
};

interface HelperOptions {
  readonly name: string;
  readonly icon: Uint8Array;
  readonly refusesPasswords: boolean;
}

export function writeHelper(folder: string, { name, icon, refusesPasswords }: HelperOptions): void {
  const manifest = {
    manifest_version: 3,
    name,
    version: "1.0",
    key: KEY,
    icons: { 128: HELPER_FILES.icon },
    ...(refusesPasswords ? FOR_PASSWORDS : { permissions: PERMISSIONS }),
    externally_connectable: {},
    background: { service_worker: HELPER_FILES.worker },
  };
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, "manifest.json"), JSON.stringify(manifest));
  writeFileSync(join(folder, HELPER_FILES.worker), "// The main process makes its calls here.\n");
  writeFileSync(join(folder, HELPER_FILES.page), "<!doctype html>\n");
  writeFileSync(join(folder, HELPER_FILES.icon), icon);
}

export class Helper extends Emitter<HelperEvents> {
  constructor(private readonly worker: Session) {
    super();
    worker.on("Runtime.bindingCalled", ({ payload }) => {
      const [event, value]: [keyof HelperEvents, HelperEvents[keyof HelperEvents]] = JSON.parse(payload);
      this.emit(event, value);
    });
  }

  async start(): Promise<void> {
    this.worker.tell("Runtime.enable");
    // The worker answers a moment before the browser has given it its calls.
    while (!(await this.worker.evaluate("Boolean(self.chrome?.windows)")))
      await new Promise((resolve) => setTimeout(resolve, 2));
    this.worker.tell("Runtime.addBinding", { name: "report" });
    await this.worker.evaluate(
      EVENTS.map(
        (event) => `chrome.${event}.addListener((value) => report(JSON.stringify(["${event}", value])));`,
      ).join(""),
    );
  }

  /**
   * A server that wants a password for an image or a script's request gets none: the browser would ask for it where
   * nobody sees that, and the page would wait for ever. The questions for documents never come this far.
   */
  async refusePasswords(): Promise<void> {
    await this.worker.evaluate(
      `chrome.webRequest.onAuthRequired.addListener((_, answer) => answer({ cancel: true }), { urls: ["<all_urls>"] }, ["asyncBlocking"])`,
    );
  }

  async call<Name extends keyof HelperCalls>(name: Name, ...values: unknown[]): Promise<HelperCalls[Name]> {
    try {
      return await this.worker.evaluate(`chrome.${name}(...${JSON.stringify(values)})`);
    } catch (error) {
      if (error instanceof Error && /No (window|tab) with id|is shutting down/.test(error.message))
        throw new GoneError(error.message);
      throw error;
    }
  }
}
