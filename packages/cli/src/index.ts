// The package's entry. Installed extensions that import the package are given the same exports.
import * as packageExports from "./exports";
import { offerToExtensions } from "./resources";

export * from "./exports";

offerToExtensions(packageExports);
