// A text that the user is to judge: its beginning and its end, and all of it when they ask.
import { UnfoldVertical } from "lucide-react";
import { type ReactNode, useState } from "react";
import { excerptOf } from "../approval/approval-text";
import { longText } from "../content/long-text";
import { useT } from "../i18n";
import { Button } from "../ui";
import "./Excerpt.css";

export function Excerpt({ text }: { text: string }) {
  const t = useT();
  const [whole, setWhole] = useState(false);
  const excerpt = excerptOf(text);
  if (!excerpt) return <pre>{text}</pre>;
  if (whole) {
    return (
      // biome-ignore lint/a11y/noNoninteractiveTabindex: only with the focus can the keyboard scroll it
      <pre ref={takeKeyboard} className="excerpt-whole" tabIndex={0}>
        {longText(text)}
      </pre>
    );
  }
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
    <Button variant="quiet" small className="excerpt-unfold" icon={<UnfoldVertical />} onClick={onClick}>
      {children}
    </Button>
  );
}

/** For what has been unfolded: the button that had the keyboard is gone, and the arrows are to scroll this. */
export function takeKeyboard(unfolded: HTMLElement | null): void {
  unfolded?.focus({ preventScroll: true });
}
