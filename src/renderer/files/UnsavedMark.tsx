import { useT } from "../i18n";
import { Dot } from "../ui";
import { useDraftBase } from "./file-drafts";

/** Behind the title of a file's tab. */
export function UnsavedMark({ sessionId, path }: { sessionId: string; path: string }) {
  const t = useT();
  return useDraftBase(sessionId, path) === null ? null : <Dot label={t("files.unsavedDot")} />;
}
