import type { Extension } from "@codemirror/state";
import { type KeyboardEvent, useEffectEvent, useLayoutEffect, useMemo, useRef } from "react";
import type { LineRange } from "../../../shared/files";
import { useDraftBase } from "../../files/file-drafts";
import { useT } from "../../i18n";
import { useReport } from "../../ui";
import { editorLanguage, isTangled } from "./code-languages";
import { diskText } from "./disk-text";
import { type EditorActions, editability, wording } from "./features";
import { FileEditor } from "./file-editor";
import "./CodeEditor.css";

export { diskText };

interface CodeEditorProps extends EditorActions {
  readonly sessionId: string;
  readonly path: string;
  /** As last read from disk. */
  readonly text: string;
  /** That read's hash. */
  readonly base: string;
  readonly readOnly: boolean;
  readonly marked: LineRange | null;
  readonly scrollTo: number | null;
  /** Rises with every opening of the file. */
  readonly seq: number;
}

/** Another session or path needs another `key`. */
export function CodeEditor(props: CodeEditorProps) {
  const { path, text, base, readOnly, marked, scrollTo, seq } = props;
  const t = useT();
  const report = useReport();
  const box = useRef<HTMLDivElement>(null);
  const editor = useRef<FileEditor>(null);
  const disk = useMemo(() => ({ ...diskText(text), base }), [text, base]);
  const unsaved = useDraftBase(props.sessionId, path) !== null;
  const language = useMemo(() => {
    const known = editorLanguage(path);
    return known && !isTangled(text, known) ? known : null;
  }, [path, text]);

  const onMark = useEffectEvent(props.onMark);
  const onSave = useEffectEvent(props.onSave);
  const build = useEffectEvent(
    (parent: HTMLElement) => new FileEditor(parent, props.sessionId, path, disk, { onMark, onSave }),
  );
  // Layout effects: no key may fall between a drawing and these, and the last scroll position needs the element.
  useLayoutEffect(() => {
    editor.current = box.current && build(box.current);
    return () => {
      editor.current?.destroy();
      editor.current = null;
    };
  }, []);
  // Before the text, which the mode of the one before may be unable to read.
  useLayoutEffect(() => {
    let wanted = true;
    const colour = (mode: Extension) => void (wanted && editor.current?.switch("language", mode));
    if (language) language.load().then(colour, report);
    else colour([]);
    return () => {
      wanted = false;
    };
  }, [language, report]);
  useLayoutEffect(() => editor.current?.show(disk), [disk, unsaved]);
  useLayoutEffect(() => editor.current?.switch("editability", editability(readOnly)), [readOnly]);
  useLayoutEffect(() => editor.current?.switch("wording", wording(t, path)), [t, path]);
  useLayoutEffect(() => editor.current?.mark(marked), [marked]);
  useLayoutEffect(() => editor.current?.scrollTo(scrollTo, seq), [scrollTo, seq]);

  // biome-ignore lint/a11y/noStaticElementInteractions: the editor inside is the control; this only fences its keys in
  return <div ref={box} className="code-editor mono" onKeyDown={keepHandledKey} />;
}

/** The window's own shortcuts never see a key that the editor has used. */
function keepHandledKey(event: KeyboardEvent): void {
  if (event.defaultPrevented) event.stopPropagation();
}
