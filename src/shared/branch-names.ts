// What a new branch or worktree may be called: letters and digits of any script. Git has the last word.

export const BRANCH_NAME = /^[\p{L}\p{N}][\p{L}\p{M}\p{N}._/-]{0,199}$/u;
/** A folder and a branch at once. */
export const WORKTREE_NAME = /^[\p{L}\p{N}][\p{L}\p{M}\p{N}._-]{0,63}$/u;
