/*
 * Drives `SignIns` with a real `ModelRuntime` and a made-up provider whose login the test steers
 * from outside. `startSignIn` waits until the runtime has called that login, then hands over the
 * provider's callbacks, the function that ends the login and a follower of the published states.
 * The tests play both sides, asking as the provider and answering as the window, and check the
 * steps that come out. The last table covers how a failure at each stage is shown.
 */
import { join } from "node:path";
import { type LoginCallbacks, ModelRuntime, type ProviderDefinition } from "@tolvan-ai/ai";
import { expect, test } from "vitest";
import type { SignInOutcome, SignInState } from "../../shared/sign-in";
import { tempFolder } from "../../testing/folders";
import { accountProvider } from "../../testing/providers";
import { followStream } from "../../testing/stream-follower";
import { SignIns } from "./sign-in";

const OUTCOME: SignInOutcome = { catalog: { kind: "done" }, extraUsage: false, needsDefault: true };
const NOT_WAITING = "The sign-in is not waiting for this answer.";

/** The test plays the provider: it asks and tells through `user`, and ends the login with `end`. */
async function startSignIn(definition: Partial<ProviderDefinition> = {}, finish = async () => OUTCOME) {
  const folder = tempFolder();
  const runtime = await ModelRuntime.create({
    authPath: join(folder, "auth.json"),
    modelsPath: join(folder, "models.json"),
  });
  // `String` as the translator gives a key back unchanged, and no browser is opened.
  const signIns = new SignIns({ runtime, t: String, deviceId: () => "device", openUrl() {}, finish });
  let id = "";
  let closeWindow = () => {};
  // Keeps the listener that `start` registers, so that a test can close the window by calling it.
  const window = {
    on(_event: string, listener: () => void) {
      closeWindow = listener;
      return () => {};
    },
  };
  // Resolves when the provider's login is called. That may happen while `start` is still running,
  // but the code after the await runs later, when `id` is set.
  const provider = await new Promise<{ user: LoginCallbacks; end: (token: string | Promise<string>) => void }>(
    (started) => {
      runtime.registerProvider(accountProvider((user) => new Promise((end) => started({ user, end })), definition));
      id = signIns.start("northwind", "oauth", window);
    },
  );
  const shown = followStream(signIns.stream(id), (_: SignInState, next) => next);
  // Finds the id of a paste field inside the browser step or of a field step. "none" matches no
  // question, as the real ids are random UUIDs.
  function fieldId(): string {
    const { step } = shown.snapshot;
    return (step.kind === "browser" ? step.paste?.id : step.kind === "field" && step.field.id) || "none";
  }
  const ending = async () =>
    (await shown.until(({ step }) => ["done", "failed", "cancelled"].includes(step.kind))).step;
  return { ...provider, signIns, runtime, id, shown, fieldId, ending, closeWindow };
}

test("keeps the browser step through progress and a withdrawn paste field", async () => {
  const { user, shown, signIns, id, fieldId } = await startSignIn();
  const browserFinished = new AbortController();
  user.notify({ type: "auth_url", url: "https://northwind.invalid/in" });
  const pasted = user.prompt({ type: "manual_code", message: "Paste", signal: browserFinished.signal });
  user.notify({ type: "progress", message: "Waiting" });
  expect(shown.snapshot.step).toMatchObject({ kind: "browser", paste: { secret: false }, progress: "Waiting" });
  // Taken before the abort, because the withdrawn field leaves the step and its id with it.
  const withdrawn = fieldId();
  browserFinished.abort();
  await expect(pasted).rejects.toThrow("Login cancelled");
  expect(shown.snapshot.step).toMatchObject({ kind: "browser", paste: null });
  expect(() => signIns.answer(id, withdrawn, "late")).toThrow(NOT_WAITING);
});

test("refuses a replaced question, takes one answer for the newer, and never publishes it", async () => {
  const { user, end, shown, signIns, id, fieldId, ending } = await startSignIn();
  const first = user.prompt({ type: "text", message: "Name" });
  const replaced = fieldId();
  // The second question's answer is the login's token. Asking it refuses the first, which nobody
  // has answered.
  end(user.prompt({ type: "secret", message: "Token" }));
  await expect(first).rejects.toThrow("Login cancelled");
  const waiting = fieldId();
  expect(() => signIns.answer(id, replaced, "x")).toThrow(NOT_WAITING);
  signIns.answer(id, waiting, "top-secret");
  expect(() => signIns.answer(id, waiting, "x")).toThrow(NOT_WAITING);
  await ending();
  user.notify({ type: "progress", message: "Too late" });
  // One field step for each question, then working once the answer is taken. Replacing the first
  // question publishes no working step in between, and the late notice adds nothing.
  expect(shown.events.map(({ step }) => step.kind)).toEqual(["field", "field", "working", "finishing", "done"]);
  expect(JSON.stringify(shown.events)).not.toContain("top-secret");
});

test("ends with its window, storing nothing", async () => {
  const { user, end, signIns, runtime, id, ending, closeWindow } = await startSignIn();
  // This provider swallows the refusal and returns a token even so; the sign-in must still end as
  // cancelled, with nothing stored.
  end(user.prompt({ type: "text", message: "Name" }).catch(() => "token all the same"));
  closeWindow();
  expect(await ending()).toEqual({ kind: "cancelled" });
  expect([signIns.stream(id), runtime.getProviderAuthStatus("northwind").configured]).toEqual([undefined, false]);
  expect(() => signIns.answer(id, "any", "x")).toThrow(`No sign-in ${id}.`);
});

/**
 * The rejected promise is made when the function is called, so none lies around unhandled while
 * the table is built.
 */
const refuse = (message: string) => () => Promise.reject(new Error(message));

// The rows fail in the login, in the model list read after it, and in `finish`. The second differs
// from the first just by its message, which alone makes it a cancellation.
test.each([
  { login: refuse("Denied."), step: { kind: "failed", reason: "error", message: "Denied." } },
  { login: refuse("Login cancelled"), step: { kind: "cancelled" } },
  { definition: { models: refuse("No list.") }, step: { kind: "failed", reason: "sync" } },
  { finish: refuse("No update."), step: { kind: "failed", reason: "error", message: "No update." } },
])("ends as $step", async ({ login = async () => "token", definition, finish, step }) => {
  const { end, ending } = await startSignIn(definition, finish);
  end(login());
  expect(await ending()).toMatchObject(step);
});
