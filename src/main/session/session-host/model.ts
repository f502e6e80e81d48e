// A session's model, its thinking level and what it has used.
import { isDeepStrictEqual } from "node:util";
import type { ThinkingLevel } from "@tolvan-ai/ai";
import type { SessionEntry } from "@tolvan-ai/cli";
import type { ModelRef, ModelView } from "../../../shared/models";
import { findLastItem, type SessionSnapshot } from "../../../shared/session";
import type { Translate } from "../../../shared/strings";
import { sessionUsage } from "../../conversation/session-details";
import { describeModel } from "../../models/model-catalog";
import type { SessionHub } from "./options";

/**
 * The hub is asked for its agent on every call and no agent is kept, since the runtime can put
 * another session in place. The agent holds the current values and the snapshot those last
 * announced; publishing means comparing the two and sending the difference.
 */
export class SessionModel {
  constructor(private readonly session: SessionHub) {}

  state(): Pick<SessionSnapshot, "model" | "thinking"> {
    const { model, modelRuntime, thinkingLevel } = this.session.agent;
    return { model: model ? describeModel(model, modelRuntime) : null, thinking: thinkingLevel };
  }

  /** What the session can switch to, with the providers that its extensions added. */
  models(): ModelView[] {
    const { modelRuntime } = this.session.agent;
    return modelRuntime.getAvailableSnapshot().map((model) => describeModel(model, modelRuntime));
  }

  /**
   * An unknown model throws before the agent is touched. The publish waits for the agent to finish
   * the switch, because it reads the new model back from the agent.
   */
  async set({ provider, id }: ModelRef): Promise<void> {
    const { agent } = this.session;
    const model = agent.modelRuntime.getModel(provider, id);
    if (!model) throw new Error(`No model ${provider}/${id}.`);
    await agent.setModel(model);
    this.publish();
  }

  /** A level was chosen for a model: it counts here when that is the session's model. */
  applyThinking(model: ModelRef, level: ThinkingLevel): void {
    const { agent } = this.session;
    if (!sameModel(agent.model, model)) return;
    agent.setThinkingLevel(level);
    this.publish();
  }

  /**
   * Without a list of providers the key is left out altogether. An empty list is still passed on,
   * since an empty array is truthy.
   */
  async sync(providers: string[] | undefined): Promise<void> {
    await this.session.agent.modelRuntime.refresh({ allowNetwork: false, ...(providers && { providers }) });
    this.publish();
  }

  publish(): void {
    const { session } = this;
    // Taken before the first event goes out, because the transcript lines below compare with the
    // old values.
    const before = session.snapshot;
    const { model, thinking } = this.state();
    const switched = !sameModel(model, before.model);
    if (!switched && thinking === before.thinking) return;
    session.publish({ kind: "model", model, thinking });
    // Before the first user message a change leaves no line in the transcript. After it, a switch
    // from no model or to none is still left out, as `modelChange` needs both ends.
    if (findLastItem(before.items, (item) => item.kind === "user")) {
      if (switched && model && before.model) session.publish(session.mapper.modelChange(before.model, model));
      if (thinking !== before.thinking) session.publish(session.mapper.thinkingChange(before.thinking, thinking));
    }
    this.publishUsage();
  }

  publishUsage(): void {
    const usage = sessionUsage(this.session.agent);
    // Compared by value, so that a freshly built but equal usage sends no event.
    if (isDeepStrictEqual(usage, this.session.snapshot.usage)) return;
    this.session.publish({ kind: "usage", usage });
  }

  /** Shows what `describe` finds on the session's branch, if the user wants to hear of costs. */
  noticeCost(describe: (branch: readonly SessionEntry[], t: Translate) => string | undefined): void {
    const { agent, options } = this.session;
    if (!agent.settingsManager.getShowCacheMissNotices()) return;
    const text = agent.sessionManager.readBranch((branch) => describe(branch, options.t));
    if (text) this.session.notice("info", text);
  }
}

/**
 * Null and undefined both count as no model, and two missing models are the same: both sides then
 * give undefined.
 */
function sameModel(a: ModelRef | null | undefined, b: ModelRef | null): boolean {
  return a?.provider === b?.provider && a?.id === b?.id;
}
