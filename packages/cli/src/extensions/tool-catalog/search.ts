// Finds tools by the words of a query.
import type { ToolDefinition } from "../../api/tool-definition";

const MOST_FOUND = 8;
const MOST_WORDS = 30;
const NAME_WEIGHT = 3;
/** A tool that scores less than this share of the best one matched only a word that says little. */
const LEAST_SHARE = 0.3;

export const NOTHING_FOUND = "No tool matches these words. Try others, or a server's name.";

type Searched = Pick<ToolDefinition, "name" | "description">;

function wordsOf(query: string): string[] {
  const words = query.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];
  return [...new Set(words.map((word) => word.replace(/(?<=.{3})s$/, "")))].slice(0, MOST_WORDS);
}

/** The best first. A word counts more in a name than in a description, and the more the fewer tools have it. */
export function findTools<Tool extends Searched>(tools: readonly Tool[], query: string): Tool[] {
  const asked = query.split(/[\s,]+/);
  const named = tools.filter(({ name }) => asked.includes(name));
  if (named.length === asked.filter(Boolean).length) return named.slice(0, MOST_FOUND);
  const entries = tools.map((tool) => ({
    tool,
    name: tool.name.toLowerCase(),
    description: tool.description.toLowerCase(),
    score: 0,
  }));
  for (const word of wordsOf(query)) {
    const having = entries.filter(({ name, description }) => name.includes(word) || description.includes(word));
    const rarity = Math.log(1 + entries.length / having.length);
    for (const entry of having) entry.score += rarity * (entry.name.includes(word) ? NAME_WEIGHT : 1);
  }
  const ranked = entries.filter(({ score }) => score > 0).sort((a, b) => b.score - a.score);
  const least = (ranked[0]?.score ?? 0) * LEAST_SHARE;
  return ranked.slice(0, MOST_FOUND).flatMap(({ tool, score }) => (score >= least ? [tool] : []));
}

/** Of tools that cannot be called for now: why, and what can be done about it. */
export function outagesOf(tools: readonly Pick<ToolDefinition, "name" | "outage">[]): string[] {
  const outages = new Set(tools.flatMap(({ outage }) => outage ?? []));
  const namesWith = (wanted: string) => tools.flatMap(({ name, outage }) => (outage === wanted ? [name] : []));
  return [...outages].map((outage) => `${namesWith(outage).join(", ")}: ${outage}`);
}
