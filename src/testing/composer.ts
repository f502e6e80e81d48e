// The message box and the docks over it, as a user reaches them.
import type { RunningApp } from "./open-app";

export const BOX = ".message-box textarea";
/** That has shown for long enough to take an answer. */
export const DOCK = ".decision-area:not([data-fresh]) .dock";
export const IDLE = ".bar-send";
export const SUGGESTIONS = ".completion-list [role=option]";

export function inDock(label: string | RegExp) {
  return { label, within: DOCK };
}

export function inMenu(text: string | RegExp) {
  return { text, within: "[role=menu]" };
}

export async function say({ page }: Pick<RunningApp, "page">, text: string, chord = "Enter"): Promise<void> {
  await page.click(BOX);
  await page.insertText(text);
  await page.press(chord);
}

/** Starts a session from the new-session page, and waits until it shows with its first message answered. */
export async function startSession(app: RunningApp, text = "Hello"): Promise<void> {
  app.server.reply("At your service.");
  await say(app, text);
  await app.page.see({ text: "At your service." });
  await app.page.see(IDLE);
}

/** Enter as an input method sends it to accept the word that is being composed. */
export async function acceptComposed({ page }: RunningApp, unfinished: string, word: string): Promise<void> {
  await page.compose(unfinished);
  await page.send("Input.dispatchKeyEvent", { type: "rawKeyDown", key: "Enter", windowsVirtualKeyCode: 229 });
  await page.insertText(word);
}

export function inTranscript(text: string | RegExp) {
  return { text, within: ".transcript" };
}
