// `console.error` is where the faults end that nobody awaits, so a test that meets one fails.
import { format } from "node:util";
import { afterAll, beforeEach } from "vitest";

let allowed: { readonly pattern: RegExp; readonly heard: string[] }[] = [];
const logged: string[] = [];

/**
 * Names an error that the running test provokes on purpose. Gives the list that collects the matching messages from
 * now on, for a test that wants to see them logged.
 */
export function allowErrors(pattern: RegExp): readonly string[] {
  const heard: string[] = [];
  allowed.push({ pattern, heard });
  return heard;
}

/** Makes every test of the file fail during which an error was logged that it did not allow. For the setup file. */
export function failOnLoggedErrors(): void {
  console.error = (...values) => {
    const message = format(...values);
    logged.push(message);
    for (const { heard } of allowing(message)) heard.push(message);
  };
  // Registered first, this runs last: after everything that the test has to close.
  beforeEach(({ onTestFinished }) => onTestFinished(judge));
  afterAll(judge);
}

function allowing(message: string): typeof allowed {
  return allowed.filter(({ pattern }) => pattern.test(message));
}

function judge(): void {
  const messages = [...new Set(logged.splice(0))].filter((message) => allowing(message).length === 0);
  allowed = [];
  if (messages.length === 0) return;
  // Indented with a bar, the logged stacks are not taken for this error's own.
  const quoted = messages.join("\n").replace(/^/gm, "│ ");
  throw new Error(`An error was logged. Mend its cause, or name it with allowErrors():\n${quoted}`);
}
