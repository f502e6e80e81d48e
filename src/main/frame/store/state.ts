// The format of the desktop state file, and the reading of its earlier versions.

import { type Static, type TObject, Type } from "@sinclair/typebox";
import { Value } from "@sinclair/typebox/value";
import { ServerSpecSchema } from "../../../shared/ipc";
import { Id, oneOf, YesNo } from "../../../shared/schema";
import { TRANSCRIPT_DETAILS } from "../../../shared/settings";
import { DESKTOP_SETTINGS } from "../../../shared/settings-schemas";
import { field, listField, stringField } from "../../base/fields";

/**
 * DesktopStore compares a file's version with this number and does not write to a file with a
 * higher one. Version3 uses it as its literal, so raising it alone would stop files of version 3
 * from being read.
 */
export const STATE_VERSION = 3;

const Figure = Type.Number();

/**
 * Each setting may be absent except the language. It comes after the spread so that the required
 * form replaces the optional one; settings of `{}` therefore do not fit.
 */
const SettingsSchema = Type.Object({
  ...Type.Partial(Type.Object({ ...DESKTOP_SETTINGS, transcriptDetail: oneOf(TRANSCRIPT_DETAILS), onboarded: YesNo }))
    .properties,
  language: DESKTOP_SETTINGS.language,
});

const WindowSchema = Type.Object({ x: Figure, y: Figure, width: Figure, height: Figure, maximized: YesNo });

const PanelSchema = Type.Object({
  widths: Type.Record(Type.String(), Figure),
  devtools: Type.Optional(
    Type.Object({ side: oneOf(["right", "bottom"]), width: Type.Optional(Figure), height: Type.Optional(Figure) }),
  ),
});

const WorkspaceSchema = Type.Object({
  id: Id,
  folder: Id,
  name: Type.Optional(Id),
  icon: Type.Optional(Id),
  color: Type.Optional(Id),
  worktrees: Type.Optional(Type.Array(Id)),
  sites: Type.Optional(Type.Array(Id)),
  default: Type.Optional(YesNo),
  pinned: Type.Optional(YesNo),
  archivedAt: Type.Optional(Figure),
  remote: Type.Optional(Type.Object({ machine: Type.Object({ kind: Type.Literal("ssh"), serverId: Id }), path: Id })),
});

const SessionFlagsSchema = Type.Partial(
  Type.Object({ pinned: YesNo, pinnedInWorkspace: YesNo, unread: YesNo, archivedAt: Figure }),
);

/**
 * Shared by all versions, so a stricter setting or window field also applies to old files: a value
 * that no longer fits makes readState refuse the whole file.
 */
const inEveryVersion = { settings: SettingsSchema, window: Type.Optional(WindowSchema) };

const Version1 = Type.Object({ ...inEveryVersion, version: Type.Literal(1) });
/**
 * Further fields of a workspace or of the file pass this check unseen; migrate sorts them out
 * afterwards.
 */
const Version2 = Type.Object({
  ...inEveryVersion,
  version: Type.Literal(2),
  workspaces: Type.Array(Type.Object({ id: Id, folder: Id })),
});
const Version3 = Type.Object({
  ...inEveryVersion,
  version: Type.Literal(STATE_VERSION),
  panel: Type.Optional(PanelSchema),
  workspaces: Type.Array(WorkspaceSchema),
  sessions: Type.Record(Type.String(), SessionFlagsSchema),
  servers: Type.Optional(Type.Array(Type.Object({ id: Id, name: Id, spec: ServerSpecSchema }))),
});

export type DesktopState = Readonly<Static<typeof Version3>>;
export type Workspace = Static<typeof WorkspaceSchema>;
export type SessionFlags = Static<typeof SessionFlagsSchema>;

/** What holds until the user chooses something else. */
export const DEFAULT_SETTINGS: Required<Omit<DesktopState["settings"], "onboarded">> = {
  language: "system",
  notifications: true,
  closeLastWindow: "tray",
  appearance: "system",
  accent: "violet",
  uiFont: "inter",
  codeFont: "jetbrains",
  sendWhileRunning: "steer",
  enterKey: "enter",
  autoUpdate: true,
  questionTimeout: "60",
  editor: "",
  transcriptDetail: "normal",
};

/**
 * Builds new objects at each call, so no two stores share a state.
 */
export function defaultState(): DesktopState {
  return { version: STATE_VERSION, settings: { language: "system" }, workspaces: [], sessions: {} };
}

/** The file's value at the present version; nothing when it fits none. Unknown fields stay. */
export function readState(stored: unknown): DesktopState | undefined {
  // Has to come before the checks: one workspace on an unknown kind of machine would otherwise
  // make the whole file fail Version3.
  const value = withoutUnknownMachines(stored);
  // The version literals exclude each other, so at most one of the three schemas fits.
  if (Value.Check(Version3, value)) return value;
  if (Value.Check(Version2, value)) return migrate(value, value.workspaces);
  if (Value.Check(Version1, value)) return migrate(value, []);
  return undefined;
}

/**
 * Workspaces are trimmed one by one before the file as a whole. Otherwise a single bad field, such
 * as `pinned: "yes"`, would make the entire list unfit and fitting would drop it. Sessions start
 * empty whatever the old file held under that name.
 */
function migrate(stored: object, workspaces: readonly object[]): DesktopState | undefined {
  const known = workspaces.map((workspace) => fitting(WorkspaceSchema, workspace));
  const state = fitting(Version3, { ...stored, version: STATE_VERSION, workspaces: known, sessions: {} });
  // fitting removes fields without asking whether they are required, so the result needs a full
  // check.
  return Value.Check(Version3, state) ? state : undefined;
}

/** An earlier version may hold anything under the name of a later field. What does not fit goes. */
function fitting(schema: TObject, record: object): object {
  // Each field is tested alone, in an object of one field; Partial keeps the absent ones from
  // counting as errors. A name that the schema does not know passes: of `{ pinned: "yes", later: 1
  // }` only `later` stays.
  const fits = ([name, value]: [string, unknown]) => Value.Check(Type.Partial(schema), { [name]: value });
  return Object.fromEntries(Object.entries(record).filter(fits));
}

function withoutUnknownMachines(value: unknown): unknown {
  if (typeof value !== "object" || !Array.isArray(field(value, "workspaces"))) return value;
  const workspaces = listField(value, "workspaces").filter((workspace) => {
    const machine = field(field(workspace, "remote"), "machine");
    // A missing kind counts as "ssh", so a workspace without a remote stays, and a remote that
    // lacks its kind is left for the schema to judge. A kind of "pod" is filtered out.
    return (stringField(machine, "kind") ?? "ssh") === "ssh";
  });
  return { ...value, workspaces };
}
