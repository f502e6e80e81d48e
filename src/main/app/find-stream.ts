// Every stream that a page can follow, by its name and key.
import { itemOf } from "../../shared/channels";
import type { FoundStream } from "./channels";
import type { Services } from "./wiring";

export function findStream(services: Services, name: unknown, key: unknown, pageId: number): FoundStream | undefined {
  const { windows, host } = services;
  const session = typeof key === "string" ? host.find(key) : undefined;
  const item = itemOf(key);
  const owner = item && host.find(item.sessionId);

  switch (name) {
    case "window":
      return windows.streamsOf(pageId)?.state;
    case "commands":
      return windows.streamsOf(pageId)?.commands.stream;
    case "workspaces":
      return services.directory.stream;
    case "settings":
      return services.settingsStream;
    case "models":
      return services.catalog.stream;
    case "signIn":
      return typeof key === "string" ? services.signIns.stream(key) : undefined;
    case "session":
      return session?.stream;
    case "side":
      return session?.conversation.sideTask().stream;
    case "files":
      return session?.files.stream;
    case "subagent":
      return item && owner?.subagents.stream(item.id);
    case "output":
      return item && owner?.conversation.outputStream(item.id);
    case "terminal":
      return item && owner?.panel.terminalStream(item.id);
    default:
      return undefined;
  }
}
