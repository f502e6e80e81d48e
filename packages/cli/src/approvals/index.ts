export { CLASSIFIER_TIMEOUT_MS } from "./classifier";
export { type Allowances, ApprovalGate } from "./gate";
export { type RepositoryHost, repositoryNamesPrograms } from "./repository-programs";
