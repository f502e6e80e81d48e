/*
 * A text area for comments in which the modifier with Enter adds and Escape cancels. The caller's
 * props are spread last, so they win over the limit, placeholder and key handler set here.
 */
import type { ComponentProps, KeyboardEvent } from "react";
import { COMMENT_TEXT_LIMIT } from "../../shared/session";
import { useT } from "../i18n";
import { isModEnter } from "../keys";
import { TextArea } from "../ui";

interface CommentFieldProps extends ComponentProps<typeof TextArea> {
  readonly onAdd: () => void;
  readonly onCancel: () => void;
}

export function CommentField({ onAdd, onCancel, ...rest }: CommentFieldProps) {
  const t = useT();
  function onKeyDown(event: KeyboardEvent): void {
    // While an input method is composing, Enter and Escape belong to it.
    if (event.nativeEvent.isComposing) return;
    if (isModEnter(event)) onAdd();
    if (event.key !== "Escape") return;
    // It must not also stop a run or dismiss a question.
    event.stopPropagation();
    onCancel();
  }
  return (
    <TextArea maxLength={COMMENT_TEXT_LIMIT} placeholder={t("review.placeholder")} onKeyDown={onKeyDown} {...rest} />
  );
}
