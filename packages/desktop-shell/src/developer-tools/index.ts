// The browser's developer tools for a page, without any open port: their socket is a stand-in that ends here.
import type { Session } from "../engine";
import socketScript from "./socket?script";

const TOOLS = "devtools://devtools/bundled/devtools_app.html?ws=shell/page";
const BINDING = "shellToolsSend";

/** Loads them into the page `tools`. Gives the function that cuts them off from the page that they inspect. */
export async function showDeveloperTools(browser: Session, page: Session, tools: Session): Promise<() => void> {
  // Not flattened: such a session passes whole messages as text, the tools' own numbers and sessions included.
  const { sessionId } = await browser.send("Target.attachToTarget", { targetId: page.target.targetId });
  const stops = [
    browser.on("Target.receivedMessageFromTarget", (received) => {
      if (received.sessionId !== sessionId) return;
      tools.tell("Runtime.evaluate", { expression: `shellToolsReceive(${JSON.stringify(received.message)})` });
    }),
    tools.on("Runtime.bindingCalled", ({ name, payload }) => {
      if (name === BINDING) browser.tell("Target.sendMessageToTarget", { sessionId, message: payload });
    }),
    tools.on("ended", cutOff),
    () => browser.tell("Target.detachFromTarget", { sessionId }),
  ];
  function cutOff(): void {
    for (const stop of stops.splice(0)) stop();
  }
  try {
    tools.tell("Page.enable");
    tools.tell("Runtime.enable");
    tools.tell("Runtime.addBinding", { name: BINDING });
    // Awaited: the tools get a process of their own, which is handed only what the first one has confirmed.
    await tools.send("Page.addScriptToEvaluateOnNewDocument", { source: socketScript });
    await tools.send("Page.navigate", { url: TOOLS });
  } catch (error) {
    cutOff();
    throw error;
  }
  return cutOff;
}
