export { CLASSIFIER_TIMEOUT_MS } from "./classifier";
export { ApprovalGate } from "./gate";
export { repositoryNamesPrograms } from "./repository-programs";
