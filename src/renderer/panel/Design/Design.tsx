// The Design pane: every design of the session as artboards on one canvas. It keeps only how they are looked at.
import { SquareDashedMousePointer } from "lucide-react";
import { useCallback, useState } from "react";
import type { DesignTheme } from "../../../shared/design";
import { useT } from "../../i18n";
import { createSessionStore } from "../../session-store";
import { Note } from "../../ui";
import type { PanelCover, PaneProps } from "../panes";
import { Canvas } from "./Canvas";
import { DesignComments, type Picked } from "./Comments";
import { Toolbar } from "./Toolbar";
import { useBoards, useViewing } from "./use-canvas";
import "./Design.css";

/** The elements whose comments are being written. */
const picks = createSessionStore<Picked | null>(null);

function windowTheme(): DesignTheme {
  return matchMedia("(prefers-color-scheme: dark)").matches ? "dark" : "light";
}

export function DesignPane({ sessionId, snapshot, cover }: PaneProps & { readonly cover: PanelCover | null }) {
  const t = useT();
  const { designs, comments, running } = snapshot;
  const [theme, setTheme] = useState(windowTheme);
  const picked = picks.useValue(sessionId);
  const setPicked = useCallback((next: Picked | null) => picks.update(sessionId, () => next), [sessionId]);
  const [commenting, setCommenting] = useState(picked !== null);
  const [notice, setNotice] = useState<string | null>(null);
  const boards = useBoards(sessionId, designs);
  const viewing = useViewing(boards.all);
  const shared = { sessionId, boards, viewing, theme };
  // Its button is disabled on an empty canvas, and could not end the mode.
  if (commenting && !picked && boards.all.length === 0) setCommenting(false);

  function toggleCommenting(): void {
    setCommenting(!commenting);
    setPicked(null);
  }

  const { element: canvas } = viewing;
  const toCanvas = useCallback(() => canvas.current?.focus(), [canvas]);
  const closeDraft = useCallback(() => {
    setPicked(null);
    toCanvas();
  }, [setPicked, toCanvas]);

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
        <Canvas {...shared} token={designs.token} picking={commenting} picked={picked} onPicked={setPicked} />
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
