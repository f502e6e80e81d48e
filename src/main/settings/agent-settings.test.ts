/*
 * Checks the settings services against real files in temporary folders. Model, CLI and permission
 * settings each write to the same settings.json, so the first tests look at changes made side by
 * side and at a file that is broken and then mended. The later ones look at what a read answers:
 * the user's value, the project's and the one that applies, depending on trust and on whether the
 * value has the right shape.
 */
import { expect, test } from "vitest";
import type { SharedChange } from "../../shared/settings-schemas";
import { tempFolder, writeFiles } from "../../testing/folders";
import { storedJson } from "../../testing/providers";
import { ModelSettings } from "../models/model-settings";
import { CliSettings } from "./cli-settings";
import { Permissions } from "./permission-settings";

const agentFolder = (settings: object) => tempFolder({ "settings.json": JSON.stringify(settings) });

/**
 * Takes the settings as raw text, not as an object, so that a test can also pass broken JSON.
 */
function projectWith(settings: string, trusted: boolean) {
  return { folder: tempFolder({ ".tolvan/settings.json": settings }), trusted, decided: true };
}

test("loses none of the changes that are made at once through several services", async () => {
  // Neither key is touched as a whole by the changes below, so both "mine" and the "other" warning
  // must survive them.
  const agentDir = agentFolder({ warnings: { other: true }, mine: 1 });
  const models = new ModelSettings(agentDir);
  // Three services write the same file at once, with a reload in between that could drop changes
  // not yet written. The model id contains a slash itself, which gives the key "p/a/b".
  await Promise.all([
    models.setDefaultModel({ provider: "p", id: "a/b" }),
    models.reload(),
    models.setModelThinking({ provider: "p", id: "a/b" }, "high"),
    models.hideExtraUsageWarning(),
    new CliSettings(agentDir).change({ key: "steeringMode", value: "all" }),
    new Permissions(agentDir).setApprovalMode("auto", null),
  ]);
  // One steeringMode change accounts for two keys, as applyChange sets followUpMode along with it.
  expect(storedJson(agentDir, "settings.json")).toEqual({
    mine: 1,
    warnings: { other: true, anthropicExtraUsage: false },
    defaultProvider: "p",
    defaultModel: "a/b",
    modelThinkingLevels: { "p/a/b": "high" },
    steeringMode: "all",
    followUpMode: "all",
    approvalMode: "auto",
  });
});

test("fails every change to a broken file, also beside a read, and none once it is mended", async () => {
  const agentDir = tempFolder({ "settings.json": "{ broken" });
  const settings = new CliSettings(agentDir);
  // Created while the file is broken, so that its first change, made after the mending, shows that
  // the old fault is not held against it.
  const idle = new ModelSettings(agentDir);
  const change = () => settings.change({ key: "retry", value: false });
  // The read sits between two changes to show that it reports the fault itself without taking it
  // from either of them.
  expect(await Promise.allSettled([change(), settings.read(null), change()])).toMatchObject([
    { status: "rejected" },
    { value: { errors: [{ key: "failure.notJsonAt" }] } },
    { status: "rejected" },
  ]);
  writeFiles(agentDir, { "settings.json": "{}" });
  await Promise.all([change(), idle.setDefaultThinking("low")]);
});

test("shows every written setting as it was written", async () => {
  const settings = new CliSettings(tempFolder());
  const switches = [
    "compaction",
    "imageResize",
    "blockImages",
    "cacheNotices",
    "retry",
    "analytics",
    "installTelemetry",
  ] as const;
  // Each switch is written both ways, since one of the two could equal the default and prove
  // nothing. The zeros check that 0 is not taken for unset, and the null that a prefix can be
  // cleared again.
  const changes: SharedChange[] = [
    ...switches.flatMap((key) => [true, false].map((value) => ({ key, value }))),
    { key: "doubleEscapeAction", value: "fork" },
    { key: "mermaid", value: "off" },
    { key: "transport", value: "sse" },
    { key: "idleTimeoutMs", value: 0 },
    { key: "shellPath", value: "/bin/sh" },
    { key: "shellPrefix", value: "set -e" },
    { key: "shellPrefix", value: null },
    { key: "outputPad", value: 0 },
  ];
  // One at a time on the same service, so each read follows its own write. The key passed to
  // expect names the setting that fails.
  for (const change of changes) {
    await settings.change(change);
    const { value } = change;
    expect((await settings.read(null)).settings[change.key], change.key).toEqual({ user: value, project: null, value });
  }
});

test("takes values of a wrong shape as unset, and shows an untrusted project's without obeying them", async () => {
  // Each wrong shape counts as unset without an error: "no" is not a boolean, so compaction shows
  // null for the user and its default of true as the value.
  const settings = new CliSettings(
    agentFolder({ compaction: { enabled: "no" }, defaultTools: "read", externalEditor: "mine", codemode: 3 }),
  );
  const project = projectWith('{"externalEditor": "theirs", "shellPath": "/their/sh"}', false);
  expect(await settings.read(project)).toMatchObject({
    editor: "mine",
    errors: [],
    settings: {
      compaction: { user: null, value: true },
      defaultTools: { user: null, value: null },
      codemodeMode: { user: null },
      shellPath: { project: "/their/sh", value: null },
      externalEditor: { user: "mine", project: "theirs", value: "mine" },
    },
  });
  // Flipping only the trust changes which editor applies: "mine" without it, "theirs" with it.
  expect([false, true].map((trusted) => settings.editorSetting({ ...project, trusted }))).toEqual(["mine", "theirs"]);
  // An unfinished project file is reported with its path, so the user can tell it from their own.
  expect((await settings.read(projectWith("[", true))).errors).toMatchObject([
    { values: { path: expect.stringContaining(".tolvan") } },
  ]);
});

test("reads the auto-approve rules from the user's file alone, and the approval mode from both", async () => {
  // The deny hint comes out beside the soft one as ["a", "b"]. A string in place of a list gives
  // an empty list, and the string "true" doesn't switch classifyAllShell on.
  const autoMode = { hints: { deny: ["b"], softDeny: ["a"], allow: "all" }, classifyAllShell: "true" };
  const permissions = new Permissions(agentFolder({ permissions: { autoMode } }));
  // Although trusted, the project's environment rule is ignored, and its unknown mode "bold" reads
  // as null.
  const project = projectWith('{"approvalMode": "bold", "permissions": {"autoMode": {"environment": ["x"]}}}', true);
  expect(await permissions.read(project)).toMatchObject({
    project: { approvalMode: null },
    autoMode: { allow: [], softDeny: ["a", "b"], environment: [], classifyAllShell: false, timeoutMs: 10_000 },
  });
  // With a folder the mode goes to the project's file, so the user's stays at "default".
  await permissions.setApprovalMode("yolo", project.folder);
  expect(await permissions.read(project)).toMatchObject({ approvalMode: "default", project: { approvalMode: "yolo" } });
});
