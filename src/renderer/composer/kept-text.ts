// What the user has typed and not yet sent, as the main process keeps it.
import { keepDraft } from "../keep-draft";
import { type DraftKey, draftOf } from "./drafts";

const onTheWay = new Set<{ readonly key: DraftKey; readonly text: string }>();

/** Has the main process keep a box's text, after the messages that have left it and are not sent yet. */
export function keepText(key: DraftKey): void {
  const texts = [...[...onTheWay].filter((message) => message.key === key), draftOf(key)].map(({ text }) => text);
  keepDraft({ kind: "text", sessionId: key, text: texts.filter(Boolean).join("\n\n") });
}

/** Keeps a message that has left its box and may wait long, as for a question of trust. Gives the function that ends it. */
export function keepOnTheWay(key: DraftKey, text: string): () => void {
  const message = { key, text };
  onTheWay.add(message);
  return () => {
    onTheWay.delete(message);
    keepText(key);
  };
}
