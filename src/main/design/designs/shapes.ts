// The tool arguments and session entries that carry designs. What does not fit its shape is skipped whole.
import { type Static, Type } from "@sinclair/typebox";
import { Value } from "@sinclair/typebox/value";
import {
  type ArtboardPlace,
  DESIGN_HTML_LIMIT,
  DESIGN_KINDS,
  DESIGN_NAME_PATTERN,
  type Design,
  type DesignKind,
  VIEWPORTS,
  type Viewport,
} from "../../../shared/design";
import { oneOf } from "../../../shared/schema";

export const DESIGN_WRITE_TOOL_NAME = "design_write";
export const DESIGN_EDIT_TOOL_NAME = "design_edit";
export const DESIGN_READ_TOOL_NAME = "design_read";
export const DESIGN_SCREENSHOT_TOOL_NAME = "design_screenshot";
export const DESIGN_CHANGES: ReadonlySet<string> = new Set([DESIGN_WRITE_TOOL_NAME, DESIGN_EDIT_TOOL_NAME]);

export const DESIGN_SNAPSHOT_ENTRY = "tolvan.design-snapshot";
export const DESIGN_LAYOUT_ENTRY = "tolvan.design-layout";
export const DESIGN_UNDO_ENTRY = "tolvan.design-undo";
/** Stands for a call that is no message of the branch: a subagent's, or a script's. */
export const DESIGN_CALL_ENTRY = "tolvan.design-call";

export const MAX_DESIGNS = 50;
export const TITLE_LIMIT = 200;
export const ARTBOARD_KEY_LIMIT = 200;

// The descriptions are read by the model: the tools take these schemas as their parameters.
export const DesignName = Type.String({ pattern: DESIGN_NAME_PATTERN, description: "The design's name" });
const ViewportName = oneOf(VIEWPORTS);
/** What a design has wherever it is stored, apart from its HTML. */
export const DESIGN_HEAD = {
  name: Type.String({
    pattern: DESIGN_NAME_PATTERN,
    description: "The design's name: lowercase letters, digits and dashes, unique in the session",
  }),
  title: Type.String({ minLength: 1, maxLength: TITLE_LIMIT, description: "A short title, in the user's language" }),
  kind: Type.Unsafe<DesignKind>({ ...oneOf(DESIGN_KINDS), description: "prototype, or deck for slides" }),
};
const page = {
  ...DESIGN_HEAD,
  html: Type.String({ minLength: 1, maxLength: DESIGN_HTML_LIMIT, description: "The page's HTML" }),
};
const point = { x: Type.Number(), y: Type.Number() };
// Not `Type.Record`: few providers know the "patternProperties" that it writes.
const Positions = Type.Object(
  {},
  {
    additionalProperties: Type.Object(point),
    description:
      'Where artboards go on the canvas, in pixels, by key "<name>/<viewport>" or "<name>/slide-<n>"; leave it out to place them in a row per design',
  },
);

const StoredDesign = Type.Object({ ...page, viewports: Type.Optional(Type.Array(ViewportName, { maxItems: 3 })) });
export const WriteArgs = Type.Object({
  ...page,
  viewports: Type.Optional(
    Type.Array(ViewportName, { minItems: 1, maxItems: 3, description: "A prototype's viewports (default all three)" }),
  ),
  positions: Type.Optional(Type.Unsafe<DesignWrite["positions"]>(Positions)),
});
const Edit = Type.Object({
  oldText: Type.String({ minLength: 1, description: "Text that occurs exactly once" }),
  newText: Type.String({ description: "What replaces it" }),
});
export const EditArgs = Type.Object({ name: DesignName, edits: Type.Array(Edit, { minItems: 1, maxItems: 50 }) });
const Snapshot = Type.Object({ designs: Type.Array(StoredDesign, { maxItems: MAX_DESIGNS }) });
const Layout = Type.Object({
  places: Type.Record(Type.String(), Type.Union([Type.Object({ ...point, user: Type.Boolean() }), Type.Null()]), {
    additionalProperties: false,
  }),
});

export type DesignEdit = Static<typeof Edit>;

export interface DesignWrite extends Design {
  /** By artboard key. */
  readonly positions: Readonly<Record<string, { readonly x: number; readonly y: number }>>;
}

export function designViewports(kind: DesignKind, given: readonly Viewport[] | undefined): Viewport[] {
  return kind === "deck" ? [] : VIEWPORTS.filter((viewport) => !given || given.includes(viewport));
}

function toDesign({ name, title, kind, html, viewports }: Static<typeof StoredDesign>): Design {
  // A prototype without a viewport would have no artboard to show on.
  return { name, title, kind, html, viewports: designViewports(kind, viewports?.length ? viewports : undefined) };
}

export function readWriteArgs(args: unknown): DesignWrite | undefined {
  return Value.Check(WriteArgs, args) ? { ...toDesign(args), positions: args.positions ?? {} } : undefined;
}

export function readEditArgs(args: unknown): Static<typeof EditArgs> | undefined {
  return Value.Check(EditArgs, args) ? { name: args.name, edits: args.edits } : undefined;
}

export function readSnapshot(data: unknown): Design[] | undefined {
  return Value.Check(Snapshot, data) ? data.designs.map(toDesign) : undefined;
}

/** Reads a layout: artboard keys with their places, where null drops a place. */
export function readLayout(data: unknown): [string, ArtboardPlace | null][] | undefined {
  if (!Value.Check(Layout, data)) return undefined;
  const places = Object.entries(data.places);
  return places.every(([key]) => key.length <= ARTBOARD_KEY_LIMIT) ? places : undefined;
}
