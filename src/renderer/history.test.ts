/*
 * Folds short lists of steps through `changeHistory`, starting from a lone home entry, and looks
 * at the entries or at the view that the lookups pick. The cases cover repeated views, the two
 * ends of the history, and the way back from the settings. Comparisons with `toBe` expect the very
 * object that was pushed.
 */
import { expect, test } from "vitest";
import {
  changeHistory,
  currentView,
  type HistoryChange,
  HOME,
  type ShellView,
  viewBeforeSettings,
  workView,
} from "./history";

const session: ShellView = { kind: "session", sessionId: "a" };
const general: ShellView = { kind: "settings", page: "general" };
const models: ShellView = { kind: "settings", page: "models" };

function after(...steps: (ShellView | "back" | "forward")[]) {
  return steps
    .map((step): HistoryChange => (typeof step === "string" ? { kind: step } : { kind: "push", view: step }))
    .reduce(changeHistory, { entries: [HOME], index: 0 });
}

test("the view on screen is not pushed again, however it is written", () => {
  // An undefined `field` vanishes from the serialised text, and the keys are sorted, so both
  // spellings match.
  expect(after(general, { field: undefined, page: "general", kind: "settings" }).entries).toEqual([HOME, general]);
  expect(after(general, { ...general, field: "editor" }).entries).toHaveLength(3);
  const picked: ShellView = { kind: "home", workspaceId: "w" };
  expect(after(picked, HOME).entries).toEqual([HOME, picked]);
});

test("back and forward stop at the ends, and a push drops what lay ahead", () => {
  // The second "back" finds no entry before index 0 and changes nothing, so one "forward" reaches
  // the session.
  expect(currentView(after(session, "back", "back", "forward"))).toBe(session);
  expect(currentView(after(session, "forward", "back"))).toBe(HOME);
  expect(after(session, general, "back", "back", models)).toEqual({ entries: [HOME, models], index: 1 });
  const picked: ShellView = { kind: "home", workspaceId: "w" };
  expect(changeHistory(after(session, "back"), { kind: "replace", view: picked }).entries).toEqual([picked, session]);
});

test("the settings lead back to the work that was left for them, not to what came later", () => {
  // "back" leaves the index on `models`; the later `HOME` lies ahead of it and is not searched.
  expect(workView(after(session, general, models, HOME, "back"))).toBe(session);
  const extensions: ShellView = { kind: "extensions", tab: "mcp" };
  expect(workView(after(session, extensions, general))).toBe(session);
  expect(viewBeforeSettings(after(session, extensions, general))).toBe(extensions);
  expect(workView({ entries: [general], index: 0 })).toBe(HOME);
});
