// Goals: the "/goal" command, and the tools with which the agent reads its goal and says that it is done.
import { Type } from "@sinclair/typebox";
import { UserError } from "@tolvan-ai/base";
import type { CommandContext, ExtensionFactory } from "../../api/extension-api";
import type { ExtensionContext } from "../../api/extension-context";
import { defineTool, textResult } from "../../api/tool-definition";
import type { SessionManager } from "../../session-manager";
import { fileBlock, withoutFiles } from "../../shared/attached-files";
import { type GoalFacts, readGoalCommand } from "../../shared/goal-command";
import { describeGoal } from "./goal";
import { Pursuit } from "./pursuit";

export { goalBudgets } from "./goal";

/**
 * Applies to the objective after attached files have been taken out; exactly 10,000 characters
 * still pass. The pursuit repeats the objective in each run that it starts, so a long one is sent
 * again and again.
 */
const LONGEST_OBJECTIVE = 10_000;

/**
 * Lets a caller that holds only a session find its pursuit. The keys are weak, so an entry does
 * not keep a session alive by itself.
 */
const pursuits = new WeakMap<SessionManager, Pursuit>();

/** A session's goal as it stands when its status line changes. */
export function goalOf(session: SessionManager): GoalFacts | undefined {
  // Undefined before a pursuit exists and after the shutdown has deleted its entry, as well as
  // when there is neither a goal nor one that was met.
  return pursuits.get(session)?.facts();
}

/**
 * The tools are registered before there is a context to build a pursuit from, so they get this
 * function and call it only when they run.
 */
type PursuitOf = (ctx: ExtensionContext) => Pursuit;

/**
 * Checks come before any call on the pursuit: a command that is empty, untrusted or too long
 * throws and leaves the goal as it was.
 */
function obey(args: string, pursuit: Pursuit, ctx: CommandContext): void {
  const { text, files } = withoutFiles(args);
  const command = readGoalCommand(`/goal ${text}`);
  if (!command) throw new UserError({ key: "failure.goalEmpty" });
  // These three can set the agent going by itself, so they need a trusted project. Status, pause
  // and clear work without trust.
  const startsWork = command.kind === "set" || command.kind === "edit" || command.kind === "resume";
  if (startsWork && !ctx.settingsManager.isProjectTrusted()) throw new UserError({ key: "failure.goalUntrusted" });
  if ("objective" in command) {
    if (command.objective.length > LONGEST_OBJECTIVE) throw new UserError({ key: "failure.goalTooLong" });
    // The objective is the user's words, which an attached file must not add to.
    const attached = files.map((file) => fileBlock(file.name, file.text));
    // Where the typed words differ from the arguments, the subcommand is cut off them: "set Fix
    // the tests" leaves "Fix the tests". Where they are equal, undefined says that the user typed
    // the whole objective.
    const said = withoutFiles(ctx.words).text.replace(/^(set|edit)\s+/i, "");
    // The kind of the command doubles as the method's name here and in the last branch, so a
    // rename on either side must be made on both.
    pursuit[command.kind](command.objective, ctx.words === args ? undefined : said, attached);
  } else if (command.kind === "status") ctx.ui.notify(describeGoal(pursuit.goal, ctx.ui.inWords));
  else pursuit[command.kind]();
}

function getGoal(pursuitOf: PursuitOf) {
  return defineTool({
    name: "get_goal",
    label: "Goal",
    description: "Gives the goal that the user has set for this session, with its status and budgets.",
    parameters: Type.Object({}),
    annotations: { readOnlyHint: true },
    reservedFor: "session",
    // With no goal, describeGoal gets undefined; unlike update_goal, this tool does not fail then.
    execute: async (_callId, _args, _signal, _onUpdate, ctx) => textResult(describeGoal(pursuitOf(ctx).goal)),
  });
}

/**
 * Both claims throw if the session has no goal at work, so the agent cannot end or revive one that
 * the user has paused.
 */
function updateGoal(pursuitOf: PursuitOf) {
  return defineTool({
    name: "update_goal",
    label: "Goal",
    description:
      'Only while a goal is active. "complete": all of the objective is done and checked; a checker then judges your evidence against the transcript. "blocked": only the user can take it further.',
    promptGuidelines: [
      'A message that begins with "Goal:" sets an objective that you work on by yourself, over as many turns as it takes. It ends only through update_goal. Without such a goal, do not call get_goal or update_goal.',
    ],
    parameters: Type.Object({
      status: Type.Union([Type.Literal("complete"), Type.Literal("blocked")]),
      evidence: Type.String({
        minLength: 1,
        description: "For each part of the objective, what shows that it is met; or what you need from the user",
      }),
    }),
    annotations: { readOnlyHint: true },
    reservedFor: "session",
    async execute(_callId, { status, evidence }, _signal, _onUpdate, ctx) {
      if (status === "blocked") {
        pursuitOf(ctx).claimBlocked(evidence);
        return textResult("The goal is marked as blocked. Tell the user what you need, and end your reply.");
      }
      // Only stores the evidence on the goal. The pursuit calls the checker once the run has
      // settled and the session is idle. Claiming first matters: if it throws, the agent is not
      // told that a check will follow.
      pursuitOf(ctx).claimComplete(evidence);
      return textResult("The checker judges the evidence when your reply ends. Sum up the result for the user now.");
    },
  });
}

export const goalsExtension: ExtensionFactory = (api) => {
  let pursuit: Pursuit | undefined;
  // afterReload counts only in the call that creates the pursuit. With false, a stored goal that
  // was at work comes back paused, so session_start has to be the first to call this after a
  // reload.
  const pursuitOf = (ctx: ExtensionContext, afterReload = false) => {
    pursuit ??= new Pursuit(api, ctx, afterReload);
    pursuits.set(ctx.sessionManager, pursuit);
    return pursuit;
  };

  api.registerTool(getGoal(pursuitOf));
  api.registerTool(updateGoal(pursuitOf));
  api.registerCommand("goal", {
    description:
      "Set or control a session goal: [<objective> | set <objective> | edit <objective> | pause | resume | clear]",
    handler: async (args, ctx) => obey(args, pursuitOf(ctx), ctx),
  });

  api.on("session_start", ({ reason }, ctx) => pursuitOf(ctx, reason === "reload").show());
  // The arrow must return what tellStop gives: that is the message which tells the agent that its
  // goal has stopped.
  api.on("before_agent_start", () => pursuit?.tellStop());
  api.on("agent_settled", (event) => pursuit?.runSettled(event));
  // The pursuit ends before its entry goes. On a reload, end may still write a goal that was being
  // checked back as active, for the next pursuit to find.
  api.on("session_shutdown", ({ reason }, ctx) => {
    pursuit?.end(reason === "reload");
    pursuits.delete(ctx.sessionManager);
  });
};
