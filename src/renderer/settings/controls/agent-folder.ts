import type { DesktopSettings } from "../../../shared/settings";

/** The path of something in the agent folder, to show it. */
export function inAgentFolder({ dataFolder }: DesktopSettings, name: string): string {
  return [dataFolder.agent, name].join(window.tolvan.platform === "win32" ? "\\" : "/");
}
