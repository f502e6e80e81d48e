/*
 * Fills the shared inner bar with the tree's translated texts and passes onBack through, so both
 * ways back lead there.
 */
import { useT } from "../../i18n";
import { InnerTitle } from "../SessionTitle";

export function TreeTitle({ sessionTitle, onBack }: { sessionTitle: string; onBack: () => void }) {
  const t = useT();
  return (
    <InnerTitle
      sessionTitle={sessionTitle}
      heading={t("tree.title")}
      note={<span className="cut">{t("tree.subtitle")}</span>}
      backLabel={t("tree.back")}
      onBack={onBack}
    />
  );
}
