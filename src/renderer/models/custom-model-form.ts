// A custom model while it is typed: its texts, what is wrong with them, and the entry they make.
import {
  type CustomModelEntry,
  type CustomModelView,
  type ModelCost,
  THINKING_LEVELS,
  type ThinkingLevel,
} from "../../shared/models";
import type { StringKey } from "../../shared/strings";

/**
 * The four rates share one problem in `ModelProblems`, because a price is valid only as a whole.
 */
export const RATE_FIELDS = ["input", "output", "cacheRead", "cacheWrite"] as const;
const DEFAULT_LEVELS: readonly ThinkingLevel[] = ["off", "minimal", "low", "medium", "high"];

/**
 * Figures stay texts while they are typed, so that half-finished or wrong input can be shown and
 * judged. They become numbers only in `entryOf`.
 */
export interface ModelForm extends Readonly<Record<keyof ModelCost, string>> {
  readonly id: string;
  readonly name: string;
  readonly contextWindow: string;
  readonly maxTokens: string;
  readonly reasoning: boolean;
  readonly levels: readonly ThinkingLevel[];
  readonly image: boolean;
}

export type ModelProblems = Readonly<Record<"id" | "contextWindow" | "maxTokens" | "price", StringKey | null>>;

export function formOf(model: CustomModelView | null): ModelForm {
  // Writes a number so that the checks below accept it again: no grouping, a dot for decimals
  // whatever the user's locale, and no exponent. 200000 stays "200000" and 0.0000001 does not
  // become "1e-7". A missing value gives an empty text, while 0 gives "0".
  const figure = (value: number | null | undefined) =>
    value?.toLocaleString("en", { useGrouping: false, maximumFractionDigits: 20 }) ?? "";
  return {
    id: model?.id ?? "",
    name: model?.name ?? "",
    contextWindow: figure(model?.contextWindow),
    maxTokens: figure(model?.maxTokens),
    reasoning: model?.reasoning ?? false,
    levels: model?.thinkingLevels ?? DEFAULT_LEVELS,
    image: model?.image ?? false,
    input: figure(model?.cost?.input),
    output: figure(model?.cost?.output),
    cacheRead: figure(model?.cost?.cacheRead),
    cacheWrite: figure(model?.cost?.cacheWrite),
  };
}

/**
 * Switching thinking on fills in the usual levels if the form has none besides "off"; an empty
 * list counts too, as `every` is true for it. Switching it off leaves the levels in the form, so a
 * choice returns when it is switched on again.
 */
export function withReasoning(form: ModelForm, reasoning: boolean): ModelForm {
  const needsLevels = reasoning && form.levels.every((level) => level === "off");
  return { ...form, reasoning, levels: needsLevels ? DEFAULT_LEVELS : form.levels };
}

export function withLevelToggled(form: ModelForm, level: ThinkingLevel): ModelForm {
  // The comparison flips the membership of `level` and keeps that of the others. Filtering the
  // full list, instead of appending, keeps the levels in their fixed order whatever the order of
  // clicks.
  return { ...form, levels: THINKING_LEVELS.filter((each) => form.levels.includes(each) !== (each === level)) };
}

/**
 * Texts are trimmed before each check, as they are when saved. `otherIds` must not contain the id
 * of the model being edited, or it would count as taken.
 */
export function problemsOf(form: ModelForm, otherIds: readonly string[]): ModelProblems {
  return {
    id: idProblem(form.id.trim(), otherIds),
    contextWindow: sizeProblem(form.contextWindow.trim()),
    maxTokens: sizeProblem(form.maxTokens.trim()),
    price: priceProblem(RATE_FIELDS.map((rate) => form[rate].trim())),
  };
}

function idProblem(id: string, otherIds: readonly string[]): StringKey | null {
  if (id === "") return "customModel.idRequired";
  return otherIds.includes(id) ? "customModel.idTaken" : null;
}

/**
 * A size is optional, so empty is fine. Otherwise it takes a whole number above zero: "007"
 * passes, while "0", "1.5" and "-3" do not.
 */
function sizeProblem(text: string): StringKey | null {
  return text === "" || /^0*[1-9]\d*$/.test(text) ? null : "customModel.positive";
}

/**
 * Prices are all or nothing: four empty texts mean no known price, and a partly filled set is
 * reported before the figures themselves are looked at. Only plain decimals pass, so "1e3" and
 * ".5" fail, as does a row of digits too long for a finite number.
 */
function priceProblem(texts: readonly string[]): StringKey | null {
  if (texts.every((text) => text === "")) return null;
  if (texts.includes("")) return "customModel.priceAll";
  return texts.every((text) => /^\d+(\.\d+)?$/.test(text) && Number.isFinite(Number(text)))
    ? null
    : "customModel.priceBad";
}

/** Of a form without problems. */
export function entryOf(form: ModelForm): CustomModelEntry {
  const size = (text: string) => (text.trim() === "" ? null : Number(text));
  // An empty text converts to 0, so without a typed price this holds four zeros. The check on
  // `input` below then saves null instead of a free model. One rate is enough to decide, because a
  // form without problems has all four or none.
  const cost = {
    input: Number(form.input),
    output: Number(form.output),
    cacheRead: Number(form.cacheRead),
    cacheWrite: Number(form.cacheWrite),
  };
  return {
    id: form.id.trim(),
    name: form.name.trim() || null,
    contextWindow: size(form.contextWindow),
    maxTokens: size(form.maxTokens),
    reasoning: form.reasoning,
    thinkingLevels: form.reasoning ? form.levels : [],
    image: form.image,
    cost: form.input.trim() === "" ? null : cost,
  };
}
