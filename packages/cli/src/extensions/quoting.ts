// Words of others inside a message that reaches the model in the user's role.

/** Puts a stranger's text between tags which it cannot close, and in which it cannot pose as a note of ours. */
export function quoted(tag: string, text: string): string {
  const harmless = text.replace(new RegExp(`<(?=[\\s/]*(?:${tag}|system-note))`, "gi"), "&lt;");
  return `<${tag}>\n${harmless}\n</${tag}>`;
}
