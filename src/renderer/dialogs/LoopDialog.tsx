/*
 * Collects a prompt and a schedule for a loop in a session and sends them off. The schedule is
 * built anew on each render from the pacing, count and unit, and the same value decides whether
 * the start button works, feeds the note that foretells the runs, and goes into the request.
 */
import { Timer } from "lucide-react";
import { useId, useState } from "react";
import type { LoopsState } from "../../shared/goal";
import { canStartLoop, LOOP_UNITS, type LoopSchedule, type LoopUnit } from "../../shared/loops";
import { usePasted } from "../composer/pasted";
import { useT } from "../i18n";
import { request } from "../request";
import { Dialog, DialogButtons, Field, FieldGroup, Input, Note, Radio, Select, TextArea, useReport } from "../ui";
import { scheduleNote } from "./schedule-note";
import "./LoopDialog.css";

const MAX_PROMPT = 10_000;

interface LoopDialogProps {
  readonly sessionId: string;
  /**
   * Narrowed to the "on" state, so a caller must have checked that loops are on. The note reads
   * maxAgeDays from it.
   */
  readonly loops: Extract<LoopsState, { kind: "on" }>;
  readonly onClose: () => void;
}

export function LoopDialog({ sessionId, loops, onClose }: LoopDialogProps) {
  const t = useT();
  const report = useReport();
  // Shared by the three radios, which makes the browser treat them as one group; useId keeps it
  // apart from other groups on the page.
  const name = useId();
  // Kept while "autonomous" shows an empty, disabled field, so the text is back when another
  // pacing is chosen.
  const [prompt, setPrompt] = useState("");
  const { onPaste, said } = usePasted();
  // Focusing the count or unit field also sets this to "every", so nobody edits an interval that
  // is not selected.
  const [pacing, setPacing] = useState<LoopSchedule["kind"]>("every");
  // Held as text so that the field can be empty while typing. Number("") gives 0, which the note
  // then calls an invalid interval.
  const [count, setCount] = useState("10");
  const [unit, setUnit] = useState<LoopUnit>("minutes");
  // Count and unit belong to "every" alone; the other two kinds carry nothing but their kind.
  const schedule: LoopSchedule = pacing === "every" ? { kind: pacing, count: Number(count), unit } : { kind: pacing };
  const choice = (kind: LoopSchedule["kind"]) => ({ name, checked: pacing === kind, onValue: () => setPacing(kind) });

  function start(): void {
    // Not awaited: the dialog is gone before the answer, and a failure shows through report only.
    request("session.loop", { sessionId, prompt, schedule, ...said(prompt) }).catch(report);
    onClose();
  }

  return (
    <Dialog
      wide
      title={t("loop.title")}
      subtitle={t("loop.subtitle")}
      footer={<DialogButtons submit={t("loop.start")} disabled={!canStartLoop(prompt, schedule)} onCancel={onClose} />}
      onSubmit={start}
      onClose={onClose}
    >
      <Field label={t("loop.prompt")} help={t("loop.promptHelp")}>
        <TextArea
          rows={3}
          maxLength={MAX_PROMPT}
          data-autofocus
          disabled={pacing === "autonomous"}
          value={pacing === "autonomous" ? "" : prompt}
          onValue={setPrompt}
          onPaste={onPaste}
        />
      </Field>
      <FieldGroup label={t("loop.schedule")} className="loop-dialog-schedule">
        <div className="loop-dialog-every">
          <Radio {...choice("every")} label={t("loop.every")} />
          <Input
            type="number"
            min={1}
            aria-label={t("loop.interval")}
            value={count}
            onValue={setCount}
            onFocus={() => setPacing("every")}
          />
          <Select
            aria-label={t("loop.unit")}
            value={unit}
            options={LOOP_UNITS.map((value) => ({ value, label: t(`loop.${value}`) }))}
            onValue={setUnit}
            onFocus={() => setPacing("every")}
          />
        </div>
        <Radio {...choice("self-paced")} label={t("loop.selfPaced")} help={t("loop.selfPacedHelp")} />
        <Radio {...choice("autonomous")} label={t("loop.autonomous")} help={t("loop.autonomousHelp")} />
      </FieldGroup>
      <Note className="loop-dialog-note" mark={<Timer className="faint" />}>
        {scheduleNote(schedule, loops.maxAgeDays, Date.now(), t)}
      </Note>
      <p className="help">{t("loop.notice")}</p>
    </Dialog>
  );
}
