import type { Model } from "./types";

interface KnownModels {
  getModels(): Model[];
  getModel(provider: string, id: string): Model | undefined;
}

/** The model for side requests: "provider/id", or an id that only one provider has; else the session's own. */
export function resolveFastModel<Current extends Model | undefined>(
  settings: { readonly fastModel?: string | undefined },
  runtime: KnownModels,
  current: Current,
): Model | Current {
  const name = settings.fastModel?.trim();
  if (!name) return current;
  const slash = name.indexOf("/");
  const named = slash > 0 && runtime.getModel(name.slice(0, slash), name.slice(slash + 1));
  if (named) return named;
  // Routers and local servers have slashes in their ids.
  const [only, second] = runtime.getModels().filter(({ id }) => id === name);
  return only && !second ? only : current;
}
