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

export function foldKey(scope: string, name: string): string {
  return `${scope}/${name}`;
}

/** Whether a fold is open, and its toggle: the user's choice once there is one, until then `opened`. */
export function useFold(name: string, opened = false): readonly [open: boolean, toggle: () => void] {
  const choices = use(Folds);
  const key = foldKey(use(FoldScope), name);
  const [choice, setChoice] = useState(() => choices?.get(key));
  const open = choice ?? opened;
  function toggle(): void {
    choices?.set(key, !open);
    setChoice(!open);
  }
  return [open, toggle];
}
