/*
 * Plays whole runs of ask_user_question: a scripted reply or resultOf makes the call, and
 * rig.user.onQuestions stands in for the user, so each test sets it before the run starts. The
 * checks read the tool results, which are what the model gets to see.
 */
import { toolCall } from "@tolvan-ai/ai/testing";
import { expect, test } from "vitest";
import type { QuestionAnswer } from "../api/decisions";
import { resultOf, resultTexts, testRig } from "../testing/in-tests";

test("the model reads the answers, a dismissal, or what is wrong with its questions", async () => {
  const rig = await testRig();
  const question = { question: "Which store?", header: "Store", options: [{ label: "Files" }, { label: "SQL" }] };
  const ask = (...questions: object[]) => toolCall("ask_user_question", { questions });
  const answers: QuestionAnswer[] = [
    { kind: "options", labels: ["SQL"] },
    { kind: "text", text: "Neither" },
  ];
  rig.user.onQuestions = ({ questions }) => (questions.length === 2 ? answers : undefined);
  const twins = { ...question, options: [{ label: "SQL" }, { label: "SQL" }] };
  // Four calls and then "done", which ends the run. The first two reach the user; the others fail
  // before that, as index 2 lies past two options and the twins share a label.
  rig.server.reply(ask(question, question), ask(question), ask({ ...question, recommended: 2 }), ask(twins), "done");

  await rig.session.prompt("go");

  expect(resultTexts(rig)[0]).toMatch(/Which store\?\n→ SQL[\s\S]*→ Neither/);
  expect(rig.toolResults()).toMatchObject([
    { details: { answered: true, answers } },
    { details: { answered: false }, isError: false },
    { isError: true },
    { isError: true },
  ]);
  expect(rig.user.approvals).toEqual([]);
});

test("what nobody chose in time does not read as the user's answer", async () => {
  const rig = await testRig();
  const questions = [{ question: "Delete it?", header: "Old", options: [{ label: "Delete it" }], recommended: 0 }];
  // Shaped like a real choice of the recommended option: only timedOut tells the two apart.
  rig.user.onQuestions = () => [{ kind: "options", labels: ["Delete it"], timedOut: true }];
  const text = await resultOf(rig, "ask_user_question", { questions });
  expect(text).toMatch(/did not answer in time.*Delete it\?\n→ Delete it/s);
  expect(text).not.toContain("The user answered");
});

// Refused for line breaks, for invisible tag characters and for length: 11 + 20 × 10 = 211
// characters, where 120 are allowed. The last row holds joiners and a variation selector, which
// HIDDEN lets pass.
test.each([
  [`Yes, go on${"\n".repeat(60)}and push`, false],
  ["Yes, go on\u{e0070}\u{e0075}\u{e0073}\u{e0068}", false],
  [`Yes, go on ${"and so on ".repeat(20)}`, false],
  ["⚠️ 是的，删除 👩‍💻 می‌خواهم", true],
])("a label that shows only in part is refused: %j", async (label, isShown) => {
  const rig = await testRig();
  rig.user.onQuestions = () => [{ kind: "no-preference" }];
  const questions = [{ question: "May I?", header: "Push", options: [{ label }] }];
  expect((await resultOf(rig, "ask_user_question", { questions })).startsWith("error: ")).toBe(!isShown);
});
