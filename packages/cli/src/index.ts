// The package's entry. Installed extensions that import the package are given the same exports.
import * as packageExports from "./exports";
import { offerToExtensions } from "./resources";
import "./shared/sentences";

export * from "./exports";

offerToExtensions(packageExports);
