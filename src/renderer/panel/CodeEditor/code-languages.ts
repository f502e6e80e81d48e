// The editor's mode for a file, each loaded with the first file of its language, and the classes that colour it.
import { LanguageDescription, syntaxHighlighting } from "@codemirror/language";
import { languages } from "@codemirror/language-data";
import { tagHighlighter, tags } from "@lezer/highlight";
import { lastSegment } from "../../../shared/last-segment";
import { fileExtension } from "../../../shared/outputs";

/** Extensions that the library's list lacks, or gives a mode that stumbles over what such files often hold. */
const READ_AS = new Map([
  ["js", "jsx"],
  ["mjs", "jsx"],
  ["cjs", "jsx"],
  ["jsx", "tsx"],
  ["jsonc", "json"],
  ["zsh", "sh"],
]);

/** Ten quotes or lists in each other at a line's start. */
const DEEP_MARKS = /^(?:[ \t]*(?:>|(?:[-*+]|\d+[.)])[ \t])){10}/m;
const LONGEST_LINE = 10_000;
const LONGEST_BLOCK = 100_000;

export function editorLanguage(path: string): LanguageDescription | null {
  const extension = fileExtension(path);
  return (
    LanguageDescription.matchFilename(languages, `file.${READ_AS.get(extension) ?? extension}`) ??
    LanguageDescription.matchFilename(languages, lastSegment(path))
  );
}

/**
 * Whether a language's mode would hold the window over a text, which then shows without colours. Most rest between two
 * words, but Markdown's reads a block in one go, and takes the square of what lies in it.
 */
export function isTangled(text: string, { name }: LanguageDescription): boolean {
  if (name !== "Markdown") return false;
  return (
    DEEP_MARKS.test(text) ||
    text.split("\n").some((line) => line.length > LONGEST_LINE) ||
    text.split(/\n[ \t\r]*\n/).some((block) => block.length > LONGEST_BLOCK)
  );
}

export const colouring = syntaxHighlighting(
  tagHighlighter([
    { tag: [tags.keyword, tags.operator, tags.deleted, tags.invalid], class: "code-editor-keyword" },
    { tag: [tags.string, tags.regexp, tags.url, tags.link], class: "code-editor-string" },
    { tag: [tags.comment, tags.meta, tags.quote], class: "code-editor-comment" },
    { tag: tags.derefOperator, class: "code-editor-plain" },
    {
      tag: [tags.literal, tags.atom, tags.null, tags.self, tags.escape, tags.monospace, tags.standard(tags.name)],
      class: "code-editor-constant",
    },
    {
      tag: [
        tags.function(tags.variableName),
        tags.function(tags.definition(tags.variableName)),
        tags.function(tags.propertyName),
        tags.typeName,
        tags.className,
        tags.attributeName,
      ],
      class: "code-editor-name",
    },
    { tag: [tags.tagName, tags.inserted], class: "code-editor-tag" },
    { tag: [tags.heading, tags.strong], class: "code-editor-strong" },
  ]),
);
