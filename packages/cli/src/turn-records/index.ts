// What is stored of the files that a turn changed: its record in the session file, and their snapshots.
export * from "./record";
export * from "./snapshots";
