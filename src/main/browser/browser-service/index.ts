// A session's browser: the tabs that the user and the agent both drive.
export type { BrowserSessionContext } from "./options";
export type * from "./outcomes";
export { BrowserService } from "./service";
