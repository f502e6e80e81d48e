import { expect, test } from "vitest";
import { commandRoots, isReadOnlyCommand } from "./commands";

test.for([
  ["git status && make test || echo 'a; rm b' | tail -n 3", ["git", "make", "echo", "tail"]],
  ["npm test 2>&1\nnpm run lint >/dev/null", ["npm"]],
  ['./gradlew build -Pname="a b"', ["./gradlew"]],
  ['grep "a\\.b" *.ts', ["grep"]],
] as const)("the roots of %j are %j", ([command, roots]) => {
  expect(commandRoots(command)).toEqual(roots);
});

test.for([
  "git log $(rm x)",
  "git log `rm x`",
  'git log "$(rm x)"',
  "git log > notes.txt",
  "git log >/dev/nullish",
  "git log >&2file",
  "git apply <<END",
  "git log & rm x",
  "git log <(rm x)",
  "(rm x)",
  "PATH=. git log",
  "env rm x",
  "/usr/bin/sudo rm x",
  "ls | xargs rm",
  "bash -c 'rm x'",
  "find . -exec rm + ",
  "find . '-ex'ec rm +",
  "rg --pre ./run x",
  "printf -v 'a[$(rm x)]' b",
  "test -v 'a[$(rm x)]'",
  "hash -p /bin/rm ls; ls x",
  "'rm' x",
  "git log 'unclosed",
  "git log # '\nrm x\n'",
  'git log "a\\"; rm x; "b"',
  "git log 'a’; rm x; ‘b'",
  "",
])("%j is not understood, so nothing of it can be remembered", (command) => {
  expect(commandRoots(command)).toEqual([]);
  expect(isReadOnlyCommand(command)).toBe(false);
});

test("a command that is not understood at its end is read in no time", () => {
  expect(commandRoots(`echo ${"a'b'\"c\"".repeat(20_000)}$`)).toEqual([]);
});

test.for([
  ["git diff --stat | head -5", true],
  ["cd src && rg -n 'a*' . ; find . -name '*.ts'", true],
  ["git diff --output=x", false],
  ["git diff --outp x", false],
  ["git -c core.pager=rm log", false],
  ["git push", false],
  ["cd vendor/theirs && git status", false],
  ["rg x *", false],
  ["find . -delete", false],
  ["./ls", false],
  ["ls && rm x", false],
] as const)("%j only reads: %j", ([command, expected]) => {
  expect(isReadOnlyCommand(command)).toBe(expected);
});
