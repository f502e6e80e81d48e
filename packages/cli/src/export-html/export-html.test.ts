/*
 * Exports sessions built in memory to a temporary file and checks the text of the page, without
 * running it in a browser. One test places the same hostile string in messages, tool calls,
 * results, a label and a custom entry, then looks for any trace of it as markup and checks how the
 * branches are linked. The other covers text nested too deeply for the Markdown renderer.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { emptyUsage } from "@tolvan-ai/ai";
import { inEnglish } from "@tolvan-ai/base";
import { expect, test } from "vitest";
import { tempFolder } from "../../../../src/testing/folders";
import type { SessionMessage } from "../api/messages";
import { SessionManager } from "../session-manager";
import { exportHtml } from "./index";

/**
 * Ends an attribute in either kind of quotes, then the elements that the page puts text into, and
 * opens a tag whose name the test can search for.
 */
const ATTACK = `"'></title></select></pre><evil onload=x>`;

test("the page holds every branch, and nothing of the session becomes markup or is fetched", async () => {
  const session = SessionManager.inMemory(ATTACK);
  const add = (message: SessionMessage) => session.append({ type: "message", message }).id;
  const markdown = [
    `**bold** ${ATTACK} <code><evil/x </code> [a](javascript:alert(1)) [b](https://example.com/"x) ![${ATTACK}](https://example.com/i.png)`,
    `<script>\n<evil>\n</script>`,
    `\`\`\`${ATTACK}\n${ATTACK}\n\`\`\``,
  ].join("\n\n");
  const root = add({
    role: "user",
    content: [
      { type: "text", text: ATTACK },
      { type: "image", mimeType: ATTACK, data: ATTACK },
    ],
    timestamp: 1,
  });
  add({
    role: "assistant",
    content: [
      { type: "text", text: markdown },
      { type: "toolCall", id: "c", name: ATTACK, arguments: { [ATTACK]: ATTACK } },
    ],
    ...{
      api: "a",
      provider: "p",
      model: ATTACK,
      usage: emptyUsage(),
      stopReason: "error",
      errorMessage: ATTACK,
      timestamp: 2,
    },
  });
  add({
    role: "toolResult",
    toolCallId: "c",
    toolName: ATTACK,
    content: [{ type: "text", text: ATTACK }],
    details: { patch: ATTACK },
    isError: true,
    timestamp: 3,
  });
  // Back to the first message, so that the next one starts a second branch beside the reply.
  session.moveLeaf(root);
  add({ role: "user", content: "the other branch", timestamp: 4 });
  session.appendLabelChange(root, ATTACK);
  session.appendCustomEntry(ATTACK, ATTACK);

  const file = join(tempFolder(), "page.html");
  await exportHtml(session, file, inEnglish);
  const html = readFileSync(file, "utf8");
  expect(html).not.toMatch(/<evil|href="javascript|src="http|"'/);
  // The one script is the page's own.
  expect(html.match(/<script/g)).toHaveLength(1);
  expect(html).toContain("<strong>bold</strong>");
  // Positions, not ids: the reply (1) and the other branch (3) both hang from message 0, and the
  // label and the custom entry continue from 3.
  expect([...html.matchAll(/data-parent="(-?\d+)"/g)].map((match) => Number(match[1]))).toEqual([-1, 0, 1, 0, 3, 4]);
  // Entry 5 is the current leaf, and entry 2, the tool's result, ends the branch that was left.
  expect(html).toMatch(/<option value="5">Current branch<\/option><option value="2">Branch: /);
});

test("a text of quotes that hold each other is exported as it was written", async () => {
  const session = SessionManager.inMemory(tempFolder());
  // Far beyond the 50 levels at which the text is shown unrendered.
  const content = "> ".repeat(5_000);
  session.append({ type: "custom_message", customType: "a", content, display: true });
  const file = join(tempFolder(), "page.html");
  await exportHtml(session, file, inEnglish);
  expect(readFileSync(file, "utf8")).toContain(`<pre>${content.replaceAll(">", "&#62;")}</pre>`);
});
