// The Design pane: every design of the session as artboards on one canvas. It keeps only how they are looked at.
import { SquareDashedMousePointer } from "lucide-react";
import { useCallback, useState } from "react";
import type { DesignTheme } from "../../../shared/design";
import { useT } from "../../i18n";
import { Note } from "../../ui";
import type { PanelCover, PaneProps } from "../panes";
import { Canvas } from "./Canvas";
import { DesignComments, isSamePick, type Pick, picks, withPick } from "./Comments";
import { Toolbar } from "./Toolbar";
import { useBoards, useViewing } from "./use-canvas";
import "./Design.css";

function windowTheme(): DesignTheme {
  return matchMedia("(prefers-color-scheme: dark)").matches ? "dark" : "light";
}

export function DesignPane({ sessionId, snapshot, cover }: PaneProps & { readonly cover: PanelCover | null }) {
  const t = useT();
  const { designs, comments, running } = snapshot;
  const [theme, setTheme] = useState(windowTheme);
  const picked = picks.useValue(sessionId);
  const pick = useCallback((next: Pick) => picks.update(sessionId, (now) => withPick(now, next)), [sessionId]);
  const [commenting, setCommenting] = useState(picked !== null);
  const [notice, setNotice] = useState<string | null>(null);
  const boards = useBoards(sessionId, designs);
  const viewing = useViewing(boards.all);
  const shared = { sessionId, boards, viewing, theme };
  // Its button is disabled on an empty canvas, and could not end the mode.
  if (commenting && !picked && boards.all.length === 0) setCommenting(false);

  function toggleCommenting(): void {
    setCommenting(!commenting);
    picks.update(sessionId, () => null);
  }

  const { element: canvas } = viewing;
  const toCanvas = useCallback(() => canvas.current?.focus(), [canvas]);
  /** Unless another element was picked while the comment was on its way. */
  const closeDraft = useCallback(
    (done: Pick) => {
      picks.update(sessionId, (now) => (now && isSamePick(now, done) ? null : now));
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
        <Canvas {...shared} token={designs.token} picking={commenting} picked={picked} onPicked={pick} />
        <DesignComments
          sessionId={sessionId}
          comments={comments}
          picked={picked}
          onDone={closeDraft}
          onLeave={toCanvas}
        />
      </div>
    </div>
  );
}
