// Runs in the helper's invisible page. Bytes travel as base64.

export interface Pixels {
  readonly width: number;
  readonly height: number;
  /** Red, green, blue, alpha */
  readonly base64: string;
}

const toBytes = (base64: string) => Uint8Array.from(atob(base64), (character) => character.charCodeAt(0));

/** Nothing for damaged data and for SVG. A canvas element, since an offscreen one takes a second in this page. */
async function draw(base64: string, type: string): Promise<CanvasRenderingContext2D | null> {
  const image = await createImageBitmap(new Blob([toBytes(base64)], { type })).catch(() => null);
  if (!image) return null;
  const canvas = Object.assign(document.createElement("canvas"), { width: image.width, height: image.height });
  const context = canvas.getContext("2d");
  context?.drawImage(image, 0, 0);
  return context;
}

const calls = {
  writeText: (text: string) => navigator.clipboard.writeText(text),
  readText: () => navigator.clipboard.readText(),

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
    return { width, height, base64: btoa(Array.from(data, (byte) => String.fromCharCode(byte)).join("")) };
  },
};

export type HiddenPageCalls = typeof calls;

Object.assign(globalThis, { shellCalls: calls });
