// The first-run setup, updates and problem reports. None of them reads a file or asks the network before it is needed.
import { proxiedFetch } from "@tolvan-ai/ai";
import { isOffline } from "@tolvan-ai/cli";
import type { UpdateClient } from "desktop-shell";
import type { NoUpdates } from "../../../shared/support";
import type { ModelCatalog } from "../../models/model-catalog";
import type { ModelSettings } from "../../models/model-settings";
import { needsOnboarding } from "../../support/onboarding";
import { ProblemReports } from "../../support/problem-reports";
import { Updater } from "../../support/updater";
import type { Frame } from "../frame";
import type { Sessions } from "./sessions";

/**
 * Six hours, 21,600,000 ms.
 */
const UPDATE_INTERVAL_MS = 6 * 60 * 60 * 1000;

interface Uses {
  readonly sessions: Sessions;
  readonly catalog: ModelCatalog;
  readonly modelSettings: ModelSettings;
}

export function wireSupport(frame: Frame, { sessions: { host }, catalog, modelSettings }: Uses) {
  const { shell, store, agentDir } = frame;
  // The source is chosen once, during wiring; going online later does not change it.
  const updater = new Updater(updateSource(frame, modelSettings));
  shell.on("about-to-quit", () => updater.stop());

  return {
    onboarding: wireOnboarding(frame, catalog),
    reports: new ProblemReports({ agentDir, app: shell.facts, host, runtime: catalog.runtime }),
    updater,
    // The setting is passed as a function, so the updater can ask for its current value instead of
    // keeping the one from the start.
    startUpdates: () => updater.startAutomatic(() => store.settings.autoUpdate, UPDATE_INTERVAL_MS),
  };
}

/**
 * Gives either a client or the reason why there is none. The first reason that applies wins: an
 * application that is not installed reports "unpackaged" even when it is offline.
 */
function updateSource({ shell, maker: { updates } }: Frame, modelSettings: ModelSettings): UpdateClient | NoUpdates {
  if (!shell.facts.installed) return "unpackaged";
  if (isOffline()) return "offline";
  const address = updates?.feeds[shell.facts.platform];
  if (!updates || !address) return "platform";
  return shell.updateClient({
    address,
    publicKey: updates.publicKey,
    // The proxy is looked up for each request, so a changed setting applies without a new client.
    fetch: (input, init) => proxiedFetch(modelSettings.requestSettings().proxy)(input, init),
  });
}

function wireOnboarding({ store, agentDir, windows }: Frame, catalog: ModelCatalog) {
  // A state that cannot be read is no new user's.
  const onboarded = store.opening.kind === "unread" || store.state.settings.onboarded;
  // Decided once per start and then kept in memory. `finish` clears it there before saving, so the
  // setup is over for this run even when the save fails.
  let due = needsOnboarding(agentDir, catalog.models().length > 0, onboarded);

  /** A state file that cannot be written must neither stop the start nor hold the user in the setup. */
  function remember(onboarded: boolean): void {
    // Spares a write when the state already says so.
    if (store.state.settings.onboarded === onboarded) return;
    try {
      store.update((state) => ({ ...state, settings: { ...state.settings, onboarded } }));
    } catch (error) {
      console.error("The setup's state was not saved", error);
    }
  }

  // Records the setup as unfinished, so that a later start reads `onboarded` as false until
  // `finish` has saved true.
  if (due) remember(false);
  return {
    due: () => due,
    finish(): void {
      due = false;
      remember(true);
      windows.sendToAll({ kind: "set-up" });
    },
  };
}
