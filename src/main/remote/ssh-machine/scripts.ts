// The scripts that run on a machine, and reading what they say of themselves.
import { type ShellOptions, shellQuote, type Variables } from "../machine";

const KILL_GRACE_SECONDS = 2;
/** Tells its process id, whether it leads a group and who watches that, then becomes the command. */
const STARTER = 'echo "$$ $1 $watcher"; exec sh -c "$2"';
/**
 * Whether the process is a connection's. It may be root's, to which no signal can be sent, not even to see if it lives.
 * On Linux this starts no program: an account at its limit could not, and its connection would seem to have gone.
 */
const SERVES = [
  "serves() {",
  "read -r name </proc/$1/comm || name=$(ps -o comm= -p $1)",
  "case $name in *sshd* | *dropbear*) ;; *) false ;; esac",
  "}",
].join("\n");
const WAIT_SECONDS = 60;
/** A laptop may sleep for a night. Whether it does or we were killed, the server cannot tell. */
const MAX_WAITS = (12 * 60 * 60) / WAIT_SECONDS;
/**
 * Lives as long as the group $1, and hangs up on it when the connection's process $2 has gone and no other connection has
 * called that off: without a terminal the server tells nobody. From then on it reads the output, or printing would end the
 * group. Under a forced command that stays in between, $2 is not that process, and nothing is done.
 */
const WATCHER = [
  `cd /; waits=0; trap waits=0 USR1; ${SERVES}`,
  "lives() { kill -0 -- -$1 || kill -0 -$1; }",
  "serves $2 || while lives $1; do sleep 1; done",
  "while lives $1 && serves $2; do sleep 1; done",
  // What a slow link has yet to take away must stay.
  "lives $1 || exit",
  "cat <&3 & cat <&4 &",
  `while lives $1 && [ $waits -lt ${MAX_WAITS} ]; do waits=$((waits + 1)); sleep ${WAIT_SECONDS}; done`,
  "kill -HUP -- -$1 || kill -HUP -$1",
].join("\n");
/** Linux lets a pipe be opened a second time, by which it stays whole when the server closes its end. */
const HOLD_OUTPUT = "{ command exec 3</proc/$$/fd/1; command exec 4</proc/$$/fd/2; } 2>/dev/null";
/** Some servers take no more than 9,000 bytes. */
const MAX_LINE_BYTES = 8_000;
const MAX_HELD_BYTES = 64 * 1024;

/** Printed on both streams before anything else of ours: what comes earlier is the talk of a login script. */
const START_MARK = "tolvan:start:5f0c";
/** Begins the mark that is printed on both streams when the command has ended. Hardly any text has this code. */
const END_CODE = "\x1e";
const TELL_END = 'printf "\\036%s" "$TOLVAN_PROGRAM"';

export interface CommandProcess {
  readonly pid: number;
  readonly group: boolean;
  readonly watcher: number | undefined;
  /** Stands in its environment and its watcher's, and in that of no other command. A Mac shows only the arguments. */
  readonly tag: string;
}

export type WatchedProcess = CommandProcess & { readonly watcher: number };

function exports(env: Variables): string[] {
  return Object.entries(env).map(([name, value]) => `export ${name}=${shellQuote(value)}`);
}

/** The script that runs a command in a process group of its own, where the machine has the means. */
export function wrapCommand(command: string, cwd: string, env: Variables, watched: boolean): string {
  const start = (mark: string, watch = "") =>
    `sh -c ${shellQuote(`watcher=${watch}; ${STARTER}`)} sh ${mark} "$1" $PPID 2>&5 5>&-`;
  const watch = (apart: string) =>
    `$(${HOLD_OUTPUT}; ${apart} sh -c ${shellQuote(WATCHER)} sh $$ $3 $TOLVAN_PROGRAM </dev/null >/dev/null 2>&1 & echo $!)`;
  const inGroup = (apart: string) => `(exec ${apart} ${start("g", watched ? watch(apart) : "")})`;
  return [
    `echo ${START_MARK}; echo ${START_MARK} >&2`,
    ...exports(env),
    `exec 5>&2; trap '${TELL_END}; ${TELL_END} >&5' 0`,
    `cd -- ${shellQuote(cwd)} || exit 126`,
    // Of a command that a signal ends, this shell would say so with our whole line.
    "exec 2>/dev/null",
    // Once for all three ways, since a long script takes its time to arrive.
    `set -- ${shellQuote(command)}`,
    "if command -v setsid >/dev/null 2>&1; then",
    // In a subshell, which leads no group: for a leader, setsid would fork and return at once.
    inGroup("setsid"),
    "elif command -v perl >/dev/null 2>&1; then",
    inGroup("perl -e 'setpgrp(0, 0); exec @ARGV'"),
    "else",
    start("p"),
    "fi",
  ].join("\n");
}

