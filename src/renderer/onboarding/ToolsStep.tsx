// The setup's last step: the programs that sessions run.
import { Check } from "lucide-react";
import { useCallback, useEffect, useState } from "react";
import type { StringKey } from "../../shared/strings";
import type { ToolCheck } from "../../shared/support";
import { useT } from "../i18n";
import { request } from "../request";
import { toolText } from "../support/tool-text";
import { Badge, Busy, Button, Dot, Lines, Mark, useReport } from "../ui";
import { StepFrame } from "./StepFrame";
import "./ToolsStep.css";

/** What a missing tool is for. */
const TOOL_USES: Partial<Record<ToolCheck["tool"], StringKey>> = {
  pdftotext: "tools.pdftotextUse",
  gh: "tools.ghUse",
};

/**
 * The frame gets neither `ready` nor `work`, so a missing tool or a check that still runs does not
 * hold up the end of the setup.
 */
export function ToolsStep() {
  const t = useT();
  const report = useReport();
  /** Null while a check runs. */
  const [checks, setChecks] = useState<readonly ToolCheck[] | null>(null);
  // Clearing the list first shows the busy line and makes the button do nothing, so a second click
  // starts no second check. A failure sets an empty list rather than null; otherwise the busy line
  // would stay and the button could not try again. `useCallback` matters because the effect below
  // depends on this function: a new one on each render would start check after check.
  const check = useCallback(() => {
    setChecks(null);
    request("onboarding.tools", {}).then(setChecks, (failure: unknown) => {
      setChecks([]);
      report(failure);
    });
  }, [report]);
  useEffect(check, [check]);

  return (
    <StepFrame title={t("onboarding.toolsTitle")} body={t("onboarding.toolsBody")}>
      <Lines className="tools-step" role={checks ? "list" : "group"} aria-label={t("onboarding.tools")}>
        {checks?.map((one) => <ToolRow key={one.tool} check={one} />) ?? <Busy>{t("tools.checking")}</Busy>}
      </Lines>
      <Button aria-disabled={!checks} onClick={() => checks && check()}>
        {t("tools.checkAgain")}
      </Button>
    </StepFrame>
  );
}

/**
 * A tool that is optional, found or unneeded is no trouble. A missing `gh` marked optional gets a
 * hollow dot and the dim text on its use; one not optional gets the same text in the error colour.
 */
function ToolRow({ check: { tool, name, optional, state } }: { check: ToolCheck }) {
  const t = useT();
  // False or undefined, when the tool is not missing or has no entry in `TOOL_USES`, makes the row
  // fall back to `toolText`.
  const use = state.kind === "missing" && TOOL_USES[tool];
  const trouble = !optional && state.kind !== "found" && state.kind !== "unneeded";
  return (
    // biome-ignore lint/a11y/useSemanticElements: `Lines` is no ul
    <div role="listitem">
      <Mark>{state.kind === "found" ? <Check className="ok" /> : <Dot tone={trouble ? "err" : "hollow"} />}</Mark>
      <b>{name ?? t(`tools.${tool}`)}</b>
      {optional && <Badge>{t("tools.optional")}</Badge>}
      <span className={trouble ? "gap cut small err" : "gap cut small dim"}>{use ? t(use) : toolText(state, t)}</span>
    </div>
  );
}
