// The editor of one file, tied to that file's draft.
import { history } from "@codemirror/commands";
import { indentUnit } from "@codemirror/language";
import { Annotation, Compartment, EditorState, type Extension, StateEffect } from "@codemirror/state";
import { EditorView, type ViewUpdate } from "@codemirror/view";
import type { LineRange } from "../../../shared/files";
import { RecentlyUsed } from "../../../shared/recently-used";
import { draftOf, keepDraft, keyOf } from "../../files/file-drafts";
import { changeTo, type DiskText } from "./disk-text";
import { type EditorActions, features } from "./features";
import { indentUnitOf } from "./indentation";
import { setMarked } from "./marked-lines";

export interface DiskVersion extends DiskText {
  readonly base: string;
}

const SWITCHES = { editability: new Compartment(), wording: new Compartment(), language: new Compartment() };
const undoHistory = new Compartment();
const indentation = new Compartment();
const notTyped = Annotation.define<true>();

interface Place {
  /** The last opening of the file that was scrolled for. */
  readonly seq: number | null;
  readonly scroll: StateEffect<unknown>;
  /** With the cursor and the undo history, which a saved file keeps too. */
  readonly state: EditorState;
}

/** How each file stood when its tab left the screen. */
const places = new RecentlyUsed<Place>(30);

export class FileEditor {
  private readonly view: EditorView;
  private seq: number | null;
  /** Where the text stood; new phrases make the view forget it, so it is scrolled there after them. */
  private left: StateEffect<unknown> | undefined;

  constructor(
    parent: HTMLElement,
    private readonly sessionId: string,
    private readonly path: string,
    /** The version that the document showed when it last had no edits. */
    private disk: DiskVersion,
    actions: EditorActions,
  ) {
    const extensions = [
      features(actions),
      undoHistory.of(history()),
      indentation.of(indentUnit.of(indentUnitOf(path, disk.doc))),
      Object.values(SWITCHES).map((part) => part.of([])),
      EditorView.updateListener.of((update) => this.changed(update)),
    ];
    const place = places.get(keyOf(sessionId, path));
    const kept = draftOf(sessionId, path)?.state ?? place?.state;
    const state =
      kept?.update({ effects: StateEffect.reconfigure.of(extensions) }).state ??
      EditorState.create({ doc: disk.doc, extensions });
    this.seq = place?.seq ?? null;
    this.left = place?.scroll;
    this.view = new EditorView({ parent, state });
  }

  switch(part: keyof typeof SWITCHES, extension: Extension): void {
    this.view.dispatch({ effects: SWITCHES[part].reconfigure(extension) });
  }

  mark(lines: LineRange | null): void {
    this.view.dispatch({ effects: setMarked.of(lines) });
  }

  /** Shows the disk's text, unless the file has a draft: the one typed here, or one that a closed window left. */
  show(disk: DiskVersion): void {
    const draft = draftOf(this.sessionId, this.path);
    if (!draft) this.disk = disk;
    const wanted = draft?.state.doc ?? disk.doc;
    const { doc } = this.view.state;
    if (doc.eq(wanted)) return;
    // The steps of the undo history belong to the old text: replayed on the new one they would garble it.
    const effects = [
      undoHistory.reconfigure([]),
      indentation.reconfigure(indentUnit.of(indentUnitOf(this.path, wanted))),
    ];
    this.view.dispatch({ changes: changeTo(doc, wanted), annotations: notTyped.of(true), effects });
    this.view.dispatch({ effects: undoHistory.reconfigure(history()) });
  }

  /** Once for each opening of the file. Otherwise the text stands where it stood. */
  scrollTo(line: number | null, seq: number): void {
    if (this.left) this.view.dispatch({ effects: this.left });
    this.left = undefined;
    if (seq === this.seq) return;
    this.seq = seq;
    const { doc } = this.view.state;
    if (line === null || line > doc.lines) return;
    const anchor = doc.line(line).from;
    // The agent may open the file while the user types in it.
    const cursor = this.view.hasFocus ? {} : { selection: { anchor } };
    this.view.dispatch({ effects: EditorView.scrollIntoView(anchor, { y: "center" }), ...cursor });
  }

  destroy(): void {
    const { sessionId, path, view } = this;
    const draft = draftOf(sessionId, path);
    if (draft) keepDraft(sessionId, path, { ...draft, state: view.state });
    places.set(keyOf(sessionId, path), { seq: this.seq, scroll: view.scrollSnapshot(), state: view.state });
    view.destroy();
  }

  private changed({ docChanged, transactions, state, startState }: ViewUpdate): void {
    if (!docChanged || transactions.some((transaction) => transaction.annotation(notTyped))) return;
    const { base, lineBreak } = this.disk;
    const draft = draftOf(this.sessionId, this.path) ?? { saved: startState.doc, base, lineBreak };
    keepDraft(this.sessionId, this.path, { ...draft, state });
  }
}
