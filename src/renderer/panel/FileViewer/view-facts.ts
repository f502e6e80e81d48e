/*
 * Turns a file view into the short facts for the viewer's bar, and tells which kinds count as
 * previews. Both go by `kind` alone and keep no state.
 */
import type { FileView } from "../../../shared/files";
import type { Translate } from "../../../shared/strings";
import { unreachable } from "../../../shared/unreachable";
import { byteSize } from "../../sizes";

/** What the bar says of a file after its path. */
export function viewFacts(view: FileView, t: Translate): string {
  // Comes first because a missing file has no size to read.
  if (view.kind === "missing") return "";
  const size = byteSize(view.size);
  switch (view.kind) {
    case "text":
      // A size is worth saying when just the first lines are on view.
      return view.head ? size : "";
    case "large":
      return size;
    case "image":
      return `${t("files.image")} · ${size}`;
    case "pdf":
      return `PDF · ${size}`;
    case "document":
      return `${t("files.document")} · ${size}`;
    case "sheets":
      return `${t("files.workbook")} · ${size}`;
    case "binary":
      return `${t("files.binaryKind")} · ${size}`;
    default:
      return unreachable(view);
  }
}

export function isPreview(view: FileView | null): boolean {
  // Large and other binary files are not previews, nor is null.
  return view !== null && ["image", "pdf", "document", "sheets"].includes(view.kind);
}
