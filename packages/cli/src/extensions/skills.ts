// Offers the skills that come with the package.
import { join } from "node:path";
import type { ExtensionFactory } from "../api/extension-api";
import { getPackageDir } from "../environment";

export const skillsExtension: ExtensionFactory = (api) => {
  api.on("resources_discover", () => ({ skillPaths: [join(getPackageDir(), "skills")] }));
};
