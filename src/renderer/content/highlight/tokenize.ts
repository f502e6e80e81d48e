/*
 * Turns code into lines of tokens, each with its colour for the light and for the dark scheme. The
 * highlighter is built once, when the module loads, with its grammars and both themes, so each
 * call runs synchronously. A call first resolves the language's alias, gives null if no grammar is
 * loaded under that name, and otherwise reduces what shiki returns to plain objects.
 */
import { createHighlighterCoreSync } from "shiki/core";
import { createJavaScriptRegexEngine } from "shiki/engine/javascript";
import css from "shiki/langs/css.mjs";
import diff from "shiki/langs/diff.mjs";
import go from "shiki/langs/go.mjs";
import html from "shiki/langs/html.mjs";
import javascript from "shiki/langs/javascript.mjs";
import json from "shiki/langs/json.mjs";
import markdown from "shiki/langs/markdown.mjs";
import powershell from "shiki/langs/powershell.mjs";
import python from "shiki/langs/python.mjs";
import rust from "shiki/langs/rust.mjs";
import shellscript from "shiki/langs/shellscript.mjs";
import sql from "shiki/langs/sql.mjs";
import toml from "shiki/langs/toml.mjs";
import tsx from "shiki/langs/tsx.mjs";
import typescript from "shiki/langs/typescript.mjs";
import yaml from "shiki/langs/yaml.mjs";
import dark from "shiki/themes/github-dark.mjs";
import light from "shiki/themes/github-light.mjs";

export interface Code {
  readonly code: string;
  /** In lower case. */
  readonly language: string;
}

/**
 * A colour is null where the theme's variant names none.
 */
export interface HighlightToken {
  readonly content: string;
  readonly light: string | null;
  readonly dark: string | null;
}

export type HighlightedLines = readonly (readonly HighlightToken[])[];

/**
 * Only names that the loaded grammars do not answer to themselves: "bash" works without an entry.
 */
const ALIASES = new Map([
  ["jsx", "tsx"],
  ["ps1", "powershell"],
  ["pwsh", "powershell"],
  ["jsonc", "json"],
]);

/** Minified code stays plain: grammars take seconds over it. */
const LONGEST_LINE = 2000;
/** A grammar compiles its patterns during its first lines, which a short limit would leave half coloured. */
const LINE_LIMIT_MS = 5000;

/** The themes' dark comments and light parameters read at under 4:1 on the ground of code. */
const READABLE = {
  "github-dark": { "#6a737d": "#8d909e" },
  "github-light": { "#e36209": "#bc4c00", "#d73a49": "#c62f3e", "#6a737d": "#676977", "#22863a": "#1a7a32" },
};

/**
 * `forgiving` skips a pattern that cannot be turned into a JavaScript one, where the engine would
 * else throw.
 */
const highlighter = createHighlighterCoreSync({
  // The page's policy allows no WebAssembly.
  engine: createJavaScriptRegexEngine({ forgiving: true }),
  themes: [light, dark],
  langs: [
    css,
    diff,
    go,
    html,
    javascript,
    json,
    markdown,
    powershell,
    python,
    rust,
    shellscript,
    sql,
    toml,
    tsx,
    typescript,
    yaml,
  ],
});

/**
 * "pwsh" becomes "powershell" and is coloured; "kotlin" stays as it is, is not loaded and gives
 * null. The test has to come first, for shiki throws on a language it does not know.
 */
export function tokenize({ code, language }: Code): HighlightedLines | null {
  const lang = ALIASES.get(language) ?? language;
  if (!highlighter.getLoadedLanguages().includes(lang)) return null;
  const lines = highlighter.codeToTokensWithThemes(code, {
    lang,
    themes: { light: "github-light", dark: "github-dark" },
    colorReplacements: READABLE,
    tokenizeMaxLineLength: LONGEST_LINE,
    tokenizeTimeLimit: LINE_LIMIT_MS,
  });
  // `variants` has the keys given in `themes` above, "light" and "dark", not the names of the
  // themes.
  return lines.map((line) =>
    line.map(({ content, variants }) => ({
      content,
      light: variants["light"]?.color ?? null,
      dark: variants["dark"]?.color ?? null,
    })),
  );
}
