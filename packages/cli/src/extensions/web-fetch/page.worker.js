// A program that turns the page on its input into Markdown. A page can be made to take minutes and gigabytes.
import { json } from "node:stream/consumers";
import { Readability } from "@mozilla/readability";
import { parseHTML } from "linkedom";
import TurndownService from "turndown";

const UNREAD = "script, style, noscript, template, svg, iframe, nav, button, [hidden]";
/** An article with less of the page's text than this was picked wrongly, as happens with references and indexes. */
const ARTICLE_SHARE = 0.6;

const { html, url } = /** @type {{ html: string, url: string }} */ (await json(process.stdin));

/** @param {string | null | undefined} text */
const lengthOf = (text) => (text ?? "").replace(/\s+/g, "").length;

function readPage() {
  // The parser supplies no elements that a page leaves out.
  const whole = /<html[\s>]/i.test(html) && /<body[\s>]/i.test(html);
  const { document } = parseHTML(whole ? html : `<html><body>${html}</body></html>`);
  const title = document.querySelector("title")?.textContent?.trim();
  for (const element of document.querySelectorAll(`${UNREAD}, title, img[src^="data:"]`)) element.remove();
  for (const lineBreak of document.querySelectorAll("pre br")) lineBreak.replaceWith("\n");
  const base = URL.parse(document.querySelector("base[href]")?.getAttribute("href") ?? "", url)?.href ?? url;
  for (const element of document.querySelectorAll("a[href], img[src]")) {
    const name = element.localName === "a" ? "href" : "src";
    const target = element.getAttribute(name) ?? "";
    if (target.startsWith("#")) element.removeAttribute(name);
    else element.setAttribute(name, URL.parse(target, base)?.href ?? "");
  }
  const main = document.querySelector("main, [role=main]");
  if (main && lengthOf(main.textContent) > 0) return { title, content: main.innerHTML };
  const { innerHTML, textContent } = document.documentElement;
  const article = new Readability(document, { keepClasses: true }).parse();
  const isWhole = lengthOf(article?.textContent) >= lengthOf(textContent) * ARTICLE_SHARE;
  return { title, content: (isWhole && article?.content) || innerHTML };
}

const markdown = new TurndownService({ headingStyle: "atx", codeBlockStyle: "fenced", bulletListMarker: "-" });
// A model reads this, and would copy the backslashes into names such as max_length.
markdown.escape = (text) => text;
markdown.addRule("cell", {
  filter: ["th", "td"],
  replacement: (content) => ` ${content.trim().replace(/\s+/g, " ")} |`,
});
markdown.addRule("row", { filter: "tr", replacement: (content) => `\n|${content}\n` });
markdown.addRule("bare-code", {
  filter: (node) => node.nodeName === "PRE" && node.firstChild?.nodeName !== "CODE",
  replacement: (_content, node) => `\n\n\`\`\`\n${node.textContent?.trimEnd()}\n\`\`\`\n\n`,
});

const { title, content } = readPage();
const text = markdown.turndown(content);
process.stdout.write(title && text ? `Title: ${title}\n\n${text}` : text);
