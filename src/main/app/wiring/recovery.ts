// What is kept for after a fault, and what the first window says of files that could not be read.
import { join } from "node:path";
import { Value } from "@sinclair/typebox/value";
import { readJsonObject, sentencesOf } from "@tolvan-ai/base";
import { unlistedSessionFiles } from "@tolvan-ai/cli";
import { type KeptDraft, KeptDraftSchema } from "../../../shared/ipc";
import type { WrittenMessage } from "../../../shared/session";
import { inWords } from "../../../shared/strings";
import { LOCATION_FILE } from "../../frame/data-location";
import { Recovery } from "../../frame/recovery";
import type { Frame } from "../frame";
import type { Sessions } from "./sessions";

/** Without these the app looks as if nothing had been set up. A session tells of the other files when it opens. */
const AGENT_FILES = ["settings.json", "models.json", "auth.json", "trust.json"];
/**
 * Joins the reasons only when `settings.json` is the file that could not be read.
 */
const RULES_HIDDEN = { key: "notice.rulesHidden" } as const;

/**
 * Starts the listing of the sessions without waiting for it, builds the recovery around that
 * promise, and then feeds it from the session events. Notices on the data and agent files are told
 * right away, those on session files once the listing is done.
 */
export function wireRecovery(frame: Frame, { host, directory, events }: Sessions): Recovery {
  const { store, t } = frame;
  /** Why a part of the sessions could not be listed. */
  let failure: unknown;
  const listed = directory.refresh().then((found) => {
    // A failure of the refresh itself wins; otherwise the first session file that carries a
    // failure stands for all.
    failure = found ?? unlistedSessionFiles().find((file) => file.failure)?.failure;
  });
  // A state file that is missing counts as whole, since there was nothing to lose.
  const isWhole = () => !failure && (store.opening.kind === "loaded" || store.opening.kind === "missing");
  const recovery = new Recovery({
    ...frame,
    // The first open session that the page follows, or null when it shows none.
    shown: (pageId) => host.list().find(({ id }) => host.find(id)?.stream.follows(pageId))?.id ?? null,
    listed,
    titleOf: (sessionId) =>
      directory.snapshot().sessions.find(({ id }) => id === sessionId)?.title ?? frame.t("session.untitled"),
    // Null says that the list cannot be relied on, which an empty list would not: that would claim
    // there are no sessions.
    sessionIds: () => (isWhole() ? directory.snapshot().sessions.map(({ id }) => id) : null),
  });
  for (const notice of [...dataNotices(frame), ...agentNotices(frame)]) recovery.tell(notice);
  void listed.then(() => {
    if (failure) recovery.tell(t("recovery.sessionsUnread", { error: inWords(sentencesOf(failure), t) }));
    // Files with a failure are left out, because the notice above speaks for them; the others are
    // named one by one.
    const damaged = unlistedSessionFiles().filter((file) => !file.failure);
    for (const { path } of damaged) recovery.tell(t("recovery.sessionDamaged", { file: path }));
  });

  // Should the process end first, it comes back in the session's message box.
  events.on("unsent", (sessionId, message, atOnce) => {
    // One message can become two drafts, one for its text and one for its attachments.
    for (const draft of draftsOf(sessionId, message)) recovery.drafts.keep("queue", draft);
    // A flush right after keeping, for messages whose event says that they cannot wait.
    if (atOnce) recovery.drafts.flush();
  });
  events.on("given-back", (sessionId, message) => recovery.giveBack(sessionId, draftsOf(sessionId, message)));
  events.on("unsent-comments", (...unsent) => recovery.drafts.keepComments(...unsent));
  events.on("closed", (id) => recovery.drafts.layComments(id));
  events.on("moved", (from) => recovery.drafts.layComments(from));
  events.on("changed", () => {
    // Takes only the comments of sessions that are open now, so `host.session` finds each of them.
    // The rest stay kept until a later change.
    for (const { sessionId, comments } of recovery.drafts.takeComments((id) => host.find(id) !== undefined))
      for (const comment of comments) host.session(sessionId).comments.restore(comment);
    // Idle and failed sessions have no run that a fault could cut short. Of three sessions that
    // are idle, failed and in any other state, only the last one's id is noted.
    const working = host.activity().filter(({ state }) => state !== "idle" && state !== "failed");
    recovery.drafts.setRunning(working.map(({ id }) => id));
  });

  // A run that a quit stops says so in its transcript.
  frame.shell.on("about-to-quit", () => {
    // Cleared before the flush, so that the sessions still running at this moment are not written
    // down as cut off by a fault.
    recovery.drafts.setRunning([]);
    recovery.drafts.flush();
  });

  return recovery;
}

/**
 * The text draft is there even for a message without text, then with an empty string. Attachments
 * that do not fit the schema are dropped without touching the text, so the result holds one or two
 * drafts.
 */
function draftsOf(sessionId: string, { text, attachments }: WrittenMessage): KeptDraft[] {
  const written = { kind: "text", sessionId, text: text ?? "" } as const;
  const attached = { kind: "attachments", sessionId, attachments };
  return Value.Check(KeptDraftSchema, attached) ? [written, attached] : [written];
}

/**
 * The data folder has at most one problem and the state file one way of opening, so at most two
 * notices come out. A folder that is "away" together with a state that is "newer" gives both.
 */
function dataNotices({ store: { opening }, data: { defaultFolder, problem }, t }: Frame): string[] {
  const pointer = join(defaultFolder, LOCATION_FILE);
  const notices: string[] = [];
  if (problem?.kind === "pointer")
    notices.push(t("recovery.pointer", { file: pointer, error: inWords(sentencesOf(problem.error), t) }));
  if (problem?.kind === "away") notices.push(t("recovery.dataFolder", { folder: problem.folder, file: pointer }));
  if (problem?.kind === "not-copied") {
    const { folder, error } = problem;
    notices.push(t("recovery.dataNotCopied", { folder, error: inWords(sentencesOf(error), t) }));
  }
  // Names the place that the invalid file was moved to, so the user can still find its contents.
  if (opening.kind === "invalid") notices.push(t("recovery.stateInvalid", { file: opening.movedTo }));
  if (opening.kind === "newer") notices.push(t("recovery.stateNewer"));
  if (opening.kind === "unread")
    notices.push(t("recovery.stateUnread", { error: inWords(sentencesOf(opening.error), t) }));
  return notices;
}

function agentNotices({ agentDir, t }: Frame): string[] {
  // The files are read only to see whether that throws. A readable file adds nothing to the list,
  // a failing one adds one notice, and the files after it are still tried.
  return AGENT_FILES.flatMap((name) => {
    try {
      readJsonObject(join(agentDir, name));
      return [];
    } catch (error) {
      const reasons = [...sentencesOf(error), ...(name === "settings.json" ? [RULES_HIDDEN] : [])];
      return [t("recovery.agentFile", { error: inWords(reasons, t) })];
    }
  });
}
