// Works out the designs by going through a session's design calls again.
import type { AssistantMessage, ToolCallPart, ToolResultMessage } from "@tolvan-ai/ai";
import type { SessionEntry } from "@tolvan-ai/cli";
import type { ArtboardPlace, ArtboardPlaces, Design, DesignsState } from "../../../shared/design";
import { field, stringField } from "../../base/fields";
import { applyEdits, summarize } from "./html";
import {
  DESIGN_CALL_ENTRY,
  DESIGN_CHANGES,
  DESIGN_EDIT_TOOL_NAME,
  DESIGN_LAYOUT_ENTRY,
  DESIGN_SNAPSHOT_ENTRY,
  DESIGN_UNDO_ENTRY,
  DESIGN_WRITE_TOOL_NAME,
  MAX_DESIGNS,
  readEditArgs,
  readLayout,
  readSnapshot,
  readWriteArgs,
} from "./shapes";

export interface DesignCall {
  readonly name: string;
  readonly args: unknown;
}

/** The designs of a branch, as far as it was read. */
export interface DesignReplay {
  /** In the order in which each name first appeared. */
  readonly designs: readonly Design[];
  readonly places: ArtboardPlaces;
  /** Every user message that began a turn, by its entry's id and in branch order, with the designs that were changed. */
  readonly turns: ReadonlyMap<string, ReadonlySet<string>>;
  readonly undone: ReadonlySet<string>;
  /** The design calls whose results were not read yet, by call id. */
  readonly calls: ReadonlyMap<string, DesignCall>;
}

export const EMPTY_REPLAY: DesignReplay = {
  designs: [],
  places: {},
  turns: new Map(),
  undone: new Set(),
  calls: new Map(),
};
const DESIGN_ENTRIES = [DESIGN_SNAPSHOT_ENTRY, DESIGN_LAYOUT_ENTRY, DESIGN_UNDO_ENTRY, DESIGN_CALL_ENTRY];
const NO_NAMES: ReadonlySet<string> = new Set();

type DesignsByName = Map<string, Design>;
type Places = Map<string, ArtboardPlace>;

/** A replay being changed. Its name sets are shared with the replay it came from, so they are replaced, not changed. */
interface Draft {
  readonly designs: DesignsByName;
  readonly places: Places;
  readonly turns: Map<string, ReadonlySet<string>>;
  /** Those of the name sets that this draft made. */
  readonly ownNames: Map<string, Set<string>>;
  readonly undone: Set<string>;
  readonly calls: Map<string, DesignCall>;
  /** None once it was undone: what a run without a message of the user changes after that must stand. */
  turn: string | undefined;
}

function canvasOf({ designs, places }: DesignReplay): { designs: DesignsByName; places: Places } {
  return { designs: new Map(designs.map((design) => [design.name, design])), places: new Map(Object.entries(places)) };
}

export function isUndoEntry(entry: SessionEntry): entry is Extract<SessionEntry, { type: "custom" }> {
  return entry.type === "custom" && entry.customType === DESIGN_UNDO_ENTRY;
}

export function replayBranch(branch: readonly SessionEntry[]): DesignReplay {
  return replayFrom(EMPTY_REPLAY, branch);
}

export function replayFrom(start: DesignReplay, entries: readonly SessionEntry[]): DesignReplay {
  // Most entries do not, and copying the turns costs more the longer the session is.
  if (!entries.some((entry) => concerns(start, entry))) return start;
  const turns = new Map(start.turns);
  const undone = new Set(start.undone);
  const calls = new Map(start.calls);
  const last = [...turns.keys()].at(-1);
  const turn = last && !undone.has(last) ? last : undefined;
  const draft: Draft = { ...canvasOf(start), turns, ownNames: new Map(), undone, calls, turn };
  // An undo mark stands after the calls that it takes back.
  for (const { data } of entries.filter(isUndoEntry)) {
    const turnId = stringField(data, "turnId");
    if (turnId) undone.add(turnId);
  }
  for (const entry of entries) replayEntry(draft, entry);
  return { designs: [...draft.designs.values()], places: Object.fromEntries(draft.places), turns, undone, calls };
}

/** The replay with calls on top that count in no turn. */
export function withCalls(replay: DesignReplay, calls: readonly DesignCall[]): DesignReplay {
  const { designs, places } = canvasOf(replay);
  for (const { name, args } of calls) replayCall(designs, places, name, args);
  return { ...replay, designs: [...designs.values()], places: Object.fromEntries(places) };
}

