// The settings stream.
import type { DesktopSettings } from "../../../shared/settings-schemas";
import { Stream } from "../../base/streams";
import { dataFolder } from "../../frame/data-location";
import type { CliSettings } from "../../settings/cli-settings";
import type { Frame } from "../frame";

export function wireSettings({ shell, store, agentDir, data, language }: Frame, cliSettings: CliSettings) {
  // The stored settings come first, so later members win. `language` becomes the one in effect,
  // and the user's stored choice moves to `languageSetting`.
  function read(): DesktopSettings {
    const { panel } = store.state;
    return {
      ...store.settings,
      dataFolder: dataFolder(data.defaultFolder, { agent: agentDir, desktop: shell.dataFolder }),
      startAtLogin: shell.loginItem?.get() ?? null,
      panelWidth: panel?.widths["panel"] ?? null,
      devtoolsDock: { side: "right", width: null, height: null, ...panel?.devtools },
      language: language(),
      languageSetting: store.settings.language,
      density: cliSettings.outputPad() === 0 ? "compact" : "comfortable",
      mermaid: cliSettings.mermaid(),
    };
  }
  // A new follower gets a fresh `read()`. Nothing here watches the store or the CLI settings, so
  // `publish` has to be called after a change for pages that already follow.
  const stream = new Stream<DesktopSettings>("settings", null, read);
  return { stream, publish: () => stream.publish(read()) };
}
