// The settings as windows know them.
export * from "./agent";
export * from "./desktop";
export * from "./pages";
export * from "./permissions";
export * from "./trust";
