export { PermissionsPage } from "./PermissionsPage";
