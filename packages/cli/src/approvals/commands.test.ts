/*
 * Checks the command reader from two sides: tables of lines with the expected answer, and runs of
 * real programs that show what a line does. The tables cover which programs may be remembered,
 * which commands only read, and when git would work in another folder. The runs let git, tar, bash
 * and other installed shells act on lines, then hold the reader to what happened: it may refuse a
 * line, but what it accepts must match. Several tests first assert that their sample does
 * something, so an empty result cannot pass for agreement.
 */
import { execFileSync, spawnSync } from "node:child_process";
import { existsSync, rmSync } from "node:fs";
import { join } from "node:path";
import { findProgram } from "@tolvan-ai/base";
import { expect, test } from "vitest";
import { tempFolder } from "../../../../src/testing/folders";
import { commandRoots, isReadOnlyCommand, runsGitElsewhere, simpleCommands } from "./commands";

// The roots are the distinct program names in order of first use, so two npm commands give one
// "npm". In the first row the quoted 'a; rm b' is a single word, and its semicolon starts no
// further command.
test.for([
  ["git status && make test || echo 'a; rm b' | tail -n 3", ["git", "make", "echo", "tail"]],
  ["npm test 2>&1\nnpm run lint >/dev/null", ["npm"]],
  ['./gradlew build -Pname="a b"', ["./gradlew"]],
  ['grep "a\\.b" *.ts', ["grep"]],
  ["git ls-files --others --exclude-standard; git merge-base a b; tar tf Files.tar", ["git", "tar"]],
  ["git add --update -- a; git pull --recurse-submodules; git log -SOne --exit-code", ["git"]],
  ["ssh -o BatchMode=yes -oConnectTimeout=5 -i key x 'command -v node'; scp -o Port=2 a x:", ["ssh", "scp"]],
  ["set -euo pipefail\nsed -n '10,20p' a.ts | sort -u || exit 1", ["set", "sed", "sort", "exit"]],
  ["sed 's/^a/b/g' a | awk -F'|' '{ print $2 }'", ["sed", "awk"]],
] as const)("the roots of %j are %j", ([command, roots]) => {
  expect(commandRoots(command)).toEqual(roots);
});

// Reasons differ by row: a sign that fits no token, such as a lone "&" or "$(", a program that
// runs its arguments, or an argument listed as surprising for its program. One such part empties
// the answer for the whole line.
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
  'find . "-ex\\\nec" rm +',
  'git diff "--o\\\nutput=x"',
  "find . -fprint x",
  "find . -fprintf x text",
  "find . -fls x",
  "3>/dev/null rm x",
  "rg --pre ./run x",
  "printf -v 'a[$(rm x)]' b",
  "test -v 'a[$(rm x)]'",
  "hash -p /bin/rm ls; ls x",
  "nocorrect rm x",
  "shift 'a[$(rm x)]'",
  "exit *",
  "set -k; ls PATH=.",
  "fd -HX rm",
  "sort --comp=./run x",
  "ssh -4oProxyCommand=./run x",
  "ssh -o ' \"proxyCommand\" ./run' x",
  "ssh -I ./run.so x",
  "scp -3S ./run a x:",
  "rsync -a4e ./run a x:",
  "echo 'a\\' '; rm x #'",
  "'rm' x",
  "git log 'unclosed",
  "git log # '\nrm x\n'",
  'git log "a\\"; rm x; "b"',
  "git log 'a’; rm x; ‘b'",
  "git log --% '\nrm x #'",
  "echo @'\na' \"b\n'@; rm x #\"",
  "",
])("%j is not understood, so nothing of it can be remembered", (command) => {
  expect(commandRoots(command)).toEqual([]);
  // Needs its own check, since "every" holds for an empty list: without the test of the length, a
  // line that is not understood would count as only reading.
  expect(isReadOnlyCommand(command)).toBe(false);
});

