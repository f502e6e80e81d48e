// One terminal tab: a shell that the user types into, or the read-only output of a command.
import type { Terminal } from "@xterm/xterm";
import { type RefObject, useEffect, useEffectEvent, useRef, useState } from "react";
import { itemKey } from "../../../shared/channels";
import { itemById, type SessionSnapshot } from "../../../shared/session";
import { writeInPieces } from "../../../shared/terminal-emulator";
import type { TerminalTabView } from "../../../shared/terminals";
import type { ToolItem } from "../../../shared/transcript";
import { forward } from "../../forward";
import { useT } from "../../i18n";
import { request } from "../../request";
import { Button, useReport } from "../../ui";
import { PaneFoot } from "../PaneBar";
import { type PaneProps, paneChord } from "../panes";
import { connectCommand, connectShell, guardPaste, shareClipboardKeys } from "./connection";
import { openEmulator, terminalFontLoaded } from "./emulator";
import { HIDE_CURSOR, outputStep, selectionText } from "./terminal-text";
import "./Terminal.css";

interface TerminalPaneProps extends PaneProps {
  readonly tab: TerminalTabView;
  /** Beside the conversation. */
  readonly docked: boolean;
}

/**
 * The key remounts the tab when the session or tab id changes. The hooks below rely on this:
 * useEmulator connects once per mount, and useStepOutput remembers what it has already written.
 */
export function TerminalPane(props: TerminalPaneProps) {
  return <TerminalTab key={itemKey(props.sessionId, props.tab.id)} {...props} />;
}

function TerminalTab({ sessionId, snapshot, tab, docked }: TerminalPaneProps) {
  const t = useT();
  const report = useReport();
  const box = useRef<HTMLDivElement>(null);
  const emulator = useEmulator(box, sessionId, tab);
  const step = stepOf(tab, snapshot);
  const error = commandError(tab, snapshot);
  const label = t("terminal.screen", { tab: tab.name });
  const wayOut = docked ? t("terminal.wayOut", { keys: paneChord("terminal") ?? "" }) : "";
  const typing = tab.kind === "shell" && tab.status.kind === "running";
  const selection = useSelection(emulator);
  // Without a step the output stays empty and nothing is written here; a shell or background
  // command gets its text through the connection made in useEmulator.
  useStepOutput(emulator, step?.output ?? "");
  useEffect(() => {
    if (!emulator) return;
    // A shell that has stopped running keeps its screen but takes no more typing, as does a
    // command's output.
    emulator.options.disableStdin = !typing;
    emulator.textarea?.setAttribute("aria-label", label);
    emulator.textarea?.setAttribute("aria-description", wayOut);
  }, [emulator, typing, label, wayOut]);

  function sendSelection(): void {
    forward(sessionId, selection, (text) => t("terminal.selectionMessage", { tab: tab.name, text })).catch(report);
  }

  function clear(): void {
    // A shell's screen is not emptied here: connectShell clears it when the terminal stream sends
    // an event that is not data. For a command only this view is cleared, and since useStepOutput
    // still counts the old text as shown, later output is added without bringing it back.
    if (tab.kind === "shell") request("terminal.clear", { sessionId, tabId: tab.id }).catch(report);
    else emulator?.clear();
    emulator?.focus();
  }

  const note = tab.kind === "shell" ? "" : [t("terminal.readOnly"), error].filter(Boolean).join(" · ");
  return (
    <>
      <section className="terminal-screen mono" aria-label={label}>
        <div ref={box} />
      </section>
      <PaneFoot className="terminal-actions">
        <span className="gap cut faint" data-tip={note || undefined}>
          {note}
        </span>
        {step?.cut?.full && (
          <Button
            variant="quiet"
            onClick={() => request("session.openStepOutput", { sessionId, stepId: step.id }).catch(report)}
          >
            {t("step.openFull")}
          </Button>
        )}
        <Button disabled={selection === ""} onClick={sendSelection}>
          {t("terminal.sendSelection")}
        </Button>
        <Button variant="quiet" onClick={clear}>
          {t("terminal.clear")}
        </Button>
      </PaneFoot>
    </>
  );
}

/**
 * Undefined unless the tab shows a step and the snapshot holds that item as a command tool, so
 * callers can read output and cut through optional chaining.
 */
function stepOf(tab: TerminalTabView, { items }: SessionSnapshot): ToolItem | undefined {
  const item = tab.kind === "command" && tab.source.kind === "step" ? itemById(items, tab.source.id) : undefined;
  return item?.kind === "tool" && item.step.kind === "command" ? item : undefined;
}

function commandError(tab: TerminalTabView, { commands }: SessionSnapshot): string | null {
  if (tab.kind !== "command" || tab.source.kind !== "background") return null;
  return commands.find(({ id }) => id === tab.source.id)?.error ?? null;
}

/** Null until the view is open. The output comes only after the first fit, so that it wraps as it did when printed. */
function useEmulator(box: RefObject<HTMLElement | null>, sessionId: string, tab: TerminalTabView) {
  const report = useReport();
  const [emulator, setEmulator] = useState<Terminal | null>(null);
  // An effect event reads the current tab, box and report without making them dependencies of the
  // effect, which would otherwise open a second emulator when one of them changed.
  const open = useEffectEvent((closing: AbortSignal) => {
    // The font loads asynchronously, so the tab may be gone by now. An emulator opened after the
    // abort would never be disposed, because its abort listener would come too late.
    if (closing.aborted || !box.current) return;
    const opened = openEmulator(box.current, tab.kind === "shell", closing);
    guardPaste(opened);
    shareClipboardKeys(opened, report);
    opened.textarea?.setAttribute("data-pane-keyboard", "");
    const ends: (() => void)[] = [];
    if (tab.kind === "shell") ends.push(connectShell(opened, sessionId, tab.id, report));
    else opened.write(HIDE_CURSOR);
    if (tab.kind === "command" && tab.source.kind === "background") {
      ends.push(connectCommand(opened, sessionId, tab.source.id, report));
    }
    // Abort listeners run in the order they were added, so the disposal registered in openEmulator
    // comes before these ends.
    for (const end of ends) closing.addEventListener("abort", end);
    // The state change renders again with an emulator, and only then do the effects for typing,
    // selection and step output start to act on it.
    setEmulator(opened);
  });
  const fail = useEffectEvent(report);
  useEffect(() => {
    const closing = new AbortController();
    terminalFontLoaded()
      .then(() => open(closing.signal))
      .catch((error: unknown) => fail(error));
    return () => closing.abort();
  }, []);
  return emulator;
}

function useSelection(emulator: Terminal | null): string {
  const [selection, setSelection] = useState("");
  useEffect(() => {
    // The text is trimmed before it is stored, so selecting nothing but blanks gives an empty
    // string and leaves the send button disabled.
    const listening = emulator?.onSelectionChange(() => setSelection(selectionText(emulator.getSelection())));
    return () => listening?.dispose();
  }, [emulator]);
  return selection;
}

function useStepOutput(emulator: Terminal | null, output: string): void {
  // What the emulator has been given so far. With "a\n" shown and "a\nb\n" arriving, only "b\n" is
  // written. While the emulator is null this stays empty, so the first write after opening carries
  // the whole output.
  const shown = useRef("");
  useEffect(() => {
    if (!emulator || output === shown.current) return;
    writeInPieces(emulator, outputStep(shown.current, output));
    shown.current = output;
  }, [emulator, output]);
}
