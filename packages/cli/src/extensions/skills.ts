// Offers the skills that come with the package.
import { join } from "node:path";
import { getPackageDir } from "../environment";
import type { ExtensionFactory } from "../extension-api";

export const skillsExtension: ExtensionFactory = (api) => {
  api.on("resources_discover", () => ({ skillPaths: [join(getPackageDir(), "skills")] }));
};
