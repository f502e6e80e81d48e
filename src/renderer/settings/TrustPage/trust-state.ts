// Why a folder is trusted or not.
import type { DefaultTrust, FolderTrust } from "../../../shared/settings";
import type { StringKey, Translate } from "../../../shared/strings";

const NO_DECISION_KEYS: Readonly<Record<DefaultTrust, StringKey>> = {
  ask: "trust.byDefaultAsk",
  always: "trust.byDefaultAlways",
  never: "trust.byDefaultNever",
};

/** The decision saved for this very folder, while it is the one that counts. */
export function savedHere({ saved, thisRun }: FolderTrust): boolean | null {
  return saved?.own && !thisRun ? saved.trusted : null;
}

export function stateText(folder: FolderTrust, defaultTrust: DefaultTrust, t: Translate): string {
  const { thisRun, saved, pullRequest, resources } = folder;
  if (thisRun) return t("trust.thisRun");
  if (saved) return saved.own ? t("trust.savedHere") : t("trust.inherited", { path: saved.path });
  if (pullRequest) return t("trust.pullRequest");
  return t(resources.length === 0 ? "trust.needsNothing" : NO_DECISION_KEYS[defaultTrust]);
}
