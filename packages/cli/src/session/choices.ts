// The model, the thinking level and the approval mode of a session, and the entries that record them.
import { fitThinkingLevel, type Model, type ModelRuntime, THINKING_LEVELS, type ThinkingLevel } from "@tolvan-ai/ai";
import { isRecord, UserError } from "@tolvan-ai/base";
import { APPROVAL_MODE_ENTRY, APPROVAL_MODES, type ApprovalMode } from "../api/decisions";
import type { AgentSessionEvent } from "../api/events";
import type { SessionEntry, SessionManager } from "../session-manager";
import type { SettingsManager } from "../settings";

interface Approval {
  readonly mode: ApprovalMode;
  readonly prePlanMode?: ApprovalMode;
}

interface ChoicesOptions {
  readonly sessionManager: SessionManager;
  readonly settingsManager: SettingsManager;
  readonly modelRuntime: ModelRuntime;
  readonly model?: Model | undefined;
  readonly thinkingLevel?: ThinkingLevel | undefined;
  emit(event: AgentSessionEvent): void;
}

function approvalIn(mode: ApprovalMode, before: ApprovalMode = "default"): Approval {
  return mode === "plan" ? { mode, prePlanMode: before === "plan" ? "default" : before } : { mode };
}

function recordedApproval(entries: readonly SessionEntry[]): Approval | undefined {
  const entry = entries.findLast((each) => each.type === "custom" && each.customType === APPROVAL_MODE_ENTRY);
  const data = entry?.type === "custom" && isRecord(entry.data) ? entry.data : {};
  const [mode, before] = [data["mode"], data["prePlanMode"]].map((word) =>
    APPROVAL_MODES.find((each) => each === word),
  );
  return mode && approvalIn(mode, before);
}

function recordedModel(branch: readonly SessionEntry[]) {
  return branch.findLast((entry) => entry.type === "model_change");
}

function recordedLevel(branch: readonly SessionEntry[]): ThinkingLevel | undefined {
  const entry = branch.findLast((each) => each.type === "thinking_level_change");
  return THINKING_LEVELS.find((level) => level === entry?.thinkingLevel);
}

export class Choices {
  /** The model that the conversation was held with, where it was not found at the opening. */
  private readonly missing: ReturnType<typeof recordedModel>;
  private chosenModel: Model | undefined;
  /** False while the model is only the one that a session starts with. */
  private isPicked: boolean;
  /** Kept unfitted, so that a stay on a model that cannot think does not lose it. */
  private wantedLevel: ThinkingLevel | undefined;
  private chosenApproval: Approval;

  constructor(private readonly options: ChoicesOptions) {
    const branch = options.sessionManager.getBranch();
    const recorded = recordedModel(branch);
    this.chosenModel =
      options.model ?? (recorded && options.modelRuntime.getModel(recorded.provider, recorded.modelId));
    this.isPicked = this.chosenModel !== undefined;
    this.missing = this.isPicked ? undefined : recorded;
    this.chosenModel ??= this.defaultModel();
    this.wantedLevel = options.thinkingLevel ?? recordedLevel(branch) ?? this.startingLevel();
    // Not the branch's: a move in the tree changes no mode, and each change is the latest entry of its kind in the file.
    const { mode, prePlanMode } = recordedApproval(options.sessionManager.getEntries()) ?? {};
    const { settingsManager } = options;
    this.chosenApproval = mode
      ? approvalIn(settingsManager.allowedApproval(mode), prePlanMode && settingsManager.allowedApproval(prePlanMode))
      : approvalIn(settingsManager.getApprovalMode());
  }

  /** Read anew from the catalog: the user may have added a first provider, or changed this one's address. */
  get model(): Model | undefined {
    this.chosenModel ??= this.defaultModel();
    return (
      this.chosenModel &&
      (this.options.modelRuntime.getModel(this.chosenModel.provider, this.chosenModel.id) ?? this.chosenModel)
    );
  }

  get thinkingLevel(): ThinkingLevel {
    const { model } = this;
    return model ? fitThinkingLevel(model, this.wantedLevel ?? this.startingLevel() ?? "off") : "off";
  }

  get approval(): Approval {
    return this.chosenApproval;
  }

