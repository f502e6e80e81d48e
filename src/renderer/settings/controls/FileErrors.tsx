// A settings file that cannot be read makes every value look unset, so each page that shows its values says so.
import type { Sentence } from "@tolvan-ai/base/portable";
import { useCallback } from "react";
import { inWords } from "../../../shared/strings";
import { useT } from "../../i18n";
import { request } from "../../request";
import { Note } from "../../ui";
import { usePageData } from "./use-page-data";

export function FileErrorsNote({ errors }: { errors: readonly Sentence[] }) {
  const t = useT();
  const told = errors.map((error) => inWords([error], t)).join(" · ");
  return told && <Note kind="err">{t("settings.fileErrors", { errors: told })}</Note>;
}

/** Of the user's file and, with a folder, of its project's. */
export function FileErrors({ folder }: { folder: string | null }) {
  const { data } = usePageData(useCallback(() => request("settings.shared", { folder }), [folder]));
  return <FileErrorsNote errors={data?.errors ?? []} />;
}
