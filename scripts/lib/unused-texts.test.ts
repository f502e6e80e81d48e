// biome-ignore-all lint/suspicious/noTemplateCurlyInString: these strings are source code.
import { expect, test } from "vitest";
import { keysOutOfReach, unusedKeys } from "./unused-texts.js";

test("a text is in use when it is named or a template with words of its own can spell it", () => {
  const keys = ["tab.close", "tab.open", "mode.askHelp", "mode.ask", "models.tab"];
  const table = keys.map((key) => `  "${key}": "Text",\n`).join("");
  // The first template becomes a pattern that fits "mode.askHelp" but not "mode.ask"; the second
  // fits "models.tab". The third has no word next to its dot and is dropped, or it would count
  // every key here as used.
  const sources = ['t("tab.close")', "t(`mode.${mode}Help`), t(`${page}.tab`)", "`${name}.${extension}`"];
  expect(unusedKeys(table, sources)).toEqual(["tab.open", "mode.ask"]);
});

test("a package may name only the texts of its own and of the packages below it", () => {
  const tables = ["failure.own", "failure.above"].map((key) => `  "${key}": "Text",\n`);
  // "some.file" looks like a key but stands in no table, so it is not reported.
  const source = 'throw new UserError({ key: far ? "failure.above" : "failure.own", at: "some.file" })';
  expect(keysOutOfReach(source, { within: tables.slice(0, 1), all: tables })).toEqual(["failure.above"]);
});