function killCommand({ pid, group }: CommandProcess, signal: string): string {
  if (!group) return `kill -${signal} ${pid} 2>/dev/null`;
  // The kill of dash refuses "--".
  return `{ kill -${signal} -- -${pid} 2>/dev/null || kill -${signal} -${pid} 2>/dev/null; }`;
}

/** The machine itself waits between the two signals, so the second comes also when we have quit meanwhile. */
export function stopScript(process: CommandProcess): string {
  const later = `(sleep ${KILL_GRACE_SECONDS}; ${killCommand(process, "KILL")}) </dev/null >/dev/null 2>&1 &`;
  return `${killCommand(process, "TERM")} || exit\n${later}`;
}

/** After a while, or a restart of the machine, another process may have the number. */
function bearsTag(pid: number, tag: string): string {
  return `{ tr '\\0' '\\n' </proc/${pid}/environ || ps eww -p ${pid}; } 2>/dev/null | grep -q ${tag}`;
}

export function lateStopScript(process: CommandProcess): string {
  return `${bearsTag(process.pid, process.tag)} || exit\n${stopScript(process)}`;
}

/** For a command that never told its process id. Only Linux shows the variables, which all that it started has too. */
export function stopTaggedScript(tag: string): string {
  const kill = (signal: string) => `kill -${signal} $(grep -ls ${tag} /proc/[0-9]*/environ | cut -d / -f 3)`;
  return `{ ${kill("TERM")}; sleep ${KILL_GRACE_SECONDS}; ${kill("KILL")}; } </dev/null >/dev/null 2>&1 &`;
}

/** Only while its watcher lives is the group's number still the command's. */
function isWatched({ watcher, tag }: WatchedProcess): string {
  return `kill -0 ${watcher} 2>/dev/null && ${bearsTag(watcher, tag)}`;
}

export function livingLine(process: WatchedProcess): string {
  return `${isWatched(process)} && echo ${process.tag}`;
}

export function hangUpLine(process: WatchedProcess): string {
  return `${isWatched(process)} && ${killCommand(process, "HUP")}`;
}

/** Calls their watchers off for as long as the connection that runs this lives. */
export function callOffScript(processes: Iterable<WatchedProcess>): string {
  const lines = Array.from(processes, (process) => {
    const call = `${isWatched(process)} && kill -USR1 ${process.watcher}`;
    return `while serves $PPID && ${call}; do sleep ${WAIT_SECONDS}; done </dev/null >/dev/null 2>&1 &`;
  });
  return [SERVES, ...lines].join("\n");
}

const ON_LINUX = '[ "$(uname)" = Linux ]';
/** Only Linux shows a process's variables. Elsewhere this one, which lives as long as the shell, has both as arguments. */
const COMPANION = "while kill -0 $1; do sleep 1; done";

export function terminalScript({ cwd, env = {} }: ShellOptions, tag: string): string {
  const companion = `sh -c '${COMPANION}' sh $$ ${tag} </dev/null >/dev/null 2>&1 &`;
  return [
    `cd -- ${shellQuote(cwd)} 2>/dev/null`,
    ...exports({ ...env, TOLVAN_TERMINAL: tag }),
    `${ON_LINUX} || ${companion}`,
    `exec "\${SHELL:-/bin/sh}" -l`,
  ].join("\n");
}

/** Succeeds while a program has the keyboard of the terminal with that tag ("+"), or is suspended there ("T"). */
export function programCheck(tag: string): string {
  return [`if ${ON_LINUX}; then`, programCheckOnLinux(tag), "else", programCheckElsewhere(tag), "fi"].join("\n");
}

function programCheckElsewhere(tag: string): string {
  return [
    // A Mac cuts the lines to the width of a terminal otherwise.
    `shell=$(ps -Aww -o command= | sed -n 's/.* sh \\([0-9]*\\) ${tag}$/\\1/p' | head -n 1)`,
    "place=$(ps -o tty= -p $shell | tr -d ' ')",
    'ps -A -o pgid= -o tty= -o stat= | awk -v shell="$shell" -v place="$place" \\',
    "'$2 == place && $1 != shell && $3 ~ /^T|[+]/ { runs = 1 } END { exit !runs }'",
  ].join("\n");
}

/** The system's own lists serve, since the `ps` of small systems cannot choose. */
function programCheckOnLinux(tag: string): string {
  const fields = "sed 's/.*) //'";
  return [
    `first=$(grep -ls ${tag} /proc/[0-9]*/environ | cut -d / -f 3 | sort -n | head -n 1)`,
    `shell=$(${fields} /proc/$first/stat | cut -d ' ' -f 4)`,
    // After the name: state, parent, group, session, terminal, the group that has the keyboard.
    `cat /proc/[0-9]*/stat | ${fields} | awk -v shell="$shell" \\`,
    `'$4 == shell && $3 != shell && ($1 == "T" || $3 == $6) { runs = 1 } END { exit !runs }'`,
  ].join("\n");
}

