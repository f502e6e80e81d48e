// Support for the tests of every package.
export { discardLater } from "./discard-later";
export { allowErrors, failOnLoggedErrors } from "./logged-errors";
