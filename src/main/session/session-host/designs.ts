// A session's designs: replayed from its branch, and changed by entries that are appended to it.
import { randomBytes } from "node:crypto";
import { isDeepStrictEqual } from "node:util";
import type { ArtboardPlace, Design, DesignsState } from "../../../shared/design";
import { type DesignFolder, localDesignFolder } from "../../design/design-folder";
import {
  DESIGN_LAYOUT_ENTRY,
  DESIGN_SNAPSHOT_ENTRY,
  DESIGN_UNDO_ENTRY,
  DesignStore,
  designsState,
} from "../../design/designs";
import type { SessionHub } from "./options";
import type { SessionPanel } from "./panel";

const TOKEN_BYTES = 18;

/** By artboard key; null drops an artboard's place. */
type PlaceChanges = Readonly<Record<string, ArtboardPlace | null>>;

export class SessionDesigns {
  readonly store: DesignStore;
  readonly folder: DesignFolder;
  /** Stands in the addresses of this session's design pages. */
  readonly token = randomBytes(TOKEN_BYTES).toString("base64url");

  constructor(
    private readonly session: SessionHub,
    private readonly panel: SessionPanel,
  ) {
    this.store = new DesignStore(() => session.agent.sessionManager.getBranch());
    this.folder = session.remote?.designFolder ?? localDesignFolder(() => session.folder);
  }

  state(): DesignsState {
    return designsState(this.store.current(), this.token);
  }

  require(name: string): Design {
    const design = this.store.get(name);
    if (!design) throw new Error(`There is no design ${name}.`);
    return design;
  }

  publish(): void {
    const designs = this.state();
    if (isDeepStrictEqual(designs, this.session.snapshot.designs)) return;
    this.session.publish({ kind: "designs", designs });
  }

  changedByTool(): void {
    this.publish();
    this.panel.show({ kind: "design" });
  }

  runSettled(): void {
    this.store.settled();
    this.publish();
  }

  /** The user puts designs on the canvas; the agent reads `note` with its next turn. */
  put(designs: readonly Design[], places: PlaceChanges, note: string): void {
    const { agent } = this.session;
    agent.sessionManager.appendCustomEntry(DESIGN_SNAPSHOT_ENTRY, { designs });
    if (Object.keys(places).length > 0) agent.sessionManager.appendCustomEntry(DESIGN_LAYOUT_ENTRY, { places });
    this.tell(DESIGN_SNAPSHOT_ENTRY, note, { deliverAs: "nextTurn" });
    this.publish();
    this.panel.open({ kind: "design" });
  }

  placeArtboards(places: PlaceChanges): void {
    this.append(DESIGN_LAYOUT_ENTRY, { places });
  }

  undo(turnId: string): void {
    const names = [...(this.store.current().turns.get(turnId) ?? [])].join(", ");
    this.append(DESIGN_UNDO_ENTRY, { turnId });
    // Else the model would bring them back with its next change. Written down at once, for a restart may come first.
    this.tell(
      DESIGN_UNDO_ENTRY,
      `The user undid your changes of an earlier turn to these designs: ${names}. Read them with design_read before changing them.`,
    );
  }

  private tell(customType: string, content: string, delivery: { deliverAs?: "nextTurn" } = {}): void {
    const { agent, id } = this.session;
    agent
      .sendCustomMessage({ customType, content, display: false }, delivery)
      .catch((error: unknown) => console.error(`Session ${id} could not tell the agent of designs`, error));
  }

  private append(type: string, data: unknown): void {
    this.session.agent.sessionManager.appendCustomEntry(type, data);
    this.publish();
  }
}
