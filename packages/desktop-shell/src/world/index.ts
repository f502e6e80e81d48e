import { guardFrame, guardLinks } from "./guards";
import { tell } from "./main-process";

guardFrame();
if (window === window.top) {
  guardLinks();
  Object.assign(globalThis, { shellWorld: { setState() {}, announceFocus: (f: boolean) => void dispatchEvent(new FocusEvent(f ? "focus" : "blur")) } });
  tell({ kind: "hello" });
}
