/*
 * Checks that `htmlExport` puts linked files into the page as styles, scripts or data URLs, and
 * leaves a link as it was where that cannot be done. The files come from a table in memory, and
 * the helper returns the finished body along with the paths that were asked for, so a test can
 * also tell what was not read.
 */
import { expect, test } from "vitest";
import { prototype } from "../../../testing/designs";
import { htmlExport } from "./html-export";

/**
 * `b.css` and `c.css` import each other, to test that packing ends. The closing tags and the `$&`
 * are there because they would break out of an inlined element or be expanded by a plain string
 * replacement.
 */
const FILES: Record<string, string | Buffer> = {
  "css/a.css": `a{b:url( '../img/my%20bg.png' );c:url(f.woff2?v=2#x);d:url(https://x/y);e:url(/r);f:url(#g)}/*</style>*/`,
  "css/b.css": `@import 'more/c.css' print;`,
  "css/more/c.css": `@import "../b.css";g{h:url(../f.woff2)}`,
  "img/my bg.png": "png",
  "css/f.woff2": "font",
  "app.js": `"</SCRIPT>" + "$&"`,
  "late.js": "b()",
  "print.css": "p{}",
  "large.mp4": Buffer.alloc(20 * 1024 * 1024),
};

const FONT = `g{h:url("data:font/woff2;base64,Zm9udA==")}`;
const cssData = (css: string) => `data:text/css;base64,${btoa(css)}`;

/**
 * For a path missing from the table, `expect.unreachable` throws inside `read`. The export takes
 * that as an unreadable file and keeps the link, so it shows up in `reads` and not as a failure of
 * its own.
 */
async function exportedBody(html: string) {
  const reads: string[] = [];
  async function read(path: string): Promise<Buffer> {
    reads.push(path);
    return Buffer.from(FILES[path] ?? expect.unreachable());
  }
  const page = await htmlExport(prototype("a", html), { read }, "light");
  return { body: page.slice(page.indexOf("<body>") + "<body>".length, page.lastIndexOf("</body>")), reads };
}

// In the import case three sheets are packed into one another, `c`, `b` and `c` again; the next
// link to `b.css` is at the depth limit and stays.
test.each([
  [
    `<LINK rel="stylesheet" href='files/css/a.css'>`,
    `<style>a{b:url("data:image/png;base64,cG5n");c:url("data:font/woff2;base64,Zm9udA==#x");d:url(https://x/y);e:url(/r);f:url(#g)}/*<\\/style>*/</style>`,
  ],
  [
    `<style>@import "files/css/more/c.css"</style>`,
    `<style>@import "${cssData(`@import url("${cssData(`@import url("${cssData(`@import url("files/css/b.css");${FONT}`)}") print;`)}");${FONT}`)}"</style>`,
  ],
  [`<script type="module" src="files/app.js"></script>`, `<script type="module">"<\\/SCRIPT>" + "$&"</script>`],
  [`<script src="files/late.js" defer></script><p>`, `<p><script defer>b()</script>`],
  [`<link rel="stylesheet" media="print" href="files/print.css">`, `<style media="print">p{}</style>`],
  [`<img src="files/img/my bg.png">`, `<img src="data:image/png;base64,cG5n">`],
  [`<img src=files/css/../img/my%20bg.png>`, `<img src=data:image/png;base64,cG5n>`],
])("%s is put inside", async (html, inlined) => {
  expect((await exportedBody(html)).body).toBe(inlined);
});

test("what leads out of the folder is not read; what is missing, or finds no room, stays a link", async () => {
  const links = `<a href="files/../x"><a href="files/%2e%2e/x"><a href="files/%"><link href="files/gone.css">`;
  expect(await exportedBody(links)).toEqual({ body: links, reads: ["gone.css"] });

  // The room is 50 MiB and a byte costs 1.4, so the first 20 MiB video takes 28 and leaves about
  // 22, too little for the second. The file is still read just once.
  const { body, reads } = await exportedBody(`<video src="files/large.mp4">`.repeat(2));
  expect([body.slice(0, 27), body.slice(-29), reads]).toEqual([
    `<video src="data:video/mp4;`,
    `<video src="files/large.mp4">`,
    ["large.mp4"],
  ]);
});
