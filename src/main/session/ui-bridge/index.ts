// How the agent's extensions reach the user of the desktop: dialogs become decisions, the rest notices and displays.
import { absentUser, currentTheme, type DialogOptions, type UIContext } from "@tolvan-ai/cli";
import type { DecisionRecord, TerminalFeature } from "../../../shared/session";
import type { NoticeLevel } from "../../../shared/transcript";
import type { DecisionSpec } from "../decisions";
import { approvalSpec } from "./approvals";
import { confirmSpec, planSpec, selectSpec, textSpec } from "./dialogs";
import { questionsSpec } from "./questions";

export { siteSpec } from "./dialogs";

export interface DesktopUITarget {
  ask<Value>(spec: DecisionSpec<Value>, options?: DialogOptions): Promise<Value>;
  notify(message: string, level: NoticeLevel): void;
  /** Whether Full access is allowed. */
  trusted(): boolean;
  status(key: string, text: string | undefined): void;
  widget(key: string, lines: readonly string[] | undefined): void;
  unsupported(what: TerminalFeature, key: string | null): void;
  decided(record: DecisionRecord): void;
}

export function createDesktopUIContext(target: DesktopUITarget): UIContext {
  const { ask, decided, unsupported } = target;
  const refuseComponent = (what: TerminalFeature) => (factory: unknown) => {
    if (factory) unsupported(what, null);
  };
  return {
    // What only adorns a terminal (its title, its working indicator, its editor's text) does nothing here.
    ...absentUser,
    select: (title, options, opts) => ask(selectSpec(title, options), opts),
    confirm: (title, message, opts) => ask(confirmSpec(title, message), opts),
    input: (title, placeholder, opts) =>
      ask(textSpec({ kind: "input", title, placeholder: placeholder ?? null }), opts),
    editor: (title, prefill) => ask(textSpec({ kind: "editor", title, text: prefill ?? "" })),
    approve: (request, opts) => ask(approvalSpec(request, decided), opts),
    askQuestions: (request, opts) => ask(questionsSpec(request, decided), opts),
    approvePlan: (request, opts) => ask(planSpec(request, target.trusted), opts),
    notify: (message, level) => target.notify(message, level ?? "info"),
    setStatus: target.status,
    setWidget(key, content) {
      if (typeof content === "function") unsupported("widget", key);
      else target.widget(key, content);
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
