export { logoPng } from "./logo-png";
