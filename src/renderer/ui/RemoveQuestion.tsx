import { type ReactNode, useState } from "react";
import { useT } from "../i18n";
import { Button } from "./Button";
import { Note } from "./Note";

interface RemoveQuestionProps {
  /** Whose words the two answers take. */
  readonly words?: "worktrees" | "servers";
  readonly className?: string;
  readonly onRemove: () => void;
  /** Runs after either answer. */
  readonly onClose: () => void;
  readonly children: ReactNode;
}

/** Asks in the flow of the page. It takes the keyboard, and gives it back to the button that asked. */
export function RemoveQuestion({ words = "worktrees", className, onRemove, onClose, children }: RemoveQuestionProps) {
  const t = useT();
  const [opener] = useState(document.activeElement);

  function answer(remove: boolean): void {
    onClose();
    if (opener instanceof HTMLElement) opener.focus();
    if (remove) onRemove();
  }

  const answers = (
    <>
      <Button variant="danger" onClick={() => answer(true)}>
        {t(`${words}.remove`)}
      </Button>
      <Button autoFocus onClick={() => answer(false)}>
        {t(`${words}.keep`)}
      </Button>
    </>
  );
  return (
    <Note kind="asks" className={className} actions={answers}>
      {children}
    </Note>
  );
}
