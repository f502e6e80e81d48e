import { test } from "vitest";
import { appendFileSync } from "node:fs";
import { createHold } from "@tolvan-ai/ai/testing";
import { openApp } from "../src/testing/open-app";
import { openStoredSession } from "../src/testing/stored-session";
import { answered, asked, branchOf, call, returned } from "../src/testing/entries";
function turns(count: number) {
  const turn = (n: number) => [
    asked(`Question ${n}`),
    answered([call(`read${n}`, "read", { path: `file-${n}.txt` })]),
    returned(`read${n}`, `Contents of number ${n}.`),
    answered(`Answer ${n} is **here** (a.b).\n\n${"- point\n".repeat(n % 7)}\n[docs](https://example.com/here)`),
  ];
  return branchOf(...Array.from({ length: count }, (_, index) => turn(index + 1)).flat());
}
test.each([1,2])("p %s", async () => {
  const app = await openApp(); const { page } = app;
  await page.resize(1100, 800);
  await openStoredSession(app, turns(20));
  await page.evaluate(`window.log=[]; (function f(){ const b=document.querySelector(".conversation-scroller"), h=document.querySelector(".step-group-rows"); if(h){const r=document.querySelectorAll(".transcript-row[data-index]"); const s=[b.scrollHeight,b.scrollTop,h.getBoundingClientRect().top,h.scrollTop,r[0].dataset.index,r.length,b.hasAttribute("data-reading")].join(" "); if(log.at(-1)!==s)log.push(s)} requestAnimationFrame(f)})()`);
  const thinking = createHold();
  app.server.reply({ toolCalls: Array.from({ length: 12 }, (_, index) => ({ name: "find", arguments: { pattern: `name-${index}` } })) }, { text: "So much.", hold: thinking });
  await page.fill("textarea", "Look"); await page.press("Enter"); await thinking.reached;
  await new Promise((d) => setTimeout(d, 500));
  await page.evaluate(`document.querySelector(".conversation-scroller").scrollTop-=100`);
  await new Promise((d) => setTimeout(d, 100));
  thinking.release();
  await new Promise((d) => setTimeout(d, 600));
  await app.screenshot("dbg");
  appendFileSync("/tmp/view/log.txt", (await page.evaluate<string[]>("log")).join(" | ") + "\n");
});
