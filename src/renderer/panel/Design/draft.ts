// The comment that is being written about an element of a design.
import { artboardKey } from "../../../shared/design";
import type { PickedElement } from "../../../shared/frame-messages";
import { type DesignDraft, designComment, designImages } from "../../panel-drafts";
import { boardParams, type PlacedBoard } from "./layout";

export interface Pick {
  readonly board: PlacedBoard;
  readonly element: PickedElement;
}

/** Each pick takes the keyboard into the artboard, and typing goes on in the comment. */
const justPicked = new WeakSet<PickedElement>();

/** Tells it once. */
export function isJustPicked(element: PickedElement): boolean {
  return justPicked.delete(element);
}

/** What was written about another element goes. */
export function pickElement(sessionId: string, { board, element }: Pick): void {
  const before = designComment.read(sessionId);
  const picked = { ...boardParams(board), title: board.design.title, element, text: "" };
  const goesOn = before !== null && draftKey(before) === draftKey(picked);
  if (!goesOn) designImages.clear(sessionId);
  justPicked.add(element);
  designComment.update(sessionId, () => (goesOn ? { ...picked, text: before.text } : picked));
}

export function endDraft(sessionId: string): void {
  designComment.clear(sessionId);
  designImages.clear(sessionId);
}

/** Names its element. */
export function draftKey(draft: DesignDraft): string {
  return `${boardKey(draft)} ${draft.element.selector}`;
}

export function boardKey({ board, design }: DesignDraft): string {
  return artboardKey({ ...board, design });
}
