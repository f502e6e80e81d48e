// What packages and folders give the agent, and for whom.

export const RESOURCE_KINDS = ["extensions", "skills", "prompts", "themes"] as const;
export type ResourceKind = (typeof RESOURCE_KINDS)[number];

/** The agent folder, or a trusted project's ".tolvan" folder. */
export type ResourceScope = "user" | "project";

/** What the path of a built-in extension begins with; its name follows. */
export const BUILTIN = "builtin:";
