// What is missing, on its way, asked or wrong, in the flow of the page.
import { Check, TriangleAlert, X } from "lucide-react";
import type { ReactNode } from "react";
import { useT } from "../i18n";
import { IconButton } from "./Button";
import { classes } from "./classes";
import { Dot, Mark, Spinner } from "./Marks";
import { useFirstLook } from "./use-first-look";
import "./Note.css";

const MARKS = {
  plain: <Dot />,
  ok: <Check className="ok" />,
  err: <Dot tone="err" />,
  warn: <TriangleAlert className="warn" />,
  busy: <Spinner />,
  asks: <TriangleAlert className="warn" />,
};

interface NoteProps {
  /** Chooses the mark. "asks" also takes the warm ground: only when a decision is the user's. */
  readonly kind?: keyof typeof MARKS | undefined;
  readonly mark?: ReactNode;
  /** The way out: buttons. */
  readonly actions?: ReactNode;
  readonly onDismiss?: (() => void) | undefined;
  readonly className?: string | undefined;
  readonly children: ReactNode;
}

export function Note({ kind = "plain", mark, actions, onDismiss, className, children }: NoteProps) {
  const t = useT();
  const fresh = useFirstLook() && kind === "asks";
  return (
    <div
      className={classes("ui-note", className)}
      data-kind={kind}
      data-fresh={fresh || undefined}
      role={kind === "err" ? "alert" : "status"}
    >
      <Mark>{mark ?? MARKS[kind]}</Mark>
      <div className="ui-note-words">{children}</div>
      {actions}
      {onDismiss && <IconButton small label={t("common.dismiss")} icon={<X />} onClick={onDismiss} />}
    </div>
  );
}

/** A failure where the action was taken; nothing without a text. */
export function ErrorLine({ text, className }: { text: string | null | undefined; className?: string | undefined }) {
  return text ? (
    <p className={classes("ui-error", className)} role="alert">
      {text}
    </p>
  ) : null;
}

/** A spinner and what is going on. */
export function Busy({ className, children }: { className?: string | undefined; children: ReactNode }) {
  return (
    <p className={classes("ui-busy", className)} role="status">
      <Spinner />
      {children}
    </p>
  );
}

/** One sentence where the words of a list would stand. */
export function Empty({ className, children }: { className?: string | undefined; children: ReactNode }) {
  return <p className={classes("ui-empty", className)}>{children}</p>;
}

/** Covers the nearest positioned box while files are dragged over it. */
export function DropZone({ children }: { children: ReactNode }) {
  return <div className="ui-drop">{children}</div>;
}
