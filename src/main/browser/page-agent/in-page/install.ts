// Runs in a page's isolated world before every call: the first one in a document installs the agent.
import { bareReference, type ElementTarget, type PageAgent, readsAs, referenceText } from "../methods";
import { click, endTyping, markFileInput, point, select, submit, type } from "./acting";
import { fields, targetOf } from "./elements";
import { focusedTarget, KeyGuard } from "./key-guard";
import { check, readPage } from "./reading";
import { maskSecrets, masksDrawn, reachesSecret } from "./secrets";

function createAgent(): PageAgent {
  let references = new Map<string, Element>();
  const guard = new KeyGuard();

  function actOn<Outcome>(given: string, act: (element: Element, target: ElementTarget, ref: string) => Outcome) {
    const ref = bareReference(given);
    const element = references.get(ref);
    if (!element?.isConnected) return { kind: "missing", ref } as const;
    const target = targetOf(element);
    if (given.endsWith(")") && !readsAs(given, referenceText(target, ref)))
      return { kind: "exchanged", ref, target } as const;
    return act(element, target, ref);
  }

  function guarded<Outcome extends { kind: string }>(element: Element, outcome: Outcome): Outcome {
    if (outcome.kind === "awaits-keys") guard.listen(element);
    return outcome;
  }

  return {
    read(limit) {
      references = new Map();
      return readPage(references, limit);
    },
    fields,
    target: (ref) => actOn(ref, (_element, target, ref) => ({ kind: "found", target, ref })),
    focus: focusedTarget,
    reachesSecret,
    maskSecrets,
    masksDrawn,
    check,
    click: (ref, mark) => actOn(ref, (element, target) => ({ ...click(element, mark), target })),
    type: (ref, text, mark) =>
      actOn(ref, (element, target) => guarded(element, { ...type(element, text, mark), target })),
    endTyping: (ref, text) =>
      actOn(ref, (element, target) => ({ kind: "ended", changed: endTyping(element, text), target })),
    submit: (ref) => actOn(ref, (element, target) => guarded(element, { ...submit(element), target })),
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
