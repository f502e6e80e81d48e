import { toolCall } from "@tolvan-ai/ai/testing";
import { expect, test } from "vitest";
import type { QuestionAnswer } from "../api/decisions";
import { resultTexts, testRig } from "../testing/in-tests";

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
