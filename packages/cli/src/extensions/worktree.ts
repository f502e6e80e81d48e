// The tools "enter_worktree" and "exit_worktree", which move the tools' working folder and leave the session's alone.
import { existsSync } from "node:fs";
import { devNull } from "node:os";
import { join } from "node:path";
import { Type } from "@sinclair/typebox";
import { Value } from "@sinclair/typebox/value";
import { programOutput } from "@tolvan-ai/base";
import type { ExtensionFactory } from "../api/extension-api";
import type { ExtensionContext } from "../api/extension-context";
import { defineTool, textResult } from "../api/tool-definition";
import { repositoryNamesPrograms } from "../approvals";
import { branchContext } from "../conversation";
import {
  excludeWorktrees,
  linkIntoWorktree,
  ProjectTrustStore,
  requireWorktreePlace,
  worktreePlace,
} from "../environment";
import { controlsOf } from "../session";
import { tellAgain } from "./tool-catalog";

const WORKTREE_ENTRY = "tolvan.worktree";
const STATUS = "worktree";
const NOTE_TYPE = "tool-folder";
/** A session that the application has started in a worktree. */
const OWN_WORKTREE = /[\\/]\.tolvan[\\/]worktrees[\\/]([^\\/]+)$/;
const CHECKOUT_LIMIT_MS = 600_000;

const Name = Type.String({
  pattern: "^[A-Za-z0-9][A-Za-z0-9_-]{0,63}$",
  description: 'Of the worktree and its new branch: letters, digits, "-" and "_"',
});
/** The entry holds a name and no folder, since a session file may come from elsewhere. */
const Entered = Type.Object({ name: Name });
const EnterArguments = Type.Object({ name: Name });
const NoArguments = Type.Object({});
/** With what tells the model of a move; else it goes by the system prompt, which names the session's own folder. */
const Told = Type.Object({ toolFolder: Type.String() });

/** The application checks pull requests out under such names; the project's trust does not cover what they hold. */
const isPullRequest = (name: string) => /^pr-\d+$/i.test(name);

const isWorktree = (path: string) => existsSync(join(path, ".git"));

/** The worktree that the branch says the tools are in, while it is there. */
function entered({ sessionManager, cwd }: ExtensionContext): { name: string; path: string } | undefined {
  const entry = sessionManager
    .getBranch()
    .findLast((one) => one.type === "custom" && one.customType === WORKTREE_ENTRY);
  if (entry?.type !== "custom" || !Value.Check(Entered, entry.data) || isPullRequest(entry.data.name)) return undefined;
  const path = worktreePlace(cwd, entry.data.name);
  return path && isWorktree(path) ? { name: entry.data.name, path } : undefined;
}

/** Tells where the tools work, unless the model still reads that. A compaction or the user may have taken it away. */
function noteOnFolder(ctx: ExtensionContext, toolFolder: string) {
  const branch = ctx.sessionManager.getBranch();
  const read = new Set(branchContext(branch).items.map(({ entryId }) => entryId));
  const told = branch.flatMap((entry) => {
    const details = entry.type === "message" && entry.message.role === "toolResult" ? entry.message.details : undefined;
    const given = entry.type === "custom_message" ? entry.details : details;
    return read.has(entry.id) && Value.Check(Told, given) ? [given.toolFolder] : [];
  });
  if ((told.at(-1) ?? ctx.cwd) === toolFolder) return undefined;
  const content = `Your file and shell tools work in ${toolFolder}.`;
  return { message: { customType: NOTE_TYPE, content, display: false, details: { toolFolder } } };
}

