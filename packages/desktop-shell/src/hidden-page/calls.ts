// Runs in the helper's invisible page. Bytes travel as base64.

interface Pixels {
  /**
   * In whole pixels. The decoded bytes number width × height × 4, row by row from the top: 16 for
   * an image of 2 by 2.
   */
  readonly width: number;
  readonly height: number;
  /** Red, green, blue, alpha */
  readonly base64: string;
}

/** By media type. */
export type ClipboardContent = Readonly<Record<string, string>>;

/**
 * `atob` gives one character for each byte, with a code from 0 to 255. It throws on text that is
 * not base64.
 */
const toBytes = (base64: string) => Uint8Array.from(atob(base64), (character) => character.charCodeAt(0));

function toBase64(blob: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    // Cuts the data URL down to its payload: "data:text/plain;base64,SGk=" becomes "SGk=". The `$`
    // covers a URL without a base64 part, which is then removed whole.
    reader.onload = () => resolve(String(reader.result).replace(/^data:.*?(base64,|$)/, ""));
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(blob);
  });
}

/** Nothing for damaged data and for SVG. A canvas element, since an offscreen one takes a second in this page. */
async function draw(base64: string, type: string, options: ImageBitmapOptions = {}) {
  // Turns a failed decoding into null. Text that is not base64 throws in `toBytes`, before `catch`
  // is attached, and so rejects the whole call.
  const image = await createImageBitmap(new Blob([toBytes(base64)], { type }), options).catch(() => null);
  if (!image) return null;
  const canvas = Object.assign(document.createElement("canvas"), { width: image.width, height: image.height });
  const context = canvas.getContext("2d");
  context?.drawImage(image, 0, 0);
  return context;
}

/**
 * Counts the first reading too: the fifth one to fail passes its error on.
 */
const MOST_READS = 5;

/** The engine refuses the rest of a reading when somebody has copied meanwhile; what they copied is read then. */
async function readClipboard(reads: number): Promise<ClipboardContent> {
  try {
    const [item] = await navigator.clipboard.read();
    const content: Record<string, string> = {};
    for (const type of item?.types ?? []) {
      const blob = await item?.getType(type);
      // Types that turn out empty are left out, so a key in the content means that there are
      // bytes.
      if (blob?.size) content[type] = await toBase64(blob);
    }
    return content;
  } catch (error) {
    if (reads > 1 && error instanceof DOMException && error.name === "InvalidStateError")
      return readClipboard(reads - 1);
    throw error;
  }
}

const calls = {
  writeText: (text: string) => navigator.clipboard.writeText(text),
  readText: () => navigator.clipboard.readText(),

  read: () => readClipboard(MOST_READS),

  write(content: ClipboardContent): Promise<void> {
    const blobs = Object.entries(content).map(([type, base64]) => [type, new Blob([toBytes(base64)], { type })]);
    // `ClipboardItem` refuses a record without entries, so empty content has to go by way of
    // `writeText`.
    if (blobs.length === 0) return navigator.clipboard.writeText("");
    return navigator.clipboard.write([new ClipboardItem(Object.fromEntries(blobs))]);
  },

  // With only a width given, the height keeps the proportion: 1600 by 1000 at a width of 800
  // becomes 800 by 500. An image that cannot be decoded comes back as it was, in its old size.
  async shrink(png: string, resizeWidth: number): Promise<string> {
    const context = await draw(png, "image/png", { resizeWidth, resizeQuality: "high" });
    return context?.canvas.toDataURL("image/png").split(",")[1] ?? png;
  },

  // Whatever the format, the image is drawn and encoded again as PNG, the image type that browsers
  // accept for writing. On false the clipboard is left as it was.
  async writeImage(base64: string, type: string): Promise<boolean> {
    const png = (await draw(base64, type))?.canvas.toDataURL("image/png").split(",")[1];
    if (!png) return false;
    const blob = new Blob([toBytes(png)], { type: "image/png" });
    await navigator.clipboard.write([new ClipboardItem({ "image/png": blob })]);
    return true;
  },

  async pixels(png: string): Promise<Pixels | null> {
    const context = await draw(png, "image/png");
    if (!context) return null;
    const { width, height } = context.canvas;
    const { data } = context.getImageData(0, 0, width, height);
    // One character at a time, as an image of 256 by 256 already has 262,144 bytes, too many to
    // pass safely as arguments of a single `fromCharCode`.
    return { width, height, base64: btoa(Array.from(data, (byte) => String.fromCharCode(byte)).join("")) };
  },
};

/**
 * `HiddenPage` takes its argument and result types from here, so a changed signature shows up
 * there when compiling. Arguments cross as JSON, hence base64 and not byte arrays.
 */
export type HiddenPageCalls = typeof calls;

Object.assign(globalThis, { shellCalls: calls });
