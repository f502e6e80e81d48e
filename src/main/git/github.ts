// The pull request of a branch, through the command-line tool `gh`, which keeps the user's sign-in.
import { type Static, Type } from "@sinclair/typebox";
import { Value } from "@sinclair/typebox/value";
import { tryParseJson } from "@tolvan-ai/base";
import type { GitOutcome, MergeMethod, PullRequest, PullRequestCheck } from "../../shared/changes";
import { printed, type ToolRunner, type ToolRunResult } from "./tool-runner";

const GH_TIMEOUT_MS = 60_000;
const VIEW_FIELDS = "number,title,url,state,isDraft,latestReviews,statusCheckRollup";

const TextOrNull = Type.Union([Type.String(), Type.Null()]);
const ViewSchema = Type.Object({
  number: Type.Integer(),
  title: Type.String(),
  url: Type.String(),
  state: Type.String(),
  isDraft: Type.Boolean(),
  latestReviews: Type.Array(Type.Object({ state: Type.String() })),
  statusCheckRollup: Type.Array(Type.Object({ __typename: Type.String() })),
});
const CheckRunSchema = Type.Object({
  __typename: Type.Literal("CheckRun"),
  name: Type.String(),
  status: Type.String(),
  conclusion: TextOrNull,
  detailsUrl: Type.Optional(TextOrNull),
});
const StatusContextSchema = Type.Object({
  __typename: Type.Literal("StatusContext"),
  context: Type.String(),
  state: Type.String(),
  description: Type.Optional(TextOrNull),
  targetUrl: Type.Optional(TextOrNull),
});

function checkRunState({ status, conclusion }: Static<typeof CheckRunSchema>): PullRequestCheck["state"] {
  if (status !== "COMPLETED") return "pending";
  if (conclusion === "SUCCESS" || conclusion === "NEUTRAL") return "passed";
  return conclusion === "SKIPPED" ? "skipped" : "failed";
}

function contextState(state: string): PullRequestCheck["state"] {
  if (state === "SUCCESS") return "passed";
  return state === "PENDING" || state === "EXPECTED" ? "pending" : "failed";
}

function checksOf(item: unknown): PullRequestCheck[] {
  if (Value.Check(CheckRunSchema, item)) {
    return [{ name: item.name, state: checkRunState(item), description: null, url: item.detailsUrl || null }];
  }
  if (!Value.Check(StatusContextSchema, item)) return [];
  const { context, state, description, targetUrl } = item;
  return [{ name: context, state: contextState(state), description: description || null, url: targetUrl || null }];
}

function parsePullRequest(output: string): PullRequest | null {
  const view = tryParseJson(output);
  if (!Value.Check(ViewSchema, view)) return null;
  return {
    number: view.number,
    title: view.title,
    url: view.url,
    state: view.state === "MERGED" ? "merged" : view.state === "CLOSED" ? "closed" : "open",
    draft: view.isDraft,
    approvals: view.latestReviews.filter((review) => review.state === "APPROVED").length,
    checks: view.statusCheckRollup.flatMap(checksOf),
  };
}

function gh(run: ToolRunner, root: string, ...args: string[]): Promise<ToolRunResult> {
  return run("gh", { cwd: root, args, timeoutMs: GH_TIMEOUT_MS });
}

/** Says why a command failed. The status of the sign-in can only explain: it fails too when just another host is signed out. */
async function explain(run: ToolRunner, root: string, result: ToolRunResult): Promise<GitOutcome<never>> {
  if (result.kind === "missing") return { kind: "failed", failure: { kind: "no-gh" } };
  const status = await gh(run, root, "auth", "status");
  const signedOut = status.kind === "failed" && !printed(status).includes("Logged in to");
  return { kind: "failed", failure: { kind: signedOut ? "gh-signed-out" : "failed", output: printed(result) } };
}

/** The pull request of the present branch. Null without one, without `gh`, or when that is signed out. */
export async function readPullRequest(run: ToolRunner, root: string): Promise<PullRequest | null> {
  const view = await gh(run, root, "pr", "view", "--json", VIEW_FIELDS);
  return view.kind === "ok" ? parsePullRequest(view.stdout) : null;
}

/** Opens a pull request for the branch. When the branch has an open pull request already, that one is the answer. */
export async function createPullRequest(
  run: ToolRunner,
  root: string,
  head: string,
  base: string | null,
): Promise<GitOutcome<PullRequest>> {
  const created = await gh(run, root, "pr", "create", "--fill", "--head", head, ...(base ? ["--base", base] : []));
  const found = await readPullRequest(run, root);
  // One that was merged or closed long ago does not make a refused creation a success.
  if (found && (created.kind === "ok" || found.state === "open")) return { kind: "done", value: found };
  return explain(run, root, created);
}

export async function mergePullRequest(
  run: ToolRunner,
  root: string,
  number: number,
  method: MergeMethod,
): Promise<GitOutcome<null>> {
  const merged = await gh(run, root, "pr", "merge", `${number}`, `--${method}`);
  return merged.kind === "ok" ? { kind: "done", value: null } : explain(run, root, merged);
}
