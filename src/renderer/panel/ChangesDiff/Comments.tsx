// The user's remarks between the lines of a diff: those that are saved, and the one being written.
import { X } from "lucide-react";
import { useEffect, useRef } from "react";
import { COMMENT_TEXT_LIMIT } from "../../../shared/session";
import { CommentField } from "../../git/CommentField";
import { useT } from "../../i18n";
import { Badge, Button, IconButton } from "../../ui";
import type { LineComment, Span } from "./lines";

/**
 * Holds no state: a press on remove only passes the id up, and the comment stays until the parent
 * renders without it. A range of 4 to 4 takes the one-line wording, 4 to 6 the wording with both
 * ends.
 */
export function SavedComment({ comment, onRemove }: { comment: LineComment; onRemove: (commentId: string) => void }) {
  const t = useT();
  const { id, start, end, sent, text } = comment;
  return (
    <article className="changes-diff-remark">
      <header>
        <b>{t("review.you")}</b>
        <span>{start === end ? t("review.line", { line: start }) : t("review.lines", { start, end })}</span>
        {sent && <Badge>{t("review.sent")}</Badge>}
        <span className="gap" />
        <IconButton small label={t("review.remove")} icon={<X />} onClick={() => onRemove(id)} />
      </header>
      <p>{text}</p>
    </article>
  );
}

interface CommentDraftProps {
  /**
   * The focus effect compares this by identity. A new object with the same numbers takes the focus
   * again, so the parent must hand over the same object while the user types, or each key would
   * send the cursor to the end.
   */
  readonly span: Span;
  readonly text: string;
  readonly onText: (text: string) => void;
  readonly onAdd: () => void;
  readonly onCancel: () => void;
}

export function CommentDraft({ span, text, onText, onAdd, onCancel }: CommentDraftProps) {
  const t = useT();
  const box = useRef<HTMLTextAreaElement>(null);
  const { start, end } = span;
  const label = start === end ? t("review.draftLine", { line: start }) : t("review.draftLines", { start, end });

  // Each pick takes the focus to a line number, and typing goes on here. A draft that only comes back leaves it alone.
  useEffect(() => {
    // With the focus in a field outside the diff, the draft must not pull it away.
    if (!document.activeElement?.matches("body, .changes-diff *")) return;
    box.current?.focus();
    // The browser cuts a position past the end down to the text's length, so the limit puts the
    // cursor behind the last character.
    box.current?.setSelectionRange(COMMENT_TEXT_LIMIT, COMMENT_TEXT_LIMIT);
    box.current?.parentElement?.scrollIntoView({ block: "nearest" });
  }, [span]);

  return (
    <div className="changes-diff-remark">
      <header>{label}</header>
      <CommentField
        ref={box}
        rows={2}
        aria-label={label}
        value={text}
        onValue={onText}
        onAdd={onAdd}
        onCancel={onCancel}
      />
      <footer>
        <span className="gap help">{t("review.rangeHint")}</span>
        <Button variant="quiet" onClick={onCancel}>
          {t("common.cancel")}
        </Button>
        <Button variant="strong" disabled={text.trim() === ""} onClick={onAdd}>
          {t("review.add")}
        </Button>
      </footer>
    </div>
  );
}
