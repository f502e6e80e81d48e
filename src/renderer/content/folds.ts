// What the user opened or closed. It is kept outside the rows, which come and go as the conversation scrolls.
import { createContext, use, useState } from "react";

export type FoldChoices = Map<string, boolean>;

/** Null where every row stays drawn and can remember for itself. */
export const Folds = createContext<FoldChoices | null>(null);

/** The key of the transcript's row around the caller: a fold's name need only be unique in its row. */
export const FoldScope = createContext("");

/** Names that find has to know, for it searches only what is open. A step's or a thought's fold is named by its id. */
export const GROUP_FOLD = "group";
export const SUMMARY_FOLD = "summary";

/** Steps have a scope of their own, for another detail level puts them into other groups. */
export const STEP_SCOPE = "steps";

/** Whether the reader has left the end of the conversation: nothing then folds by itself. */
export const Reading = createContext(false);

export function foldKey(scope: string, name: string): string {
  return `${scope}/${name}`;
}

type Fold = readonly [open: boolean, toggle: () => void, choose: (open: boolean) => void];

/** A fold is as the user chose, and until there is a choice as `opened` says. */
export function useFold(name: string, opened = false): Fold {
  const choices = use(Folds);
  const key = foldKey(use(FoldScope), name);
  const [choice, setChoice] = useState(() => choices?.get(key));
  const open = choice ?? opened;
  function choose(next: boolean): void {
    choices?.set(key, next);
    setChoice(next);
  }
  return [open, () => choose(!open), choose];
}
