// Runs in the shell's isolated world of every page and frame, before the page's own scripts.
import { deferred } from "../deferred";
import { DEFAULT_TEXTS, type ShellTexts } from "../texts";
import type { WorldCalls } from "../world-messages";
import { messageBox } from "./dialog";
import { fileDialog } from "./file-dialog";
import { guardFrame, guardLinks } from "./guards";
import { holdKeys } from "./keys";
import { catchModalKeys, layer } from "./layer";
import { reply, tell } from "./main-process";
import { MenuBar, popup } from "./menus";
import { askForSite, withdrawQuestion } from "./site-dialog";
import { serveViews } from "./views";

function followPointer(): void {
  addEventListener("pointerdown", ({ screenX: x, screenY: y }) => tell({ kind: "pointer", at: { x, y } }), true);
  addEventListener(
    "keydown",
    ({ key }) => {
      const at = { x: screenX + outerWidth / 2, y: screenY + outerHeight / 2 };
      if (key === "Enter" || key === " ") tell({ kind: "pointer", at }); // the keys that press a button
    },
    true,
  );
}

async function drawn(height: number): Promise<void> {
  const frame = () => new Promise(requestAnimationFrame);
  // No event tells of it, since the page has had its size all along; and a window manager may refuse.
  for (let count = 0; count < 60 && outerHeight < height / 2; count++) await frame();
  // A frame reaches the screen while the next one is made.
  for (let count = 0; count < 3; count++) await frame();
}

function serveMainFrame(): void {
  const parsed = deferred();
  // Whoever listens first can keep a key from the others.
  catchModalKeys();
  const views = serveViews();
  const passKey = holdKeys();
  guardLinks();
  followPointer();
  const bar = new MenuBar();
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
    hasFocus: () => document.hasFocus(),
    drawn,
    announceFocus: (focused) => void dispatchEvent(new FocusEvent(focused ? "focus" : "blur")),
    popup: (...wish) => parsed.promise.then(() => popup(...wish)),
    message: (options, alone) => parsed.promise.then(() => messageBox(options, alone)),
    files: (request, alone) => parsed.promise.then(() => fileDialog(request, texts, alone)),
    reply,
    passKey,
    ...views,
    showView: (...wish) => void parsed.promise.then(() => views.showView(...wish)),
    removeView: (view) => void parsed.promise.then(() => views.removeView(view)),
    drawView: (...frame) => parsed.promise.then(() => views.drawView(...frame)),
    askForSite,
    withdrawQuestion,
  };
  Object.assign(globalThis, { shellWorld, shellRoot: layer });
  tell({ kind: "hello" });
}

// The menu bar's keys come before the guard, which takes all that are left.
if (window === window.top) serveMainFrame();
guardFrame();
for (const type of ["focus", "blur"])
  addEventListener(type, ({ isTrusted }) => isTrusted && tell({ kind: "focus-moved" }));
