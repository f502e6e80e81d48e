import { type ReactNode, useState } from "react";
import { useT } from "../../i18n";
import { Button, Note } from "../../ui";

interface RemoveQuestionProps {
  readonly onRemove: () => void;
  /** Runs after either answer. */
  readonly onClose: () => void;
  readonly children: ReactNode;
}

/** Asks in the flow of the page. It takes the keyboard, and gives it back to the button that asked. */
export function RemoveQuestion({ onRemove, onClose, children }: RemoveQuestionProps) {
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
        {t("worktrees.remove")}
      </Button>
      <Button autoFocus onClick={() => answer(false)}>
        {t("worktrees.keep")}
      </Button>
    </>
  );
  return (
    <Note kind="asks" actions={answers}>
      {children}
    </Note>
  );
}
