import { createRoot } from "react-dom/client";
import { App } from "./App";
import { request } from "./request";
import { keepDrafts, windowKind } from "./shell";
import { followAhead } from "./streams";
import "./styles/index.css";
import { keepTypingTogether } from "./undo";

/** A page that is busy or hidden may go long without an idle moment. */
const HAN_FONT_LATEST_MS = 200;

/** Its rules outweigh all other styles of a first window, so an English one takes them in once it has been drawn. */
function loadHanFont(): Promise<unknown> {
  return import("./styles/han.css").catch(console.error);
}

async function start(): Promise<void> {
  const root = document.getElementById("root");
  if (!root) throw new Error("index.html has no #root element.");
  const route = windowKind(location.hash);
  // Asked for ahead of the app's facts, the snapshots are there for the first drawing, which then need not be done over.
  followAhead(route.kind === "panel" ? ["settings"] : ["settings", "workspaces", "models"]);
  const info = await request("app.info", {});
  if (info.language === "en") requestIdleCallback(loadHanFont, { timeout: HAN_FONT_LATEST_MS });
  else await loadHanFont();
  createRoot(root).render(<App route={route} started={info} />);
}

keepDrafts();
keepTypingTogether();
start().catch(console.error);
