// Ties an emulator's view to what its tab shows: a shell, or a background command's output.
import type { Terminal } from "@xterm/xterm";
import { itemKey } from "../../../shared/channels";
import { isReport, writeInPieces } from "../../../shared/terminal-emulator";
import type { TerminalOutputEvent } from "../../../shared/terminals";
import { isMac } from "../../keys";
import { request } from "../../request";
import { follow } from "../../stream-store";
import type { Report } from "../../ui";
import { OutputQueue } from "./output-queue";
import { clipboardKey, inputPieces, withoutKeys } from "./terminal-text";

const MAX_COLS = 1_000;
const MAX_ROWS = 500;

/** Connects an emulator to a tab's shell, both ways. Gives the function that ends the connection. */
export function connectShell(emulator: Terminal, sessionId: string, tabId: string, report: Report): () => void {
  const output = new OutputQueue(emulator);
  const input = shellInput(emulator, (typed) => {
    for (const data of inputPieces(typed)) request("terminal.write", { sessionId, tabId, data }).catch(report);
  });

  function sendSize(): void {
    const size = { cols: Math.min(emulator.cols, MAX_COLS), rows: Math.min(emulator.rows, MAX_ROWS) };
    request("terminal.resize", { sessionId, tabId, ...size }).catch(report);
  }
  sendSize();
  emulator.onResize(sendSize);
  // Another window may show the tab in another size. It must be told before the emulator reports that it has the focus.
  emulator.textarea?.addEventListener("focus", sendSize, { capture: true });

  return follow<string, TerminalOutputEvent>(
    window.tolvan.subscribe,
    "terminal",
    itemKey(sessionId, tabId),
    (update) => {
      if (update.kind === "snapshot") input.replay(update.snapshot);
      else if (update.event.kind === "data") output.write(update.event.data);
      else output.drop(() => emulator.clear());
    },
    report,
  );
}

/**
 * Programs ask a terminal questions (its kind, its colours, the cursor's place), and it answers by typing. Kept output
 * holds the old questions, whose answers would land in the prompt at every return to the tab. Only a question after
 * which nothing was printed can still be waiting.
 */
function shellInput(emulator: Terminal, send: (data: string) => void): { replay(kept: string): void } {
  let answers: { readonly data: string; readonly place: string }[] | null = null;
  const sendGathered = gatherReports(send);
  function place(): string {
    const { type, baseY, cursorY, cursorX } = emulator.buffer.active;
    return `${type} ${baseY + cursorY} ${cursorX}`;
  }
  emulator.onData((data) => (answers ? answers.push({ data, place: place() }) : sendGathered(data)));
  return {
    replay(kept) {
      answers = [];
      writeInPieces(emulator, kept);
      emulator.write("", () => {
        const end = place();
        const due = answers?.filter((answer) => answer.place === end || !isReport(answer.data)) ?? [];
        answers = null;
        for (const { data } of due) sendGathered(data);
      });
    },
  };
}

/** A text that is shown may ask the terminal thousands of questions at once. Their answers travel together. */
function gatherReports(send: (data: string) => void): (data: string) => void {
  let reports = "";
  function sendReports(): void {
    if (reports !== "") send(reports);
    reports = "";
  }
  return (data) => {
    if (isReport(data)) {
      if (reports === "") queueMicrotask(sendReports);
      reports += data;
      return;
    }
    sendReports();
    send(data);
  };
}

export function connectCommand(emulator: Terminal, sessionId: string, commandId: string, report: Report): () => void {
  const output = new OutputQueue(emulator);
  return follow<string, string>(
    window.tolvan.subscribe,
    "output",
    itemKey(sessionId, commandId),
    (update) => output.write(update.kind === "snapshot" ? update.snapshot : update.event),
    report,
  );
}

/** Takes over from the emulator, which would type all that the clipboard holds. */
export function guardPaste(emulator: Terminal): void {
  function paste(event: ClipboardEvent): void {
    event.preventDefault();
    event.stopImmediatePropagation();
    emulator.paste(withoutKeys(event.clipboardData?.getData("text/plain") ?? ""));
  }
  emulator.element?.addEventListener("paste", paste, { capture: true });
}

/** Lets the Ctrl keys copy and paste in a terminal. On macOS the clipboard has keys of its own. */
export function shareClipboardKeys(emulator: Terminal, report: Report): void {
  if (isMac()) return;
  /** Until the key that copied is let go: held down, it must not go on to interrupt. */
  let copying = false;
  emulator.attachCustomKeyEventHandler((event) => {
    const text = emulator.getSelection();
    copying &&= event.repeat;
    const meant = clipboardKey(event, text !== "" || copying);
    if (meant === "copy") event.preventDefault();
    if (meant === "copy" && text !== "") {
      request("app.copy", { text }).catch(report);
      copying = true;
      // Left standing, maybe out of sight, it would keep every further Ctrl+C from the program.
      if (!event.shiftKey) emulator.clearSelection();
    }
    // Left alone, the paste key makes the page paste into the view.
    return meant === null;
  });
}
