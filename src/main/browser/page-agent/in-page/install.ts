// Runs in a page's isolated world before every call: the first one in a document installs the agent.
import type { ElementTarget, PageAgent } from "../methods";
import { changedText, click, markFileInput, point, select, submit, type } from "./acting";
import { fields, targetOf } from "./elements";
import { KeyGuard } from "./key-guard";
import { check, readPage } from "./reading";
import { maskSecrets, masksDrawn, reachesSecret } from "./secrets";

function createAgent(): PageAgent {
  let references = new Map<string, Element>();
  const guard = new KeyGuard();

  function actOn<Outcome>(given: string, act: (element: Element, target: ElementTarget) => Outcome) {
    // The read shows references in brackets, and many models copy those too.
    const ref = given.replace(/^\[|]$/g, "");
    const element = references.get(ref);
    return element?.isConnected ? act(element, targetOf(element)) : ({ kind: "missing", ref } as const);
  }

  return {
    read(limit) {
      references = new Map();
      return readPage(references, limit);
    },
    fields,
    target: (ref) => actOn(ref, (_element, target) => ({ kind: "found", target })),
    reachesSecret,
    maskSecrets,
    masksDrawn,
    check,
    click: (ref, mark) => actOn(ref, (element, target) => ({ kind: click(element, mark), target })),
    type: (ref, text, mark) => actOn(ref, (element, target) => ({ ...type(element, text, mark), target })),
    changedText: (ref, typed) =>
      actOn(ref, (element, target) => ({ kind: "compared", changed: changedText(element, typed), target })),
    submit: (ref) => actOn(ref, (element, target) => ({ ...submit(element), target })),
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
