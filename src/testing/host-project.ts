// A session host with a project folder, and windows that follow its sessions.
import type { InstallOptions, Reply } from "@tolvan-ai/ai/testing";
import { builtInExtensions, type ExtensionFactory, textResult } from "@tolvan-ai/cli";
import { expect, vi } from "vitest";
import type { HostedSession, SessionHostOptions } from "../main/session/session-host";
import { allItems, applySessionEvent, type SessionSnapshot } from "../shared/session";
import type { TranscriptItem } from "../shared/transcript";
import { tempFolder } from "./folders";
import { stubEnv } from "./git";
import { startHost } from "./host";
import { followStream } from "./stream-follower";

export const WORKSPACE = "w1";
export const PIXEL = {
  mimeType: "image/png",
  data: "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==",
} as const;

interface HostSetup {
  readonly files?: Readonly<Record<string, string>>;
  readonly settings?: InstallOptions["settings"];
  /** Loaded after the built-in ones. */
  readonly extension?: ExtensionFactory;
  readonly options?: Partial<SessionHostOptions>;
}

export function itemsOf<Kind extends TranscriptItem["kind"]>({ items }: Pick<SessionSnapshot, "items">, kind: Kind) {
  return allItems(items).filter((item): item is Extract<TranscriptItem, { kind: Kind }> => item.kind === kind);
}

export function textsOf(snapshot: Pick<SessionSnapshot, "items">, kind: "user" | "text" | "notice"): string[] {
  return itemsOf(snapshot, kind).map(({ text }) => text);
}

/** The tool that writes designs, as far as a session's record of them needs it. */
export const designWriter: ExtensionFactory = (api) =>
  api.registerTool({
    name: "design_write",
    label: "Write design",
    description: "Records a design.",
    parameters: { type: "object" },
    execute: async () => textResult(""),
  });

export async function hostProject({ files, settings, extension, options }: HostSetup = {}) {
  const folder = tempFolder(files);
  // Terminal tabs must not read the profile of whoever runs the tests.
  stubEnv("SHELL", "/bin/sh");
  const told = { onMoved: vi.fn(), onClosed: vi.fn(), onUnseenRun: vi.fn(), onDecision: vi.fn(), onRunEnd: vi.fn() };
  const extensionFactories = [...builtInExtensions, ...(extension ? [{ name: "test", factory: extension }] : [])];
  const { host, server, agentDir } = await startHost({ extensionFactories, ...told, ...options }, settings);

  /** A window on the session, and the ways to talk in it. */
  function watch(session: HostedSession) {
    const window = followStream(session.stream, applySessionEvent);
    const runsEnded = () => window.events.filter((event) => event.kind === "run" && !event.running).length;
    /** Settles when the next run has ended. The window must then hold what the main process holds. */
    async function runEnd() {
      const before = runsEnded();
      await window.until(() => runsEnded() > before);
      await session.agent.waitForIdle();
      expect(window.snapshot).toEqual(session.snapshot);
      return window.snapshot;
    }
    function say(text: string, ...replies: Reply[]) {
      server.reply(...replies);
      const end = runEnd();
      session.queue.prompt(text);
      return end;
    }
    return { session, window, runEnd, say };
  }

  return {
    host,
    server,
    agentDir,
    folder,
    told,
    watch,
    create: async () => watch(host.session(await host.create(WORKSPACE, folder))),
    async reopen({ id, agent }: HostedSession) {
      await host.close(id);
      return watch(host.session(await host.open(agent.sessionFile ?? "", WORKSPACE)));
    },
  };
}
