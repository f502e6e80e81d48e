// The pull request of a branch, through the command-line tool `gh`, which keeps the user's sign-in.
import { type Static, Type } from "@sinclair/typebox";
import { Value } from "@sinclair/typebox/value";
import { tryParseJson } from "@tolvan-ai/base";
import type { GitOutcome, MergeMethod, PullRequest, PullRequestCheck } from "../../shared/changes";
import { printed, type ToolRunner, type ToolRunResult } from "./tool-runner";

const GH_TIMEOUT_MS = 60_000;
const VIEW_FIELDS = "number,title,url,state,isDraft,latestReviews,statusCheckRollup,headRefName";

const TextOrNull = Type.Union([Type.String(), Type.Null()]);
const ViewSchema = Type.Object({
  number: Type.Integer(),
  title: Type.String(),
  url: Type.String(),
  state: Type.String(),
  isDraft: Type.Boolean(),
  latestReviews: Type.Array(Type.Object({ state: Type.String() })),
  statusCheckRollup: Type.Array(Type.Object({ __typename: Type.String() })),
  headRefName: Type.Optional(Type.String()),
});
const CheckRunSchema = Type.Object({
  __typename: Type.Literal("CheckRun"),
  name: Type.String(),
  workflowName: Type.Optional(TextOrNull),
  startedAt: Type.Optional(TextOrNull),
  status: Type.String(),
  conclusion: TextOrNull,
  detailsUrl: Type.Optional(TextOrNull),
});
const StatusContextSchema = Type.Object({
  __typename: Type.Literal("StatusContext"),
  context: Type.String(),
  startedAt: Type.Optional(TextOrNull),
  state: Type.String(),
  description: Type.Optional(TextOrNull),
  targetUrl: Type.Optional(TextOrNull),
});
const CheckSchema = Type.Union([CheckRunSchema, StatusContextSchema]);
type Check = Static<typeof CheckSchema>;

function checkRunState({ status, conclusion }: Static<typeof CheckRunSchema>): PullRequestCheck["state"] {
  if (status !== "COMPLETED") return "pending";
  if (conclusion === "SUCCESS" || conclusion === "NEUTRAL") return "passed";
  return conclusion === "SKIPPED" ? "skipped" : "failed";
}

function contextState(state: string): PullRequestCheck["state"] {
  if (state === "SUCCESS") return "passed";
  return state === "PENDING" || state === "EXPECTED" ? "pending" : "failed";
}

function checkOf(item: Check): PullRequestCheck {
  if (item.__typename === "CheckRun") {
    return { name: item.name, state: checkRunState(item), description: null, url: item.detailsUrl || null };
  }
  const { context, state, description, targetUrl } = item;
  return { name: context, state: contextState(state), description: description || null, url: targetUrl || null };
}

/** Without the runs of a check that was started again since. */
function latestRuns(items: readonly Check[]): Check[] {
  const nameOf = (item: Check) =>
    JSON.stringify(item.__typename === "CheckRun" ? [item.name, item.workflowName] : item.context);
  const starts = new Map<string, string>();
  for (const item of items) {
    const [name, start] = [nameOf(item), item.startedAt ?? ""];
    if (start >= (starts.get(name) ?? "")) starts.set(name, start);
  }
  return items.filter((item) => starts.get(nameOf(item)) === (item.startedAt ?? ""));
}

/** Null also for the pull request of another branch than `head`. */
function parsePullRequest(output: string, head: string | null): PullRequest | null {
  const view = tryParseJson(output);
  if (!Value.Check(ViewSchema, view)) return null;
  if (head !== null && view.headRefName !== undefined && view.headRefName !== head.replace(/^.*:/, "")) return null;
  return {
    number: view.number,
    title: view.title,
    url: view.url,
    state: view.state === "MERGED" ? "merged" : view.state === "CLOSED" ? "closed" : "open",
    draft: view.isDraft,
    approvals: view.latestReviews.filter((review) => review.state === "APPROVED").length,
    checks: latestRuns(view.statusCheckRollup.filter((item) => Value.Check(CheckSchema, item))).map(checkOf),
  };
}

function gh(run: ToolRunner, root: string, ...args: string[]): Promise<ToolRunResult> {
  return run("gh", { cwd: root, args, timeoutMs: GH_TIMEOUT_MS });
}

/** Says why a command failed. Its own words tell of the sign-in; without a network, `gh auth status` finds that invalid, too. */
function explain(result: ToolRunResult): GitOutcome<never> {
  if (result.kind === "missing") return { kind: "failed", failure: { kind: "no-gh" } };
  const output = printed(result);
  return { kind: "failed", failure: { kind: output.includes("gh auth login") ? "gh-signed-out" : "failed", output } };
}

async function view(
  run: ToolRunner,
  root: string,
  head: string | null,
  ...wanted: string[]
): Promise<PullRequest | null> {
  const viewed = await gh(run, root, "pr", "view", ...wanted, "--json", VIEW_FIELDS);
  return viewed.kind === "ok" ? parsePullRequest(viewed.stdout, head) : null;
}

/** The pull request of the present branch. Null without one, without `gh`, or when that is signed out. */
export async function readPullRequest(
  run: ToolRunner,
  root: string,
  head: string | null = null,
): Promise<PullRequest | null> {
  // Left alone, `gh` may look for the branch that this one follows, such as "main".
  const found = await view(run, root, head);
  // A number would be another pull request's.
  return found || head === null || /^\d+$/.test(head) ? found : view(run, root, head, head);
}

/** Opens a pull request for the branch. When the branch has an open pull request already, that one is the answer. */
export async function createPullRequest(
  run: ToolRunner,
  root: string,
  head: string,
  base: string | null,
): Promise<GitOutcome<Pick<PullRequest, "number">>> {
  const create = (...source: string[]) =>
    gh(run, root, "pr", "create", "--fill", ...source, ...(base ? ["--base", base] : []));
  let created = await create("--head", head);
  if (created.kind === "failed") {
    const found = await readPullRequest(run, root, head);
    // One that was merged or closed long ago does not make a refused creation a success.
    if (found?.state === "open") return { kind: "done", value: found };
    // By its name it is looked for in the repository that was forked; without one, where it was pushed.
    created = await create();
  }
  if (created.kind === "ok") {
    const [address, number] = /\S+\/pull\/(\d+)/.exec(created.stdout) ?? [];
    const opened = await (address ? view(run, root, null, address) : readPullRequest(run, root, head));
    // It is open, even where it cannot be read.
    if (opened || number) return { kind: "done", value: opened ?? { number: Number(number) } };
  }
  return explain(created);
}

export async function mergePullRequest(
  run: ToolRunner,
  root: string,
  number: number,
  method: MergeMethod,
): Promise<GitOutcome<null>> {
  const merged = await gh(run, root, "pr", "merge", `${number}`, `--${method}`);
  return merged.kind === "ok" ? { kind: "done", value: null } : explain(merged);
}
