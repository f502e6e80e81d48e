// A text of which the user must see the end before they allow it, however much stands before that.
import { UnfoldVertical } from "lucide-react";
import { type ReactNode, useState } from "react";
import { excerptOf } from "../approval/approval-text";
import { longText } from "../content/long-text";
import { useT } from "../i18n";
import { Button } from "../ui";
import "./LongText.css";

export function LongText({ text }: { text: string }) {
  const t = useT();
  const [whole, setWhole] = useState(false);
  const excerpt = whole ? null : excerptOf(text);
  if (!excerpt) return <pre className={whole ? "long-text" : undefined}>{longText(text)}</pre>;
  return (
    <>
      <pre>{excerpt.start}</pre>
      <Unfold onClick={() => setWhole(true)}>{t("approval.showText", { count: text.length })}</Unfold>
      <pre>{excerpt.end}</pre>
    </>
  );
}

/** Stands where something is left out. */
export function Unfold({ children, onClick }: { children: ReactNode; onClick: () => void }) {
  return (
    <Button variant="quiet" small className="long-text-unfold" icon={<UnfoldVertical />} onClick={onClick}>
      {children}
    </Button>
  );
}
