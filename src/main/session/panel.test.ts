/*
 * Checks the panel's rules on panels written as short strips, so that each case reads as before,
 * change and after. A strip is parsed into a full state on both sides, and the whole states are
 * compared. Two more tests cover what a strip cannot show: identity, hiding and popping out.
 */
import { expect, test } from "vitest";
import { type PanelState, type PanelTab, tabKey } from "../../shared/panes";
import { closeTab, newPanel, openTab, popPanel, seeTab, showTab, syncTabs, togglePanel } from "./panel";

/**
 * A name that starts with t becomes a terminal, any other a file, so files in a strip need another
 * first letter.
 */
const tab = (name: string): PanelTab =>
  name.startsWith("t") ? { kind: "terminal", id: name } : { kind: "file", path: name };

/** "a [b] c*": three tabs, b active, c with a dot. */
function panel(strip: string): PanelState {
  // Splitting an empty strip gives one empty name; without the filter it would become a tab
  // instead of the hidden, empty panel.
  const names = strip.split(" ").filter(Boolean);
  const tabOf = (name: string) => tab(name.replace(/\W/g, ""));
  const keys = (mark: string) => names.filter((name) => name.includes(mark)).map((name) => tabKey(tabOf(name)));
  return {
    shown: names.length > 0,
    tabs: names.map(tabOf),
    active: keys("[")[0] ?? null,
    unseen: keys("*"),
    poppedOut: false,
  };
}

/**
 * An empty unseen list clears the terminals' dots, while null leaves them as they were.
 */
const terminals =
  (ids: string, active: string | null, unseen: string[] | null = []) =>
  (state: PanelState) =>
    syncTabs(state, "terminal", { ids: ids.split(" ").filter(Boolean), active, unseen });

test.each<[string, (state: PanelState) => PanelState, string]>([
  ["a* [b]", (state) => openTab(state, tab("a")), "[a] b"],
  ["[a]", (state) => showTab(state, tab("t1")), "[a] t1*"],
  ["", (state) => showTab(state, tab("a")), "[a]*"],
  ["[a] b", (state) => showTab(togglePanel(state), tab("b")), "a [b]*"],
  ["a [b] c", (state) => closeTab(state, tab("b")), "a [c]"],
  ["a b [c]*", (state) => closeTab(state, tab("c")), "a [b]"],
  ["a [b] c", (state) => closeTab(state, tab("a")), "[b] c"],
  ["[a]", (state) => closeTab(popPanel(state, true), tab("a")), ""],
  ["[a] b* t1*", terminals("t1 t2", "t2", ["t2"]), "[a] b* t1 t2*"],
  ["a [t1] t2", terminals("t1 t2", "t2"), "a t1 [t2]"],
  ["t1 a [t2] b", terminals("", null), "a [b]"],
  ["a [t1]", terminals("", null), "[a]"],
  ["[t1]", terminals("", null), ""],
])("case %#: from %j", (before, change, after) => {
  expect(change(panel(before))).toEqual(panel(after));
});

// Compared with toBe, since an equal copy would not do.
test("gives the very same panel when nothing changes, so that no event goes out", () => {
  const state = panel("[a] t1*");
  const results = [
    showTab(state, tab("a")),
    closeTab(state, tab("b")),
    seeTab(state, tab("a")),
    terminals("t1", "t1", null)(state),
  ];
  for (const result of results) expect(result).toBe(state);
});

test("stays hidden when an owner adds a tab, pops out only with a tab, and docks when hidden", () => {
  expect(terminals("t1", "t1")(newPanel())).toEqual({ ...panel("[t1]"), shown: false });
  expect(popPanel(newPanel(), true).poppedOut).toBe(false);
  expect(togglePanel(popPanel(panel("[a]"), true))).toEqual({ ...panel("[a]"), shown: false });
});
