// npm run build: sets up and builds what changed.
import { setUp } from "./lib/setup.js";
import { buildApp } from "./lib/targets.js";

setUp();
await buildApp();
