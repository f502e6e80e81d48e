// How a session and its extensions reach the user. The application supplies it when it binds the extensions.
import { type InWords, inEnglish, type Sentence } from "@tolvan-ai/base";
import type {
  ApprovalAnswer,
  ApprovalRequest,
  PlanAnswer,
  PlanRequest,
  QuestionAnswer,
  QuestionsRequest,
} from "./decisions";
import type { NoticeLevel } from "./records";
import { currentTheme, type Theme } from "./theme";

/** A fired signal or a passed time-out (ms; 0 = none) closes the dialog without an answer. */
export interface DialogOptions {
  signal?: AbortSignal | undefined;
  timeout?: number | undefined;
}

/** Draws in a terminal; the desktop records it as a problem. */
export type ComponentFactory = (...args: never[]) => unknown;

export interface UIContext {
  select(title: string, options: string[], opts?: DialogOptions): Promise<string | undefined>;
  confirm(title: string, message: string, opts?: DialogOptions): Promise<boolean>;
  input(title: string, placeholder?: string, opts?: DialogOptions): Promise<string | undefined>;
  editor(title: string, prefill?: string): Promise<string | undefined>;
  approve(request: ApprovalRequest, opts?: DialogOptions): Promise<ApprovalAnswer | undefined>;
  askQuestions(request: QuestionsRequest, opts?: DialogOptions): Promise<QuestionAnswer[] | undefined>;
  approvePlan(request: PlanRequest, opts?: DialogOptions): Promise<PlanAnswer | undefined>;
  /** Takes a text, or sentences that the user reads in the interface's language. */
  notify(message: string | readonly Sentence[], type?: NoticeLevel): void;
  /** For every other text. */
  inWords: InWords;
  setStatus(key: string, text: string | undefined): void;
  setWidget(key: string, content: string[] | ComponentFactory | undefined): void;
  readonly theme: Theme;
  getAllThemes(): { name: string; path?: string }[];
  getTheme(name: string): Theme | undefined;
  setTheme(theme: string | Theme): { success: boolean; error?: string };

  // For extensions that were written for a terminal.
  onTerminalInput(handler: (data: string) => unknown): () => void;
  custom(...args: unknown[]): Promise<unknown>;
  setFooter(factory: ComponentFactory | undefined): void;
  setHeader(factory: ComponentFactory | undefined): void;
  setEditorComponent(factory: ComponentFactory | undefined): void;
  setWorkingMessage(message?: string): void;
  setWorkingVisible(visible: boolean): void;
  setWorkingIndicator(options?: unknown): void;
  setHiddenThinkingLabel(label?: string): void;
  setTitle(title: string): void;
  pasteToEditor(text: string): void;
  setEditorText(text: string): void;
  addAutocompleteProvider(provider: unknown): void;
  setToolsExpanded(expanded: boolean): void;
  getEditorText(): string;
  getEditorComponent(): ComponentFactory | undefined;
  getToolsExpanded(): boolean;
}

const nothing = (): undefined => undefined;
const unanswered = async (): Promise<undefined> => undefined;

/** Nobody is there: every question closes unanswered, which denies every approval. */
export const absentUser: UIContext = {
  select: unanswered,
  confirm: async () => false,
  input: unanswered,
  editor: unanswered,
  approve: unanswered,
  askQuestions: unanswered,
  approvePlan: unanswered,
  notify: nothing,
  inWords: inEnglish,
  setStatus: nothing,
  setWidget: nothing,
  get theme() {
    return currentTheme();
  },
  getAllThemes: () => [],
  getTheme: nothing,
  setTheme: () => ({ success: false, error: "There is no terminal to set a theme for." }),
  onTerminalInput: () => nothing,
  custom: unanswered,
  setFooter: nothing,
  setHeader: nothing,
  setEditorComponent: nothing,
  setWorkingMessage: nothing,
  setWorkingVisible: nothing,
  setWorkingIndicator: nothing,
  setHiddenThinkingLabel: nothing,
  setTitle: nothing,
  pasteToEditor: nothing,
  setEditorText: nothing,
  addAutocompleteProvider: nothing,
  setToolsExpanded: nothing,
  getEditorText: () => "",
  getEditorComponent: nothing,
  getToolsExpanded: () => false,
};
