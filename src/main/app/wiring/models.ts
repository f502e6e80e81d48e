// Sign-ins, and how a change of settings or credentials reaches the open sessions and the catalog.
import { lookForLlamaServer } from "@tolvan-ai/cli";
import type { CatalogRefresh } from "../../../shared/models";
import type { ModelCatalog } from "../../models/model-catalog";
import type { ModelSettings } from "../../models/model-settings";
import { SignIns } from "../../models/sign-in";
import type { Frame } from "../frame";
import type { Sessions } from "./sessions";

interface ModelLinks {
  readonly sessions: Sessions;
  readonly catalog: ModelCatalog;
  readonly modelSettings: ModelSettings;
}

export function wireModels({ system, agentDir, t }: Frame, { sessions: { host }, catalog, modelSettings }: ModelLinks) {
  async function settingsChanged(): Promise<void> {
    await host.reloadSettings();
    await catalog.update();
  }

  /** Credentials or models.json changed: for the named providers, or for any. */
  async function modelsChanged(providers?: string[]): Promise<void> {
    await host.syncModels(providers);
    await catalog.update();
  }

  /** Whenever the user is about to see the models, since a local server comes and goes. */
  async function findLocalModels(): Promise<void> {
    await catalog.setLocalProvider(await lookForLlamaServer(agentDir));
  }
  findLocalModels().catch((error: unknown) => console.error("Looking for a local model server failed", error));

  catalog
    .listEmptyProviders()
    .then((listed) => (listed.length > 0 ? modelsChanged(listed) : undefined))
    .catch((error: unknown) => console.error("Reading the first model lists failed", error));

  const signIns = new SignIns({
    runtime: catalog.runtime,
    t,
    deviceId: () => modelSettings.deviceId(),
    openUrl: system.openIfWeb,
    async finish(providerId) {
      const failed: CatalogRefresh = { kind: "failed", providers: [providerId] };
      const refresh = await catalog.refreshProvider(providerId).catch(() => failed);
      await modelsChanged([providerId]);
      return catalog.outcome(providerId, refresh);
    },
  });

  return { signIns, settingsChanged, modelsChanged, findLocalModels };
}
