// Runs in the shell's isolated world of every page and frame, before the page's own scripts.
import { deferred } from "../deferred";
import { DEFAULT_TEXTS, type ShellTexts } from "../texts";
import type { WorldCalls } from "../world-messages";
import { messageBox } from "./dialog";
import { fileDialog } from "./file-dialog";
import { guardFrame, guardLinks } from "./guards";
import { catchModalKeys, layer } from "./layer";
import { reply, tell } from "./main-process";
import { MenuBar, popup } from "./menus";

function serveMainFrame(): void {
  catchModalKeys();
  guardLinks();
  const bar = new MenuBar();
  const parsed = deferred();
  let texts: ShellTexts = DEFAULT_TEXTS;
  document.addEventListener("readystatechange", () => parsed.resolve(), { once: true });

  const shellWorld: WorldCalls = {
    setState(state) {
      texts = state.texts;
      void parsed.promise.then(() => {
        document.title ||= state.title; // the window would show the address instead
        bar.show(state);
      });
    },
    announceFocus: (focused) => void dispatchEvent(new FocusEvent(focused ? "focus" : "blur")),
    popup: (entries, at) => parsed.promise.then(() => popup(entries, at)),
    message: (options, alone) => parsed.promise.then(() => messageBox(options, alone)),
    files: (request, alone) => parsed.promise.then(() => fileDialog(request, texts, alone)),
    reply,
  };
  Object.assign(globalThis, { shellWorld, shellRoot: layer });
  tell({ kind: "hello" });
}

// The menu bar's keys come before the guard, which takes all that are left.
if (window === window.top) serveMainFrame();
guardFrame();
