/*
 * Checks the way from a text through `parseKeys` to the events of `keyEvents`. The table looks at
 * the one event that presses the main key, on two platforms. The other tests cover the order of
 * modifiers and the sentences that refuse a text.
 */
import { expect, test } from "vitest";
import { chordText, keyEvents, parseKeys } from "./browser-keys";

/**
 * Writes each event as one line and leaves out undefined parts, so a `rawKeyDown` without a
 * command ends with its modifier bits.
 */
function pressed(text: string, platform: NodeJS.Platform): string[] {
  return keyEvents(parseKeys(text, platform), platform).map((event) =>
    [event.type, event.key, event.code, event.windowsVirtualKeyCode, event.modifiers, event.text, event.commands]
      .filter((part) => part !== undefined)
      .join("|"),
  );
}

test.each<[string, NodeJS.Platform, string]>([
  [" enter ", "darwin", "keyDown|Enter|Enter|13|0|\r|insertNewline"],
  ["Tab", "darwin", "rawKeyDown|Tab|Tab|9|0"],
  ["Control+Enter", "linux", "rawKeyDown|Enter|Enter|13|2"],
  ["ControlOrMeta+A", "darwin", "rawKeyDown|a|KeyA|65|4|selectAll"],
  ["ControlOrMeta+A", "linux", "rawKeyDown|a|KeyA|65|2"],
  ["cmd+Shift+Z", "darwin", "rawKeyDown|Z|KeyZ|90|12|redo"],
  ["Shift+a", "linux", "keyDown|A|KeyA|65|8|A"],
  ["Shift+1", "linux", "keyDown|1|Digit1|49|8|1"],
  ["space", "linux", "keyDown| |Space|32|0| "],
  ["f12", "linux", "rawKeyDown|F12|F12|123|0"],
  ["+", "linux", "keyDown|+||0|0|+"],
  ["ctrl++", "linux", "rawKeyDown|+||0|2"],
  ["😀", "linux", "keyDown|😀||0|0|😀"],
])("%j on %s", (text, platform, down) => {
  const events = pressed(text, platform);
  // With n modifiers there are 2n + 2 events, the main key's press being at index n. Control+Enter
  // gives 4 events, and 4 / 2 - 1 = 1.
  expect(events[events.length / 2 - 1]).toBe(down);
});

test("modifiers go down once and in a fixed order, and come up the other way round", () => {
  expect(chordText(parseKeys("Control+Ctrl+shift+arrowleft", "linux"))).toBe("Control+Shift+ArrowLeft");
  // The bits tell what is down after each modifier event: 8 for Shift, 10 with Control, then 8 and
  // 0 on the way up.
  expect(pressed("Control+Ctrl+shift+arrowleft", "linux")).toEqual([
    "rawKeyDown|Shift|ShiftLeft|16|8",
    "rawKeyDown|Control|ControlLeft|17|10",
    "rawKeyDown|ArrowLeft|ArrowLeft|37|10",
    "keyUp|ArrowLeft|ArrowLeft|37|10",
    "keyUp|Control|ControlLeft|17|8",
    "keyUp|Shift|ShiftLeft|16|0",
  ]);
});

test.each([
  ["Hyper+A", '"Hyper" in "Hyper+A" is not a modifier'],
  ["Control+", '"" is not a key'],
  ["Esc", '"Esc" is not a key'],
])("%j is refused", (text, message) => {
  expect(() => parseKeys(text, "linux")).toThrow(message);
});
