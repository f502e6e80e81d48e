// A settings file that cannot be read makes every value look unset, so each page that shows its values says so.
import { useCallback } from "react";
import { useT } from "../../i18n";
import { request } from "../../request";
import { Note } from "../../ui";
import { usePageData } from "./use-page-data";

export function FileErrorsNote({ errors }: { errors: readonly string[] }) {
  const t = useT();
  return errors.length > 0 && <Note kind="err">{t("settings.fileErrors", { errors: errors.join(" · ") })}</Note>;
}

/** Of the user's file and, with a folder, of its project's. */
export function FileErrors({ folder }: { folder: string | null }) {
  const { data } = usePageData(useCallback(() => request("settings.shared", { folder }), [folder]));
  return <FileErrorsNote errors={data?.errors ?? []} />;
}
