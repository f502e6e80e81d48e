// The MCP project's own reference server.
import { createRequire } from "node:module";

const script = createRequire(import.meta.url).resolve("@modelcontextprotocol/server-everything/dist/index.js");

/** As an entry of mcp.json. With "streamableHttp" in place of "stdio" it listens at the port or socket in PORT. */
export const EVERYTHING = { command: process.execPath, args: [script, "stdio"] };
