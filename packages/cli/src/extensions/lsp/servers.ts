// A session's language servers. Each starts with the first question for it, and again after a crash.
import { extname, resolve } from "node:path";
import { TaskQueue } from "@tolvan-ai/base";
import type { ExtensionContext } from "../../api/extension-context";
import { resolveToolPath, ripgrep } from "../../tools";
import { readServers, type ServerConfig } from "./config";
import { type FileTimes, readFileTimes } from "./files";
import { type Asking, askFile, askProject, type Question, readSource } from "./questions";
import { LanguageServer } from "./server";

const serves = ({ extensions }: ServerConfig, path: string) => extensions.includes(extname(path).toLowerCase());

/** A file of the server's that holds the name, and so lies in a project that knows it. */
async function fileWith(name: string, config: ServerConfig, { root, signal }: Omit<Asking, "server">) {
  const options = ["--files-with-matches", "--null", "--fixed-strings", "--ignore-case", `--regexp=${name}`];
  for await (const path of ripgrep({ options, folder: root, target: ".", separator: "\0", signal })) {
    if (serves(config, path)) return resolve(root, path);
  }
  return undefined;
}

export class LanguageServers {
  /** By name. `launch` is its folder and its entry: when either changes, a new one takes its place. */
  private readonly running = new Map<string, { server: LanguageServer; launch: string }>();
  /** Two questions at once would close each other's file. */
  private readonly questions = new TaskQueue();
  private hasEnded = false;

  ask(question: Question & { filePath?: string }, signal: AbortSignal, ctx: ExtensionContext): Promise<string> {
    const root = ctx.cwd;
    return this.questions.run(async () => {
      const { operation, filePath, query } = question;
      // The session's own file, which is the one that the user has trusted, also where the tools work in a worktree.
      const configs = await readServers(ctx.sessionManager.getCwd());
      const files = await readFileTimes(
        root,
        configs.flatMap(({ extensions }) => extensions),
        signal,
      );
      const ready = (config: ServerConfig) => this.ready(config, files, { root, signal }, ctx);
      if (filePath) {
        const config = configs.find((each) => serves(each, filePath));
        if (!config) throw new Error(`.lsp.json names no server for ${filePath}.`);
        return askFile(await readSource(resolveToolPath(filePath, root)), question, await ready(config));
      }
      if (operation === "diagnostics" || !query) throw new Error("Give filePath, or a symbol's name as query.");
      const answers: string[] = [];
      for (const config of configs) {
        const sample = await fileWith(query, config, { root, signal });
        if (sample) answers.push(await askProject(await readSource(sample), question, await ready(config)));
      }
      return answers.filter(Boolean).join("\n");
    });
  }

  async end(): Promise<void> {
    this.hasEnded = true;
    await Promise.all([...this.running.values()].map(({ server }) => server.end()));
  }

  private async ready(
    config: ServerConfig,
    files: FileTimes,
    { root, signal }: Omit<Asking, "server">,
    { sessionManager, settingsManager }: ExtensionContext,
  ): Promise<Asking> {
    signal.throwIfAborted();
    if (this.hasEnded) throw new Error("The session's language servers were stopped.");
    const launch = JSON.stringify([root, config]);
    let held = this.running.get(config.name);
    if (held?.launch !== launch || held.server.isGone) {
      void held?.server.end();
      const place = { project: sessionManager.getCwd(), proxy: settingsManager.getRequestSettings().proxy };
      held = { server: new LanguageServer(config, root, place), launch };
      this.running.set(config.name, held);
    }
    await held.server.catchUp(files, signal);
    return { server: held.server, root, signal };
  }
}
