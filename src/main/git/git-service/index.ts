// Reading and changing a repository for the changes pane.
export type { CommitChange } from "./commits";
export { type GitFiles, localGitFiles } from "./git-files";
export type { TreeStatus } from "./reading";
export { type GitPurpose, LOOKS_AT_ONCE, NO_HOOKS, safeGitOptions } from "./safe-options";
export { type AllowedPrograms, GitService, READ_LIMIT_MS } from "./service";
