// Runs before every test file.
import { failOnLoggedErrors } from "@tolvan-ai/base/testing";
// Most tests import single modules, not the entries that load the texts of errors.
import "../shared/strings/en";

failOnLoggedErrors();
