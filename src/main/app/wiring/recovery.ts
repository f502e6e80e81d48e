// What is kept for after a fault, and what the first window says of files that could not be read.
import { existsSync } from "node:fs";
import { join } from "node:path";
import { Value } from "@sinclair/typebox/value";
import { readJsonObject, samePath, sentencesOf } from "@tolvan-ai/base";
import { damagedSessionFiles } from "@tolvan-ai/cli";
import { type KeptDraft, KeptDraftSchema } from "../../../shared/ipc";
import type { WrittenMessage } from "../../../shared/session";
import { inWords } from "../../../shared/strings";
import { dataLayout, LOCATION_FILE, missingPart, readDataLocation } from "../../frame/data-location";
import { Recovery } from "../../frame/recovery";
import type { Frame } from "../frame";
import type { Sessions } from "./sessions";

/** Without these the app looks as if nothing had been set up. A session tells of the other files when it opens. */
const AGENT_FILES = ["settings.json", "models.json", "auth.json", "trust.json"];
const RULES_HIDDEN = { key: "notice.rulesHidden" } as const;

export function wireRecovery(frame: Frame, { host, directory, events }: Sessions): Recovery {
  const listed = directory.refresh().catch((error: unknown) => console.error("The sessions were not listed", error));
  const recovery = new Recovery({
    ...frame,
    shown: (pageId) => host.list().find(({ id }) => host.find(id)?.stream.follows(pageId))?.id ?? null,
    listed,
    sessionIds: () => directory.snapshot().sessions.map(({ id }) => id),
  });
  for (const notice of [...dataNotices(frame), ...agentNotices(frame)]) recovery.tell(notice);
  void listed.then(() => {
    for (const file of damagedSessionFiles()) recovery.tell(frame.t("recovery.sessionDamaged", { file }));
  });

  // Should the process end first, it comes back in the session's message box.
  events.on("unsent", (sessionId, message, atOnce) => {
    for (const draft of draftsOf(sessionId, message)) recovery.drafts.keep("queue", draft);
    if (atOnce) recovery.drafts.flush();
  });
  events.on("given-back", (sessionId, message) => recovery.giveBack(sessionId, draftsOf(sessionId, message)));
  events.on("unsent-comments", (...unsent) => recovery.drafts.keepComments(...unsent));
  events.on("closed", (id) => recovery.drafts.layComments(id));
  events.on("moved", (from) => recovery.drafts.layComments(from));
  events.on("changed", () => {
    for (const { sessionId, comments } of recovery.drafts.takeComments((id) => host.find(id) !== undefined))
      for (const comment of comments) host.session(sessionId).comments.restore(comment);
    const working = host.activity().filter(({ state }) => state !== "idle" && state !== "failed");
    recovery.drafts.setRunning(working.map(({ id }) => id));
  });

  // A run that a quit stops says so in its transcript.
  frame.shell.on("about-to-quit", () => {
    recovery.drafts.setRunning([]);
    recovery.drafts.flush();
  });

  return recovery;
}

function draftsOf(sessionId: string, { text, attachments }: WrittenMessage): KeptDraft[] {
  const written = { kind: "text", sessionId, text: text ?? "" } as const;
  const attached = { kind: "attachments", sessionId, attachments };
  return Value.Check(KeptDraftSchema, attached) ? [written, attached] : [written];
}

function dataNotices({ store: { opening }, defaultUserData, shell, t }: Frame): string[] {
  const pointer = join(defaultUserData, LOCATION_FILE);
  const notices: string[] = [];
  const location = readDataLocation(defaultUserData);
  if (existsSync(pointer) && !location) notices.push(t("recovery.pointer", { file: pointer }));
  if (location && !samePath(dataLayout(location.folder).desktop, shell.dataFolder)) {
    const away = location.source ? missingPart(location.source) : location.folder;
    notices.push(
      away
        ? t("recovery.dataFolder", { folder: away, file: pointer })
        : t("recovery.dataNotCopied", { folder: location.folder }),
    );
  }
  if (opening.kind === "invalid") notices.push(t("recovery.stateInvalid", { file: opening.movedTo }));
  if (opening.kind === "newer") notices.push(t("recovery.stateNewer"));
  return notices;
}

function agentNotices({ agentDir, t }: Frame): string[] {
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
