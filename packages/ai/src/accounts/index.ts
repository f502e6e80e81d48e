// Sign-ins with an account. Only providers that need no client id, or whose client is ours, have one.
export { korrinAccount } from "./korrin";
export { openRouterAccount } from "./openrouter";
export type { AccountPlace } from "./post";
