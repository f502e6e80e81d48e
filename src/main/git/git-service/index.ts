export type { CommitChange } from "./commits";
export { type GitFiles, localGitFiles } from "./git-files";
export { lookingOptions, NO_HOOKS } from "./looking";
export type { TreeStatus } from "./reading";
export { GitService } from "./service";
