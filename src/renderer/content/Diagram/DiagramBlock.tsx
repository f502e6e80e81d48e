import { errorMessage } from "@tolvan-ai/base/portable";
import { useEffect, useState, useSyncExternalStore } from "react";
import { useT } from "../../i18n";
import { Segments, Spinner } from "../../ui";
import { CodeFrame } from "../CodeFrame";
import { useFold } from "../folds";
import type { DiagramResult, Theme } from "./draw";
import { knownDiagram, renderDiagram } from "./drawings";
import "./DiagramBlock.css";

/** Smaller than this part of its size, a drawing's labels cannot be read: it scrolls instead. */
const SMALLEST_SCALE = 0.7;

interface DiagramBlockProps {
  readonly text: string;
  /** Tells the block from the others of its transcript row. */
  readonly name: string;
  /** Its code still arrives: the whole lines are drawn, and what cannot be drawn yet is no failure. */
  readonly unfinished: boolean;
}

/** A diagram, as its drawing or its code. */
export function DiagramBlock({ text, name, unfinished }: DiagramBlockProps) {
  const t = useT();
  const latest = useDiagram(unfinished ? text.slice(0, text.lastIndexOf("\n") + 1) : text);
  const [lastDrawing, keep] = useState<DiagramResult>();
  if (latest?.kind === "svg" && latest !== lastDrawing) keep(latest);
  const result = unfinished ? lastDrawing : (latest ?? lastDrawing);
  const [codeChosen, switchView] = useFold(`diagram:${name}`);
  const failed = result?.kind === "error";
  const view = codeChosen ? "code" : "diagram";
  const views = (
    <Segments
      className="diagram-block-views"
      label={t("diagram.view")}
      value={view}
      options={[
        { value: "diagram", label: t("diagram.diagram") },
        { value: "code", label: t("diagram.code") },
      ]}
      onValue={(chosen) => chosen !== view && switchView()}
    />
  );
  return (
    <CodeFrame language="mermaid" text={text} copyLabel={t("diagram.copy")} controls={!failed && views}>
      {failed && (
        <p className="diagram-block-failure cut small warn" data-tip={result.reason}>
          {t("diagram.failed", { reason: result.reason })}
        </p>
      )}
      {failed || codeChosen || (unfinished && !result) ? <pre>{text}</pre> : <Drawing drawing={result} />}
    </CodeFrame>
  );
}

function Drawing({ drawing }: { drawing: Extract<DiagramResult, { kind: "svg" }> | undefined }) {
  const t = useT();
  if (!drawing) {
    return (
      <div className="diagram-block-waiting" aria-busy="true">
        <Spinner />
      </div>
    );
  }
  return (
    <div className="diagram-block-drawing">
      <div
        role="img"
        aria-label={t("diagram.label")}
        style={{ minWidth: drawing.width * SMALLEST_SCALE }}
        // Cleaned by `renderDiagram`.
        dangerouslySetInnerHTML={{ __html: drawing.svg }}
      />
    </div>
  );
}

/** After a change of the scheme the old drawing stays until the new one is there, so that nothing moves. */
function useDiagram(text: string): DiagramResult | undefined {
  const theme = useTheme();
  const [drawn, setDrawn] = useState<{ text: string; result: DiagramResult }>();
  useEffect(() => {
    let wanted = true;
    renderDiagram(text, theme).then(
      (result) => wanted && setDrawn({ text, result }),
      (failure: unknown) => wanted && setDrawn({ text, result: { kind: "error", reason: errorMessage(failure) } }),
    );
    return () => {
      wanted = false;
    };
  }, [text, theme]);
  return knownDiagram(text, theme) ?? (drawn?.text === text ? drawn.result : undefined);
}

const DARK = "(prefers-color-scheme: dark)";

function watchScheme(onChange: () => void): () => void {
  const query = matchMedia(DARK);
  query.addEventListener("change", onChange);
  return () => query.removeEventListener("change", onChange);
}

function useTheme(): Theme {
  return useSyncExternalStore(watchScheme, () => (matchMedia(DARK).matches ? "dark" : "light"));
}
