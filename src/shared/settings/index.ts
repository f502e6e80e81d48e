export * from "./agent";
export * from "./desktop";
export * from "./pages";
export * from "./permissions";
export type { SharedChange } from "./schemas";
export * from "./trust";
