export { Home, homeWorkspace } from "./Home";
