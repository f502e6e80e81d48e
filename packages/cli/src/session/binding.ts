// The session's link to its user, which is there only once the application has bound it.
import type { QuestionAnswer } from "../api/decisions";
import type { CommandContextActions, ExtensionBindings, ExtensionError } from "../api/extension-api";
import type { WaitingWords } from "../api/records";
import { absentUser, type UIContext } from "../api/ui-context";

const needsApplication = () => Promise.reject(new Error("This session cannot be replaced by another."));

/** Without an option that was taken for them: the model wrote it and recommended it, and nobody chose it. */
function wordsOf(answer: QuestionAnswer): string {
  if (answer.kind === "options") return answer.timedOut ? "" : answer.labels.join("; ");
  return answer.kind === "text" ? answer.text : "";
}

export class Binding {
  private bound: ExtensionBindings | undefined;
  private boundUi = absentUser;
  /** The status lines and widgets that show. */
  private shown = { setStatus: new Set<string>(), setWidget: new Set<string>() };

  get isBound(): boolean {
    return this.bound !== undefined;
  }

  get ui(): UIContext {
    return this.boundUi;
  }

  wordsOnTheWay(): WaitingWords {
    return this.bound?.wordsOnTheWay?.() ?? { steering: [], followUp: [] };
  }

  /** `hear` gets what the user types or chooses in answer to the agent. */
  bind(bindings: ExtensionBindings, hear: (words: string) => void): void {
    const { uiContext } = bindings;
    const note = (keys: Set<string>, key: string, content: unknown) =>
      content === undefined ? keys.delete(key) : keys.add(key);
    const hearAny = (words = "") => {
      if (words.trim() !== "") hear(words);
    };
    const watched: Partial<UIContext> = {
      async approve(request, options) {
        const answer = await uiContext.approve(request, options);
        if (answer?.kind === "deny") hearAny(answer.feedback);
        return answer;
      },
      async askQuestions(request, options) {
        const answers = await uiContext.askQuestions(request, options);
        hearAny(answers?.map(wordsOf).join("\n"));
        return answers;
      },
      async approvePlan(request, options) {
        const answer = await uiContext.approvePlan(request, options);
        if (answer?.kind === "keep-planning") hearAny(answer.feedback);
        return answer;
      },
      setStatus: (key, text) => {
        note(this.shown.setStatus, key, text);
        uiContext.setStatus(key, text);
      },
      setWidget: (key, content) => {
        note(this.shown.setWidget, key, content);
        uiContext.setWidget(key, content);
      },
    };
    this.bound = bindings;
    this.boundUi = { ...uiContext, ...watched };
  }

  /** An application may show another session in this one's place, where nothing that is said here belongs. */
  silence(): void {
    if (this.bound) Object.assign(this.boundUi, absentUser);
  }

  commandActions(own: Pick<CommandContextActions, "waitForIdle" | "navigateTree" | "reload">): CommandContextActions {
    const replacing = { newSession: needsApplication, fork: needsApplication, switchSession: needsApplication };
    return this.bound?.commandContextActions ?? { ...own, ...replacing };
  }

  readonly reportError = (error: ExtensionError): void => {
    if (this.bound) this.bound.onError(error);
    else console.error(`The extension ${error.extensionPath} failed on "${error.event}": ${error.error}`);
  };

  /** Removes the status lines and widgets that nobody sets again during `restart`. */
  async dropStaleDisplays(restart: () => Promise<unknown>): Promise<void> {
    const before = this.shown;
    this.shown = { setStatus: new Set(), setWidget: new Set() };
    await restart();
    for (const kind of ["setStatus", "setWidget"] as const) {
      for (const key of before[kind]) if (!this.shown[kind].has(key)) this.boundUi[kind](key, undefined);
    }
  }
}
