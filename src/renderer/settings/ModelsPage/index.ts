export { CustomProviderForm } from "./CustomProviderForm";
export { ModelsPage } from "./ModelsPage";
