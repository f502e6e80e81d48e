/*
 * Sends one dispatcher malformed, unknown, invalid and failing requests and compares each whole
 * answer, then checks the parameter schemas directly through fitsSchema. The dispatcher is built
 * once for all cases and has a single handler, whose text parameter picks the outcome. The window
 * is null throughout, since that handler never looks at it.
 */
import { UserError } from "@tolvan-ai/base";
import { allowErrors } from "@tolvan-ai/base/testing";
import { expect, test } from "vitest";
import { type RequestName, requestSchemas } from "../../shared/ipc";
import { translate } from "../../shared/strings";
import { createDispatcher, fitsSchema } from "./requests";

const dispatch = createDispatcher<null>(
  {
    "app.copy": async ({ text }) => {
      if (text === "error") throw new Error("The clipboard is gone.");
      // Not an Error: the message of the answer is then the thrown text itself.
      if (text === "text") throw "Thrown as it is.";
      // The answer keeps the first sentence as written and puts the keyed one into Chinese through
      // the translate function given above.
      if (text === "told")
        throw new UserError("It said “no”", { key: "failure.silent", values: { name: "A", seconds: 5 } });
    },
  },
  (key, values) => translate("zh-CN", key, values),
);

// The cases follow the dispatcher's order: shape of the message, then name, then params, then the
// handler. "constructor" is refused because only own keys of requestSchemas count as names.
test.each([
  [null, "bad_request", "A request needs a name and params."],
  [{ name: "app.copy" }, "bad_request", "A request needs a name and params."],
  [{ name: 42, params: {} }, "unknown_request", "Unknown request: 42"],
  [{ name: "constructor", params: {} }, "unknown_request", "Unknown request: constructor"],
  [{ name: "app.copy", params: null }, "bad_request", "Invalid params for app.copy."],
  [{ name: "app.copy", params: { text: "error" } }, "failed", "The clipboard is gone."],
  [{ name: "app.copy", params: { text: "text" } }, "failed", "Thrown as it is."],
  [{ name: "app.copy", params: { text: "told" } }, "failed", "It said “no”. A 已有 5 秒没有响应。"],
])("answers %j with an error", async (sent, code, message) => {
  // A handler's failure is logged with console.error before it is answered, and this pattern
  // covers that log line.
  allowErrors(/^Request app\.copy failed/);
  expect(await dispatch(sent, null)).toEqual({ kind: "error", code, message });
});

test("lets unnamed fields pass, and answers null for nothing", async () => {
  // The handler returns undefined here, which `?? null` in the dispatcher turns into null.
  expect(await dispatch({ name: "app.copy", params: { text: "", more: 1 } }, null)).toEqual({
    kind: "ok",
    value: null,
  });
});

test("every schema compiles and wants a record", () => {
  const names = Object.keys(requestSchemas) as RequestName[];
  // fitsSchema compiles a schema at its first use, so going through all names compiles each one,
  // and a failure to compile would throw here. Names left in the list are those whose schema
  // accepts null.
  expect(names.filter((name) => fitsSchema(name, null))).toEqual([]);
});

const image = { mimeType: "image/png", data: "AA==" };
const host = { kind: "host", host: "h", port: 22, user: null, identityFile: null };

// The bad object is laid over the good one, so it holds just the fields that change. For
// servers.add the name "n" stays and the spec is replaced.
test.each<[RequestName, good: object, bad: object]>([
  ["session.prompt", { text: "x", images: Array(20).fill(image) }, { images: Array(21).fill(image) }],
  ["session.goal", { command: { kind: "set", objective: " a " } }, { command: { kind: "set", objective: "  " } }],
  ["panel.setWidth", { width: 280 }, { width: 500.5 }],
  ["design.place", { places: { abc: null } }, { places: { ab: null } }],
  ["git.read", { scope: { kind: "commit", sha: "abcdef0" } }, { scope: { kind: "commit", sha: "--output=x" } }],
  ["git.addRemote", { name: "origin", url: "git@h:r" }, { url: "-oProxyCommand=x" }],
  ["workspace.switchBranch", { workspaceId: "w", branch: "a/b" }, { branch: "-f" }],
  ["workspace.createBranch", { workspaceId: "w", name: "feature/orders_2.1" }, { name: "功能" }],
  [
    "settings.setDesktop",
    { change: { kind: "questionTimeout", value: "60" } },
    { change: { kind: "accent", value: "60" } },
  ],
  ["settings.setShared", { change: { key: "outputPad", value: 0 } }, { change: { key: "outputPad", value: 2 } }],
  ["servers.add", { name: "n", spec: host }, { spec: { ...host, user: "-x" } }],
])("%s keeps its bounds", (name, good, bad) => {
  // The session id goes to every request; a schema that does not name it lets it pass.
  expect(fitsSchema(name, { sessionId: "s", ...good })).toBe(true);
  // The good parameters have just passed, so a refusal here comes from the replaced field. The
  // spread is shallow: a bad `command` or `scope` replaces the whole object.
  expect(fitsSchema(name, { sessionId: "s", ...good, ...bad })).toBe(false);
});
