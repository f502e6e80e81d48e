import type { ReactNode } from "react";
import { CopyButton } from "../ui";
import "./CodeFrame.css";

interface CodeFrameProps {
  readonly language: string;
  /** What the copy button copies, and its name. */
  readonly text: string;
  readonly copyLabel: string;
  readonly controls?: ReactNode;
  readonly children: ReactNode;
}

/** The ground and head that code and diagrams share. */
export function CodeFrame({ language, text, copyLabel, controls, children }: CodeFrameProps) {
  return (
    <div className="code-frame">
      <div className="code-frame-head">
        <span className="gap cut">{language}</span>
        {controls}
        <CopyButton text={text} label={copyLabel} />
      </div>
      {children}
    </div>
  );
}
