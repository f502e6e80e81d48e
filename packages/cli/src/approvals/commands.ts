// Reads shell commands just far enough to say which programs they start. What it is unsure of, it does not read at all.

interface SimpleCommand {
  readonly program: string;
  readonly args: readonly string[];
  /** The shell may put any file name in place of a word, also one that reads as an option. */
  readonly hasGlob: boolean;
}

/** Programs whose arguments are themselves a command, or may hold one. */
const WRAPPERS = `
  arch busybox caffeinate chroot chrt dbus-run-session doas env fakeroot flock i386 ionice linux32 linux64 nice nohup
  nsenter parallel pkexec prlimit runuser script setarch setpriv setsid ssh-agent stdbuf strace su sudo systemd-run
  taskset timeout toybox unbuffer unshare watch x86_64 xargs xvfb-run
  bash cmd csh dash fish ksh powershell pwsh sh tcsh zsh
  foreach-object icm iex ii invoke-command invoke-expression invoke-item saps start start-process`;

/**
 * What bash, zsh and fish do themselves. Nearly all of it runs, assigns or evaluates what it is given, or changes what a
 * later name starts: for zsh each number is arithmetic, and "shift 'path[$(rm x)]'" runs "rm". Those left out do not.
 */
const SHELL_WORDS = `
  - . _ abbr alias and argparse autoload begin bg bind bindkey block break breakpoint builtin bye caller case command
  commandline compadd comparguments compcall compctl compdescribe compfiles compgen compgroups complete compopt compquote
  compset comptags comptry compvalues contains continue coproc count declare dirs disable disown do done echotc echoti
  elif else emit emulate enable end esac eval exec export fc fg fi float for foreach function functions getln getopts hash
  help history if in integer jobs let limit local log logout mapfile math nocorrect noglob not or path popd print private
  pushd pushln r random read readarray readonly rehash repeat return sched select set_color setopt shift shopt source
  status string suspend switch then time times trap ttyctl typeset ulimit umask unalias unfunction unhash unlimit unset
  unsetopt until vared wait while zcompile zformat zle zmodload zparseopts zregexparse zstyle`;

const NOT_UNDERSTOOD = new Set(`${WRAPPERS} ${SHELL_WORDS}`.trim().split(/\s+/));

