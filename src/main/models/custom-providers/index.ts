// The providers that the user wrote into models.json, their keys, and what their endpoints offer.
export {
  type ProviderChange,
  removeCustomModel,
  removeCustomProvider,
  saveCustomModel,
  saveCustomProvider,
} from "./edits";
export { fetchEndpointModels, requireWebUrl } from "./endpoint";
export { editableFile, findProvider, holdsKey, readCustomProviders, requireProvider } from "./file";
