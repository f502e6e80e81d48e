// Runs in the page of an exported session: shows the chosen branch, narrowed by the filter and the search.
const main = document.querySelector("main");
const articles = [...main.children];
const [branch, filter, search, count] = ["branch", "filter", "search", "count"].map((id) =>
  document.getElementById(id),
);
const texts = articles.map((article) => article.textContent.toLowerCase());

const FILTERS = {
  default: ({ kind }) => kind !== "note",
  "no-tools": ({ kind }) => kind !== "note" && kind !== "tool",
  user: ({ kind }) => kind === "user",
  labeled: ({ labeled }) => labeled !== undefined,
  all: () => true,
};

/** The places of the articles from a leaf up to its root. */
function pathTo(leaf) {
  const path = new Set();
  for (let at = leaf; at >= 0; at = Number(articles[at].dataset.parent)) path.add(at);
  return path;
}

function show() {
  const path = branch.value === "" ? undefined : pathTo(Number(branch.value));
  const words = search.value.toLowerCase().split(/\s+/);
  articles.forEach((article, at) => {
    const fits = FILTERS[filter.value](article.dataset) && words.every((word) => texts[at].includes(word));
    article.hidden = !fits || path?.has(at) === false;
  });
  main.dataset.filter = filter.value;
  const figures = { shown: articles.filter((article) => !article.hidden).length, total: articles.length };
  count.value = count.dataset.text.replace(/\{(\w+)\}/g, (_, name) => figures[name]);
}

document.addEventListener("input", show);
show();