/** Arguments with which a program does what its name does not tell: it starts another, or changes files. */
const SURPRISING_ARGUMENTS = new Map([
  ["exit", /\D/],
  ["printf", /^-v|\[/],
  ["set", /^(?!-[eux]+o?$|pipefail$)/],
  ["test", /^-[tv]|\[/],
  ["find", /^-(exec|ok|delete|fprint|fls)/],
  ["fd", /^(-[^-]*x|--exec)/i],
  ["rg", /^--(pre(=|$)|hostname-bin)/],
  ["sort", /^(-[^-]*o|--(co|o))/],
  ["uniq", /^[^-]/],
  ["awk", /^-(?![Fv])|^(?!-F).*(system|[|>@])/s],
  ["sed", /^-(?![nErsuz]+$)/],
  ["split", /^--f/],
  ["rsync", /^-\w*e|^--rs/],
  ["ssh", /^-\w*[FI]/],
  ["scp", /^-\w*[DFS]/],
  ["sftp", /^-\w*[DFS]/],
  // Without a dash, only a word of letters can hold options.
  ["tar", /^-\w*[FI]|^[a-zA-Z]*[FI][a-zA-Z]*$|^--(?:ch|in|ne|rs|to|us)/],
]);
/** Those settings behind "-o" that name a program or a library. Agents often set others, such as "ConnectTimeout". */
const SSH_PROGRAM =
  /^\W*(?:\w*o)?\W*(?:(?:proxy|local|knownhosts)command|pkcs11provider|smartcarddevice|securitykeyprovider|xauthlocation)/i;
/** Of sed's scripts, which can run commands and write files, only those like "10,20p" and "s/a/b/g" are understood. */
const PLAIN_SED = /^(?:[\d$]+(?:,[\d$]+)?[pdq]|s([/|,#])(?:(?!\1).)*\1(?:(?!\1).)*\1[gp\d]*)$/;

// Only what bash and PowerShell read alike: no expansions, no escapes outside quotes, no redirection to a file.
// Inside double quotes bash drops a backslash before another or before a line break, and digits before ">" are no word.
const TOKEN = new RegExp(
  [
    /[ \t]+/,
    /(?<joiner>&&|\|\||[;|\n])/,
    /(?<!\d)(?:[12]?>&[12]|[12]?>[ \t]*\/dev\/null)(?=[\s;|&]|$)/,
    /(?<word>(?:[\p{L}\p{N}_./:=+,%@^~*?-]|'[^'‘-‟]*(?<!\\)'|"(?:[^"\\$`‘-‟]|\\[^"\\$`‘-‟\p{Cc}])*")+)/u,
  ]
    .map((pattern) => pattern.source)
    .join("|"),
  "uy",
);
/** A million small commands would hold up everything. */
const MAX_LENGTH = 30_000;
const QUOTED = /'([^']*)'|"([^"]*)"/g;
/** In PowerShell a text that begins so ends only at a line that begins with the same two signs turned round. */
const TEXT_OF_LINES = /@['"]\s/;
/** After this word PowerShell heeds no quotes until the line ends. */
const VERBATIM = "--%";

function simpleCommand(words: readonly string[]): SimpleCommand | undefined {
  const [program = "", ...args] = words.map((word) => word.replace(QUOTED, "$1$2"));
  if (program !== words[0] || !/^[\w./+-]+$/.test(program)) return undefined;
  const name = program.replace(/^.*\/|\.exe$/gi, "").toLowerCase();
  if (NOT_UNDERSTOOD.has(name) || args.includes(VERBATIM) || words.some((word) => TEXT_OF_LINES.test(word)))
    return undefined;
  const hasGlob = words.some((word) => /[*?]/.test(word.replace(QUOTED, "")));
  const surprising = SURPRISING_ARGUMENTS.get(name);
  if (surprising && (hasGlob || args.some((arg) => surprising.test(arg)))) return undefined;
  if (["ssh", "scp", "sftp"].includes(name) && args.some((arg) => SSH_PROGRAM.test(arg))) return undefined;
  if (name === "sed" && !PLAIN_SED.test(args.find((arg) => !arg.startsWith("-")) ?? "")) return undefined;
  return { program, args, hasGlob };
}

/** Models like to name the folder in which a command runs anyway. That leads nowhere else. */
function withoutIdleMoves(commands: SimpleCommand[], folder: string): SimpleCommand[] {
  const isHere = (path = "") => path.replace(/(?<=.)\/$/, "") === folder && !/[*?]/.test(path);
  const [first, ...others] = commands;
  const isIdle = first?.program === "cd" && first.args.length === 1 && isHere(first.args[0]);
  return (isIdle && others.length > 0 ? others : commands).map((simple) => {
    const { program, args } = simple;
    return program === "git" && args[0] === "-C" && isHere(args[1]) ? { ...simple, args: args.slice(2) } : simple;
  });
}

/** None when any part of the command is not understood. `folder` is where it runs, as the command would name it. */
export function simpleCommands(command: string, folder = ""): SimpleCommand[] {
  if (command.length > MAX_LENGTH) return [];
  const groups: string[][] = [[]];
  const token = new RegExp(TOKEN);
  while (token.lastIndex < command.length) {
    const found = token.exec(command)?.groups;
    if (!found) return [];
    if (found["joiner"]) groups.push([]);
    if (found["word"]) groups.at(-1)?.push(found["word"]);
  }
  const commands = groups.filter((words) => words.length > 0).map(simpleCommand);
  return commands.every((simple) => simple !== undefined) ? withoutIdleMoves(commands, folder) : [];
}

/** What git does itself. Any other word may be an alias of the repository's, and that may be any command. */
const OWN_GIT = new Set(
  `add am apply blame branch cat-file check-ignore checkout cherry-pick clean commit describe diff fetch for-each-ref grep
  log ls-files ls-remote ls-tree merge merge-base mv pull push rebase reflog remote reset restore rev-list rev-parse revert
  rm shortlog show stash status switch tag worktree`.split(/\s+/),
);

/** Options with which git starts the program that they name. It takes any unambiguous start of the long ones. */
const STARTING_OPTIONS = ["--exec", "--open-files-in-pager", "--receive-pack", "--upload-pack"];
const STARTING_LETTERS = new Map([
  ["grep", /^-\w*O/],
  ["rebase", /^-\w*x/],
]);

/** Whether the words name another program to start than the first of them. */
function startsAnother({ program, args: [verb = "", ...args] }: SimpleCommand): boolean {
  if (!/(?:^|\/)git(?:\.exe)?$/i.test(program)) return false;
  const isNaming = (arg: string) =>
    STARTING_LETTERS.get(verb)?.test(arg) ||
    (/^--./.test(arg) && STARTING_OPTIONS.some((option) => option.startsWith(arg.replace(/=.*/s, ""))));
  return !OWN_GIT.has(verb) || args.some(isNaming);
}

/**
 * The program of each simple command, for an "always" that covers all that it does. None when any part of the command is
 * not understood, or starts a program that the list would not name.
 */
export function commandRoots(command: string, folder?: string): string[] {
  const commands = simpleCommands(command, folder);
  const programs = commands.map(({ program }) => program);
  // From another folder, "./run" is another program.
  const isElsewhere = programs.includes("cd") && programs.some((program) => /^[^/]+\//.test(program));
  return isElsewhere || runsGitElsewhere(command, folder) || commands.some(startsAnother) ? [] : [...new Set(programs)];
}

const ALWAYS_READING = new Set(
  "basename cat cd cmp cut df diff dirname du echo find grep head ls nl pwd realpath rg stat tail tr true uname wc which whoami".split(
    " ",
  ),
);
const READING_GIT = new Set(["status", "log", "diff", "show", "blame", "rev-parse", "ls-files"]);
/** Options that write or start other programs. Git takes any unambiguous start of an option's name. */
const UNSAFE_GIT_OPTION = /^--(ou|ext|textc)/;

/** Windows connects to the host that such a path names. PowerShell also takes lists, "-Path:x" and "FileSystem::x". */
const PATH_WITH_HOST = /(?:^(?:-\w+)?|[=,]|(?<!https?):)[\\/]{2}[^\\/\s]/;

function onlyReads({ program, args, hasGlob }: SimpleCommand): boolean {
  if (args.some((arg) => PATH_WITH_HOST.test(arg))) return false;
  if (ALWAYS_READING.has(program)) return true;
  if (program !== "git" || hasGlob || args.some((arg) => UNSAFE_GIT_OPTION.test(arg))) return false;
  return READING_GIT.has(args[0] ?? "");
}

/**
 * Whether git would run outside the project. A repository's configuration can make "git status" run anything, and only
 * the project's own is the user's.
 */
export function runsGitElsewhere(command: string, folder?: string): boolean {
  const commands = simpleCommands(command, folder);
  const changesFolder = commands.some(({ program }) => program === "cd");
  return commands.some(
    ({ program, args }) => program === "git" && (changesFolder || args.some((arg) => /^(-C|--git-dir)/.test(arg))),
  );
}

export function isReadOnlyCommand(command: string, folder?: string): boolean {
  const commands = simpleCommands(command, folder);
  return commands.length > 0 && commands.every(onlyReads) && !runsGitElsewhere(command, folder);
}
