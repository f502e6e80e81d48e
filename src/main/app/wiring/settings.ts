// The settings stream.
import type { DesktopSettings } from "../../../shared/settings";
import { Stream } from "../../base/streams";
import { dataFolder } from "../../frame/data-location";
import { desktopSettings } from "../../frame/desktop-settings";
import type { CliSettings } from "../../settings/cli-settings";
import type { Frame } from "../frame";

export function wireSettings({ shell, store, agentDir, defaultUserData, language }: Frame, cliSettings: CliSettings) {
  const read = () =>
    desktopSettings(store.state, {
      dataFolder: dataFolder(defaultUserData, { agent: agentDir, desktop: shell.dataFolder }),
      startAtLogin: shell.loginItem?.get() ?? null,
      language: language(),
      density: cliSettings.outputPad() === 0 ? "compact" : "comfortable",
      mermaid: cliSettings.mermaid(),
    });
  const stream = new Stream<DesktopSettings>("settings", null, read);
  return { stream, publish: () => stream.publish(read()) };
}
