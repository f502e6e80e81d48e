// A session's tree as it stands now, and what can be done to its entries.
import { useCallback, useEffect, useRef, useState } from "react";
import type { RequestParams } from "../../../shared/ipc";
import { itemCount, type WrittenMessage } from "../../../shared/session";
import type { ListedEntry, SessionTree } from "../../../shared/session-tree";
import type { StringKey } from "../../../shared/strings";
import { useActions } from "../../actions";
import { leaveDraft } from "../../composer/drafts";
import { request } from "../../request";
import { useSession } from "../../streams";
import { forkSession } from "../../transcript/fork";
import { useAction, useReport, useShown } from "../../ui";

/**
 * Taken from the request's own parameters, so the choices offered here cannot drift from what the
 * channel accepts.
 */
export type BranchSummary = RequestParams<"session.navigateTree">["summary"];

/**
 * A click goes through choose, which either moves at once or sets asked; the answer to that
 * question then calls move. Each outcome ends in a note, in onLeave or in a report, and the tree
 * itself is refreshed by useReading.
 */
export function useTree(sessionId: string, onLeave: (message: WrittenMessage) => void) {
  const { report, openSession } = useActions();
  const { tree, read } = useReading(sessionId);
  /** The entry about whose move the user is asked. */
  const [asked, setAsked] = useState<string | null>(null);
  // Set for as long as a move is under way. It doubles as the lock that makes choose ignore
  // further clicks.
  const [moving, setMoving] = useState<BranchSummary["kind"] | null>(null);
  const [note, setNote] = useState<StringKey | null>(null);
  const shown = useShown();
  const forking = useAction();

  async function move(entryId: string, summary: BranchSummary): Promise<void> {
    setMoving(summary.kind);
    try {
      const result = await request("session.navigateTree", { sessionId, entryId, summary });
      // The question closes only once an answer has come. After a failed request it stays, so the
      // user can try again.
      setAsked(null);
      if (result.kind !== "moved") setNote(result.kind === "here" ? "tree.here" : "tree.cancelled");
      // A summary takes a while: whoever went elsewhere meanwhile is not fetched back, but has the message in the box.
      else if (shown.current) onLeave(result);
      else leaveDraft(sessionId, result);
    } catch (failure) {
      report(failure);
    } finally {
      // Runs after success and failure alike; without it one failed move would leave choose
      // blocked.
      setMoving(null);
    }
  }

  function choose({ id }: ListedEntry): void {
    if (!tree || moving) return;
    const here = id === tree.currentId;
    setNote(here ? "tree.here" : null);
    // Null both closes an earlier question and skips a new one: for the entry the user is already
    // at, and when the settings say not to ask.
    setAsked(here || tree.skipSummaryQuestion ? null : id);
    if (!here && tree.skipSummaryQuestion) void move(id, { kind: "none" });
  }

  function fork({ id, kind }: ListedEntry): void {
    // A fork from a user's message ends before it, so that the message can be written anew; from
    // any other entry the fork includes it.
    forking.run(() =>
      forkSession({ sessionId, entryId: id, position: kind === "user" ? "before" : "at" }).then(openSession, report),
    );
  }

  return {
    tree,
    asked,
    moving,
    note,
    choose,
    move,
    fork,
    dropQuestion: () => setAsked(null),
    cancelSummary: () => request("session.cancelActivity", { sessionId }).catch(report),
    copy: ({ id }: ListedEntry) =>
      request("session.copyEntry", { sessionId, entryId: id }).then(() => setNote("tree.copied"), report),
    // Surrounding blanks are cut and an empty label becomes null: " fix " is stored as "fix", "  "
    // clears it. The tree is read again by hand, as a label need not change what useReading
    // watches.
    setLabel: ({ id }: ListedEntry, label: string) =>
      request("session.setLabel", { sessionId, entryId: id, label: label.trim() || null }).then(read, report),
  };
}

/** Reads anew whenever the session gained an item, or a run began or ended. */
function useReading(sessionId: string): { tree: SessionTree | null; read: () => void } {
  const report = useReport();
  const snapshot = useSession(sessionId);
  // A string such as "12 true", so that the effect compares by value and a new snapshot with the
  // same count and state triggers no read. It is null until a snapshot is there.
  const progress = snapshot && `${itemCount(snapshot.items)} ${snapshot.running}`;
  const [tree, setTree] = useState<SessionTree | null>(null);
  const latest = useRef(0);
  const read = useCallback(() => {
    // Answers may overtake each other. If read 2 answers before read 1, the late answer finds
    // latest at 2, not 1, and is dropped, so an older tree never replaces a newer one.
    const turn = ++latest.current;
    request("session.tree", { sessionId }).then((answer) => turn === latest.current && setTree(answer), report);
  }, [sessionId, report]);
  useEffect(() => {
    if (progress !== null) read();
  }, [read, progress]);
  return { tree, read };
}
