export { ExtensionsPage } from "./ExtensionsPage";