function concerns({ calls }: DesignReplay, entry: SessionEntry): boolean {
  if (entry.type !== "message") return entry.type === "custom" && DESIGN_ENTRIES.includes(entry.customType);
  const { message } = entry;
  if (message.role === "toolResult") return calls.has(message.toolCallId);
  return message.role === "user" || (message.role === "assistant" && message.content.some(isDesignCall));
}

function isDesignCall(block: AssistantMessage["content"][number]): block is ToolCallPart {
  return block.type === "toolCall" && DESIGN_CHANGES.has(block.name);
}

function replayEntry(draft: Draft, entry: SessionEntry): void {
  if (entry.type === "custom") replayCustom(draft, entry.customType, entry.data);
  if (entry.type !== "message") return;
  const { message } = entry;
  if (message.role === "user") {
    if (entry.turnId !== undefined && draft.turns.has(entry.turnId)) return;
    draft.turn = entry.id;
    draft.turns.set(entry.id, NO_NAMES);
  } else if (message.role === "assistant") {
    for (const block of message.content) {
      if (isDesignCall(block)) draft.calls.set(block.id, { name: block.name, args: block.arguments });
    }
  } else if (message.role === "toolResult") {
    replayResult(draft, message);
  }
}

function replayCustom(draft: Draft, customType: string, data: unknown): void {
  const { designs, places } = draft;
  if (customType === DESIGN_UNDO_ENTRY && stringField(data, "turnId") === draft.turn) draft.turn = undefined;
  if (customType === DESIGN_CALL_ENTRY) {
    replayInTurn(draft, { name: stringField(data, "name") ?? "", args: field(data, "args") });
  }
  if (customType === DESIGN_SNAPSHOT_ENTRY) for (const design of readSnapshot(data) ?? []) setDesign(designs, design);
  if (customType !== DESIGN_LAYOUT_ENTRY) return;
  for (const [key, place] of readLayout(data) ?? []) {
    if (place) places.set(key, { x: place.x, y: place.y, user: place.user });
    else places.delete(key);
  }
}

function replayResult(draft: Draft, result: ToolResultMessage): void {
  const call = draft.calls.get(result.toolCallId);
  if (!call) return;
  draft.calls.delete(result.toolCallId);
  if (!result.isError) replayInTurn(draft, call);
}

function replayInTurn(draft: Draft, call: DesignCall): void {
  const { turn } = draft;
  const name =
    turn !== undefined && draft.undone.has(turn)
      ? stringField(call.args, "name")
      : replayCall(draft.designs, draft.places, call.name, call.args);
  if (turn === undefined || name === undefined) return;
  const names = draft.ownNames.get(turn) ?? new Set(draft.turns.get(turn));
  draft.ownNames.set(turn, names.add(name));
  draft.turns.set(turn, names);
}

/** Applies one call to the designs and places; gives the name of the design that it changed. */
function replayCall(designs: DesignsByName, places: Places, tool: string, args: unknown): string | undefined {
  if (tool === DESIGN_WRITE_TOOL_NAME) return write(designs, places, args);
  return tool === DESIGN_EDIT_TOOL_NAME ? edit(designs, args) : undefined;
}

function write(designs: DesignsByName, places: Places, args: unknown): string | undefined {
  const written = readWriteArgs(args);
  if (!written) return undefined;
  const { positions, ...design } = written;
  setDesign(designs, design);
  for (const [key, { x, y }] of Object.entries(positions)) {
    if (!places.get(key)?.user) places.set(key, { x, y, user: false });
  }
  return design.name;
}

function edit(designs: DesignsByName, args: unknown): string | undefined {
  const asked = readEditArgs(args);
  const design = asked && designs.get(asked.name);
  if (!asked || !design) return undefined;
  const result = applyEdits(design.html, asked.edits);
  if (result.kind === "failed") return undefined;
  designs.set(design.name, { ...design, html: result.html });
  return design.name;
}

function setDesign(designs: DesignsByName, design: Design): void {
  if (designs.has(design.name) || designs.size < MAX_DESIGNS) designs.set(design.name, design);
}

/** The designs of a turn that a later turn changed again, which undoing the turn would tear. */
export function undoBlockers({ turns, undone }: DesignReplay, turnId: string): string[] {
  const ordered = [...turns];
  const later = ordered.slice(ordered.findIndex(([id]) => id === turnId) + 1).filter(([id]) => !undone.has(id));
  return [...(turns.get(turnId) ?? [])].filter((name) => later.some(([, names]) => names.has(name)));
}

export function designsState({ designs, places, turns, undone }: DesignReplay, token: string): DesignsState {
  let undoTurn: string | null = null;
  for (const [id, names] of turns) if (names.size > 0 && !undone.has(id)) undoTurn = id;
  return { designs: designs.map(summarize), places, token, undoTurn };
}