test.runIf(process.platform === "linux")(
  "no program that only an argument or another folder names is remembered",
  () => {
    const folder = tempFolder({ a: "a", "sub/run": "touch ../M" });
    // A failing line does not throw here, so one that writes M and then ends in an error still
    // counts as having started the program.
    const run = (line: string) => spawnSync("sh", ["-c", line], { cwd: folder });
    // The lines below depend on this state: an alias for "git s", a second commit so that HEAD~1
    // exists, an archive to extract, and a change to "a" after the commits so that difftool and
    // stash have something to work on.
    run(`chmod +x sub/run; git init -q; git config user.name Ada; git config user.email a@b.c; git config alias.s '!touch M'
    git add .; git commit -qm one; git commit -qm two --allow-empty; tar cf a.tar a; echo b >> a`);
    const lines = [
      "git s",
      "/usr/bin/git -c 'alias.x=!touch M' x",
      "git -c core.fsmonitor='touch M' status",
      "git grep -nO'touch M' a",
      "git difftool -yx 'touch M'",
      "git fetch --upload-pack='touch M' .",
      "git ls-remote --u='touch M' .",
      "git push --e='touch M' . HEAD:b",
      "git stash; git rebase -x 'touch M' HEAD~1",
      "tar cf b.tar a --checkpoint=1 --checkpoint-action=exec='touch M'",
      "tar -xf a.tar --to-command='touch M'",
      "tar cIf 'touch M' b.tar a",
      "tar -cSI 'touch M' -f b.tar a",
      "split --filter='touch M' a",
      "cd sub; ./run",
    ];
    // M is removed before each run, so a file left by one line cannot be credited to the next.
    const starting = lines.filter((line) => {
      rmSync(join(folder, "M"), { force: true });
      run(line);
      return existsSync(join(folder, "M"));
    });
    // Shows that each sample really starts the program with the installed tools. Otherwise the
    // refusal expected next would prove nothing.
    expect(starting).toEqual(lines);
    expect(lines.filter((line) => commandRoots(line).length > 0)).toEqual([]);
  },
);

test("a command that is endless, or not understood at its end, is read in no time", () => {
  // 3.9 million characters exceed the limit of 30,000, so this is refused before any token is
  // read.
  expect(commandRoots("ls;".repeat(1_300_000))).toEqual([]);
  // At 21,006 characters this stays under the limit and is read to its end, where "$" fits no
  // token. A word pattern that retried its pieces in other groupings would stall here.
  expect(commandRoots(`echo ${"a'b'\"c\"".repeat(3_000)}$`)).toEqual([]);
});

