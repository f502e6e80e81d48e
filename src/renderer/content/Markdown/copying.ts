// What a selection of a reply is on the clipboard. The engine would copy each letter of a formula on a line of its own,
// links without their addresses, and the colours of the dark theme, which cannot be read on another program's white.

const FORMULA = ".markdown-formula";
const KEPT_ATTRIBUTES = new Set(["href", "start", "value", "colspan", "type", "checked"]);

/** For the whole page: a selection may reach over several texts. */
export function copyAsText(event: ClipboardEvent): void {
  const selection = getSelection();
  const inField = event.target instanceof HTMLInputElement || event.target instanceof HTMLTextAreaElement;
  if (event.defaultPrevented || inField || !event.clipboardData || !selection || selection.isCollapsed) return;
  const range = withWholeFormulas(selection.getRangeAt(0));
  const around = elementAt(range.commonAncestorContainer);
  // Lines of code are copied as they stand.
  if (around?.closest("pre, .markdown-source")) return;
  const part = copyOf(range, around);
  if (!around?.closest(".markdown") && !part.querySelector(".markdown")) return;

  const { text, html } = contentOf(part);
  event.clipboardData.setData("text/plain", text);
  event.clipboardData.setData("text/html", html);
  event.preventDefault();
}

/** The lines that a part of the page shows. */
export function shownLines(selected: Range): string {
  const range = withWholeFormulas(selected);
  const around = elementAt(range.commonAncestorContainer);
  const part = copyOf(range, around);
  if (around) part.style.whiteSpace = getComputedStyle(around).whiteSpace;
  return contentOf(part).text;
}

function contentOf(part: HTMLElement): { readonly text: string; readonly html: string } {
  // Frames would load their pages again, and drawings are no text.
  for (const element of part.querySelectorAll("iframe, svg")) element.remove();
  // The engine tells what can be selected, and how words lie in lines, only of what is on the page.
  part.className = "markdown markdown-copied";
  document.body.append(part);
  const unselectable = [...part.querySelectorAll("*")].filter((one) => getComputedStyle(one).userSelect === "none");
  for (const element of unselectable) element.remove();
  for (const formula of part.querySelectorAll<HTMLElement>(FORMULA)) formula.replaceChildren(sourceOf(formula));
  const html = markup(part);
  for (const item of part.querySelectorAll("li")) showMark(item);
  // biome-ignore lint/performance/useDomNodeTextContent: the clipboard needs the lines as they are drawn
  const text = part.innerText;
  part.remove();
  return { text: text.replace(/^\n+|(?<!\n)\n+$/g, ""), html };
}

/** With the list or table whose items or rows are selected, and each item's own number: the first may be left out. */
function copyOf(range: Range, around: Element | null): HTMLElement {
  const items = [...(around?.querySelectorAll<HTMLLIElement>("ol > li") ?? [])];
  for (const list of new Set(items.map((item) => item.parentElement))) {
    if (!(list instanceof HTMLOListElement)) continue;
    for (const [index, item] of [...list.children].entries())
      if (item instanceof HTMLLIElement) item.value = list.start + index;
  }
  let copy: Node = range.cloneContents();
  for (const item of items) item.removeAttribute("value");
  for (let outer = around; outer?.matches("ol, ul, table, thead, tbody, tr"); outer = outer.parentElement) {
    const box = outer.cloneNode();
    box.appendChild(copy);
    copy = box;
  }
  const part = document.createElement("div");
  part.append(copy);
  return part;
}

/** Without our looks. */
function markup(drawn: HTMLElement): string {
  const part = document.createElement("div");
  part.append(...drawn.cloneNode(true).childNodes);
  for (const link of part.querySelectorAll<HTMLElement>('[role="link"]')) {
    const anchor = document.createElement("a");
    anchor.href = link.dataset["tip"] ?? "";
    anchor.append(...link.childNodes);
    link.replaceWith(anchor);
  }
  for (const element of part.querySelectorAll("*")) {
    for (const { name } of [...element.attributes]) if (!KEPT_ATTRIBUTES.has(name)) element.removeAttribute(name);
  }
  return part.innerHTML;
}

/** A list's numbers and dashes are no text of the page, and its paragraphs would stand far apart. */
function showMark(item: HTMLLIElement): void {
  const done = item.querySelector<HTMLInputElement>(":scope > input")?.checked;
  const mark = document.createElement("span");
  mark.style.whiteSpace = "pre";
  let indent = "";
  for (let outer = item.parentElement?.closest("li"); outer; outer = outer.parentElement?.closest("li"))
    indent += "   ";
  mark.textContent = `${indent}${item.hasAttribute("value") ? `${item.value}.` : "-"} ${done === undefined ? "" : `[${done ? "x" : " "}] `}`;
  for (const paragraph of item.querySelectorAll(":scope > p")) {
    const line = document.createElement("div");
    line.append(...paragraph.childNodes);
    paragraph.replaceWith(line);
  }
  (item.querySelector(":scope > div") ?? item).prepend(mark);
}

function sourceOf(formula: HTMLElement): string {
  const source = formula.querySelector("annotation")?.textContent ?? formula.textContent;
  return formula.dataset["display"] ? `$$\n${source.trim()}\n$$` : `$${source}$`;
}

function withWholeFormulas(selected: Range): Range {
  const range = selected.cloneRange();
  const first = elementAt(range.startContainer)?.closest(FORMULA);
  const last = elementAt(range.endContainer)?.closest(FORMULA);
  if (first) range.setStartBefore(first);
  if (last) range.setEndAfter(last);
  return range;
}

function elementAt(node: Node): Element | null {
  return node instanceof Element ? node : node.parentElement;
}
