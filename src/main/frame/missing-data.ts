// The question before a start that cannot reach the user's data.
import { sentencesOf } from "@tolvan-ai/base";
import type { Shell } from "desktop-shell";
import { inWords, type Translate, translate } from "../../shared/strings";
import type { DataPlace, DataProblem } from "./data-location";
import { resolveLanguage } from "./language";

const ANSWERS = ["again", "without", "quit"] as const;

function detail(problem: DataProblem, t: Translate): string {
  if (problem.kind === "away") return t("recovery.awayFolder", { folder: problem.folder });
  return inWords(sentencesOf(problem.error), t);
}

/**
 * The first place in which the data is, or which the user takes without it; null when they would rather quit. In the
 * default folder the app would look new, and what they do there would be hidden once the data is back.
 */
export async function reachData(
  shell: Pick<Shell, "askFirst" | "languages"> & { readonly facts: Pick<Shell["facts"], "display"> },
  found: DataPlace,
  look: () => Promise<DataPlace>,
): Promise<DataPlace | null> {
  const language = resolveLanguage("system", shell.languages());
  const t: Translate = (key, values) => translate(language, key, values);
  for (let place = found; ; place = await look()) {
    const { problem } = place;
    // What was not copied is still where it was. Without a display nobody could answer.
    if (!problem || problem.kind === "not-copied" || !shell.facts.display) return place;
    const answer = await shell.askFirst({
      title: "Tolvan",
      message: t("recovery.awayTitle"),
      detail: detail(problem, t),
      buttons: [t("recovery.tryAgain"), t("recovery.withoutData"), t("quit.confirm")],
      cancel: ANSWERS.indexOf("quit"),
    });
    if (ANSWERS[answer] === "without") return place;
    if (ANSWERS[answer] === "quit") return null;
  }
}
