// What all kinds of windows share: the grid of bar, side column and card, and the error notice.

import { errorMessage } from "@tolvan-ai/base/portable";
import { X } from "lucide-react";
import { type ReactNode, useCallback, useState } from "react";
import type { AppInfo, WindowState } from "../../shared/window";
import { useT } from "../i18n";
import { Button, Floating, Mark, type Report, ReportContext } from "../ui";
import { useScopedSelectAll } from "./select-all";
import "./Frame.css";

interface Notice {
  readonly text: string | null;
  readonly report: Report;
  readonly dismiss: () => void;
}

/** The window's one error notice: a newer failure replaces the older. */
export function useNotice(): Notice {
  const [text, setText] = useState<string | null>(null);
  const report = useCallback((failure: unknown) => setText(errorMessage(failure)), []);
  return { text, report, dismiss: () => setText(null) };
}

interface FrameProps {
  readonly info: AppInfo;
  readonly windowState: WindowState;
  /** Whether the side column shows; "window" in a panel window. */
  readonly side: "open" | "closed" | "window";
  readonly notice: Notice;
  readonly children: ReactNode;
}

export function Frame({ info, windowState, side, notice, children }: FrameProps) {
  const t = useT();
  useScopedSelectAll();
  return (
    <ReportContext value={notice.report}>
      <div
        className="frame"
        lang={info.language}
        data-platform={info.platform}
        data-side={side}
        data-unfocused={!windowState.focused || undefined}
      >
        {children}
      </div>
      {notice.text !== null && (
        <Floating>
          <div className="frame-notice" role="alert">
            <Mark>
              <X className="err" />
            </Mark>
            <p>{notice.text}</p>
            {/* A click must not take the focus out of a dialog that is open below. */}
            <Button variant="quiet" small onMouseDown={(event) => event.preventDefault()} onClick={notice.dismiss}>
              {t("common.dismiss")}
            </Button>
          </div>
        </Floating>
      )}
    </ReportContext>
  );
}
