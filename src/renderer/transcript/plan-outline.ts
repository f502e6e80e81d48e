export interface PlanOutline {
  readonly title: string;
  readonly steps: readonly string[];
}

const STEP = /^ {0,3}(?:\d+[.)]|[-*+])\s+(?:\[[ xX]\]\s+)?(\S.*)$/;

/** A plan's first line and its top-level list items, as they are written but for a leading check box. */
export function outline(plan: string): PlanOutline {
  const lines = plan.split("\n").map((line) => line.trimEnd());
  const title = lines.find((line) => line !== "") ?? "";
  return { title: title.replace(/^#+/, "").trim(), steps: lines.flatMap((line) => STEP.exec(line)?.[1] ?? []) };
}

export function planFileName(file: string): string {
  return file.split(/[\\/]/).slice(-3).join("/");
}
