// Everything that the viewer shows in place of the editor.
import { type ComponentProps, useEffect, useMemo, useState } from "react";
import type { FileView } from "../../../shared/files";
import { unreachable } from "../../../shared/unreachable";
import { useT } from "../../i18n";
import { Beside, Button } from "../../ui";
import { SheetsView } from "./SheetsView";

interface ViewBodyProps {
  readonly view: Exclude<FileView, { kind: "text" }> | null;
  readonly path: string;
  readonly onOpenInEditor: (() => void) | null;
  readonly onFirstLines: () => void;
}

export function ViewBody({ view, path, onOpenInEditor, onFirstLines }: ViewBodyProps) {
  const t = useT();
  if (!view)
    return (
      <p className="file-viewer-words help" data-waiting>
        {t("files.reading")}
      </p>
    );
  switch (view.kind) {
    case "missing":
      return <p className="file-viewer-words help">{t("files.missing")}</p>;
    case "binary":
      return <p className="file-viewer-words help">{t("files.binary")}</p>;
    case "large":
      return (
        <div className="file-viewer-words help">
          {t("files.tooLarge")}
          <Beside className="file-viewer-ways">
            {onOpenInEditor && <Button onClick={onOpenInEditor}>{t("files.openInEditor")}</Button>}
            <Button onClick={onFirstLines}>{t("files.showFirst")}</Button>
          </Beside>
        </div>
      );
    case "image":
      return (
        <div className="file-viewer-image">
          <img src={`data:${view.mimeType};base64,${view.data}`} alt={path} />
        </div>
      );
    case "pdf":
      return <PdfView data={view.data} title={path} />;
    case "document":
      return <DocumentView html={view.html} title={path} />;
    case "sheets":
      return <SheetsView sheets={view.sheets} label={path} />;
    default:
      return unreachable(view);
  }
}

/** The toolbar and the thumbnails of the engine's viewer would take most of a narrow pane. */
const PAGES_ALONE = "#toolbar=0&navpanes=0&view=FitH";

function PdfView({ data, title }: { data: string; title: string }) {
  const blob = useMemo(() => new Blob([decodeBase64(data)], { type: "application/pdf" }), [data]);
  return <BlobFrame blob={blob} title={title} fragment={PAGES_ALONE} />;
}

function decodeBase64(data: string): Uint8Array<ArrayBuffer> {
  const text = atob(data);
  const bytes = new Uint8Array(text.length);
  for (let index = 0; index < text.length; index++) bytes[index] = text.charCodeAt(index);
  return bytes;
}

/** A sheet of paper, whatever the theme. A link out of it could only put an error page in its place. */
const DOCUMENT_CSS = `
html { background: white; color: #222; }
body { font: 14px/1.6 system-ui, sans-serif; margin: 16px 20px; max-width: 46em; }
img { max-width: 100%; }
table { border-collapse: collapse; }
td, th { border: 1px solid #ccc; padding: 4px 8px; }
p { margin: 0 0 0.8em; }
a:not([href^="#"]) { pointer-events: none; }`;

const DOCUMENT_HEAD = `<!doctype html><meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; img-src data:; style-src 'unsafe-inline'">
<style>${DOCUMENT_CSS}</style><body>`;

/** The HTML comes out of a stranger's file: it can run nothing, load nothing and reach nothing. */
function DocumentView({ html, title }: { html: string; title: string }) {
  const blob = useMemo(() => new Blob([DOCUMENT_HEAD, html], { type: "text/html" }), [html]);
  return <BlobFrame blob={blob} title={title} sandbox="" />;
}

function BlobFrame({
  blob,
  title,
  fragment = "",
  ...frame
}: ComponentProps<"iframe"> & { blob: Blob; fragment?: string }) {
  const [address, setAddress] = useState<string | null>(null);
  useEffect(() => {
    const made = URL.createObjectURL(blob);
    setAddress(made);
    return () => URL.revokeObjectURL(made);
  }, [blob]);
  return (
    address && <iframe key={address} className="file-viewer-frame" title={title} src={address + fragment} {...frame} />
  );
}