test.for([
  ["git diff --stat | head -5", true],
  ["cd src && rg -n 'a*' . ; find . -name '*.ts'", true],
  ["git diff --output=x", false],
  ["grep -rn '// TODO' src; rg https://a.b src", true],
  ["cat //host/share/a", false],
  ["cat a,//host/share/a", false],
  ["cat FileSystem:://host/share/a", false],
  ["grep -rf//host/share/a src", false],
  ["grep --file='\\\\host\\share' a", false],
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

// Only a leading "cd" to the folder itself is dropped, and only if something follows it. In the
// fifth row "cd src" comes first, so both moves stay and git counts as running elsewhere. In the
// last row the first "-C" pair is cut, but "-C theirs" remains.
test.for([
  ["cd /work/app && npm test", ["npm"]],
  ["cd '/work/app/'; git -C /work/app commit -m x", ["git"]],
  ["cd /work/app", ["cd"]],
  ["cd /work/app/src && git status", []],
  ["cd src && cd /work/app && git status", []],
  ["git -C /work/app -C theirs status", []],
] as const)("in /work/app, the roots of %j are %j", ([command, roots]) => {
  expect(commandRoots(command, "/work/app")).toEqual(roots);
});

test.for([
  ["cd a && git status", true],
  ["git -C a status", true],
  ["git --git-dir a/.git log", true],
  ["cd a; git-lfs ls-files", false],
  ["git status", false],
] as const)("%j runs git in another folder: %j", ([command, expected]) => {
  expect(runsGitElsewhere(command)).toBe(expected);
});

/** Lines of the programs "p" and "q", with all that a shell finds special around and inside their quotes. */
function generatedLines(count: number): string[] {
  // A fixed start gives the same lines on each run, so a failure can be repeated.
  let seed = 1;
  const below = (limit: number) => {
    // The product stays below 2^53, so the arithmetic is exact, and as the modulus is prime the
    // seed cannot become 0 and stick there.
    seed = (seed * 48_271) % 2_147_483_647;
    return seed % limit;
  };
  const pick = (choices: readonly string[]) => choices[below(choices.length)] ?? "";
  const some = (make: () => string) => Array.from({ length: 1 + below(3) }, make).join("");
  const plain = [..."a13-=*?,%@^:+é", "~/", " ", " ", "\t", ">&2", ">/dev/null", " 2>&1 "];
  const special = [..."\\\\\\\n\n\r'\"$`!#&|;<>(){}[] \x01\x7f\u00a0"];
  const inner = () => some(() => pick(below(2) ? special : plain));
  // All six candidates are built before one is picked, so each call advances the seed by the same
  // path whichever wins. Half of them are plain, which keeps enough lines understandable.
  const piece = () => pick([pick(plain), pick(plain), pick(plain), `"${inner()}"`, `'${inner()}'`, pick(special)]);
  const command = () => `${pick(["p", "q"])} ${some(piece)}${some(piece)}`;
  return Array.from({ length: count }, () => command() + pick(["", pick([";", "\n", "&&", "||", "|"]) + command()]));
}

// Each line runs once with programs that succeed and once with programs that fail, so that "&&" and "||" skip nothing.
// File names and the home folder, which the reader leaves to the shell, stand for themselves.
const RECORDER = String.raw`set -f; HOME='~'; PATH=/nowhere; exec 9>&1 >/dev/null 2>&1
  command_not_found_handle() { local IFS=$'\x1f'; local words="$*"; printf '%s\x1e' "${"$"}{words//$'\n'/$'\x1d'}" >&9; return $status; }
  p() { command_not_found_handle p "$@"; }; q() { command_not_found_handle q "$@"; }
  while IFS= read -rd '' line; do
    for status in 0 1; do eval "$line" </dev/null; [ $? = 2 ] && printf 'syntax\x1e' >&9; done
    printf '\0' >&9
  done`;

test.runIf(process.platform === "linux")("whatever is understood has the words that bash gives", () => {
  const lines = generatedLines(4000).filter((line) => simpleCommands(line).length > 0);
  // Lines may contain line breaks, so a zero character ends each one.
  const input = lines.map((line) => `${line}\0`).join("");
  const records = execFileSync("bash", ["-c", RECORDER], { input, cwd: tempFolder(), encoding: "utf8" }).split("\0");
  // The output ends with a separator, hence one record more than lines. The lower bound fails if
  // the reader starts refusing nearly everything.
  expect([lines.length > 500, records.length]).toEqual([true, lines.length + 1]);
  for (const [index, line] of lines.entries()) {
    // Each line ran twice, and the set merges the repeats. The slice drops the empty piece after
    // the last separator.
    const ran = new Set(records[index]?.replaceAll("\x1d", "\n").split("\x1e").slice(0, -1));
    const read = simpleCommands(line).map(({ program, args }) => [program, ...args].join("\x1f"));
    // At a mistake of syntax bash stops, having run less.
    if (ran.delete("syntax")) expect(read, JSON.stringify(line)).toEqual(expect.arrayContaining([...ran]));
    else expect(new Set(read), JSON.stringify(line)).toEqual(ran);
  }
});

const LIST_WORDS = { bash: "compgen -bk", zsh: "print -l $builtins[(I)*] $reswords", fish: "builtin -n" };
/**
 * Shells that are not installed are left out, so they give no tests.
 */
const shells = Object.entries(LIST_WORDS).filter(([shell]) => findProgram(shell));
/** What some shell does itself and is understood: it takes any text as text. */
const plainWords = "cd chdir echo exit false kill printf pwd realpath set test true type whence where which".split(" ");

test.for(shells)("of all that %s does itself, only plain words are understood", ([shell, list]) => {
  const words = execFileSync(shell, ["-c", list], { encoding: "utf8" }).split("\n");
  // Guards against a listing that came back empty, with which the next check would pass unread.
  expect(words.length).toBeGreaterThan(50);
  expect(words.filter((word) => simpleCommands(word).length > 0 && !plainWords.includes(word))).toEqual([]);
});

// Fish is left out because the script below uses "if … then … fi", which it does not parse.
test.for(shells.filter(([shell]) => shell !== "fish"))(
  "in %s, nothing that is understood starts another program",
  ([shell]) => {
    const forms = ["@", "-v @ a", "-t @", "-e @", "'%d' @"];
    // The replacement is a function so that its text goes in literally, whatever a dollar sign
    // would mean in a replacement string.
    const lines = [
      ...plainWords.flatMap((word) => forms.map((form) => `${word} ${form.replace("@", () => "'path[$(touch M)]'")}`)),
      ...["1e touch M", "s/a/touch M/e", "s/a/b/;1e touch M", "s/a/b/\n1e touch M"].map(
        (script) => `sed '${script}' a`,
      ),
      ...['system("touch M")', 'print "touch M" | "sh"', '"touch M" | getline'].map(
        (code) => `awk 'BEGIN { ${code} }'`,
      ),
    ];
    const quoted = (line: string) => `'${line.replaceAll("'", "'\\''")}'`;
    // The subshell confines "exit", "cd" and "set" to their own line, and closing its output
    // leaves only the printed indexes. M is removed after each hit so that the next line starts
    // without it.
    const script = lines.map(
      (line, index) => `(eval ${quoted(line)}) >&- 2>&-; if [ -e M ]; then echo ${index}; rm M; fi`,
    );
    const found = execFileSync(shell, ["-c", script.join("\n")], { cwd: tempFolder({ a: "a" }), encoding: "utf8" });
    const starting = found.match(/\d+/g)?.map((index) => lines[Number(index)] ?? "") ?? [];
    // Some samples must really start the program, or the last check would compare nothing.
    expect(starting.length).toBeGreaterThan(3);
    expect(starting.filter((line) => simpleCommands(line).length > 0)).toEqual([]);
  },
);
