// Runs scripts in the isolated worlds of a tab's frames.
import type { FrameTree, Session } from "../engine";
import { GoneError } from "../failures";
import type { DocumentScript } from "../types";

/**
 * Names a frame together with the session that can reach it, since a frame in another process
 * answers on that process's session.
 */
interface Frame {
  /** Of the process that it lives in. */
  readonly session: Session;
  readonly frameId: string;
}

/**
 * Asks for the world first, because the script can be aimed at it only by the context id in that
 * answer.
 */
export async function evaluateIn({ session, frameId }: Frame, world: number, script: string, userGesture = false) {
  const wish = { frameId, worldName: `world ${world}` };
  const { executionContextId: contextId } = await session.send("Page.createIsolatedWorld", wish);
  return session.evaluate<unknown>(script, { contextId, userGesture });
}

/** In every frame of these sessions but the main one. */
export async function evaluateInAll(sessions: Iterable<Session>, world: number, script: string): Promise<void> {
  async function inProcess(session: Session): Promise<void> {
    const { frameTree } = await session.send("Page.getFrameTree");
    // The first id is the root's. In an "iframe" session the root is itself an inner frame and
    // stays; elsewhere it is the main frame and is dropped, so [main, a, b] becomes [a, b].
    const inner = idsIn(frameTree).slice(session.target.type === "iframe" ? 0 : 1);
    await Promise.all(inner.map((frameId) => evaluateIn({ session, frameId }, world, script).catch(unlessGone)));
  }
  // A session that goes away meanwhile does not stop the others; any other failure rejects the
  // whole call.
  await Promise.all([...sessions].map((session) => inProcess(session).catch(unlessGone)));
}

export function runInDocuments(session: Session, { source, worldName, binding, hear }: DocumentScript): void {
  // Bindings of other names are reported on the same session, hence the comparison.
  session.on("Runtime.bindingCalled", ({ name, payload }) => name === binding && hear(payload));
  session.tell("Runtime.addBinding", { name: binding, executionContextName: worldName });
  session.tell("Page.addScriptToEvaluateOnNewDocument", { source, worldName });
}

/**
 * The parent comes before its children, which evaluateInAll relies on to drop the main frame.
 */
function idsIn({ frame, childFrames = [] }: FrameTree): string[] {
  return [frame.id, ...childFrames.flatMap(idsIn)];
}

function unlessGone(error: unknown): void {
  if (!(error instanceof GoneError)) throw error;
}
