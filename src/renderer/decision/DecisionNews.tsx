// Tells a screen reader of a question that did not take the keyboard: the user is in a pane, or in the middle of a sentence.
import { useEffect, useState } from "react";
import type { Decision } from "../../shared/session";
import { useT } from "../i18n";

/** Stays on the page, since only what changes in it is read out. */
export function DecisionNews({ decision }: { decision: Decision | undefined }) {
  const t = useT();
  const id = decision?.id;
  const [unheard, setUnheard] = useState<string>();
  // Where the focus went to the question, its name has been read out.
  useEffect(() => setUnheard(document.activeElement?.closest(".decision-area") ? undefined : id), [id]);
  return (
    <div className="spoken" role="status">
      {decision && unheard === id && (
        <p key={id}>{t(decision.kind === "questions" ? "notify.question" : "notify.approval")}</p>
      )}
    </div>
  );
}
