/*
 * Asks whether a site may be opened and answers with one of three choices. `Dock` frames it, and
 * `Excerpt` shows the address, cut in the middle where it is long.
 */
import { TriangleAlert } from "lucide-react";
import type { SiteChoice } from "../../shared/session";
import { useT } from "../i18n";
import { Button } from "../ui";
import { Dock, type DockProps } from "./Dock";
import { Excerpt } from "./Excerpt";

/** The agent wants to open a site that the project has not allowed. */
export function SiteDock({ decision: { url, site }, badges, answer }: DockProps<"site">) {
  const t = useT();
  // Returns a handler, so `choose("deny")` in the markup answers on the click and not while
  // rendering.
  const choose = (choice: SiteChoice) => () => answer({ kind: "site", choice });
  const footer = (
    <>
      <Button onClick={choose("deny")}>{t("approval.deny")}</Button>
      <Button onClick={choose("always")}>{t("site.always", { site })}</Button>
      <Button variant="primary" data-autofocus onClick={choose("once")}>
        {t("approval.allowOnce")}
      </Button>
    </>
  );
  return (
    <Dock title={t("site.title")} mark={<TriangleAlert />} end={badges} footer={footer}>
      <Excerpt text={url} />
      <p className="small">{t("site.local")}</p>
    </Dock>
  );
}
