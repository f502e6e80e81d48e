// The canvas of a page view, and how a frame gets onto it.
import { element } from "./elements";

const bytes: Uint8ArrayConstructor & { fromBase64?(text: string): Uint8Array<ArrayBuffer> } = Uint8Array;
const toBytes = (base64: string) =>
  bytes.fromBase64?.(base64) ?? Uint8Array.from(atob(base64), (character) => character.charCodeAt(0));

export class FrameCanvas {
  readonly element = element("canvas", { width: 0, height: 0, ariaHidden: "true" });
  private readonly context = this.element.getContext("2d", { alpha: false });
  /** Kept from frame to frame: fresh memory for each, as an `ImageBitmap` takes it, costs more than the decoding. */
  private pixels = new ImageData(1, 1);
  private asked = 0;
  private drawing: Promise<unknown> = Promise.resolve();

  /** One at a time; a frame that a later one has caught up with is left out. `density`: its pixels for one of the page. */
  draw(jpeg: string, density: number): Promise<void> {
    const number = ++this.asked;
    const drawn = this.drawing.then(() => (number === this.asked ? this.paint(jpeg, density) : undefined));
    this.drawing = Promise.allSettled([drawn]);
    return drawn;
  }

  private async paint(jpeg: string, density: number): Promise<void> {
    await this.decode(jpeg);
    const { element: canvas, pixels } = this;
    const { width, height } = pixels;
    if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height });
    // A frame is never stretched to the size of the view.
    canvas.style.width = `${width / density}px`;
    canvas.style.height = `${height / density}px`;
    // Half a pixel of rounding must not blur a frame that is as fine as the screen.
    canvas.style.imageRendering = Math.abs(density - devicePixelRatio) < 0.01 ? "pixelated" : "auto";
    this.context?.putImageData(pixels, 0, 0);
  }

  private async decode(jpeg: string): Promise<void> {
    const decoder = new ImageDecoder({ type: "image/jpeg", data: toBytes(jpeg) });
    const { image } = await decoder.decode().finally(() => decoder.close());
    const { displayWidth: width, displayHeight: height } = image;
    if (this.pixels.width !== width || this.pixels.height !== height) this.pixels = new ImageData(width, height);
    await image.copyTo(this.pixels.data, { format: "RGBA" }).finally(() => image.close());
  }
}
