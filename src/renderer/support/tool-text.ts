// The words for what a tool check found.
import type { StringKey, Translate } from "../../shared/strings";
import type { ToolState } from "../../shared/support";

/**
 * The type demands words for each kind except "found", so a new kind fails to compile until it has
 * some.
 */
const STATE_KEYS: Readonly<Record<Exclude<ToolState["kind"], "found">, StringKey>> = {
  missing: "tools.missing",
  silent: "tools.silent",
  unneeded: "tools.unneeded",
};

export function toolText(state: ToolState, t: Translate): string {
  if (state.kind !== "found") return t(STATE_KEYS[state.kind]);
  // Only a managed tool's detail gets words around it.
  return state.managed ? t("tools.managed", { detail: state.detail }) : state.detail;
}
