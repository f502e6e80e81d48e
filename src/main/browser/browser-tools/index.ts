// The tools through which the agent drives its session's browser.
export { type BrowserToolsHost, registerBrowserTools } from "./tools";
