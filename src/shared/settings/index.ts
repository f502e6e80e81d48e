export * from "./desktop";
export * from "./pages";
