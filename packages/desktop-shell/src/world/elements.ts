// Makes the elements that the shell draws.

type Child = Node | string | null | false;

export function element<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  properties: Partial<HTMLElementTagNameMap[Tag]> = {},
  ...children: Child[]
): HTMLElementTagNameMap[Tag] {
  // These are DOM properties, not attributes, which is why handlers can be passed as functions and
  // names are written as `className` or `ariaLabel`.
  const made = Object.assign(document.createElement(tag), properties);
  // Callers can write `condition && node` as a child. Without the filter, `append` would turn null
  // and false into visible text.
  made.append(...children.filter((child) => child !== null && child !== false));
  return made;
}

export function button(label: string, className: string, onclick: () => void): HTMLButtonElement {
  return element("button", { type: "button", className: `button ${className}`, onclick }, label);
}

const FOLDER =
  "M1.75 4.25a1.5 1.5 0 0 1 1.5-1.5h2.6l1.5 1.75h5.4a1.5 1.5 0 0 1 1.5 1.5v5.75a1.5 1.5 0 0 1-1.5 1.5h-9.5a1.5 1.5 0 0 1-1.5-1.5z";
const FILE = "M9.25 1.75h-4.5a1.5 1.5 0 0 0-1.5 1.5v9.5a1.5 1.5 0 0 0 1.5 1.5h6.5a1.5 1.5 0 0 0 1.5-1.5v-7.5zv3.5h3.5";

/** Drawn, as a machine may have no font with such signs. */
const ICONS = {
  folder: FOLDER,
  newFolder: `${FOLDER}M8 7v4M6 9h4`,
  file: FILE,
  documents: `${FILE}M5.75 8.5h4.5M5.75 11.25h4.5`,
  home: "M2.25 6.75 8 2l5.75 4.75v5.75a1.25 1.25 0 0 1-1.25 1.25h-9a1.25 1.25 0 0 1-1.25-1.25zM6.25 13.75v-4.5h3.5v4.5",
  downloads: "M8 2.25v7.5M4.75 6.75 8 10l3.25-3.25M2.5 13.5h11",
  drive: "M1.75 8.5 3.9 3.25h8.2l2.15 5.25v3a1.25 1.25 0 0 1-1.25 1.25H3a1.25 1.25 0 0 1-1.25-1.25zh12.5M4.25 10.65h1",
  up: "M8 13V3.25M3.75 7.25 8 3l4.25 4.25",
  check: "m3.5 8.5 3 3 6-7",
  more: "m6.5 4.5 3.5 3.5-3.5 3.5",
};

export function icon(name: keyof typeof ICONS): SVGSVGElement {
  // SVG elements need their namespace; `createElement("svg")` would give an unknown HTML element
  // that draws nothing.
  const make = <Tag extends "svg" | "path">(tag: Tag) => document.createElementNS("http://www.w3.org/2000/svg", tag);
  const svg = make("svg");
  svg.setAttribute("viewBox", "0 0 16 16");
  // Screen readers skip the drawing, so a control that shows only an icon needs a label of its
  // own, as the `up` button gets.
  svg.ariaHidden = "true";
  // `appendChild` returns the new path, so `d` is set on the path and not on the svg.
  svg.appendChild(make("path")).setAttribute("d", ICONS[name]);
  return svg;
}
