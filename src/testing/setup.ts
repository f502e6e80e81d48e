// Runs before every test file.
import { failOnLoggedErrors } from "@tolvan-ai/base/testing";

failOnLoggedErrors();
