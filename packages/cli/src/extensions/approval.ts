// Plan mode: entering it, and leaving it with a plan that the user approves. The gate itself is the session's.
import { randomBytes } from "node:crypto";
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { Type } from "@sinclair/typebox";
import { errorCode, readStoredText, realPath, sentencesOf } from "@tolvan-ai/base";
import type { PlanAnswer } from "../api/decisions";
import type { ExtensionAPI, ExtensionFactory } from "../api/extension-api";
import type { ExtensionContext } from "../api/extension-context";
import type { ToolResult } from "../api/records";
import { defineTool, textResult } from "../api/tool-definition";
import { plansFolder } from "../environment";
import { controlsOf } from "../session";

export const EXIT_PLAN_MODE_TOOL_NAME = "exit_plan_mode";
const MODE_STATUS = "approval-mode";

/**
 * Takes up to five words from the first line, so "# Add a file" gives "add-a-file-", six hex
 * digits and ".md". A word over 12 characters is cut into pieces that count separately: 15 letters
 * give 12 and 3. A title with no letter or digit gives "plan". Since only letters and digits are
 * kept, a title cannot bring a path separator into the name.
 */
function planFileName(plan: string): string {
  const [title = ""] = plan.trim().split("\n", 1);
  const words = title.toLowerCase().match(/[\p{L}\p{N}]{1,12}/gu) ?? ["plan"];
  return `${words.slice(0, 5).join("-")}-${randomBytes(3).toString("hex")}.md`;
}

/** A plan that cannot be saved can still be approved. */
async function savePlan(plan: string, ctx: ExtensionContext): Promise<string | undefined> {
  // Nobody is asked about this write, so a link in the project must not choose its place.
  const isOwnFolder = realPath(plansFolder(ctx.cwd)) === plansFolder(realPath(ctx.cwd));
  // The comparison resolves the project's own path on both sides, so a project opened through a
  // link still counts as its own place, while a link at or above the plans folder inside the
  // project does not. In that case, or when the write tool works elsewhere, the agent's folder
  // takes the plan.
  const folder =
    controlsOf(ctx).isLocalTool("write") && isOwnFolder ? plansFolder(ctx.cwd) : join(ctx.agentDir, "plans");
  const file = join(folder, planFileName(plan));
  try {
    await mkdir(folder, { recursive: true });
    // The flag "wx" creates the file only where there is none, so a .gitignore that the user has
    // changed is kept. The pattern hides the whole folder from git, itself included. Errors other
    // than EEXIST go on to the outer catch.
    await writeFile(join(folder, ".gitignore"), "*\n", { flag: "wx" }).catch((error) => {
      if (errorCode(error) !== "EEXIST") throw error;
    });
    // "wx" again: should the name be taken, the older plan is kept and this one counts as not
    // saved.
    await writeFile(file, plan, { flag: "wx" });
    return file;
  } catch (error) {
    ctx.ui.notify([{ key: "notice.planNotSaved" }, ...sentencesOf(error)], "warning");
    return undefined;
  }
}

/**
 * Also serves when the question ended with no answer. Missing and empty feedback are treated
 * alike: the model is told to ask.
 */
function keepPlanning(feedback: string | undefined): ToolResult {
  const next = feedback
    ? `They said: ${feedback}\nRevise the plan and present it again.`
    : "Ask what they would like to change before you present it again.";
  return textResult(`The user did not approve the plan, and plan mode stays on. ${next}`, { approved: false });
}

/**
 * Reads the saved plan back before it changes anything, so an error there leaves plan mode on and
 * the model unchanged. Where there is no file, or no text comes back as undefined, the plan from
 * the call is used.
 */
