export interface PlanOutline {
  readonly title: string;
  readonly steps: readonly string[];
}

/** A list item can begin with one. */
const FENCE = /^[\s\d.)*+-]*(`{3,}(?![^`]*`)|~{3,})(.*)/;
const STEP = /^(( {0,3})(?:\d+[.)]|[-*+])\s+)(?:\[[ xX]\]\s+)?(\S.*)$/;

/** A plan's first line and its top-level list items, as they are written but for a leading check box. */
export function outline(plan: string): PlanOutline {
  const lines = plan.split("\n").map((line) => line.trimEnd());
  const title = lines.find((line) => line !== "") ?? "";
  const steps: string[] = [];
  let fence = "";
  /** The column at which the words of the last step begin: what is indented as far is a part of it. */
  let words = Number.POSITIVE_INFINITY;
  for (const line of lines) {
    const [, mark = "", info] = FENCE.exec(line) ?? [];
    if (fence !== "") {
      if (mark.startsWith(fence) && info === "") fence = "";
      continue;
    }
    fence = mark;
    const [, start = "", indent = "", step] = STEP.exec(line) ?? [];
    if (step === undefined || indent.length >= words) continue;
    steps.push(step);
    words = start.length;
  }
  return { title: title.replace(/^#+/, "").trim(), steps };
}

export function planFileName(file: string): string {
  return file.split(/[\\/]/).slice(-3).join("/");
}