/** The script on one line, for `printf %b`, without what fish or csh would read as syntax even in single quotes. */
function escaped(script: string): string {
  return script.replace(/['\\!\n]/g, (mark) => `\\0${mark.charCodeAt(0).toString(8).padStart(3, "0")}`);
}

/** The line with which any login shell hands a script to `sh` unchanged, and makes way: a watcher needs our parent. */
export function commandLine(script: string): string {
  return `exec sh -c 'eval "$(printf %b "$1")"' sh '${escaped(script)}'`;
}

/** The same for a script of any length: what no command line would hold goes ahead of the command's own input. */
export function lineAndInput(script: string): { line: string; input: string } {
  const line = commandLine(script);
  if (Buffer.byteLength(line) <= MAX_LINE_BYTES) return { line, input: "" };
  return { line: `exec sh -c 'IFS= read -r script && eval "$(printf %b "$script")"'`, input: `${escaped(script)}\n` };
}

/** Holds a stream back up to a separator, and passes all that follows on. */
class Preamble {
  private held: Buffer | undefined = Buffer.alloc(0);

  constructor(
    private readonly separator: string,
    private readonly onOutput: (chunk: Buffer) => void,
    private readonly onEnd?: (preamble: string) => void,
  ) {}

  /** What came, if the separator never did. */
  get unfinished(): Buffer | undefined {
    return this.held;
  }

  readonly write = (chunk: Buffer): void => {
    if (!this.held) {
      this.onOutput(chunk);
      return;
    }
    const held = Buffer.concat([this.held.subarray(-MAX_HELD_BYTES), chunk]);
    const at = held.indexOf(this.separator);
    this.held = at === -1 ? held : undefined;
    if (at === -1) return;
    this.onEnd?.(held.toString("utf8", 0, at));
    const rest = held.subarray(at + this.separator.length);
    if (rest.length > 0) this.onOutput(rest);
  };
}

/** Takes the mark of the end out of a stream, on which what was left running may still print. */
class Ending {
  isReached = false;
  /** What may be the beginning of the mark. */
  private held = "";

  constructor(
    private readonly mark: string,
    private readonly onOutput: (chunk: Buffer) => void,
  ) {}

  readonly write = (chunk: Buffer): void => {
    const text = this.held + chunk.toString("latin1");
    const output = text.replaceAll(this.mark, "");
    this.isReached ||= output !== text;
    const code = output.indexOf(END_CODE, output.length - this.mark.length);
    const end = code === -1 ? output.length : code;
    this.held = output.slice(end);
    this.pass(output.slice(0, end));
  };

  /** Nothing more will come. */
  close(): void {
    this.pass(this.held);
  }

  private pass(text: string): void {
    if (text !== "") this.onOutput(Buffer.from(text, "latin1"));
  }
}

/** As a group, 0 would be the killer's own and 1 every process of the account. */
function processId(word = ""): number | undefined {
  return /^\d+$/.test(word) && Number(word) > 1 ? Number(word) : undefined;
}

/** Takes both streams of the wrapped command with that tag, and passes on only what the command itself printed. */
export function wrapperOutput(
  tag: string,
  onProcess: (process: CommandProcess) => void,
  onOutput: (chunk: Buffer, stream: "stdout" | "stderr") => void,
) {
  const firstLine = new Preamble(
    "\n",
    (chunk) => onOutput(chunk, "stdout"),
    (line) => {
      const [first, mark, third] = line.trim().split(" ");
      const pid = processId(first);
      if (pid) onProcess({ pid, group: mark === "g", watcher: processId(third), tag });
    },
  );
  const stdout = new Preamble(`${START_MARK}\n`, firstLine.write);
  const stderr = new Preamble(`${START_MARK}\n`, (chunk) => onOutput(chunk, "stderr"));
  const [out, err] = [new Ending(END_CODE + tag, stdout.write), new Ending(END_CODE + tag, stderr.write)];
  return {
    stdout: out.write,
    stderr: err.write,
    /** Whether all that the command itself printed has come. A server may lead its errors elsewhere. */
    isWhole: () => out.isReached && (err.isReached || stderr.unfinished !== undefined),
    /** Gives what was said in the script's place where that never ran, as for an account without a shell. */
    close(): string | undefined {
      for (const end of [out, err]) end.close();
      const talk = [stdout, stderr].map(({ unfinished = "" }) => unfinished.toString().trim());
      return stdout.unfinished && talk.filter(Boolean).join("\n");
    },
  };
}