  usableModel(model = this.model): Model {
    const { missing } = this;
    if (!model && missing) throw new UserError({ key: "failure.modelAway", values: { name: missing.provider } });
    if (!model) throw new UserError({ key: "failure.noModel" });
    const { modelRuntime } = this.options;
    const { provider } = model;
    if (modelRuntime.getAvailableSnapshot().some((available) => available.provider === provider)) return model;
    const name = modelRuntime.getProvider(provider)?.name ?? provider;
    throw new UserError({ key: "failure.modelWithoutKey", values: { name } });
  }

  setModel(model: Model): void {
    const before = this.thinkingLevel;
    this.chosenModel = this.usableModel(model);
    this.isPicked = true;
    this.wantedLevel = this.ownLevel() ?? this.wantedLevel;
    this.recordModel();
    this.levelChangedFrom(before);
  }

  /** Until a provider's list has been read, the model that a session starts with is a guess, which may be gone by now. */
  async confirmModel(): Promise<void> {
    const { model, thinkingLevel } = this;
    if (!model || !(await this.options.modelRuntime.ensureListed(model.provider))) return;
    if (!this.isPicked) {
      this.chosenModel = this.defaultModel() ?? model;
      this.wantedLevel = this.ownLevel() ?? this.wantedLevel;
      this.recordModel();
    }
    this.levelChangedFrom(thinkingLevel);
  }

  setThinkingLevel(level: ThinkingLevel): void {
    const before = this.thinkingLevel;
    this.wantedLevel = level;
    this.levelChangedFrom(before);
  }

  setApprovalMode(mode: ApprovalMode): void {
    if (mode === this.chosenApproval.mode) return;
    this.chosenApproval = approvalIn(mode, this.chosenApproval.mode);
    this.recordApproval();
  }

  /** Appends what the branch does not say yet: at a session's first run, and after a move in the tree. */
  record(): void {
    this.recordModel();
    this.recordLevel();
    const recorded = recordedApproval(this.branch());
    const { mode, prePlanMode } = this.chosenApproval;
    if (recorded?.mode !== mode || recorded.prePlanMode !== prePlanMode) this.recordApproval();
  }

  private branch(): readonly SessionEntry[] {
    return this.options.sessionManager.getBranch();
  }

  private defaultModel(): Model | undefined {
    const { missing } = this;
    const { modelRuntime, settingsManager } = this.options;
    // A server of the user's own may not be up yet, and nobody has allowed another provider to read the conversation.
    const isAllowed = ({ provider }: Model) => !missing || provider === missing.provider;
    const available = modelRuntime.getAvailableSnapshot().filter(isAllowed);
    const isDefault = ({ provider, id }: Model) =>
      provider === settingsManager.getDefaultProvider() && id === settingsManager.getDefaultModel();
    return available.find(({ id }) => id === missing?.modelId) ?? available.find(isDefault) ?? available[0];
  }

  private ownLevel(): ThinkingLevel | undefined {
    return (
      this.chosenModel &&
      this.options.settingsManager.getAllModelThinkingLevels()[`${this.chosenModel.provider}/${this.chosenModel.id}`]
    );
  }

  private startingLevel(): ThinkingLevel | undefined {
    return this.chosenModel && (this.ownLevel() ?? this.options.settingsManager.getDefaultThinkingLevel() ?? "off");
  }

  private levelChangedFrom(before: ThinkingLevel): void {
    const level = this.thinkingLevel;
    if (level === before) return;
    this.recordLevel();
    this.options.emit({ type: "thinking_level_changed", level });
  }

  private recordModel(): void {
    const { model } = this;
    const recorded = recordedModel(this.branch());
    if (!model || (recorded?.provider === model.provider && recorded.modelId === model.id)) return;
    this.options.sessionManager.append({ type: "model_change", provider: model.provider, modelId: model.id });
  }

  private recordLevel(): void {
    const { thinkingLevel } = this;
    if (recordedLevel(this.branch()) === thinkingLevel) return;
    this.options.sessionManager.append({ type: "thinking_level_change", thinkingLevel });
  }

  private recordApproval(): void {
    this.options.sessionManager.appendCustomEntry(APPROVAL_MODE_ENTRY, this.chosenApproval);
  }
}
