/*
 * Checks which preview a file's name and bytes lead to, and where long content is cut. The bytes
 * stay in memory and are handed over by two readers, one for the beginning and one for the whole.
 * Word files and workbooks go through the real converter process, so those cases cover its JSON
 * answer too.
 */
import { readFileSync } from "node:fs";
import { utils, write } from "@e965/xlsx";
import { describe, expect, test } from "vitest";
import { fileView, opensInDefaultApp } from ".";
import { convertOffice } from "./office";

function view(name: string, content: string | Buffer, head = false) {
  const bytes = Buffer.from(content);
  return fileView(name, bytes.length, head, {
    start: async (count) => bytes.subarray(0, count),
    whole: async () => bytes,
  });
}

/**
 * A null cell is left out of the sheet, which is how the tests make gaps.
 */
function workbook(sheets: Record<string, unknown[][]>): Buffer {
  const book = utils.book_new();
  for (const [name, rows] of Object.entries(sheets)) utils.book_append_sheet(book, utils.aoa_to_sheet(rows), name);
  return write(book, { type: "buffer", bookType: "xlsx" });
}

/** It holds a style map that would make a `<link>` of its bold word. */
const LETTER = readFileSync(new URL("./fixtures/letter.docx", import.meta.url));
/**
 * A text that may be saved carries a hash; the read-only cases below expect null instead.
 */
const EDITABLE = { kind: "text", head: false, hash: expect.any(String) };

describe("previews", () => {
  // The limits are inclusive: 9,999 line breaks make 10,000 lines and pass, one more does not. A
  // zero byte counts only among the first 8,000 bytes. The Word file under the old extension keeps
  // only its text, so the bold is gone and its last line break leaves an empty paragraph.
  test.each([
    ["an empty file", "a", "", EDITABLE],
    ["a text at the size limit", "a", "x".repeat(1_048_576), EDITABLE],
    ["a text past the size limit", "a", "x".repeat(1_048_577), { kind: "large" }],
    ["a text at the line limit", "a", "\n".repeat(9_999), EDITABLE],
    ["a text past the line limit", "a", "\n".repeat(10_000), { kind: "large" }],
    ["a text that is not UTF-8 read-only", "a", Buffer.from("café", "latin1"), { kind: "text", hash: null }],
    ["marks beyond measure read-only", "a", `a${"\u0301".repeat(200)}`, { kind: "text", hash: null }],
    ["an early zero byte", "a", `${"x".repeat(7_999)}\0`, { kind: "binary" }],
    ["a late zero byte", "a", `${"x".repeat(8_000)}\0`, EDITABLE],
    ["a drawing", "a.SVG", "<svg/>", { kind: "image", mimeType: "image/svg+xml", data: "PHN2Zy8+" }],
    ["an image past its limit", "a.png", Buffer.alloc(20_971_521), { kind: "binary" }],
    ["a Word file", "a.DOCX", LETTER, { kind: "document", html: "<p>Dear &lt;you&gt;, <strong>hello</strong></p>" }],
    ["a Word file named as the old kind", "a.doc", LETTER, { html: "<p>Dear &lt;you&gt;, hello</p><p><br></p>" }],
    ["a damaged Word file", "a.docx", LETTER.subarray(0, 200), { kind: "binary", size: 200 }],
    ["a damaged Word file of the old kind", "a.doc", "not one", { kind: "binary" }],
  ])("show %s", async (_what, name, content, expected) => {
    expect(await view(name, content)).toMatchObject(expected);
  });

  // At three bytes a line, 600,000 lines are 1.8 million bytes, past the size limit for a whole
  // text, yet the head is still shown.
  test.each([20_000, 600_000])("show the first of %i lines, which cannot be saved", async (lines) => {
    const text = "x\n".repeat(2_000).trimEnd();
    expect(await view("a", "x\r\n".repeat(lines), true)).toMatchObject({ kind: "text", text, head: true, hash: null });
  });

  test("cut a workbook's sheets and keep their gaps", async () => {
    const tall = Array.from({ length: 1_500 }, () => ["x"]);
    // "Tall" has 1,500 rows and "Wide" 60 columns, beyond the 1,000 and 50 that are kept. The
    // number 1.5 comes back as text, and missing cells as empty texts.
    const book = workbook({ Gaps: [["a", 1.5], [], [null, "b"]], Tall: tall, Wide: [Array(60).fill("x")], Empty: [] });
    expect(await view("a.xlsx", book)).toMatchObject({
      sheets: [
        {
          name: "Gaps",
          truncated: false,
          rows: [
            ["a", "1.5"],
            ["", ""],
            ["", "b"],
          ],
        },
        { name: "Tall", truncated: true, rows: tall.slice(0, 1_000) },
        { name: "Wide", truncated: true, rows: [Array(50).fill("x")] },
        { name: "Empty", truncated: false, rows: [] },
      ],
    });
  });

  test("end after the two million characters that a window can show", async () => {
    // At 3,000 characters a row, 666 rows use 1,998,000 and the next passes two million. The count
    // runs on across sheets, so "Later" loses even its short row.
    const rows = Array.from({ length: 900 }, () => ["x".repeat(3_000)]);
    const book = await view("a.xlsx", workbook({ Long: rows, Later: [["y"]] }));
    expect(book).toMatchObject({ kind: "sheets", cut: true, sheets: [{ rows: rows.slice(0, 666) }, { rows: [] }] });
    expect(await view("a.xlsx", workbook({ Short: [["x"]] }))).toMatchObject({ cut: false });
  });

  test("leave a sheet's first cell in its row and column", async () => {
    // The range starts at C2, but the rows must start at A1: one empty row, then two empty cells
    // before the "x".
    const book = utils.book_new({ "!ref": "C2:C2", C2: { t: "s", v: "x" } });
    const rows = [Array(3).fill(""), ["", "", "x"]];
    expect(await view("a.xlsx", write(book, { type: "buffer" }))).toMatchObject({ sheets: [{ rows }] });
  });

  test("give up on a conversion that takes too long", async () => {
    // Whatever is not an exit with code 0 becomes "binary", a timeout included.
    expect(await convertOffice("docx", LETTER, 0)).toEqual({ kind: "binary" });
  });

  test("hand nothing that could run to the system", () => {
    // Only the last extension counts, and ".png" is a bare name without one. "constructor" is a
    // key that plain objects inherit, so a careless lookup would find it.
    expect(["a.PDF", "a.docm", "a.png.sh", ".png", "a.constructor"].filter(opensInDefaultApp)).toEqual(["a.PDF"]);
  });
});
