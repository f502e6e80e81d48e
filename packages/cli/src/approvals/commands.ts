// Reads shell commands just far enough to say which programs they start. What it is unsure of, it does not read at all.

interface SimpleCommand {
  readonly program: string;
  readonly args: readonly string[];
  /** The shell may put any file name in place of a word, also one that reads as an option. */
  readonly hasGlob: boolean;
}

/** Programs and keywords whose arguments are themselves a command, may hold one, or change what a later name starts. */
const WRAPPERS = new Set(
  `env sudo doas su xargs eval exec command builtin source . nohup nice time timeout watch setsid stdbuf trap alias
   export coproc sh bash zsh dash fish pwsh powershell cmd iex invoke-expression start-process if then else elif fi for
   foreach while until do done case esac select function declare typeset local readonly let read unset mapfile
   readarray hash enable noglob repeat`.split(/\s+/),
);

/**
 * Options with which a program does what its name does not tell: it starts another, or changes files. The shell runs
 * what stands in the index of a variable named by "-v".
 */
const SURPRISING_OPTIONS = new Map([
  ["find", /^-(exec|ok|delete|fprint|fls)/],
  ["rg", /^--(pre(=|$)|hostname-bin)/],
  ["printf", /^-v/],
  ["test", /^-v/],
]);

// Only what bash and PowerShell read alike: no expansions, no escapes outside quotes, no redirection to a file.
// Inside double quotes bash drops a backslash before another or before a line break, and digits before ">" are no word.
const TOKEN = new RegExp(
  [
    /[ \t]+/,
    /(?<joiner>&&|\|\||[;|\n])/,
    /(?<!\d)(?:[12]?>&[12]|[12]?>[ \t]*\/dev\/null)(?=[\s;|&]|$)/,
    /(?<word>(?:[\p{L}\p{N}_./:=+,%@^~*?-]|'[^'‘-‟]*'|"(?:[^"\\$`‘-‟]|\\[^"\\$`‘-‟\p{Cc}])*")+)/u,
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
  if (WRAPPERS.has(name) || args.includes(VERBATIM) || words.some((word) => TEXT_OF_LINES.test(word))) return undefined;
  const hasGlob = words.some((word) => /[*?]/.test(word.replace(QUOTED, "")));
  const surprising = SURPRISING_OPTIONS.get(name);
  if (surprising && (hasGlob || args.some((arg) => surprising.test(arg)))) return undefined;
  return { program, args, hasGlob };
}

/** None when any part of the command is not understood. */
export function simpleCommands(command: string): SimpleCommand[] {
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
  return commands.every((simple) => simple !== undefined) ? commands : [];
}

/** The program of each simple command; none when any part of the command is not understood. */
export function commandRoots(command: string): string[] {
  return [...new Set(simpleCommands(command).map((simple) => simple.program))];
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
export function runsGitElsewhere(command: string): boolean {
  const roots = commandRoots(command);
  return roots.includes("cd") && roots.includes("git");
}

export function isReadOnlyCommand(command: string): boolean {
  const commands = simpleCommands(command);
  return commands.length > 0 && commands.every(onlyReads) && !runsGitElsewhere(command);
}
