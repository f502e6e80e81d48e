// The records a session's transcript is made of. The main process makes them, the page only reads them.
export type * from "./activity";
export type * from "./items";
export type * from "./steps";
