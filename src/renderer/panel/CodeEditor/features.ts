// What every code editor can do, and the words that it says.
import { closeBrackets, closeBracketsKeymap } from "@codemirror/autocomplete";
import { defaultKeymap, historyKeymap, indentWithTab } from "@codemirror/commands";
import { bracketMatching, indentOnInput } from "@codemirror/language";
import { highlightSelectionMatches, search, searchKeymap } from "@codemirror/search";
import { EditorState, type Extension } from "@codemirror/state";
import {
  drawSelection,
  EditorView,
  highlightActiveLine,
  highlightActiveLineGutter,
  highlightSpecialChars,
  keymap,
  lineNumbers,
  rectangularSelection,
} from "@codemirror/view";
import type { StringKey, Translate } from "../../../shared/strings";
import { colouring } from "./code-languages";
import { markedLines } from "./marked-lines";

export interface EditorActions {
  /** A press on a line's number; `extend` with Shift. */
  readonly onMark: (line: number, extend: boolean) => void;
  readonly onSave: () => void;
}

const PHRASES: Readonly<Record<string, StringKey>> = {
  Find: "editor.find",
  Replace: "editor.replace",
  next: "editor.next",
  previous: "editor.previous",
  all: "editor.all",
  "match case": "editor.matchCase",
  regexp: "editor.regexp",
  "by word": "editor.byWord",
  replace: "editor.replaceOne",
  "replace all": "editor.replaceAll",
  close: "common.close",
  "Go to line": "editor.goToLine",
  go: "editor.go",
};

/**
 * Dropped files are the window's, which attaches them; the editor would insert their text. It can only be kept from
 * that by taking the drop, which the window then leaves alone, so the window gets a drop of its own.
 */
function passFilesOn(event: DragEvent, view: EditorView): boolean {
  const { dataTransfer } = event;
  if (!dataTransfer?.types.includes("Files")) return false;
  event.stopPropagation();
  view.dom.dispatchEvent(new DragEvent("drop", { dataTransfer, bubbles: true, cancelable: true }));
  return true;
}

export function features({ onMark, onSave }: EditorActions): Extension {
  function save(): boolean {
    onSave();
    return true;
  }
  return [
    lineNumbers({
      domEventHandlers: {
        mousedown(view, line, event) {
          onMark(view.state.doc.lineAt(line.from).number, event instanceof MouseEvent && event.shiftKey);
          return true;
        },
      },
    }),
    highlightActiveLineGutter(),
    highlightSpecialChars(),
    drawSelection(),
    EditorState.allowMultipleSelections.of(true),
    rectangularSelection(),
    indentOnInput(),
    colouring,
    bracketMatching(),
    closeBrackets(),
    highlightActiveLine(),
    highlightSelectionMatches(),
    search({ top: true }),
    markedLines,
    EditorView.domEventHandlers({ drop: passFilesOn }),
    EditorState.tabSize.of(4),
    keymap.of([
      { key: "Mod-s", run: save, scope: "editor search-panel" },
      ...closeBracketsKeymap,
      ...defaultKeymap,
      ...searchKeymap,
      ...historyKeymap,
      indentWithTab,
    ]),
  ];
}

export function wording(t: Translate, path: string): Extension {
  return [
    EditorState.phrases.of(Object.fromEntries(Object.entries(PHRASES).map(([phrase, key]) => [phrase, t(key)]))),
    EditorView.contentAttributes.of({ "aria-label": t("files.editorLabel", { file: path }) }),
  ];
}

/** A read-only text still takes the focus, so that it can be searched and scrolled by keyboard. */
export function editability(readOnly: boolean): Extension {
  return [
    EditorState.readOnly.of(readOnly),
    EditorView.editable.of(!readOnly),
    EditorView.contentAttributes.of({ tabindex: "0", "data-pane-keyboard": "" }),
  ];
}
