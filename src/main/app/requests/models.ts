// The requests about models, their defaults, sign-ins and custom providers.

import type { RequestHandlers } from "../../frame/requests";
import { refreshCatalogs } from "../../models/model-catalog";
import type { Services } from "../wiring";

/**
 * Answers requests that list models, change their defaults and manage the providers behind them.
 * Listing and refreshing work either on one session's own models or, with a null session id, on
 * the shared catalog. Changes go to the settings or the catalog first, and then a notice from
 * `services.models` tells the rest of the app about them.
 */
export function modelHandlers(services: Services) {
  const { catalog } = services;
  const { host } = services.sessions;
  return {
    "models.list": ({ sessionId }) => (sessionId === null ? catalog.models() : host.session(sessionId).model.models()),
    "models.refresh": async ({ sessionId }) => {
      // This runs for both branches, and it ends before any catalog is refreshed.
      await services.models.findLocalModels();
      // With a session id only that session's model runtime is refreshed, and the app-wide notice
      // below is skipped.
      if (sessionId !== null) return refreshCatalogs(host.session(sessionId).agent.modelRuntime);
      const refresh = await refreshCatalogs(catalog.runtime);
      // The result is held back until the notice is done, so the caller gets its answer after the
      // rest of the app has been told.
      await services.models.modelsChanged();
      return refresh;
    },
    "models.reload": async () => {
      // The three steps run one after another, and a failure in one rejects the request and leaves
      // the later ones undone.
      await host.syncModels();
      await catalog.reload();
      await services.models.findLocalModels();
    },
  } satisfies RequestHandlers;
}

/**
 * Handlers here write through `modelSettings` first. What follows a write runs only when it
 * succeeded, so a failed save is not announced and does not reach a session.
 */
export function modelDefaultsHandlers(services: Services) {
  const { catalog, modelSettings } = services;
  const { settingsChanged } = services.models;
  const { host } = services.sessions;
  return {
    "models.setDefault": ({ model }) => modelSettings.setDefaultModel(model).then(settingsChanged),
    "models.setThinking": async ({ model, level, sessionId }) => {
      await modelSettings.setModelThinking(model, level);
      await settingsChanged();
      // The saved level is a default; this also applies it to the session the request came with.
      // With a null session id only the default changes.
      if (sessionId !== null) host.session(sessionId).model.applyThinking(model, level);
    },
    "models.clearThinking": ({ model }) => modelSettings.clearModelThinking(model).then(settingsChanged),
    "settings.setDefaultThinking": ({ level }) => modelSettings.setDefaultThinking(level).then(settingsChanged),
    "settings.setCacheWarming": async ({ mode }) => {
      await modelSettings.setCacheWarming(mode);
      // The host reloads its settings only after the mode is saved, since before that it would
      // read the old one. The mode is then also handed to the host directly, and the catalog is
      // updated last.
      await host.reloadSettings();
      host.setCacheWarming(mode);
      await catalog.update();
    },
    "settings.hideExtraUsageWarning": () => modelSettings.hideExtraUsageWarning().then(settingsChanged),
  } satisfies RequestHandlers;
}

export function providerHandlers(services: Services) {
  const { catalog } = services;
  const { signIns, modelsChanged } = services.models;
  // `modelsChanged` takes an optional list of provider ids, as the sign-out shows. The wrapper
  // drops the value that `then` passes on, which would otherwise arrive as that list.
  const changed = () => modelsChanged();
  return {
    "auth.signIn": ({ providerId, method }, window) => ({ signInId: signIns.start(providerId, method, window) }),
    "auth.answer": ({ signInId, fieldId, value }) => signIns.answer(signInId, fieldId, value),
    "auth.end": ({ signInId }) => signIns.end(signInId),
    "auth.signOut": ({ providerId }) => catalog.signOut(providerId).then(() => modelsChanged([providerId])),

    // Also after a failure: the entry is written before the key is stored, and the key removed before the entry.
    "providers.saveCustom": ({ apiKey, ...entry }) => catalog.saveCustom(entry, apiKey).finally(changed),
    "providers.removeCustom": ({ id }) => catalog.removeCustom(id).finally(changed),
    "providers.saveCustomModel": ({ providerId, originalId, model }) =>
      catalog.saveCustomModel(providerId, originalId, model).then(changed),
    "providers.removeCustomModel": ({ providerId, modelId }) =>
      catalog.removeCustomModel(providerId, modelId).then(changed),
    "providers.fetchModels": ({ id, api, baseUrl, apiKey }) => catalog.fetchModels(id, api, baseUrl, apiKey),
  } satisfies RequestHandlers;
}
