/*
 * Runs plan mode end to end against a test rig. The queued server replies play the model, and
 * onPlan plays the user who decides on a presented plan. The tests then read the tool results, the
 * requests that the model got, the session's mode and the files on disk. Replies are used up in
 * order, so a queue must match the turns that a test expects.
 */
import { appendFileSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { toolCall } from "@tolvan-ai/ai/testing";
import { expect, test } from "vitest";
import type { PlanRequest } from "../api/decisions";
import { resultTexts, sessionFileOf, testRig } from "../testing/in-tests";
import { createWriteToolDefinition } from "../tools";

const present = toolCall("exit_plan_mode", { plan: "# Add a file\n- [ ] write a" });
const write = toolCall("write", { path: "a", content: "a" });

test("a plan is revised, edited by the user, approved and carried out", async () => {
  const rig = await testRig({ settings: { approvalMode: "auto-edit" } });
  const asked: PlanRequest[] = [];
  // push returns the new length, so the first request is sent back with feedback. The second is
  // approved after a line is added to the saved file, as a user with an editor would do.
  rig.user.onPlan = (request) => {
    if (asked.push(request) === 1) return { kind: "keep-planning", feedback: "Add a test." };
    appendFileSync(request.planFile ?? "", "\n- [ ] the user's step");
    return { kind: "approve", mode: request.previousMode, goal: false };
  };
  // In turn: a write refused by plan mode, a plan sent back, a plan approved, a write that works,
  // a plan presented with plan mode already over, and the closing words. The first five give the
  // five results below.
  rig.server.reply(write, present, present, write, present, "done");

  await rig.session.prompt("/plan Add a file");

  expect(resultTexts(rig)).toEqual([
    expect.stringContaining("Plan mode is on"),
    expect.stringContaining("Add a test."),
    expect.stringContaining("the user's step"),
    expect.not.stringContaining("Plan mode"),
    expect.stringContaining("Plan mode is not on"),
  ]);
  // Results 1 and 2 are the two presentations that the user answered. The approved one goes back
  // to "auto-edit", the mode from the settings.
  expect(
    rig
      .toolResults()
      .slice(1, 3)
      .map(({ details }) => details),
  ).toEqual([{ approved: false }, { approved: true, mode: "auto-edit", goal: false }]);
  // Request 2 follows the refusal and request 3 the approval, so just the latter may say that plan
  // mode is off.
  expect(rig.server.requests.slice(2, 4).map(({ lastText }) => lastText.includes("Plan mode is off"))).toEqual([
    false,
    true,
  ]);
  expect(readFileSync(join(rig.cwd, ".tolvan/plans/.gitignore"), "utf8")).toBe("*\n");
  expect(existsSync(join(rig.cwd, "a"))).toBe(true);
});

test("plan mode outlasts a reopening, and /plan exit restores the mode before it", async () => {
  const rig = await testRig();
  rig.session.setSessionName("Planning");
  rig.session.setApprovalMode("auto");
  await rig.session.prompt("/plan");
  // Opens the same session file again: both the mode and its status line must come back from what
  // was stored.
  await rig.open(sessionFileOf(rig));
  expect([rig.session.approvalMode, rig.user.status("approval-mode")]).toEqual(["plan", "plan mode"]);

  await rig.session.prompt("/plan exit");

  expect([rig.session.approvalMode, rig.session.prePlanApprovalMode]).toEqual(["auto", undefined]);
  // The restored mode is itself written to the session, so another reopening would find "auto".
  expect(rig.eventsOf("entry_appended").at(-1)?.entry).toMatchObject({
    customType: "tolvan.approval-mode",
    data: { mode: "auto" },
  });
});

test("a plan can run as a goal", async () => {
  const rig = await testRig({ settings: { approvalMode: "plan", goals: { maxTurns: 1 } } });
  rig.user.onPlan = ({ canRunAsGoal }) => ({ kind: "approve", mode: "default", goal: canRunAsGoal });
  rig.server.reply(present, "on it");
  await rig.session.prompt("plan it");
  expect(rig.server.requests[1]?.lastText).toMatch(/^Goal: Carry out the approved plan/m);
  // The plan was not edited, so the result does not repeat its steps.
  expect(resultTexts(rig)[0]).not.toContain("write a");
});

test("a plan that the user may have edited is not carried out unread", async () => {
  const rig = await testRig();
  // Puts a folder where the plan file was, so reading it back fails. The failure comes before the
  // mode is changed, and plan mode stays on.
  rig.user.onPlan = ({ planFile = "", previousMode: mode }) => {
    rmSync(planFile);
    mkdirSync(planFile);
    return { kind: "approve", mode, goal: false };
  };
  rig.server.reply(present, "ok");
  await rig.session.prompt("/plan Add a file");
  expect(resultTexts(rig)).toEqual([expect.stringContaining("is a folder")]);
  expect(rig.session.approvalMode).toBe("plan");
});

test("where the files are on another machine, the plan stays out of the working folder", async () => {
  const rig = await testRig({
    trusted: false,
    settings: { approvalMode: "plan" },
    customTools: [createWriteToolDefinition("/srv")],
  });
  const asked: PlanRequest[] = [];
  // void makes the handler return undefined, which is no decision at all and must count as no
  // approval.
  rig.user.onPlan = (request) => void asked.push(request);
  rig.server.reply(present, "ok");
  await rig.session.prompt("plan it");
  expect(asked).toMatchObject([
    { planFile: expect.stringContaining(join(rig.agentDir, "plans")), canRunAsGoal: false },
  ]);
  expect(rig.session.approvalMode).toBe("plan");
});

test("a link in the project does not choose where a plan is written", async () => {
  const rig = await testRig({ files: { ".tolvan/launch.json": "" }, agentFiles: { "skills/README.md": "" } });
  // The plans folder now leads into the skills folder. Neither the plan nor its .gitignore may
  // land there.
  symlinkSync(join(rig.agentDir, "skills"), join(rig.cwd, ".tolvan/plans"));
  rig.server.reply(present, "done");
  await rig.session.prompt("/plan Add a file");
  expect(readdirSync(join(rig.agentDir, "skills"))).toEqual(["README.md"]);
});
