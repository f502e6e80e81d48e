// Converts one Word file or workbook from its input, and prints JSON. It throws for a file that cannot be read.
import { buffer } from "node:stream/consumers";

const MAX_SHEET_ROWS = 1_000;
const MAX_SHEET_COLUMNS = 50;
/** Marks and tags count too. Pictures have a limit of their own: that of the file. */
const MAX_TEXT_CHARS = 2_000_000;

/**
 * @param {string} html
 * @returns {import("./office").OfficeContent}
 */
function documentOf(html) {
  let left = MAX_TEXT_CHARS;
  for (const { 0: part, index } of html.matchAll(/<img[^>]*>|<[^>]*>|[^<]+/g)) {
    if (part.startsWith("<img")) continue;
    if (part.length > left) return { kind: "document", html: html.slice(0, index + left), cut: true };
    left -= part.length;
  }
  return { kind: "document", html, cut: false };
}

/**
 * @param {readonly import("../../../shared/files").Sheet[]} whole
 * @returns {import("./office").OfficeContent}
 */
function sheetsOf(whole) {
  let left = MAX_TEXT_CHARS;
  /** @param {readonly string[]} row */
  function isBeyond(row) {
    left -= row.join("").length;
    return left < 0;
  }
  const sheets = whole.map((sheet) => {
    const end = sheet.rows.findIndex(isBeyond);
    return end === -1 ? sheet : { ...sheet, rows: sheet.rows.slice(0, end) };
  });
  return { kind: "sheets", sheets, cut: left < 0 };
}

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
  if (kind === "sheet") return sheetsOf(await readSheets(bytes));
  if (kind === "docx") {
    const { default: mammoth } = await import("mammoth");
    // With a style map of its own the file would choose its tags and attributes, such as one that opens a connection.
    const { value: html } = await mammoth.convertToHtml({ buffer: bytes }, { includeEmbeddedStyleMap: false });
    return documentOf(html);
  }
  const { default: WordExtractor } = await import("word-extractor");
  return documentOf(textHtml((await new WordExtractor().extract(bytes)).getBody()));
}

// What a library prints must not get into the answer.
console.log = console.error;
process.stdout.write(JSON.stringify(await convert(process.argv[2], await buffer(process.stdin))));
