export { ApprovalGate } from "./gate";
