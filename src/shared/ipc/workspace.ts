// Projects, their trust, and the search across them.

import { Type } from "@sinclair/typebox";
import { BRANCH_NAME } from "../branch-names";
import type { WorkspaceGit } from "../changes";
import { Id, matching, oneOf, orNull, ProjectFolder, request, text, WorkspaceId, YesNo } from "../schema";
import type { SlashCommand } from "../session";
import { DEFAULT_TRUST, TRUST_CHOICES, type TrustOverview, type TrustPrompt } from "../settings";
import { WORKSPACE_NAME_LIMIT } from "../workspace-look";
import type { SearchResults, WorkspaceView } from "../workspaces";

/**
 * A plain object and not a schema, so that it can be spread beside other fields. Creating and
 * updating both need all three. The colour is "#" and exactly six hex digits: "#7C3AED" passes,
 * "#fff" and "red" do not.
 */
const WorkspaceLook = { name: text(1, WORKSPACE_NAME_LIMIT), icon: text(1, 2), color: matching("^#[0-9A-Fa-f]{6}$") };
/**
 * A flag left out differs from one sent as false, so pinning need not mention `archived`.
 */
const WorkspaceFlagsSchema = Type.Partial(Type.Object({ pinned: YesNo, archived: YesNo }));
/**
 * Must be absolute: "/srv/app" passes, "app" and "~/app" do not.
 */
const RemotePathSchema = text(1, 4096, "^/");
const TrustChoiceSchema = oneOf(TRUST_CHOICES);

/**
 * A branch to switch to may have any name that does not begin with "-", which a command could take
 * for an option; a new one must match BRANCH_NAME. The trust requests go by folder and not by
 * workspace id, so they can concern a folder that is no workspace. For "trust.save", null is a
 * third value beside true and false. A search may have empty text, and its workspace may be null.
 */
export const workspaceRequests = {
  "workspace.pickFolder": request({}).answers<string | null>(),
  "workspace.create": request({ folder: Id, ...WorkspaceLook }).answers<WorkspaceView>(),
  "workspace.createRemote": request({
    machineId: Id,
    path: RemotePathSchema,
    ...WorkspaceLook,
  }).answers<WorkspaceView>(),
  "workspace.update": request({ ...WorkspaceId, ...WorkspaceLook }),
  "workspace.remove": request(WorkspaceId),
  "workspace.flags": request({ ...WorkspaceId, flags: WorkspaceFlagsSchema }),
  "workspace.reveal": request(WorkspaceId),
  "workspace.setDefaultFolder": request({ folder: Id }),
  "workspace.git": request(WorkspaceId).answers<WorkspaceGit>(),
  "workspace.commands": request(WorkspaceId).answers<readonly SlashCommand[]>(),
  "workspace.switchBranch": request({ ...WorkspaceId, branch: text(1, 1024, "^[^-]") }).answers<WorkspaceGit>(),
  "workspace.createBranch": request({ ...WorkspaceId, name: Type.RegExp(BRANCH_NAME) }).answers<WorkspaceGit>(),
  "workspace.untrusted": request({}).answers<readonly string[]>(),

  "trust.check": request({ folder: Id }).answers<TrustPrompt | null>(),
  "trust.decide": request({ folder: Id, choice: TrustChoiceSchema }),
  "trust.overview": request(ProjectFolder).answers<TrustOverview>(),
  "trust.save": request({ folder: Id, trusted: orNull(YesNo) }),
  "trust.setDefault": request({ value: oneOf(DEFAULT_TRUST) }),

  "search.query": request({ text: text(0, 200), workspaceId: orNull(Id) }).answers<SearchResults>(),
  "file.reveal": request({ ...WorkspaceId, path: Id }),
};
