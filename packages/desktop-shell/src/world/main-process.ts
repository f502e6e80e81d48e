// The way from the shell's world to the main process.
import type { FileQuestions, WorldNotice } from "../world-messages";

declare const tellShell: (text: string) => void;

const waiting = new Map<number, (answer: never) => void>();
let lastId = 0;

export function tell(notice: WorldNotice): void {
  tellShell(JSON.stringify(notice));
}

function asking<Answer>(question: keyof FileQuestions) {
  return (folder: string, typed: string) =>
    new Promise<Answer>((resolve) => {
      // The resolver is stored before the question goes out, so even an immediate reply finds it;
      // the first id is 1.
      waiting.set(++lastId, resolve);
      tell({ kind: "question", id: lastId, question, folder, typed });
    });
}

export const fileSystem: FileQuestions = {
  list: asking("list"),
  find: asking("find"),
  makeFolder: asking("makeFolder"),
};

export function reply(id: number, answer: unknown): void {
  // An id that is unknown or already answered does nothing, since the entry goes with the first
  // reply.
  waiting.get(id)?.(answer as never);
  waiting.delete(id);
}
