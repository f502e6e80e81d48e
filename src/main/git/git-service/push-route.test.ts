/*
 * Calculates routes for a branch named topic from plain lists of remotes and settings, without
 * running git. The first table covers where a push goes and the second whether that is apart from
 * the home of pull requests. Both wrap each setting in a list, since one key can hold several
 * values.
 */
import { expect, test } from "vitest";
import { pushRoute } from "./push-route";

/**
 * Without a second argument the branch follows main, so its own name and the followed one differ.
 * Most cases then expect topic as the destination all the same.
 */
const follows = (remote: string, branch = "main") => ({
  "branch.topic.remote": remote,
  "branch.topic.merge": `refs/heads/${branch}`,
});
/**
 * With both remotes and no choice told to `gh`, pull requests belong to upstream, while a plain
 * push goes to origin.
 */
const FORK = ["origin", "upstream"];

test.each<[string, readonly string[], Readonly<Record<string, string>>, string | null]>([
  ["no remote", [], {}, null],
  ["a first push", ["hub", "origin"], {}, "origin topic"],
  ["a first push without origin", ["hub", "mirror"], {}, "hub topic"],
  ["the branch that it follows", FORK, follows("upstream", "topic"), "upstream topic"],
  ["made from the remote's main", ["origin"], follows("origin"), "origin topic"],
  ["made from the forked repository's main", FORK, follows("upstream"), "origin topic"],
  ["the same where git would push to it", FORK, { ...follows("upstream"), "push.default": "upstream" }, "origin topic"],
  ["the same without origin", ["hub", "mirror"], follows("mirror"), "mirror topic"],
  ["follows a branch here", FORK, follows("."), "origin topic"],
  [
    "a remote of the branch's own",
    FORK,
    { ...follows("origin"), "branch.topic.pushremote": "upstream" },
    "upstream topic",
  ],
  ["a remote for all pushes", FORK, { ...follows("origin", "topic"), "remote.pushdefault": "fork" }, "fork topic"],
  [
    "an address, as a pull request's checkout has it",
    FORK,
    follows("https://forge/ada/app", "topic"),
    "https://forge/ada/app topic",
  ],
  [
    "the same for somebody's main",
    FORK,
    { ...follows("https://forge/ada/app"), "branch.topic.pushremote": "https://forge/ada/app" },
    "https://forge/ada/app main",
  ],
  [
    "back to what it follows, by setting",
    ["origin"],
    { ...follows("origin"), "push.default": "upstream" },
    "origin main",
  ],
  [
    "to a review",
    ["origin"],
    { ...follows("origin"), "remote.origin.push": "HEAD:refs/for/main" },
    "origin refs/for/main",
  ],
  [
    "under a name of the user's",
    ["origin"],
    { "remote.origin.push": "+refs/heads/*:refs/heads/ada/*" },
    "+origin ada/topic",
  ],
  ["a setting about others", ["origin"], { "remote.origin.push": "refs/heads/main:refs/heads/live" }, "origin topic"],
])("%s", (_case, remotes, settings, expected) => {
  const route = pushRoute("topic", remotes, new Map(Object.entries(settings).map(([key, value]) => [key, [value]])));
  const force = route?.refspec.startsWith("+") ? "+" : "";
  // A null route passes through as null, which is what the case without remotes expects.
  expect(route && `${force}${route.remote} ${route.to.replace(/^refs\/heads\//, "")}`).toBe(expected);
  if (route) expect(route.refspec).toBe(`${force}refs/heads/topic:${route.to}`);
});

// In the second row "team/app" is the name of no remote, so it differs from origin and the push
// counts as apart. In the third, "base" makes origin itself the home.
test.each([
  ["of a remote", FORK, {}, true],
  ["of a repository that `gh` was told of", ["origin"], { "remote.origin.gh-resolved": "team/app" }, true],
  ["that takes its pull requests itself", FORK, { "remote.origin.gh-resolved": "base" }, false],
])("a push to the fork %s goes apart from where pull requests are opened", (_case, remotes, settings, apart) => {
  const route = pushRoute("topic", remotes, new Map(Object.entries(settings).map(([key, value]) => [key, [value]])));
  expect(route?.apart).toBe(apart);
});
