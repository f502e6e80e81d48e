// How an invoked skill stands in a user message: its text in a block, then the user's own words.

export interface SkillBlock {
  readonly name: string;
  readonly userMessage?: string;
}

export function formatSkillBlock(name: string, text: string, words: string): string {
  const block = `<skill name="${name.replaceAll('"', "'")}">\n${text.replaceAll("</skill>", "<\\/skill>")}\n</skill>`;
  return words === "" ? block : `${block}\n\n${words}`;
}

export function parseSkillBlock(text: string): SkillBlock | undefined {
  const [, name, rest] = /^<skill name="([^"]+)">.*?<\/skill>(.*)$/s.exec(text) ?? [];
  if (name === undefined) return undefined;
  const userMessage = rest?.trim();
  return userMessage ? { name, userMessage } : { name };
}
