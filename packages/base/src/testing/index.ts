// Support for the tests of every package.
export { allowErrors, failOnLoggedErrors } from "./logged-errors";
