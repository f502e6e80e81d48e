/*
 * Checks which shell tool a toolbox starts with: bash whenever it is found or nothing is,
 * powershell only when it alone is there.
 */
import { expect, test } from "vitest";
import { SettingsManager } from "../settings";
import { BackgroundCommands } from "../tools";
import { createCommandTools } from "../tools/built-in";
import { Toolbox } from "./toolbox";

test.each([
  [{ bash: true, powerShell: false }, ["bash"]],
  [{ bash: true, powerShell: true }, ["bash"]],
  [{ bash: false, powerShell: true }, ["powershell"]],
  [{ bash: false, powerShell: false }, ["bash"]],
])("where %j is found, commands run in %j", (found, active) => {
  const background = new BackgroundCommands({ emit() {}, notify() {} });
  const builtIn = createCommandTools("/", background, found);
  // With empty settings and no extension tools, the outcome rests on the built-in tools and the
  // default names.
  const settingsManager = SettingsManager.inMemory({}, { projectTrusted: false });
  const toolbox = new Toolbox({ builtIn, settingsManager, extensionTools: () => [] });
  expect(toolbox.activeNames()).toEqual(active);
});
