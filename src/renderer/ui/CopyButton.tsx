import { Check, Copy } from "lucide-react";
import { useEffect, useState } from "react";
import { useT } from "../i18n";
import { request } from "../request";
import { IconButton } from "./Button";
import { useReport } from "./report";

const COPIED_MS = 1500;

/** The state of a control that confirms a copy: `copied` is true for a moment after `showCopied`. */
export function useCopied(): { readonly copied: boolean; readonly showCopied: () => void } {
  const [copied, setCopied] = useState(false);
  useEffect(() => {
    if (!copied) return;
    const timer = setTimeout(() => setCopied(false), COPIED_MS);
    return () => clearTimeout(timer);
  }, [copied]);
  return { copied, showCopied: () => setCopied(true) };
}

/** Copies through the main process; `copied` is true for a moment afterwards. */
export function useCopy(): { readonly copied: boolean; readonly copy: (text: string) => void } {
  const report = useReport();
  const { copied, showCopied } = useCopied();
  return { copied, copy: (text) => void request("app.copy", { text }).then(showCopied, report) };
}

export function CopyButton({ text, label }: { text: string; label: string }) {
  const t = useT();
  const { copied, copy } = useCopy();
  return (
    <IconButton
      small
      label={label}
      data-tip={t(copied ? "actions.copied" : "actions.copy")}
      icon={copied ? <Check /> : <Copy />}
      onClick={() => copy(text)}
    />
  );
}
