// Everything that the viewer shows in place of the editor.
import { type ComponentProps, useEffect, useMemo, useState } from "react";
import type { FileView } from "../../../shared/files";
import { unreachable } from "../../../shared/unreachable";
import { useT } from "../../i18n";
import { Beside, Button } from "../../ui";
import { SheetsView } from "./SheetsView";

interface ViewBodyProps {
  /**
   * A text is the editor's business; FileViewer passes null in its place. Null therefore means
   * here that the first answer is still to come.
   */
  readonly view: Exclude<FileView, { kind: "text" }> | null;
  readonly path: string;
  /**
   * Null leaves the button out of the note on a large file; the first lines stay on offer.
   */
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
    // Showing the first lines makes `useFile` read again with `head` set, and the answer replaces
    // this view.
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
      return <ImageView address={`data:${view.mimeType};base64,${view.data}`} title={path} />;
    case "pdf":
      return <PdfView data={view.data} title={path} />;
    case "document":
      return <DocumentView html={view.html} title={path} />;
    case "sheets":
      return <SheetsView sheets={view.sheets} label={path} />;
    default:
      // Each kind has its case above, so `view` has the type `never` here.
      return unreachable(view);
  }
}

/** The toolbar and the thumbnails of the engine's viewer would take most of a narrow pane. */
const PAGES_ALONE = "#toolbar=0&navpanes=0&view=FitH";

/**
 * The base64 text is decoded once per `data`. An equal string keeps the same Blob, and so the
 * frame and the reader's place in it survive a new render.
 */
function PdfView({ data, title }: { data: string; title: string }) {
  const blob = useMemo(() => new Blob([decodeBase64(data)], { type: "application/pdf" }), [data]);
  return <BlobFrame blob={blob} title={title} fragment={PAGES_ALONE} />;
}

/**
 * `atob` returns a string with one character per byte, codes 0 to 255, and the loop copies the
 * codes. Encoding that string as UTF-8 instead would turn each byte above 127 into two. Text that
 * is not valid base64 makes `atob` throw.
 */
function decodeBase64(data: string): Uint8Array<ArrayBuffer> {
  const text = atob(data);
  const bytes = new Uint8Array(text.length);
  for (let index = 0; index < text.length; index++) bytes[index] = text.charCodeAt(index);
  return bytes;
}

/** Of a stranger's content: it can run nothing, load nothing and reach nothing. */
const HEAD = `<!doctype html><meta charset="utf-8"><meta name="color-scheme" content="light dark">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; img-src data:; style-src 'unsafe-inline'">`;

/**
 * The image shrinks to fit the frame but is not enlarged past its own size. The checks show
 * through where it is transparent.
 */
const IMAGE_CSS = `
body { display: flex; align-items: center; justify-content: center; height: 100vh; margin: 0; }
img {
  max-width: 100%;
  max-height: 100%;
  background: repeating-conic-gradient(#8883 0 25%, #8881 0 50%) 0 0 / 16px 16px;
}`;

/** In a frame, which has a process of its own: an SVG of one kilobyte may have a thousand million shapes drawn. */
function ImageView({ address, title }: { address: string; title: string }) {
  // The address has to be a `data:` one, since the policy in HEAD lets images come from nowhere
  // else. Remembering the Blob keeps the frame from loading again on each render.
  const blob = useMemo(
    () => new Blob([HEAD, `<style>${IMAGE_CSS}</style><img src="${address}">`], { type: "text/html" }),
    [address],
  );
  return (
    <div className="file-viewer-image">
      <BlobFrame blob={blob} title={title} sandbox="" tabIndex={-1} />
    </div>
  );
}

/** A sheet of paper, whatever the theme. A link out of it could only put an error page in its place. */
const DOCUMENT_CSS = `
html { background: white; color: #222; color-scheme: light; }
body { font: 14px/1.6 system-ui, sans-serif; margin: 16px 20px; max-width: 46em; }
img { max-width: 100%; }
table { border-collapse: collapse; }
td, th { border: 1px solid #ccc; padding: 4px 8px; }
p { margin: 0 0 0.8em; }
a:not([href^="#"]) { pointer-events: none; }`;

/**
 * HEAD and the style come before the file's own markup, so the policy is in force by the time the
 * parser reaches that markup. Images inside it show if they are embedded as `data:` addresses.
 */
function DocumentView({ html, title }: { html: string; title: string }) {
  const blob = useMemo(
    () => new Blob([HEAD, `<style>${DOCUMENT_CSS}</style><body>`, html], { type: "text/html" }),
    [html],
  );
  return <BlobFrame blob={blob} title={title} sandbox="" />;
}

/**
 * Gives the Blob an address for as long as it is on view. Callers must keep the Blob's identity
 * between renders, because a new one means a new address and a new frame. The remaining
 * properties, such as `sandbox`, go to the iframe as they are.
 */
function BlobFrame({
  blob,
  title,
  fragment = "",
  ...frame
}: ComponentProps<"iframe"> & { blob: Blob; fragment?: string }) {
  // Null until the effect has run, so the first render draws no frame.
  const [address, setAddress] = useState<string | null>(null);
  useEffect(() => {
    const made = URL.createObjectURL(blob);
    setAddress(made);
    // An object URL holds its Blob in memory until it is revoked. This runs when the Blob changes
    // and when the frame goes away.
    return () => URL.revokeObjectURL(made);
  }, [blob]);
  // With the address as key, a changed Blob gets a fresh iframe rather than a navigation inside
  // the old one. The fragment is added here, outside the address that is revoked.
  return (
    address && <iframe key={address} className="file-viewer-frame" title={title} src={address + fragment} {...frame} />
  );
}
