// What each event of the runtime changes in a session's snapshot.
import { needsUser } from "@tolvan-ai/ai";
import type { AgentSessionEvent } from "@tolvan-ai/cli";
import type { SessionEvent } from "../../../shared/session";
import { cacheMissNotice, compactionNotice } from "../cost-notices";
import { TERMINAL_RUN_TOOL_NAME } from "../desktop-tools";
import { summarizeCommand } from "../monitor";
import { itemSource } from "../sources";
import type { SessionApproval } from "./approval";
import type { SessionConversation } from "./conversation";
import type { SessionFiles } from "./files";
import type { SessionGoals } from "./goals";
import type { SessionModel } from "./model";
import type { SessionHub } from "./options";
import type { SessionPanel } from "./panel";
import type { SessionQueue } from "./queue";

/** Those that may change the folder's files. */
const WORKING_TOOLS = ["write", "edit", "bash", "agent", "codemode", TERMINAL_RUN_TOOL_NAME];

/** The parts of a session that follow the runtime's events. */
interface PumpedSession extends Pick<SessionHub, "mapper" | "publish"> {
  readonly approval: SessionApproval;
  readonly conversation: SessionConversation;
  readonly files: SessionFiles;
  readonly goals: SessionGoals;
  readonly model: SessionModel;
  readonly panel: SessionPanel;
  readonly queue: SessionQueue;
}

/** Publishes everything that one event of the runtime changes. */
export function pump(session: PumpedSession, event: AgentSessionEvent): void {
  // The transcript's changes go first, because the later steps read the snapshot: a model change,
  // for one, looks there for a user message.
  for (const change of session.mapper.map(event)) publishMapped(session, change);
  session.conversation.subagents.map(event);
  follow(session, event);
}

function publishMapped(session: PumpedSession, change: SessionEvent): void {
  session.publish(change);
  // A changed item can also name a source, which follows as an event of its own after the item.
  // Other kinds of change yield false here and send nothing more.
  const source = change.kind === "item_changed" && itemSource(change.item);
  if (source) session.publish({ kind: "source", source });
}

/**
 * Many cases may call the same publisher for one change. That costs nothing for the model and its
 * usage, which stay silent when the snapshot already has the values.
 */
function follow(session: PumpedSession, event: AgentSessionEvent): void {
  const { model, panel } = session;
  const { designs } = session.conversation;
  switch (event.type) {
    case "agent_start":
      model.publish();
      break;
    case "agent_settled":
      model.publishUsage();
      model.publish();
      designs.runSettled();
      panel.browser?.runEnded();
      break;
    case "message_end":
      if (event.message.role === "assistant") {
        model.publishUsage();
        model.noticeCost(cacheMissNotice);
        // A reply that needs the user hands the waiting messages back instead of leaving them in
        // the queue.
        if (needsUser(event.message)) session.queue.giveBack();
      }
      if (event.message.role === "toolResult") designs.publish();
      break;
    case "tool_execution_end":
      session.goals.followLoops();
      // Tools outside the list, such as one that only shows a pane, do not count as work on the
      // files.
      if (WORKING_TOOLS.includes(event.toolName)) session.files.worked();
      break;
    case "queue_update":
      session.queue.publish();
      break;
    case "entry_appended":
      // Usage is read again for this one type of entry, while the approval follows every entry.
      if (event.entry.type === "usage") model.publishUsage();
      session.approval.follow();
      break;
    case "compaction_end":
      model.publishUsage();
      // A compaction without a result brings no notice, but the held messages are sent all the
      // same.
      if (event.result) model.noticeCost(compactionNotice);
      session.queue.sendHeld();
      break;
    case "cache_warming_changed":
      model.publishUsage();
      break;
    case "thinking_level_changed":
      model.publish();
      break;
    case "background_command_start":
    case "background_command_end": {
      const command = summarizeCommand(event.command);
      // Published first, so that the snapshot knows the command when the terminals update a tab
      // that shows it.
      session.publish({ kind: "command", command });
      panel.terminals.followCommand(command);
      // The tool call of a background command can end long before the command does, so files it
      // changed in between are looked at again here.
      if (event.type === "background_command_end") session.files.worked();
      break;
    }
    case "background_command_output":
      // Chunks are handed on by the command's id and publish no session event from here.
      session.conversation.publishOutput(event.id, event.chunk);
      break;
  }
}
