// A session's language servers. Each starts with the first question for it, and again after a crash.
import { extname, resolve } from "node:path";
import { TaskQueue } from "@tolvan-ai/base";
import type { ExtensionContext } from "../../api/extension-context";
import { resolveToolPath, ripgrep } from "../../tools";
import { readServers, type ServerConfig } from "./config";
import { readFileTimes } from "./files";
import { askFile, askProject, type Question, readSource } from "./questions";
import { LanguageServer } from "./server";

const serves = ({ extensions }: ServerConfig, path: string) => extensions.includes(extname(path).toLowerCase());

export interface ProjectQuestion extends Question {
  readonly filePath?: string | undefined;
}

/** A file of the server's that holds the name, and so lies in a project that knows it. */
async function fileWith(name: string, config: ServerConfig, root: string, signal: AbortSignal) {
  const options = ["--files-with-matches", "--null", "--fixed-strings", "--ignore-case", `--regexp=${name}`];
  for await (const path of ripgrep({ options, folder: root, target: ".", separator: "\0", signal })) {
    if (serves(config, path)) return resolve(root, path);
  }
  return undefined;
}

/** The servers that answer the question, each with the file to open for it. */
async function addressees(
  { operation, filePath, query }: ProjectQuestion,
  configs: readonly ServerConfig[],
  root: string,
  signal: AbortSignal,
): Promise<{ config: ServerConfig; path: string }[]> {
  if (filePath) {
    const config = configs.find((each) => serves(each, filePath));
    if (!config) throw new Error(`.lsp.json names no server for ${filePath}.`);
    return [{ config, path: resolveToolPath(filePath, root) }];
  }
  if (operation === "diagnostics" || !query) throw new Error("Give filePath, or a symbol's name as query.");
  const found = [];
  for (const config of configs) {
    const path = await fileWith(query, config, root, signal);
    if (path) found.push({ config, path });
  }
  return found;
}

/** The session's own file, which is the one that the user has trusted, also where the tools work in a worktree. */
const configsOf = ({ sessionManager }: ExtensionContext) => readServers(sessionManager.getCwd());

const launchOf = (config: ServerConfig, root: string) => JSON.stringify([root, config]);

export class LanguageServers {
  /** By name. `launch` is its folder and its entry: when either changes, a new one takes its place. */
  private readonly running = new Map<string, { server: LanguageServer; launch: string }>();
  /** Two questions at once would close each other's file. */
  private readonly questions = new TaskQueue();
  private hasEnded = false;

  /** Those that the question would start. */
  async toStart(question: ProjectQuestion, ctx: ExtensionContext): Promise<ServerConfig[]> {
    const { cwd, signal = new AbortController().signal } = ctx;
    const configs = await configsOf(ctx);
    // The search for a name may go through the whole project, and the question itself repeats it.
    if (configs.every((config) => this.runningServer(config, cwd))) return [];
    const found = await addressees(question, configs, cwd, signal);
    return found.map(({ config }) => config).filter((config) => !this.runningServer(config, cwd));
  }

  /** Starts only those `allowed`. */
  ask(
    question: ProjectQuestion,
    allowed: readonly ServerConfig[],
    signal: AbortSignal,
    ctx: ExtensionContext,
  ): Promise<string> {
    const root = ctx.cwd;
    return this.questions.run(async () => {
      const configs = await configsOf(ctx);
      const extensions = configs.flatMap((config) => config.extensions);
      const files = await readFileTimes(root, extensions, signal);
      const answers: string[] = [];
      for (const { config, path } of await addressees(question, configs, root, signal)) {
        signal.throwIfAborted();
        const server = this.runningServer(config, root) ?? this.start(config, allowed, ctx);
        await server.catchUp(files, signal);
        const askIt = question.filePath ? askFile : askProject;
        answers.push(await askIt(await readSource(path), question, { server, root, signal }));
      }
      return answers.filter(Boolean).join("\n");
    });
  }

  async end(): Promise<void> {
    this.hasEnded = true;
    await Promise.all([...this.running.values()].map(({ server }) => server.end()));
  }

  private runningServer(config: ServerConfig, root: string): LanguageServer | undefined {
    const held = this.running.get(config.name);
    return held?.launch === launchOf(config, root) && !held.server.isGone ? held.server : undefined;
  }

  private start(
    config: ServerConfig,
    allowed: readonly ServerConfig[],
    { cwd, sessionManager, settingsManager }: ExtensionContext,
  ): LanguageServer {
    if (this.hasEnded) throw new Error("The session's language servers were stopped.");
    const launch = launchOf(config, cwd);
    if (!allowed.some((each) => launchOf(each, cwd) === launch))
      throw new Error(`The language server "${config.name}" must be started first. Ask again.`);
    void this.running.get(config.name)?.server.end();
    const place = { project: sessionManager.getCwd(), proxy: settingsManager.getRequestSettings().proxy };
    const server = new LanguageServer(config, cwd, place);
    this.running.set(config.name, { server, launch });
    return server;
  }
}
