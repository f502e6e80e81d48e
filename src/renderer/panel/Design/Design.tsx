// The Design pane: every design of the session as artboards on one canvas. It keeps only how they are looked at.
import { SquareDashedMousePointer } from "lucide-react";
import { useCallback, useState } from "react";
import type { DesignTheme } from "../../../shared/design";
import { useT } from "../../i18n";
import { type DesignDraft, designComment } from "../../panel-drafts";
import { Note } from "../../ui";
import type { PanelCover, PaneProps } from "../panes";
import { Canvas } from "./Canvas";
import { DesignComments } from "./Comments";
import { draftKey, endDraft, type Pick, pickElement } from "./draft";
import { Toolbar } from "./Toolbar";
import { useBoards, useViewing } from "./use-canvas";
import "./Design.css";

/**
 * Joins the toolbar, the canvas and the comments column around one set of boards and one view,
 * which it hands to the first two. A pick on the canvas goes into the session's draft store; the
 * draft read back from there opens the comment and marks its element. Theme, commenting mode and
 * notice are local, so they start afresh when the pane is mounted again, while a stored draft
 * brings its mode back. The window's color scheme gives only the first theme.
 */
function windowTheme(): DesignTheme {
  return matchMedia("(prefers-color-scheme: dark)").matches ? "dark" : "light";
}

export function DesignPane({ sessionId, snapshot, cover }: PaneProps & { readonly cover: PanelCover | null }) {
  const t = useT();
  const { designs, comments, running } = snapshot;
  const [theme, setTheme] = useState(windowTheme);
  const draft = designComment.useValue(sessionId);
  // Kept the same for a session, because the canvas rebuilds its artboard events whenever this
  // function changes, and every artboard would be drawn again.
  const pick = useCallback((picked: Pick) => pickElement(sessionId, picked), [sessionId]);
  const [commenting, setCommenting] = useState(false);
  const [notice, setNotice] = useState<string | null>(null);
  const boards = useBoards(sessionId, designs);
  const viewing = useViewing(boards.all);
  const shared = { sessionId, boards, viewing, theme };
  // A draft can be there before the mode is on, as when the pane is opened again, and its comment
  // needs the mode.
  if (!commenting && draft) setCommenting(true);
  // Its button is disabled on an empty canvas, and could not end the mode.
  if (commenting && !draft && boards.all.length === 0) setCommenting(false);

  function toggleCommenting(): void {
    setCommenting(!commenting);
    // Ended together with the mode: a draft left behind would switch commenting on again at the
    // next render.
    endDraft(sessionId);
  }

  const { element: canvas } = viewing;
  // Stays the same between renders, as the comments column is memoized and gets it as a prop.
  const toCanvas = useCallback(() => canvas.current?.focus(), [canvas]);
  /** Unless another element was picked while the comment was on its way. */
  const closeDraft = useCallback(
    (done: DesignDraft) => {
      // Asks the store and not the rendered draft, which may be older than the request that has
      // just ended.
      const now = designComment.read(sessionId);
      if (now && draftKey(now) === draftKey(done)) endDraft(sessionId);
      toCanvas();
    },
    [sessionId, toCanvas],
  );

  return (
    <div className="design">
      <Toolbar
        {...shared}
        designs={designs}
        running={running}
        commenting={commenting}
        cover={cover}
        onTheme={setTheme}
        onComment={toggleCommenting}
        onNotice={setNotice}
      />
      {notice !== null && (
        <Note kind="ok" className="design-note" onDismiss={() => setNotice(null)}>
          {notice}
        </Note>
      )}
      {commenting && (
        <Note className="design-note" mark={<SquareDashedMousePointer />}>
          {t("design.commentHint")}
        </Note>
      )}
      <div className="design-body">
        <Canvas {...shared} token={designs.token} picking={commenting} draft={draft} onPicked={pick} />
        <DesignComments
          sessionId={sessionId}
          comments={comments}
          draft={draft}
          onDone={closeDraft}
          onLeave={toCanvas}
        />
      </div>
    </div>
  );
}
