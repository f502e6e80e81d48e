// The suggestions for what stands before the caret, and the keys of their list.
import { type KeyboardEvent, useEffect, useMemo, useState } from "react";
import type { CompletionHit } from "../../../shared/files";
import { useActiveOption, useSearch } from "../../ui";
import { type CommandOption, type CompletionSource, matchCommands, optionName } from "../commands";
import { apply, type CompletionOption, findTrigger, type TextEdit } from "./mentions";

const FILES_DELAY_MS = 80;
const NONE: readonly never[] = [];

export type Completion = ReturnType<typeof useCompletion>;

/** Offers commands and files for what is being typed. `onPick` is told to `send` when Enter picked a command. */
export function useCompletion(
  source: CompletionSource | null,
  typed: TextEdit,
  onPick: (edit: TextEdit, send: KeyboardEvent | null) => void,
) {
  const trigger = source && findTrigger(typed);
  const key = trigger && `${trigger.kind}:${trigger.query}`;
  const [dismissed, setDismissed] = useState<string | null>(null);
  const commands = useCommandOptions(source, trigger?.kind === "command" ? trigger.query : null);
  const files = useFileOptions(source, trigger?.kind === "file" ? trigger.query : null);
  const found: readonly CompletionOption[] = trigger?.kind === "command" ? commands : files;
  const options = key === null || key === dismissed ? NONE : found;
  const active = useActiveOption(
    options,
    found,
    (option) => pick(option, null),
    "wrap",
    namedInFull(options, trigger?.query),
  );

  function pick(option: CompletionOption, send: KeyboardEvent | null): void {
    if (trigger) onPick(apply(typed, trigger, option), send);
  }

  /** Whether the list took the key. */
  function keyDown(event: KeyboardEvent): boolean {
    const option = options[active.index];
    if (!option) return false;
    if (event.key === "Escape") setDismissed(key);
    else if (event.key === "Tab") pick(option, null);
    else if (event.key === "Enter") pick(option, option.kind === "command" && !event.shiftKey ? event : null);
    else if (event.key === "ArrowDown" || event.key === "ArrowUp") active.field.onKeyDown(event);
    else return false;
    event.preventDefault();
    return true;
  }

  return { options, active, keyDown };
}

/** Enter sends the active command: after "/plan" that must not be a skill called "explanation" of an earlier group. */
function namedInFull(options: readonly CompletionOption[], query: string | undefined): number {
  return Math.max(
    0,
    options.findIndex((row) => row.kind === "command" && optionName(row.option) === query),
  );
}

/** The source is asked once for each slash; further typing only filters. */
function useCommandOptions(source: CompletionSource | null, query: string | null): readonly CompletionOption[] {
  const [known, setKnown] = useState<readonly CommandOption[]>(NONE);
  const asked = query === null ? null : source;
  useEffect(() => {
    if (!asked) return;
    let current = true;
    asked.commands().then((commands) => current && setKnown(commands), logFailure);
    return () => {
      current = false;
      setKnown(NONE);
    };
  }, [asked]);
  return useMemo(() => (query === null ? NONE : matchCommands(known, query)), [known, query]);
}

/** The last answer stays until the next one has come. */
function useFileOptions(source: CompletionSource | null, query: string | null): readonly CompletionOption[] {
  const ask = useMemo(
    () => (source && query !== null ? async () => fileOptions(await source.files(query), query) : null),
    [source, query],
  );
  return useSearch(ask, FILES_DELAY_MS, logFailure) ?? NONE;
}

/** Without the folder that was just picked: Enter would only pick it again. */
function fileOptions(hits: readonly CompletionHit[], query: string): CompletionOption[] {
  return hits.filter(({ path, folder }) => !folder || path !== query).map((hit) => ({ kind: "file", hit }));
}

function logFailure(failure: unknown): void {
  console.error("Completion failed", failure);
}
