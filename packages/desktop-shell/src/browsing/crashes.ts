import type { Session } from "../engine";
import { GoneError } from "../failures";

/** The engine holds back what is asked of a crashed page until that is loaded again; this fails instead. */
export function unlessCrashed<Value>(session: Session, hasCrashed: boolean, work: Promise<Value>): Promise<Value> {
  return new Promise((resolve, reject) => {
    const fail = () => reject(new GoneError("The page has crashed."));
    work.then(resolve, reject).finally(session.on("Inspector.targetCrashed", fail));
    if (hasCrashed) fail();
  });
}
