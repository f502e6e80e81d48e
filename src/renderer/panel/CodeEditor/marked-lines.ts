// The lines that a link pointed at or the user marked for a mention. They move with their text.
import { RangeSet, StateEffect, StateField, type Text } from "@codemirror/state";
import { Decoration, type DecorationSet, EditorView, GutterMarker, gutterLineClass } from "@codemirror/view";
import type { LineRange } from "../../../shared/files";

/**
 * Holds the marked lines as editor state. An effect replaces them, an edit carries them along with
 * their text, and the field hands the same line starts to the text and to the gutter as a class.
 */
const MARKED_LINE = Decoration.line({ class: "code-editor-marked" });
const MARKED_NUMBER = new (class extends GutterMarker {
  override elementClass = "code-editor-marked";
})();

interface Marks {
  readonly lines: DecorationSet;
  readonly numbers: RangeSet<GutterMarker>;
}

export const setMarked = StateEffect.define<LineRange | null>();

function marksOf(doc: Text, range: LineRange | null): Marks {
  const count = range ? Math.max(0, Math.min(range.end, doc.lines) - range.start + 1) : 0;
  // Ascending order, which both sets need.
  const starts = Array.from({ length: count }, (_, index) => doc.line((range?.start ?? 1) + index).from);
  return {
    lines: Decoration.set(starts.map((start) => MARKED_LINE.range(start))),
    numbers: RangeSet.of(starts.map((start) => MARKED_NUMBER.range(start))),
  };
}

export const markedLines = StateField.define<Marks>({
  create: ({ doc }) => marksOf(doc, null),
  update(marks, { effects, changes, newDoc }) {
    const set = effects.findLast((effect) => effect.is(setMarked));
    // Built from the new document, since the effect may come with an edit.
    if (set) return marksOf(newDoc, set.value);
    return changes.empty ? marks : { lines: marks.lines.map(changes), numbers: marks.numbers.map(changes) };
  },
  provide: (field) => [
    EditorView.decorations.from(field, ({ lines }) => lines),
    gutterLineClass.from(field, ({ numbers }) => numbers),
  ],
});
