// The browser's developer tools for a page, without any open port: their socket is a stand-in that ends here.
import type { Session } from "../engine";
import type { NativeWindow } from "../windows";
import socketScript from "./tools-socket?script";

const TOOLS = "devtools://devtools/bundled/devtools_app.html?ws=shell/page";

/** Opens the developer tools for a page. Gives the tools' own page; it closes with the page that it inspects. */
export async function openDeveloperTools({ engine, session: page }: NativeWindow): Promise<Session> {
  const { session: tools } = await engine.openWindow({ url: "about:blank", width: 1000, height: 700 }, () => {});
  const { browser } = engine;
  // Not flattened: such a session passes whole messages as text, the tools' own numbers and sessions included.
  const { sessionId } = await browser.send("Target.attachToTarget", { targetId: page.target.targetId });
  const stopRelaying = browser.on("Target.receivedMessageFromTarget", (received) => {
    if (received.sessionId !== sessionId) return;
    tools.tell("Runtime.evaluate", { expression: `shellToolsReceive(${JSON.stringify(received.message)})` });
  });
  const stopWatching = page.on("ended", () => browser.tell("Target.closeTarget", { targetId: tools.target.targetId }));
  tools.on("ended", () => {
    stopRelaying();
    stopWatching();
    browser.tell("Target.detachFromTarget", { sessionId });
  });
  tools.on("Runtime.bindingCalled", ({ payload }) =>
    browser.tell("Target.sendMessageToTarget", { sessionId, message: payload }),
  );
  tools.tell("Page.enable");
  tools.tell("Runtime.enable");
  tools.tell("Runtime.addBinding", { name: "shellToolsSend" });
  // Awaited: the tools get a process of their own, which is handed only what the first one has confirmed.
  await tools.send("Page.addScriptToEvaluateOnNewDocument", { source: socketScript });
  await tools.send("Page.navigate", { url: TOOLS });
  return tools;
}
