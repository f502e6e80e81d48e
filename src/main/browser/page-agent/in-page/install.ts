// Runs in a page's isolated world before every call: the first one in a document installs the agent.
import { bareReference, type ElementTarget, type PageAgent, readsAs, referenceText } from "../methods";
import { beforeEnter, click, endTyping, markFileInput, point, select, type } from "./acting";
import { fields, targetOf } from "./elements";
import { followEnter } from "./form-sending";
import { focusedTarget, KeyGuard } from "./key-guard";
import { guardPress } from "./press-guard";
import { check, readPage } from "./reading";
import { maskSecrets, masksDrawn, reachesSecret } from "./secrets";

/**
 * The closure holds what one call leaves for a later one: the references of the last read, the key
 * guard, and the functions that end a press or explain an unsent form.
 */
function createAgent(): PageAgent {
  let references = new Map<string, Element>();
  let whyUnsent: (() => string | null) | undefined;
  let endPress: PageAgent["pressDone"] = () => null;
  const guard = new KeyGuard();

  // Runs `act` only on an element still in the document. Otherwise the caller gets `missing`, or
  // `exchanged` when the text given with the reference no longer fits the element's present role
  // and name.
  function actOn<Outcome>(given: string, act: (element: Element, target: ElementTarget, ref: string) => Outcome) {
    const ref = bareReference(given);
    const element = references.get(ref);
    if (!element?.isConnected) return { kind: "missing", ref } as const;
    const target = targetOf(element);
    if (given.endsWith(")") && !readsAs(given, referenceText(target, ref)))
      return { kind: "exchanged", ref, target } as const;
    return act(element, target, ref);
  }

  // Only an outcome that awaits keys starts the guard, which then stops keys that go anywhere
  // outside this element.
  function guarded<Outcome extends { kind: string }>(element: Element, outcome: Outcome): Outcome {
    if (outcome.kind === "awaits-keys") guard.listen(element);
    return outcome;
  }

  return {
    read(limit) {
      // Numbering starts at e1 again with the empty map, so a reference from an earlier read may
      // now stand for another element.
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
    click: (ref, mark) =>
      actOn(ref, (element, target) => {
        const outcome = click(element, mark);
        // Ends an earlier press's guard before a new one starts, as its listeners could stop a
        // press meant for another element.
        endPress();
        if (outcome.kind === "awaits-press") endPress = guardPress(element, outcome);
        return { ...outcome, target };
      }),
    pressDone: () => endPress(),
    type: (ref, text, mark) =>
      actOn(ref, (element, target) => guarded(element, { ...type(element, text, mark), target })),
    endTyping: (ref, text) =>
      actOn(ref, (element, target) => ({ kind: "ended", changed: endTyping(element, text), target })),
    submit: (ref) =>
      actOn(ref, (element, target) => {
        // `form` stays null unless `beforeEnter` gives one. It is kept out of the result, where
        // `sends` tells of it instead.
        const { form, ...outcome } = { form: null, ...beforeEnter(element) };
        // Has to listen before the key comes. Without a form, the answer of an earlier submit is
        // dropped.
        whyUnsent = form ? followEnter(form) : undefined;
        return guarded(element, { ...outcome, sends: form !== null, target });
      }),
    unsent: () => whyUnsent?.() ?? null,
    point: (ref, mark) => actOn(ref, (element, target) => ({ ...point(element, mark), target })),
    select: (ref, values, mark) => actOn(ref, (element, target) => ({ ...select(element, values, mark), target })),
    fileInput: (ref, files, nonce, mark) =>
      actOn(ref, (element, target) => ({ kind: markFileInput(element, files, nonce, mark), target })),
    // Null means whatever has the focus now; a reference first moves the focus to its element.
    keys: (ref, mark) => (ref === null ? guard.begin() : actOn(ref, (element) => guard.beginOn(element, mark))),
    keysDone: () => guard.end(),
  };
}

// Not `in`: an element whose id is this name would count.
if (!Object.hasOwn(globalThis, "__tolvanAgent"))
  Object.defineProperty(globalThis, "__tolvanAgent", { value: createAgent() });
