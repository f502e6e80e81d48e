// Both ends of a function that runs in a worker, so that it never holds up a key press.
import { errorMessage, TaskQueue } from "@tolvan-ai/base/portable";

type Reply<Answer> = { readonly answer: Answer } | { readonly failure: string };

/** The worker starts with the first call. Calls run one at a time, in the order in which they were made. */
export function callsTo<Question, Answer>(start: () => Worker): (question: Question) => Promise<Answer> {
  let worker: Worker | undefined;
  const calls = new TaskQueue();

  function ask(question: Question): Promise<Answer> {
    worker ??= start();
    const asked = worker;
    return new Promise((resolve, reject) => {
      asked.onmessage = ({ data }: MessageEvent<Reply<Answer>>) =>
        "answer" in data ? resolve(data.answer) : reject(new Error(data.failure));
      asked.onerror = (event) => {
        asked.terminate();
        worker = undefined;
        reject(new Error(event.message || "The worker could not be started."));
      };
      asked.postMessage(question);
    });
  }

  return (question) => calls.run(() => ask(question));
}

export function answerCalls<Question, Answer>(answer: (question: Question) => Answer | Promise<Answer>): void {
  self.onmessage = async ({ data }: MessageEvent<Question>) => {
    try {
      self.postMessage({ answer: await answer(data) } satisfies Reply<Answer>);
    } catch (failure) {
      self.postMessage({ failure: errorMessage(failure) } satisfies Reply<Answer>);
    }
  };
}
