// What belongs to one session id and is made anew when the runtime moves to another: the transcript, with all that
// its items name but do not carry.
import { existsSync } from "node:fs";
import { UserError } from "@tolvan-ai/base";
import type { AgentSession, SessionEntry } from "@tolvan-ai/cli";
import { itemKey } from "../../../shared/channels";
import { type Base64Image, COMMAND_OUTPUT_LIMIT } from "../../../shared/session";
import type { TranscriptItem } from "../../../shared/transcript";
import { Stream } from "../../base/streams";
import { IMAGE_LIMIT, ImageStore } from "../../conversation/image-store";
import { TranscriptMapper } from "../../conversation/transcript";
import { isOutputFile } from "../../conversation/transcript-steps";
import { SideTask } from "../side-task";
import { SubagentLogs } from "../subagents";
import { SessionComments } from "./comments";
import { SessionDesigns } from "./designs";
import type { SessionHub } from "./options";
import type { SessionPanel } from "./panel";
import type { SessionQueue } from "./queue";
import { SessionTurns } from "./turns";

/**
 * The mapper turns branch entries into items, and the other parts answer for what those items
 * name: images, files, outputs and subagents. Call `release` before dropping an instance, or its
 * side task lives on.
 */
export class SessionConversation {
  readonly mapper: TranscriptMapper;
  readonly subagents: SubagentLogs;
  readonly designs: SessionDesigns;
  readonly comments: SessionComments;
  readonly turns: SessionTurns;
  /**
   * Shared by the mappers of the main conversation and the side task, so both resolve image ids in
   * one place.
   */
  private readonly images: ImageStore;
  /**
   * Filled when a command's output is first asked for, with one stream per command.
   */
  private readonly outputs = new Map<string, Stream<string>>();
  private side: SideTask | undefined;

  constructor(
    private readonly session: SessionHub,
    panel: SessionPanel,
    queue: SessionQueue,
  ) {
    // The order counts: `createMapper` reads `images`, the comments need the designs, and the
    // turns need both the designs and the subagents.
    this.images = new ImageStore(IMAGE_LIMIT, () => session.agent.sessionManager.getEntries());
    // Passed as a function so that the agent is looked up at each use.
    this.mapper = this.createMapper(() => session.agent);
    this.subagents = new SubagentLogs(session.id, session.folder);
    this.designs = new SessionDesigns(session, panel);
    this.comments = new SessionComments(session, queue, this.designs);
    this.turns = new SessionTurns(session, this.designs, this.subagents);
  }

  /** Maps the whole branch anew. */
  readItems(): TranscriptItem[] {
    const { agent } = this.session;
    const branch = agent.sessionManager.getBranch();
    // Nobody could see or stop them any more, and their reports would set the agent going on this branch.
    for (const taskId of this.subagents.read(branch)) {
      // Not awaited, since the items are needed at once; a failure is logged and does not keep the
      // branch from showing.
      this.stopTask(taskId).catch((error: unknown) => console.error(`The subagent ${taskId} was not stopped`, error));
    }
    return this.mapper.itemsFor(branch, agent.getTurnFileChanges(), agent.isStreaming);
  }

  image(imageId: string): Base64Image {
    // Images of comments are in memory only and images of the transcript come from the session's
    // entries, so both places are asked before the image counts as gone.
    const image = this.comments.image(imageId) ?? this.images.get(imageId);
    if (!image) throw new UserError({ key: "image.gone" });
    return image;
  }

  planFile(planId: string): string {
    const file = this.mapper.fileOfPlan(planId);
    if (!file) throw new Error("This plan has no file.");
    return file;
  }

  /** The file with a step's whole output. Any tool can name a path in its result, so it must be the runtime's own. */
  stepOutput(stepId: string): string {
    const file = this.mapper.fullOutput(stepId);
    if (!file || !isOutputFile(file)) throw new Error("This step has no full output.");
    // A file that was the runtime's own but has since been deleted is an ordinary case, so the
    // user gets a message of its own.
    if (!existsSync(file)) throw new UserError({ key: "step.fullOutputGone" });
    return file;
  }

  async stopAgent(agentId: string): Promise<void> {
    // Subagents without a task id are turned away here; one with an id may still have ended, which
    // only `stopTask` finds out.
    const taskId = this.subagents.taskId(agentId);
    if (!taskId) throw new Error("Only a subagent that runs in the background can be stopped on its own.");
    if (!(await this.stopTask(taskId))) throw new Error("The subagent is no longer running.");
  }

  /** The output of a background command. */
  outputStream(commandId: string): Stream<string> | undefined {
    const { agent, id } = this.session;
    // An unknown command gets no stream. Once made, a stream stays available even if the agent no
    // longer lists its command.
    if (!this.outputs.has(commandId) && agent.getBackgroundCommands().some((command) => command.id === commandId)) {
      // The negative start keeps the end of the output: with a limit of 10, an output of 25
      // characters would give its last 10.
      const read = () => (agent.readBackgroundOutput(commandId) ?? "").slice(-COMMAND_OUTPUT_LIMIT);
      this.outputs.set(commandId, new Stream("output", itemKey(id, commandId), read));
    }
    return this.outputs.get(commandId);
  }

  publishOutput(commandId: string, chunk: string): void {
    // Without a stream nobody has asked for this output, so the chunk is dropped; a later stream
    // reads the text from the agent.
    this.outputs.get(commandId)?.publish(chunk);
  }

  /** Made at first use, and started by its first question. */
  sideTask(): SideTask {
    const { agent, options, remote } = this.session;
    this.side ??= new SideTask({
      parent: agent,
      t: options.t,
      createMapper: (side) => this.createMapper(() => side),
      remote,
    });
    return this.side;
  }

  hasSideTask(): boolean {
    return this.side?.isStarted ?? false;
  }

  clearSideTask(): void {
    // The object stays, so whoever holds its stream can go on following it; `release` is what lets
    // it go.
    this.side?.clear();
  }

  /** Ends what is tied to the live runtime session. */
  async release(): Promise<void> {
    const { side } = this;
    // Forgotten before the wait, so that a call of `sideTask` meanwhile does not get the one being
    // disposed of.
    this.side = undefined;
    this.outputs.clear();
    await side?.dispose();
  }

  private async stopTask(taskId: string): Promise<boolean> {
    // The stoppers are asked one after another. Undefined means that this one did not stop the
    // task; the first other answer ends the search, and false means that none did.
    for (const stop of this.session.agent.extensionRunner.getTaskStoppers()) {
      if ((await stop(taskId)) !== undefined) return true;
    }
    return false;
  }

  /**
   * Takes a function because the main agent is looked up anew while the side task passes its own
   * fixed one. All else is shared, so `lastReply` is where the two mappers differ.
   */
  private createMapper(agent: () => AgentSession): TranscriptMapper {
    return new TranscriptMapper({
      t: this.session.options.t,
      cwd: this.session.folder,
      images: this.images,
      lastReply() {
        // Searches from the branch's end, so the newest assistant message wins; a branch without
        // one gives undefined.
        const reply = agent().sessionManager.readBranch((branch) => branch.findLast(isReply));
        return reply && { entryId: reply.id, at: reply.message.timestamp };
      },
    });
  }
}

function isReply(entry: SessionEntry): entry is SessionEntry & { type: "message"; message: { role: "assistant" } } {
  return entry.type === "message" && entry.message.role === "assistant";
}
