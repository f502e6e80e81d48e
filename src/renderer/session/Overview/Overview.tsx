// A session at a glance, beside its conversation.
import { type KeyboardEvent, useMemo, useState } from "react";
import type { ItemList, SessionSnapshot } from "../../../shared/session";
import type { TranscriptItem } from "../../../shared/transcript";
import type { SessionSummary, WorkspaceView } from "../../../shared/workspaces";
import { LoopDialog } from "../../dialogs/LoopDialog";
import { useT } from "../../i18n";
import type { PaneHost } from "../../panel/panes";
import { runChanges } from "../run-changes";
import { Background } from "./Background";
import { Context } from "./Context";
import { matters } from "./digest";
import { Environment } from "./Environment";
import type { OverviewControl } from "./use-overview";
import { Goal, Outputs, Progress, Sources } from "./Work";
import "./Overview.css";

interface OverviewProps {
  readonly control: OverviewControl;
  readonly snapshot: SessionSnapshot;
  readonly summary: SessionSummary;
  readonly workspace: WorkspaceView | undefined;
  readonly host: PaneHost;
  readonly onGoal: (mode: "set" | "edit") => void;
}

/**
 * Only the memoized sections get the filtered items, whereas runChanges reads the full
 * snapshot.items to tell whether the run in progress has changed files. The snapshot is a new
 * object on many renders, so what the sections receive are single fields of it, which can stay
 * identical.
 */
export function Overview({ control, snapshot, summary, workspace, host, onGoal }: OverviewProps) {
  const t = useT();
  const { id: sessionId } = summary;
  const { loops, statuses } = snapshot;
  const items = useItemsThatMatter(snapshot.items);
  // Held here because LoopDialog is drawn beside the aside, not inside it. Keys pressed in the
  // dialog therefore don't bubble through React to onKeyDown, and Escape there doesn't close the
  // overview.
  const [newLoop, setNewLoop] = useState(false);

  function onKeyDown(event: KeyboardEvent): void {
    if (event.key !== "Escape") return;
    // Keeps handlers further up from also acting on the Escape that closes the card.
    event.stopPropagation();
    control.setOpen(false);
  }

  return (
    <>
      <aside
        ref={control.card}
        className="overview"
        aria-label={t("overview.label")}
        tabIndex={-1}
        hidden={!control.room}
        onKeyDown={onKeyDown}
      >
        <Progress items={items} />
        <Goal sessionId={sessionId} goal={snapshot.goal} statuses={statuses} onGoal={onGoal} />
        <Outputs
          sessionId={sessionId}
          items={items}
          remote={Boolean(workspace?.remote)}
          editing={snapshot.running && runChanges(snapshot.items) !== null}
        />
        <Sources sessionId={sessionId} host={host} sources={snapshot.sources} />
        <Background
          sessionId={sessionId}
          host={host}
          items={items}
          commands={snapshot.commands}
          browser={snapshot.browser}
          decisions={snapshot.decisions}
          loops={loops}
          onNewLoop={setNewLoop}
        />
        <Environment
          sessionId={sessionId}
          folder={workspace?.remote?.path ?? summary.cwd}
          remote={workspace?.remote ?? null}
          worktree={workspace !== undefined && workspace.folder !== summary.cwd}
          running={snapshot.running}
          approval={snapshot.approval}
          statuses={statuses}
          widgets={snapshot.widgets}
        />
        <Context sessionId={sessionId} usage={snapshot.usage} />
      </aside>
      {newLoop && loops.kind === "on" && (
        <LoopDialog sessionId={sessionId} loops={loops} onClose={() => setNewLoop(false)} />
      )}
    </>
  );
}

/** Keeps its identity while a reply streams, so that no section is drawn again for a token. */
function useItemsThatMatter({ older, recent }: ItemList): readonly TranscriptItem[] {
  // Depends on the identity of older alone, so a change in recent doesn't filter the older blocks
  // again.
  const old = useMemo(() => older.flatMap((block) => block.filter(matters)), [older]);
  const now = recent.filter(matters);
  const [young, setYoung] = useState(now);
  // Compares by identity, so a changed item has to arrive as a new object to be noticed. If recent
  // goes from a plan and a reply to the same plan and a longer reply, both filter to one plan and
  // young stays as it was.
  const same = now.length === young.length && now.every((item, index) => item === young[index]);
  // Setting state while rendering makes React run the component again before its children. The
  // second pass filters to the same objects, so same is true and it ends there.
  if (!same) setYoung(now);
  return useMemo(() => [...old, ...young], [old, young]);
}
