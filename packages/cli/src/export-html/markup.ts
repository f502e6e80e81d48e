// Turns a session's text into HTML. It comes from models, files and the web, so none of it may become markup.

export function escapeHtml(text: unknown): string {
  return String(text).replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);
}

/** Quotes and lists that each hold the next would end the renderer's stack. */
const TOO_DEEP = /^(?:[ \t]*(?:>|(?:[-*+]|\d+[.)])(?=[ \t]))){50}/m;

export type Markdown = (text: string) => string;

function link(address: string, html: string): string {
  if (!/^(?:https?:\/\/|mailto:)/i.test(address)) return html;
  return `<a href="${escapeHtml(address)}" rel="noreferrer">${html}</a>`;
}

/**
 * Loads the Markdown renderer. HTML in the text shows as text, and an image becomes a link: opening the page fetches
 * nothing.
 */
export async function loadMarkdown(): Promise<Markdown> {
  const { Marked } = await import("marked");
  const marked = new Marked({
    tokenizer: { html: () => undefined, tag: () => undefined },
    renderer: {
      link({ href, tokens }) {
        return link(href, this.parser.parseInline(tokens));
      },
      image: ({ href, text }) => link(href, escapeHtml(text || href)),
    },
  });
  return (text) => (TOO_DEEP.test(text) ? `<pre>${escapeHtml(text)}</pre>` : marked.parse(text, { async: false }));
}
