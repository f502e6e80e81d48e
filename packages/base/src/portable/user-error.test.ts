/*
 * Checks that a failed file system call is put to the user as a plain sentence, while logs keep
 * the raw message. Some errors come from real calls and others are built from a message alone,
 * which is enough because `sentencesOf` reads the text and no `code`.
 */
import { mkdirSync, readFileSync, renameSync } from "node:fs";
import { tmpdir } from "node:os";
import { expect, test } from "vitest";
import { errorMessage, inEnglish, sentencesOf } from ".";

function thrownBy(act: () => unknown): unknown {
  try {
    return act();
  } catch (error) {
    return error;
  }
}

const system = (words: string) => new Error(words);
/**
 * The comma and quotes probe the pattern that cuts the path out of a message.
 */
const gone = "/none/a, 'b'";

test.each([
  [thrownBy(() => readFileSync(gone)), `${gone} does not exist.`],
  [thrownBy(() => renameSync(gone, "/none/c")), `${gone} does not exist.`],
  [thrownBy(() => mkdirSync(tmpdir())), `${tmpdir()} already exists.`],
  [system("EACCES: permission denied, open '/etc/shadow'"), "Permission denied for /etc/shadow."],
  [system("EMFILE: too many open files, open '/a'"), /^Too many files are open/],
  [system("ENOSPC: no space left on device, write"), /^The disk is full/],
  [system("ENOSPC: System limit for number of file watchers reached, watch '/a'"), /file watchers/],
  [system("EIO: i/o error, read"), "EIO: i/o error, read"],
])("the user is told of %s in a sentence", (error, sentence) => {
  expect(inEnglish(sentencesOf(error))).toMatch(sentence);
});

test("logs and models get the system's own words", () => {
  expect(errorMessage(thrownBy(() => readFileSync(gone)))).toMatch(/^ENOENT: /);
});
