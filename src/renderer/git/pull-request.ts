// The pull request of each session's branch, read once for all the cards of a window, and what a card says of it.
import { useEffect } from "react";
import type { PullRequest } from "../../shared/changes";
import type { Translate } from "../../shared/strings";
import { forward } from "../forward";
import { request } from "../request";
import { createSessionStore } from "../session-store";

const POLL_MS = 30_000;

interface Reader {
  followers: number;
  /** Counts the reads: an answer that a later read has overtaken is dropped. */
  latest: number;
  timer?: number;
}

const store = createSessionStore<PullRequest | null>(null);
/**
 * Entries stay when the last follower leaves, so `latest` keeps rising and an old answer still
 * under way can be told from a newer one.
 */
const readers = new Map<string, Reader>();

function readerOf(sessionId: string): Reader {
  const reader = readers.get(sessionId) ?? { followers: 0, latest: 0 };
  readers.set(sessionId, reader);
  return reader;
}

export function refreshPullRequest(sessionId: string): void {
  read(sessionId).catch((error: unknown) => console.error("Reading the pull request failed", error));
}

async function read(sessionId: string): Promise<void> {
  const reader = readerOf(sessionId);
  // Two calls in one go take 1 and 2. After the pause below, the first finds `latest` at 2 and
  // returns, so a single request goes out.
  const own = ++reader.latest;
  // This read takes the place of the planned one, so a session has no more than one poll waiting.
  clearTimeout(reader.timer);
  // A card that appears asks twice in one go, and each read is a call to the forge.
  await Promise.resolve();
  if (own !== reader.latest) return;
  const pullRequest = await request("git.pullRequest", { sessionId });
  // Asked again because a newer read may have begun while the request was under way.
  if (own !== reader.latest) return;
  store.update(sessionId, () => pullRequest);
  if (pullRequest?.state === "open" && checksOf(pullRequest).pending && reader.followers > 0) {
    reader.timer = window.setTimeout(() => refreshPullRequest(sessionId), POLL_MS);
  }
}

export function usePullRequest(sessionId: string): PullRequest | null {
  useEffect(() => {
    const reader = readerOf(sessionId);
    // Later followers start no read of their own; they share the value in the store.
    if (++reader.followers === 1) refreshPullRequest(sessionId);
    return () => {
      // A read still under way then finds no followers and plans no further poll.
      if (--reader.followers === 0) clearTimeout(reader.timer);
    };
  }, [sessionId]);
  return store.useValue(sessionId);
}

/**
 * Skipped checks neither count nor block: "passed" with "skipped" gives a total of 1 and is green.
 * An open pull request without checks is green too.
 */
export function checksOf({ state, checks }: PullRequest) {
  const failing = checks.filter((check) => check.state === "failed");
  const pending = checks.some((check) => check.state === "pending");
  return {
    total: checks.filter((check) => check.state !== "skipped").length,
    passed: checks.filter((check) => check.state === "passed").length,
    failing,
    pending,
    green: state === "open" && failing.length === 0 && !pending,
  };
}

export function headText(pullRequest: PullRequest, t: Translate): string {
  const { number, title, approvals } = pullRequest;
  // Being green is not enough for a summary: with only a skipped check and no approvals, `total`
  // is 0 and the title is shown.
  const { green, total } = checksOf(pullRequest);
  const summary = [
    green && total > 0 && t("pr.allPassed"),
    green && approvals > 0 && t(approvals === 1 ? "pr.approval" : "pr.approvals", { count: approvals }),
  ].filter(Boolean);
  return summary.length > 0 ? [`#${number}`, ...summary].join(" · ") : `#${number} ${title}`;
}

export function askToFix(sessionId: string, pullRequest: PullRequest, t: Translate): Promise<unknown> {
  const { number } = pullRequest;
  // The names are joined first, and the callback then sets the joined text into the message as
  // `checks`.
  const failing = checksOf(pullRequest).failing.map(({ name, description }) =>
    description ? `${name} (${description})` : name,
  );
  return forward(sessionId, failing.join(t("common.comma")), (checks) => t("pr.fixMessage", { number, checks }));
}
