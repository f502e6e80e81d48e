// The row that ends a run: what can be done with the reply, what the run used, and when it was.
import { GitFork } from "lucide-react";
import { type KeyboardEvent, useId, useState } from "react";
import type { ActionsItem, RunUsageRecord } from "../../shared/transcript";
import { useActions } from "../actions";
import { useT } from "../i18n";
import { clock } from "../time";
import { CopyButton, IconButton, useAction } from "../ui";
import { forkSession } from "./fork";
import { usageLine, usageRows } from "./usage-text";
import "./MessageActions.css";

/** With more room than this above the line, the card opens upward. */
const CARD_ROOM = 300;

/**
 * An empty reply has no copy button; the fork, the usage and the time do not depend on it.
 */
export function MessageActions({ sessionId, item, reply }: { sessionId: string; item: ActionsItem; reply: string }) {
  const t = useT();
  const { openSession, report } = useActions();
  const { run } = useAction();
  // As the second argument of `then`, `report` gets only a failure of the fork itself. If
  // openSession fails, the promise that is handed to `run` rejects.
  const fork = () => forkSession({ sessionId, entryId: item.entryId, position: "at" }).then(openSession, report);
  return (
    <div className="message-actions">
      {reply && <CopyButton text={reply} label={t("actions.copyLabel")} />}
      <IconButton
        small
        label={t("actions.forkLabel")}
        data-tip={t("actions.fork")}
        icon={<GitFork />}
        onClick={() => run(fork)}
      />
      <RunUsageLine usage={item.usage} />
      <time className="fig">{clock(item.at)}</time>
    </div>
  );
}

/** The same row under the user's own message. */
export function UserActions({ text, at }: { text: string; at: number }) {
  const t = useT();
  return (
    <div className="message-actions">
      {text && <CopyButton text={text} label={t("actions.copyMessage")} />}
      <time className="fig">{clock(at)}</time>
    </div>
  );
}

/**
 * `side` holds two things at once: whether the card is open, with null for closed, and on which
 * side of the line it stands.
 */
function RunUsageLine({ usage }: { usage: RunUsageRecord }) {
  const t = useT();
  const id = useId();
  const [side, setSide] = useState<"above" | "below" | null>(null);
  const line = usageLine(usage, t);
  // This has to come after the hooks, since React needs the same hooks in the same order at each
  // render. An empty line draws neither button nor card.
  if (!line) return null;

  function show({ currentTarget }: { currentTarget: HTMLElement }): void {
    // The room is measured from the top of the scroller, not of the window, and anew each time the
    // card is shown. A button 350 px below that top opens the card above, one at 300 px or less
    // opens it below. Outside a scroller the window's top counts.
    const top = currentTarget.closest(".conversation-scroller")?.getBoundingClientRect().top ?? 0;
    setSide(currentTarget.getBoundingClientRect().top - top > CARD_ROOM ? "above" : "below");
  }
  const hide = () => setSide(null);
  function onKeyDown(event: KeyboardEvent): void {
    // While the card is closed, Escape goes on to whatever else listens for it.
    if (event.key !== "Escape" || !side) return;
    // It must not also deny what the agent is asking.
    event.stopPropagation();
    hide();
  }
  return (
    <>
      <button
        type="button"
        className="message-actions-usage cut num"
        aria-describedby={side ? id : undefined}
        onPointerEnter={show}
        onFocus={show}
        onPointerLeave={hide}
        onBlur={hide}
        onKeyDown={onKeyDown}
      >
        {line}
      </button>
      {side && (
        <div id={id} className="message-actions-card" role="tooltip" data-side={side}>
          <b>{t("usage.label")}</b>
          <dl>
            {usageRows(usage, t).map(([label, value]) => (
              <div key={label}>
                <dt>{label}</dt>
                <dd className="num">{value}</dd>
              </div>
            ))}
          </dl>
          {!usage.tokens && <p className="help">{t("usage.incomplete")}</p>}
        </div>
      )}
    </>
  );
}
