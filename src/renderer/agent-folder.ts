import type { DesktopSettings } from "../shared/settings-schemas";
import { useDesktopSettings } from "./streams";

/** The path of something in the agent folder, to show it. */
export function inAgentFolder({ dataFolder }: DesktopSettings, name: string): string {
  return [dataFolder.agent, name].join(window.tolvan.platform === "win32" ? "\\" : "/");
}

/** Only its name until the folder is known. */
export function useAgentFile(name: string): string {
  const desktop = useDesktopSettings();
  return desktop ? inAgentFolder(desktop, name) : name;
}
