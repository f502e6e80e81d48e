// Output documents: the files of a turn that are meant to be read, and so may be opened with the system.
import type { TurnFile } from "./transcript";

const OUTPUT_EXTENSIONS = new Set(
  "md markdown txt pdf html htm csv png jpg jpeg gif svg webp docx xlsx pptx".split(" "),
);

/** A file's extension in lower case; empty for a name without a dot after its first character. */
export function fileExtension(path: string): string {
  const name = path.slice(path.lastIndexOf("/") + 1);
  const dot = name.lastIndexOf(".");
  return dot > 0 ? name.slice(dot + 1).toLowerCase() : "";
}

export function isOutput(file: Pick<TurnFile, "kind" | "path">): boolean {
  return file.kind === "added" && OUTPUT_EXTENSIONS.has(fileExtension(file.path));
}
