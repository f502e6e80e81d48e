export type { CommitChange } from "./commits";
export { type GitFiles, localGitFiles } from "./git-files";
export type { TreeStatus } from "./reading";
export { GitService } from "./service";