async function beginWork(
  { api, ctx }: { api: ExtensionAPI; ctx: ExtensionContext },
  { plan, planFile }: { plan: string; planFile: string | undefined },
  { mode, goal, model, thinkingLevel }: Extract<PlanAnswer, { kind: "approve" }>,
): Promise<ToolResult> {
  const controls = controlsOf(ctx);
  // The user may have edited the file while deciding, or removed it.
  const approved = (planFile && (await readStoredText(planFile))) ?? plan;
  if (model) controls.setModel(model);
  if (thinkingLevel) controls.setThinkingLevel(thinkingLevel);
  controls.setApprovalMode(mode);
  // Where the agent's tools work on another machine, they cannot reach it.
  const file = controls.isLocalTool("read") ? planFile : undefined;
  // The goal is set by sending the slash command as a message, after the mode has changed, so its
  // work does not start under plan mode.
  if (goal) {
    const where = file === undefined ? "" : ` (${file})`;
    await api.sendUserMessage(
      `/goal set Carry out the approved plan${where} until every step is done and checked off.`,
    );
  }
  // The model wrote the plan itself, so an unchanged one is not repeated. After an edit the whole
  // text is sent, because the model has not seen the user's version.
  const text =
    approved === plan
      ? "The user approved the plan, and plan mode is over. Carry it out now."
      : `The user has edited and approved the plan, and plan mode is over. Carry it out now, as it stands here:\n\n${approved}`;
  return textResult(file === undefined ? text : `${text}\n\nIt is kept in ${file}`, { approved: true, mode, goal });
}

function exitPlanMode(api: ExtensionAPI) {
  return defineTool({
    name: EXIT_PLAN_MODE_TOOL_NAME,
    label: "Plan",
    description:
      "Only in plan mode: shows your finished plan to the user and waits for their decision. When they approve, plan mode ends and you carry the plan out.",
    parameters: Type.Object({
      plan: Type.String({
        minLength: 1,
        description: 'Markdown: a title, the approach, the steps as "- [ ]" lines, the checks',
      }),
    }),
    annotations: { readOnlyHint: true },
    reservedFor: "session",
    executionMode: "sequential",
    async execute(toolCallId, { plan }, signal, _onUpdate, ctx) {
      const controls = controlsOf(ctx);
      // Undefined means that plan mode is not on. Otherwise it is the mode to which an approval
      // can return.
      const previousMode = controls.prePlanMode();
      if (previousMode === undefined)
        throw new Error("Plan mode is not on, so no plan needs approval. Go on with the work.");
      // Saved before the question is put, so that the user can open and edit the file while
      // deciding.
      const planFile = await savePlan(plan, ctx);
      const canRunAsGoal = controls.hasBuiltIn("goals") && ctx.settingsManager.isProjectTrusted();
      const request = { toolCallId, plan, ...(planFile && { planFile }), previousMode, canRunAsGoal };
      const answer = await ctx.ui.approvePlan(request, { signal });
      if (answer?.kind !== "approve") return keepPlanning(answer?.feedback);
      // The answer's goal counts only if it could be offered; a true value in an untrusted project
      // becomes false here.
      return beginWork({ api, ctx }, { plan, planFile }, { ...answer, goal: answer.goal && canRunAsGoal });
    },
  });
}

export const approvalExtension: ExtensionFactory = (api) => {
  api.registerTool(exitPlanMode(api));
  api.registerCommand("plan", {
    description: "Enter plan mode, optionally with a request to plan; /plan exit restores the previous mode",
    async handler(request, ctx) {
      const controls = controlsOf(ctx);
      // "exit" is matched in either case and only as the whole request: "/plan exit the loop
      // early" is a request to plan.
      if (request.toLowerCase() !== "exit") {
        // The mode changes before the message is sent, so the request is already worked on under
        // plan mode. A bare "/plan" stops after the change.
        controls.setApprovalMode("plan");
        if (request !== "") await api.sendUserMessage(request, { words: ctx.words, streamingBehavior: "steer" });
        return;
      }
      const previous = controls.prePlanMode();
      if (previous) controls.setApprovalMode(previous);
      else ctx.ui.notify([{ key: "notice.noPlanMode" }]);
    },
  });

  // Kept outside the handler so that the next session_start, or the shutdown, can end the earlier
  // subscription. Otherwise old listeners would go on setting the status.
  let stopFollowing: (() => void) | undefined;
  api.on("session_start", (_event, ctx) => {
    // Remembers the last line, as show runs on every appended entry and most need no new status.
    // It starts undefined, so a session in the default mode sets nothing.
    let shown: string | undefined;
    const show = () => {
      const line = ctx.approvalMode === "default" ? undefined : `${ctx.approvalMode} mode`;
      if (line !== shown) ctx.ui.setStatus(MODE_STATUS, line);
      shown = line;
    };
    stopFollowing?.();
    // Every change of the mode appends an entry.
    stopFollowing = ctx.sessionManager.onAppend(show);
    // A reopened session may already be in plan mode, with no new entry to announce it.
    show();
  });
  api.on("session_shutdown", () => stopFollowing?.());
};