async function create(name: string, path: string, signal: AbortSignal, ctx: ExtensionContext): Promise<string[]> {
  const { cwd, agentDir, settingsManager } = ctx;
  const isVouchedFor = new ProjectTrustStore(agentDir).get(cwd) === true;
  if (!isVouchedFor && (await repositoryNamesPrograms(cwd))) {
    throw new Error("This repository names programs that a checkout would run. The user must trust the folder first.");
  }
  await excludeWorktrees(cwd);
  const hooks = isVouchedFor ? [] : ["-c", `core.hooksPath=${devNull}`];
  const args = [...hooks, "worktree", "add", "-b", name, "--", path];
  await programOutput("git", args, { cwd, signal, timeoutMs: CHECKOUT_LIMIT_MS });
  return linkIntoWorktree(cwd, path, settingsManager.getSettings().worktree?.symlinkDirectories ?? []);
}

export const worktreeExtension: ExtensionFactory = (api) => {
  /** The session's own context; that of a call has the tools' folder as its `cwd`. */
  let session: ExtensionContext | undefined;
  let shown: string | undefined;

  /** Gives the folder in which the tools then work. */
  function follow(ctx: ExtensionContext): string {
    session = ctx;
    const worktree = entered(ctx);
    const folder = worktree?.path ?? ctx.cwd;
    controlsOf(ctx).moveTools(folder);
    const isHidden = ctx.settingsManager.getSettings().ui?.hideBuiltinWorktreeIndicator;
    const status = isHidden ? undefined : (worktree?.name ?? OWN_WORKTREE.exec(ctx.cwd)?.[1]);
    if (status !== shown) ctx.ui.setStatus(STATUS, status);
    shown = status;
    return folder;
  }

  api.on("session_start", (_event, ctx) => {
    shown = undefined;
    follow(ctx);
  });
  // The user may have moved in the tree, or removed the worktree.
  api.on("before_agent_start", (_event, ctx) => noteOnFolder(ctx, follow(ctx)));
  api.on("compaction_end", (_event, ctx) => tellAgain(noteOnFolder(ctx, follow(ctx)), ctx));
  api.on("session_shutdown", (_event, ctx) => controlsOf(ctx).moveTools(ctx.cwd));

  api.registerTool(
    defineTool({
      name: "enter_worktree",
      label: "Worktree",
      description:
        "Makes a git worktree on a new branch from the last commit, or goes back into the one of that name, and has your tools work there. Only when the user asks for a worktree.",
      parameters: EnterArguments,
      reservedFor: "session",
      executionMode: "sequential",
      async execute(_callId, { name }, signal, _onUpdate, ctx) {
        const own = session ?? ctx;
        if (isPullRequest(name)) throw new Error("Such names are kept for pull requests. Choose another.");
        const path = requireWorktreePlace(own.cwd, name);
        const isNew = !isWorktree(path);
        const problems = isNew ? await create(name, path, signal, own) : [];
        api.appendEntry(WORKTREE_ENTRY, { name });
        follow(own);
        const state = isNew ? `It is on the new branch ${name}, without the project's uncommitted changes.` : "";
        return textResult(
          [
            `Your file and shell tools now work in ${path}. Terminal tabs, dev servers and panes stay in the project.`,
            state,
            ...problems,
          ]
            .filter(Boolean)
            .join("\n"),
          { toolFolder: path },
        );
      },
    }),
  );

  api.registerTool(
    defineTool({
      name: "exit_worktree",
      label: "Worktree",
      description: "Has your tools work in the project's folder again. The worktree and its branch stay as they are.",
      parameters: NoArguments,
      annotations: { readOnlyHint: true },
      reservedFor: "session",
      executionMode: "sequential",
      async execute(_callId, _args, _signal, _onUpdate, ctx) {
        const own = session ?? ctx;
        if (ctx.cwd === own.cwd) throw new Error("You have entered no worktree.");
        const left = ctx.cwd;
        api.appendEntry(WORKTREE_ENTRY, {});
        follow(own);
        const text = `Your tools work in ${own.cwd} again. The worktree ${left} and its branch are kept.`;
        return textResult(text, { toolFolder: own.cwd });
      },
    }),
  );
};
