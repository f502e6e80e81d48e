// The whole application in this process, without a display, in a home folder of its own and with the scripted model
// server. Benchmarks use it too, so nothing here imports the test runner; tests take `openApp` of "./open-app".
import { execFile } from "node:child_process";
import { mkdirSync, mkdtempSync, realpathSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { promisify } from "node:util";
import { type ModelServer, type ScriptedModel, startModelServer } from "@tolvan-ai/ai/testing";
import { discardFolder } from "@tolvan-ai/base/testing/discard";
import type { AppWindow, Shell } from "desktop-shell";
import { driveShell, type PageDriver, type ShellDriver } from "desktop-shell/testing";
import { createAppShell, type StartOptions, startApp } from "../main/app";
import type { Response } from "../shared/channels";
import type { RequestAnswer, RequestName, RequestParams } from "../shared/ipc";
import type { SessionSnapshot } from "../shared/session";
import type { Language } from "../shared/strings";
import { homeEnvironment, replaceEnvironment, SET_UP } from "./home";
import { type Files, writeFiles } from "./write-files";

export const ROOT = join(import.meta.dirname, "..", "..");

export interface AppOptions extends Pick<StartOptions, "registerProviders" | "maker"> {
  /** True: as an installed app, not one that runs from its sources. */
  readonly installed?: boolean;
  /** True: without endless animations, and where it has no display in fewer processes and without a GPU. */
  readonly lean?: boolean;
  /** True: nobody has been through the first-run setup. */
  readonly firstRun?: boolean;
  /** False: a fresh machine, on which nobody has set the scripted provider up. */
  readonly provider?: boolean;
  /** In place of the scripted provider's usual two. */
  readonly models?: ScriptedModel[];
  /** Added to the agent's settings.json. */
  readonly settings?: Record<string, unknown>;
  /** Files of the home folder. */
  readonly files?: Files;
  /** With a DISPLAY, the windows open on it. */
  readonly environment?: NodeJS.ProcessEnv;
}

export interface Look {
  readonly theme?: "light" | "dark";
  readonly language?: Language;
}

interface Run {
  readonly shell: Shell;
  readonly driver: ShellDriver;
  readonly ended: Promise<number>;
  readonly pageErrors: () => Promise<string[]>;
}

/** A spinner has sixty frames a second drawn for nobody. What ends by itself, such as a fold, still moves. */
const HOLD_ENDLESS_ANIMATIONS = `addEventListener("animationstart", ({ target }) => {
  for (const one of target.getAnimations()) if (one.effect.getTiming().iterations === Infinity) one.pause();
})`;

/** Named by `npm test`, so that not every file of tests has to ask. */
const givenPages = process.env["TOLVAN_TEST_PAGES"];
let built = givenPages ? Promise.resolve(givenPages) : undefined;

/** The folder with the interface and the bridge as the sources stand now. */
function builtPages(): Promise<string> {
  built ??= promisify(execFile)(process.execPath, [join(ROOT, "scripts", "build-test-pages.js")]).then(({ stdout }) =>
    stdout.trim(),
  );
  return built;
}

async function run({ registerProviders, maker, installed = false, lean = false }: AppOptions): Promise<Run> {
  const pages = await builtPages();
  let end: (code: number) => void = () => {};
  const ended = new Promise<number>((resolve) => {
    end = resolve;
  });
  const shell = createAppShell({
    appFolder: ROOT,
    installed,
    pagesFolder: join(pages, "renderer"),
    arguments: [],
    display: process.env["DISPLAY"] ? "auto" : "none",
    lean: lean && !process.env["DISPLAY"],
    end,
  });
  const driver = driveShell(shell);
  const pageErrors = driver.collectErrors();
  await startApp(shell, { bridge: join(pages, "preload", "index.js"), registerProviders, maker });
  const [window] = shell.windows();
  if (!window) throw new Error(`The application ended with code ${await ended} before it had a window.`);
  await driver.page(window).waitFor("document.querySelector('#root [lang]') !== null", 60_000);
  if (lean) await driver.page(window).evaluate(HOLD_ENDLESS_ANIMATIONS);
  return { shell, driver, ended, pageErrors };
}

/** One at a time in a process: the application reads its folders from the environment. */
export class RunningApp {
  /** The calls of `request` that failed. */
  readonly refusals: { readonly name: RequestName; readonly message: string }[] = [];
  private readonly earlier: Run[] = [];

  private constructor(
    private current: Run,
    readonly home: string,
    readonly server: ModelServer,
    private readonly outerEnvironment: NodeJS.ProcessEnv,
    private readonly options: AppOptions,
  ) {}

  static async launch(options: AppOptions = {}): Promise<RunningApp> {
    const { provider = true, settings = {}, files = {}, environment, firstRun } = options;
    const home = realpathSync(mkdtempSync(join(tmpdir(), "tolvan-home-")));
    const server = await startModelServer(options.models && { models: options.models });
    if (provider) server.install(join(home, ".tolvan", "agent"), { settings });
    writeFiles(home, { ...(!firstRun && SET_UP), ...files });
    const outer = { ...process.env };
    replaceEnvironment({ ...homeEnvironment(home), ...environment });
    return new RunningApp(await run(options), home, server, outer, options);
  }

  get shell(): Shell {
    return this.current.shell;
  }

  get driver(): ShellDriver {
    return this.current.driver;
  }

  /** Settles with the exit code when the application has ended. */
  get ended(): Promise<number> {
    return this.current.ended;
  }

  get agentDir(): string {
    return join(this.home, ".tolvan", "agent");
  }

  /** The oldest open window. */
  get window(): AppWindow {
    const [window] = this.shell.windows();
    if (!window) throw new Error("No window is open.");
    return window;
  }

  get page(): PageDriver {
    return this.driver.page(this.window);
  }

  /** What the pages have logged or thrown since the launch, in closed windows and before a restart too. */
  async pageErrors(): Promise<string[]> {
    return (await Promise.all([...this.earlier, this.current].map((one) => one.pageErrors()))).flat();
  }

  /** Through the window's bridge, as the page would; an error answer fails with its message. */
  async request<Name extends RequestName>(name: Name, params: RequestParams<Name>): Promise<RequestAnswer<Name>> {
    const call = `tolvan.request(${JSON.stringify(name)}, ${JSON.stringify(params)})`;
    const response = await this.page.evaluate<Response<RequestAnswer<Name>>>(call);
    if (response.kind !== "error") return response.value;
    this.refusals.push({ name, message: response.message });
    throw new Error(response.message);
  }

  /** What a new subscriber of the stream would get now. */
  snapshot<Snapshot>(stream: string, key: string | null = null): Promise<Snapshot> {
    return this.page.evaluate(`(async () => {
      let snapshot;
      const stop = await tolvan.subscribe(${JSON.stringify(stream)}, ${JSON.stringify(key)}, (update) => { snapshot ??= update.snapshot; });
      stop();
      return snapshot;
    })()`);
  }

  session(sessionId: string): Promise<SessionSnapshot> {
    return this.snapshot("session", sessionId);
  }

  /** Makes the folder in the home folder and lists it as a project. */
  async addProject(files: Files = {}, name = "project"): Promise<{ workspaceId: string; folder: string }> {
    const folder = join(this.home, name);
    mkdirSync(folder, { recursive: true });
    writeFiles(folder, files);
    const look = { name: basename(folder), icon: basename(folder).charAt(0).toUpperCase(), color: "#7C5CFA" };
    return { workspaceId: (await this.request("workspace.create", { folder, ...look })).id, folder };
  }

  async createSession(workspaceId: string, tier: "default" | "auto" | "yolo" | null = null): Promise<string> {
    const start = { location: { kind: "local" }, model: null, approval: { tier, plan: false } } as const;
    return (await this.request("session.create", { workspaceId, ...start })).sessionId;
  }

  async setLook({ theme, language }: Look): Promise<void> {
    if (theme) {
      await this.request("settings.setDesktop", { change: { kind: "appearance", value: theme } });
      await this.page.waitFor(`matchMedia("(prefers-color-scheme: ${theme})").matches`);
    }
    if (language) {
      await this.request("settings.setDesktop", { change: { kind: "language", value: language } });
      await this.page.waitFor(`document.querySelector('#root [lang="${language}"]') !== null`);
    }
  }

  /** Saves "<name>.png" into the folder that TOLVAN_SCREENSHOTS names; does nothing without one. */
  async screenshot(name: string, page = this.page): Promise<void> {
    const folder = this.outerEnvironment["TOLVAN_SCREENSHOTS"];
    if (folder) await page.screenshot(join(folder, `${name}.png`));
  }

  /** One screenshot in each theme and language; ends in light English. */
  async screenshots(name: string, page = this.page): Promise<void> {
    if (!this.outerEnvironment["TOLVAN_SCREENSHOTS"]) return;
    for (const language of ["zh-CN", "en"] as const) {
      for (const theme of ["dark", "light"] as const) {
        await this.setLook({ theme, language });
        await this.screenshot(`${name}-${language}-${theme}`, page);
      }
    }
  }

  /** Quits as the user would, agreeing when asked whether running sessions may be stopped. */
  async quit(): Promise<void> {
    const { shell } = this;
    shell.dialogs.message = async () => 0;
    shell.quit();
    await this.ended;
  }

  /** Quits where it still runs, and starts again on the same home folder. */
  async restart(): Promise<void> {
    await this.quit();
    this.earlier.push(this.current);
    this.current = await run(this.options);
  }

  /** Ends all that was started, and keeps the home folder. */
  async stop(): Promise<void> {
    await this.quit();
    await this.server.close();
    replaceEnvironment(this.outerEnvironment);
  }

  async close(): Promise<void> {
    await this.stop();
    discardFolder(this.home);
  }
}
