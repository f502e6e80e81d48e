// Converts one Word file or workbook from its input, and prints JSON. It throws for a file that cannot be read.
import { buffer } from "node:stream/consumers";

const MAX_SHEET_ROWS = 1_000;
const MAX_SHEET_COLUMNS = 50;

/** @param {string} text */
function textHtml(text) {
  const escaped = text.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;");
  return escaped
    .split(/\r?\n/)
    .map((line) => `<p>${line || "<br>"}</p>`)
    .join("");
}

/**
 * @param {Buffer} bytes
 * @returns {Promise<import("../../../shared/files").Sheet[]>}
 */
async function readSheets(bytes) {
  const { read, utils } = await import("@e965/xlsx");
  const workbook = read(bytes, { cellDates: true, sheetRows: MAX_SHEET_ROWS + 1 });
  return workbook.SheetNames.map((name) => {
    const sheet = workbook.Sheets[name];
    if (!sheet?.["!ref"]) return { name, truncated: Boolean(sheet?.["!fullref"]), rows: [] };
    // The range is cut first: one far cell would otherwise fill every row up to it with empty texts.
    const { e: last } = utils.decode_range(sheet["!ref"]);
    const end = { r: Math.min(last.r, MAX_SHEET_ROWS - 1), c: Math.min(last.c, MAX_SHEET_COLUMNS - 1) };
    // A sheet's own range begins at its first cell that holds something.
    const range = { s: { r: 0, c: 0 }, e: end };
    /** @type {unknown[][]} */
    const rows = utils.sheet_to_json(sheet, { range, header: 1, raw: false, blankrows: true, defval: "" });
    const truncated = end.r < last.r || end.c < last.c;
    return { name, truncated, rows: rows.map((row) => Array.from(row, (cell) => String(cell ?? ""))) };
  });
}

/**
 * @param {string | undefined} kind
 * @param {Buffer} bytes
 * @returns {Promise<import("./office").OfficeContent>}
 */
async function convert(kind, bytes) {
  if (kind === "sheet") return { kind: "sheets", sheets: await readSheets(bytes) };
  if (kind === "docx") {
    const { default: mammoth } = await import("mammoth");
    // With a style map of its own the file would choose its tags and attributes, such as one that opens a connection.
    const { value: html } = await mammoth.convertToHtml({ buffer: bytes }, { includeEmbeddedStyleMap: false });
    return { kind: "document", html };
  }
  const { default: WordExtractor } = await import("word-extractor");
  return { kind: "document", html: textHtml((await new WordExtractor().extract(bytes)).getBody()) };
}

// What a library prints must not get into the answer.
console.log = console.error;
process.stdout.write(JSON.stringify(await convert(process.argv[2], await buffer(process.stdin))));
