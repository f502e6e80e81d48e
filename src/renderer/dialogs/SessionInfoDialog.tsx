/*
 * Shows where a session is stored, how many messages and tokens it has and what it has cost. The
 * details are loaded when the dialog opens; until then it has a substitute title and no figures.
 * Figures derives sums and shares from the raw counts and lays them out with Table and Line. If
 * the details tell of cache warming, a line about it appears with a way to its settings.
 */
import { type ReactNode, useCallback } from "react";
import { TENTHS } from "../../shared/figures";
import type { SessionDetails } from "../../shared/session-details";
import { useActions } from "../actions";
import { useT } from "../i18n";
import { cacheWarmingText, usd } from "../models/model-text";
import { request } from "../request";
import { Beside, Button, Dialog, useCopy } from "../ui";
import { useAnswer } from "./use-answer";
import "./SessionInfoDialog.css";

export function SessionInfoDialog({ sessionId, onClose }: { sessionId: string; onClose: () => void }) {
  const t = useT();
  const { navigate } = useActions();
  const { copy, copied } = useCopy();
  // Memoized by session, so that useAnswer gets the same loader on every render.
  const load = useCallback(() => request("session.details", { sessionId }), [sessionId]);
  const details = useAnswer(load, onClose);

  function changeWarming(): void {
    // Closes first, so the dialog does not remain over the settings page.
    onClose();
    navigate({ kind: "settings", page: "models" });
  }

  const footer = (
    <>
      <Button onClick={() => copy(sessionId)}>{t(copied ? "actions.copied" : "info.copyId")}</Button>
      <Button variant="strong" data-autofocus onClick={onClose}>
        {t("common.close")}
      </Button>
    </>
  );
  return (
    <Dialog wide title={details?.title ?? t("session.untitled")} footer={footer} onClose={onClose}>
      {details && <Figures {...details} />}
      {details?.cacheWarming && (
        <Beside>
          <p className="gap small dim">{cacheWarmingText(details.cacheWarming, Date.now(), t)}</p>

          <Button variant="quiet" onClick={changeWarming}>
            {t("info.change")}
          </Button>
        </Beside>
      )}
    </Dialog>
  );
}

function Figures({ file, messages, tokens, costs, toolsCost }: SessionDetails) {
  const t = useT();
  // Tokens written to the cache were not read from it, so they count as uncached. Input 2,000 and
  // cacheWrite 3,000 give 5,000; with cacheRead 15,000 the whole input is 20,000 and the cached
  // share 75%.
  const uncached = tokens.input + tokens.cacheWrite;
  const input = uncached + tokens.cacheRead;
  // Without any input the share is left out, as 0 / 0 would print NaN%.
  const share = input > 0 ? ` · ${Math.round((tokens.cacheRead / input) * 100)}%` : "";
  // The sum starts from toolsCost, so the total includes it: 0.20 and 0.05 for two models plus
  // 0.01 for tools make 0.26. The line for tools itself shows only above 0.
  const total = costs.reduce((sum, { cost }) => sum + cost, toolsCost);
  return (
    <>
      <p className="small dim">
        {t("info.file")} <code>{file ?? t("info.notSaved")}</code>
        <br />
        {t(messages.toolCalls === 1 ? "info.messagesOneCall" : "info.messages", {
          total: messages.total,
          user: messages.user,
          assistant: messages.assistant,
          tools: messages.toolCalls,
        })}
      </p>
      <div className="session-info-dialog-tables">
        <Table caption={t("info.tokens")}>
          <Line name={t("info.cached")} value={tokenCount(tokens.cacheRead) + share} />
          <Line name={t("info.uncached")} value={tokenCount(uncached)} />
          <Line name={t("info.output")} value={tokenCount(tokens.output)} />
        </Table>
        <Table caption={t("info.cost")}>
          {costs.map(({ model, cost }) => (
            <Line key={model} name={<code className="small">{model}</code>} value={usd(cost)} />
          ))}
          {toolsCost > 0 && <Line name={t("info.tools")} value={usd(toolsCost)} />}
          <Line name={<b>{t("info.total")}</b>} value={<b>{usd(total)}</b>} />
        </Table>
      </div>
    </>
  );
}

function Table({ caption, children }: { caption: string; children: ReactNode }) {
  return (
    <table>
      <caption>{caption}</caption>
      <tbody>{children}</tbody>
    </table>
  );
}

function Line({ name, value }: { name: ReactNode; value: ReactNode }) {
  return (
    <tr>
      <td>{name}</td>
      <td>{value}</td>
    </tr>
  );
}

/**
 * Shortens a count in steps, and the order of the tests matters, largest first. 2,500,000 becomes
 * 2.5 million through TENTHS, 12,345 becomes "12k", 1,500 goes through TENTHS as 1.5 thousand, and
 * 950 stays "950".
 */
function tokenCount(count: number): string {
  if (count >= 1_000_000) return `${TENTHS.format(count / 1_000_000)}M`;
  // From ten thousand on, whole thousands are enough; below that, rounding to them would lose too
  // much, so the next line uses TENTHS.
  if (count >= 10_000) return `${Math.round(count / 1000)}k`;
  return count >= 1000 ? `${TENTHS.format(count / 1000)}k` : String(count);
}
