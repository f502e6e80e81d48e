// The one place where services meet: every link between two of them is a callback written in this folder.
import { findTrustRequiringProjectResources } from "@tolvan-ai/cli";
import { FileIndex } from "../../file-index";
import { GitService } from "../../git-service";
import { runTool } from "../../tool-runner";
import type { Frame } from "../frame";
import { wireDesktop } from "./desktop";
import { wireEditor } from "./editor";
import { wirePlaces } from "./places";
import { wireSessions } from "./sessions";
import { wireSettings } from "./settings";

/** What the request handlers reach. */
export type Services = Awaited<ReturnType<typeof wire>>;

export async function wire(frame: Frame) {
  const engines = { fileIndex: new FileIndex(), runTool, git: new GitService(runTool) };
  const trusted = (folder: string) => findTrustRequiringProjectResources(folder).length === 0;
  const sessions = wireSessions(frame, {
    ...engines,
    trusted,
    onChange: () => desktop.refreshTray(),
    notify: (sessionId, titleKey) => desktop.notify(sessionId, titleKey),
  });
  const desktop: ReturnType<typeof wireDesktop> = wireDesktop(frame, sessions.host);
  const places = wirePlaces(frame, { ...engines, ...sessions });
  return {
    ...frame,
    ...engines,
    ...sessions,
    ...desktop,
    ...places,
    ...wireEditor(frame, { ...places, trusted }),
    ...wireSettings(frame),
  };
}
