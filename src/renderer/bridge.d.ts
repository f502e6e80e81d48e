/*
 * Lets renderer code read the preload script's bridge from window, typed.
 */
import type { WindowBridge } from "../shared/channels";

declare global {
  interface Window {
    readonly tolvan: WindowBridge;
  }
}
