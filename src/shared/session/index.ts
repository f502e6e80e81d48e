// What windows and the main process both know of an open session.
export * from "./comments";
export * from "./decisions";
export * from "./images";
export * from "./item-list";
export * from "./open-session";
export * from "./reducer";
export * from "./side-task";
export * from "./snapshot";
export * from "./subagents";
export * from "./undo";
