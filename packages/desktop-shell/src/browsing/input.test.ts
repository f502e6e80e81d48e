/*
 * Checks which editing command commandOf gives for a key on a given platform. Rows that expect
 * undefined are keys left to act by themselves.
 */
import { expect, test } from "vitest";
import type { KeyStroke } from "../world-messages";
import { commandOf } from "./input";

test.each<[NodeJS.Platform, Partial<KeyStroke>, string | undefined]>([
  ["darwin", { key: "ArrowLeft", meta: true }, "moveToLeftEndOfLine"],
  ["darwin", { key: "ArrowUp", shift: true, meta: true }, "moveToBeginningOfDocumentAndModifySelection"],
  ["darwin", { key: "Backspace", meta: true }, "deleteToBeginningOfLine"],
  ["darwin", { key: "м", code: "KeyV", meta: true }, "paste"],
  ["darwin", { key: "Tab" }, undefined],
  ["linux", { key: "v", control: true }, "paste"],
  ["linux", { key: "Backspace", control: true }, undefined],
])("on %s, %j in a site's field", (platform, pressed, command) => {
  // A plain key press; "down" matters, as commandOf gives nothing for "up".
  const key = { type: "down", repeat: false, key: "", code: "", keyCode: 0, location: 0, text: "" } as const;
  // The row's fields come last and so win over these defaults.
  const stroke = { ...key, control: false, shift: false, alt: false, meta: false, ...pressed };
  expect(commandOf(stroke, platform)).toBe(command);
});
