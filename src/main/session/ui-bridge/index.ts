// How the agent's extensions reach the user of the desktop: dialogs become decisions, the rest notices and displays.

import { inspect } from "node:util";
import { isSentence } from "@tolvan-ai/base";
import { absentUser, currentTheme, type DialogOptions, type UIContext } from "@tolvan-ai/cli";
import type { DecisionRecord, TerminalFeature } from "../../../shared/session";
import { inWords, type Translate } from "../../../shared/strings";
import type { NoticeLevel } from "../../../shared/transcript";
import type { DecisionSpec } from "../decisions";
import { approvalSpec } from "./approvals";
import { confirmSpec, planSpec, selectSpec, textSpec } from "./dialogs";
import { questionsSpec } from "./questions";

export { siteSpec } from "./dialogs";

export interface DesktopUITarget {
  ask<Value>(spec: DecisionSpec<Value>, options?: DialogOptions): Promise<Value>;
  notify(message: string, level: NoticeLevel): void;
  readonly t: Translate;
  /** Whether Full access is allowed. */
  trusted(): boolean;
  status(key: string, text: string | undefined): void;
  widget(key: string, lines: readonly string[] | undefined): void;
  unsupported(what: TerminalFeature, key: string | null): void;
  decided(record: DecisionRecord): void;
}

const LEVELS: readonly NoticeLevel[] = ["info", "warning", "error", "success"];

/** No compiler has checked what an extension passes, and the page can draw only text. */
function asText(value: unknown): string {
  if (typeof value === "string") return value;
  if (value instanceof Error) return String(value.message);
  return value === undefined || value === null ? "" : inspect(value);
}

/** The answer is one of the options, so one that is no text cannot be stood in for. */
function requireTexts(options: unknown): string[] {
  if (Array.isArray(options) && [...options].every((option) => typeof option === "string")) return [...options];
  throw new TypeError("The options of ui.select must be a list of strings.");
}

export function createDesktopUIContext(target: DesktopUITarget): UIContext {
  const { ask, decided, unsupported } = target;
  const refuseComponent = (what: TerminalFeature) => (factory: unknown) => {
    if (factory) unsupported(what, null);
  };
  return {
    // What only adorns a terminal (its title, its working indicator, its editor's text) does nothing here.
    ...absentUser,
    select: async (title, options, opts) => ask(selectSpec(asText(title), requireTexts(options)), opts),
    confirm: (title, message, opts) => ask(confirmSpec(asText(title), asText(message)), opts),
    input: (title, placeholder, opts) =>
      ask(textSpec({ kind: "input", title: asText(title), placeholder: asText(placeholder) || null }), opts),
    editor: (title, prefill) => ask(textSpec({ kind: "editor", title: asText(title), text: asText(prefill) })),
    approve: (request, opts) => ask(approvalSpec(request, decided), opts),
    askQuestions: (request, opts) => ask(questionsSpec(request, decided), opts),
    approvePlan: (request, opts) => ask(planSpec(request, target.trusted), opts),
    notify(message, level) {
      const text = Array.isArray(message) && message.every(isSentence) ? inWords(message, target.t) : asText(message);
      target.notify(text, LEVELS.find((known) => known === level) ?? "info");
    },
    inWords: (sentences) => inWords(sentences, target.t),
    setStatus: (key, text) => target.status(asText(key), text === undefined ? undefined : asText(text)),
    setWidget(key, content) {
      if (typeof content === "function") unsupported("widget", asText(key));
      else target.widget(asText(key), content ? [content].flat().map(asText) : undefined);
    },
    onTerminalInput(handler) {
      unsupported("terminal-input", null);
      return absentUser.onTerminalInput(handler);
    },
    custom: async () => unsupported("custom", null),
    setFooter: refuseComponent("footer"),
    setHeader: refuseComponent("header"),
    setEditorComponent: refuseComponent("editor"),
    get theme() {
      return currentTheme();
    },
    setTheme: () => ({ success: false, error: "Tolvan Desktop does not use terminal themes." }),
  };
}
