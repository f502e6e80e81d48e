// Runs in a page's isolated world before every call: the first one in a document installs the agent.
import type { ElementTarget, PageAgent } from "../methods";
import { click, markFileInput, point, select, type } from "./acting";
import { fields, targetOf } from "./elements";
import { KeyGuard } from "./key-guard";
import { check, readPage } from "./reading";
import { maskSecrets, masksDrawn, reachesSecret } from "./secrets";

function createAgent(): PageAgent {
  let references = new Map<string, Element>();
  const guard = new KeyGuard();

  function actOn<Outcome>(ref: string, act: (element: Element, target: ElementTarget) => Outcome) {
    const element = references.get(ref);
    return element?.isConnected ? act(element, targetOf(element)) : ({ kind: "missing" } as const);
  }

  return {
    read(limit) {
      references = new Map();
      return readPage(references, limit);
    },
    fields,
    target(ref) {
      const element = references.get(ref);
      return element?.isConnected ? targetOf(element) : null;
    },
    reachesSecret,
    maskSecrets,
    masksDrawn,
    check,
    click: (ref, mark) => actOn(ref, (element, target) => ({ kind: click(element, mark), target })),
    type: (ref, text, submit, mark) =>
      actOn(ref, (element, target) => ({ kind: type(element, text, submit, mark), target })),
    point: (ref, mark) => actOn(ref, (element, target) => ({ ...point(element, mark), target })),
    select: (ref, values, mark) => actOn(ref, (element, target) => ({ ...select(element, values, mark), target })),
    fileInput: (ref, files, nonce, mark) =>
      actOn(ref, (element, target) => ({ kind: markFileInput(element, files, nonce, mark), target })),
    keys: (ref, mark) => (ref === null ? guard.begin() : actOn(ref, (element) => guard.beginOn(element, mark))),
    keysDone: () => guard.end(),
  };
}

// Not `in`: an element whose id is this name would count.
if (!Object.hasOwn(globalThis, "__tolvanAgent"))
  Object.defineProperty(globalThis, "__tolvanAgent", { value: createAgent() });
