export { McpServers } from "./McpServers";
