// What a session's turns changed, and undoing one: its files through the runtime, its designs by an entry.
import { lstat } from "node:fs/promises";
import { isAbsolute } from "node:path";
import { UserError } from "@tolvan-ai/base";
import type { ChangeScope } from "../../../shared/changes";
import { isOutput } from "../../../shared/outputs";
import type { ComparisonSource, UndoPreview, UndoResult } from "../../../shared/session";
import { shortPath } from "../../base/paths";
import { undoBlockers } from "../../design/designs";
import type { SubagentLogs } from "../subagents";
import { scopedTurns, type TurnChange, turnChanges } from "../turn-diff";
import { type TurnHistory, undoPreview, wroteFiles } from "../undo-preview";
import type { SessionDesigns } from "./designs";
import type { SessionHub } from "./options";

/** Merely looking at such a path makes Windows sign in to the server that it names. */
const NETWORK_PATH = /^[\\/]{2}|^[\\/]\?\?[\\/]/;

export class SessionTurns {
  constructor(
    private readonly session: SessionHub,
    private readonly designs: SessionDesigns,
    private readonly subagents: SubagentLogs,
  ) {}

  changes(scope: ChangeScope, turnId?: string): TurnChange[] {
    const { turns, branch, cwd } = this.history();
    return turnChanges(scopedTurns(turns, branch, scope, turnId), cwd);
  }

  /** One file's change in one turn, or in all that still stand. */
  change(source: Exclude<ComparisonSource, { kind: "git" }>, path: string): TurnChange | undefined {
    const turnId = source.kind === "turn" ? source.turnId : undefined;
    return this.changes({ kind: "uncommitted" }, turnId).find((change) => change.path === path);
  }

  /** The absolute paths that the latest turn not undone changed. */
  lastFiles(): string[] {
    const turn = this.session.agent.getTurnFileChanges().findLast(({ undone }) => !undone);
    return turn?.files.map(({ path }) => path) ?? [];
  }

  /** The absolute path of a document that a turn made. The system will open it, and the record may be a stranger's. */
  async outputFile(turnId: string, path: string): Promise<string> {
    const { turns, cwd } = this.history();
    const file = turns.find((turn) => turn.turnId === turnId)?.files.find((file) => shortPath(file.path, cwd) === path);
    if (!file) throw new Error(`The turn changed no file ${path}.`);
    if (!isOutput(file) || !isAbsolute(file.path) || NETWORK_PATH.test(file.path)) {
      throw new Error(`${path} is not a document that the turn made on this computer.`);
    }
    const facts = await lstat(file.path).catch(() => undefined);
    if (!facts?.isFile()) throw new Error(`${path} is no longer a file.`);
    return file.path;
  }

  undoPreview(turnId: string): UndoPreview {
    const history = this.history();
    this.refuseFilesOfServer(history, turnId);
    return undoPreview(history, turnId);
  }

  async undo(turnId: string): Promise<UndoResult> {
    const history = this.history();
    this.refuseFilesOfServer(history, turnId);
    const hasDesigns = changesDesigns(history, turnId);
    // The designs are checked first and undone last, so that a refusal changes nothing.
    const refusal = hasDesigns ? designRefusal(history, turnId) : undefined;
    if (refusal) return refusal;
    if (!hasDesigns || history.turns.some((turn) => turn.turnId === turnId)) {
      const result = await this.session.agent.undoTurn(turnId);
      if (result.kind === "refused")
        return { ...result, paths: result.paths.map((path) => shortPath(path, history.cwd)) };
    }
    if (hasDesigns) this.designs.undo(turnId);
    return { kind: "undone" };
  }

  /** Nobody keeps what they were. */
  private refuseFilesOfServer(history: TurnHistory, turnId: string): void {
    if (!this.session.remote) return;
    const hasRecord = history.turns.some((turn) => turn.turnId === turnId);
    if (hasRecord || !changesDesigns(history, turnId) || wroteFiles(history, turnId)) {
      throw new UserError({ key: "undo.remote" });
    }
  }

  private history(): TurnHistory {
    const { agent } = this.session;
    return {
      turns: agent.getTurnFileChanges(),
      branch: agent.sessionManager.getBranch(),
      cwd: agent.sessionManager.getCwd(),
      running: agent.isStreaming,
      replay: this.designs.store.current(),
      callsUnder: (id) => this.subagents.callsUnder(id),
    };
  }
}

function changesDesigns({ replay }: TurnHistory, turnId: string): boolean {
  return (replay.turns.get(turnId)?.size ?? 0) > 0;
}

function designRefusal({ running, replay }: TurnHistory, turnId: string): UndoResult | undefined {
  if (running) return { kind: "refused", reason: "running", paths: [] };
  if (replay.undone.has(turnId)) return { kind: "refused", reason: "already-undone", paths: [] };
  const paths = undoBlockers(replay, turnId);
  return paths.length > 0 ? { kind: "refused", reason: "design-later-turn", paths } : undefined;
}
