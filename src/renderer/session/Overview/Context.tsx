// How full the model's context is, and what the session has cost.
import { memo } from "react";
import type { SessionUsage } from "../../../shared/session-details";
import { useT } from "../../i18n";
import { cacheWarmingText, contextText, usd } from "../../models/model-text";
import { request } from "../../request";
import { useNow } from "../../time";
import { Ring, useReport } from "../../ui";
import { Said, Section, SectionLink } from "./Section";
import type { InSession } from "./Work";

/**
 * Until there is usage, the ring is left out and a short note stands in for the costs, which also
 * withholds the link for compacting.
 */
export const Context = memo(function Context({ sessionId, usage }: InSession & { usage: SessionUsage | null }) {
  const t = useT();
  return (
    <Section title={t("overview.context")} side={usage && <ContextUse usage={usage} />}>
      {usage ? <Costs usage={usage} sessionId={sessionId} /> : <Said>{t("overview.noUsage")}</Said>}
    </Section>
  );
});

function ContextUse({ usage: { contextTokens, contextWindow } }: { usage: SessionUsage }) {
  const t = useT();
  // Guards the division below, which would give NaN or Infinity for a window of zero.
  if (contextWindow <= 0) return null;
  const window = contextText(contextWindow);
  // 50,000 tokens in a window of 200,000 give 25, and 210,000 would give 105 but are capped at
  // 100. An unknown count stays null, so the text can say so instead of claiming 0%, while the
  // ring is drawn empty.
  const percent = contextTokens === null ? null : Math.min(100, Math.round((contextTokens / contextWindow) * 100));
  return (
    <>
      <Ring value={(percent ?? 0) / 100} />
      <span className="fig">
        {percent === null ? t("overview.contextUnknown", { window }) : t("overview.contextUse", { window, percent })}
      </span>
    </>
  );
}

function Costs({ sessionId, usage }: InSession & { usage: SessionUsage }) {
  const t = useT();
  const report = useReport();
  // `cacheHits` is already a percentage: 87.6 is shown as 88%. When it is null, both the label and
  // the figure leave it out.
  const { cost, cacheHits, cacheWarming, compactAt } = usage;
  // The clock is needed only while a warming is scheduled, as nothing else here depends on the
  // time.
  const now = useNow(cacheWarming.state.kind === "scheduled");
  const compact = () => request("session.compact", { sessionId, instructions: null }).catch(report);
  return (
    <>
      <Said>
        {t(cacheHits === null ? "overview.cost" : "overview.costHits")}{" "}
        <span className="num dim">
          {usd(cost)}
          {cacheHits !== null && ` · ${Math.round(cacheHits)}%`}
        </span>
      </Said>
      <Said>{cacheWarmingText(cacheWarming, now, t)}</Said>
      <Said>
        {compactAt === null
          ? t("overview.autoCompactOff")
          : t("overview.autoCompactAt", { tokens: contextText(compactAt) })}{" "}
        <SectionLink onClick={compact}>{t("overview.compactNow")}</SectionLink>
      </Said>
    </>
  );
}
