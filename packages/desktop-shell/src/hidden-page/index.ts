// What only a page can do, done in the helper's invisible one: the clipboard, and decoding images.
import type { Engine } from "../engine";
import type { Clipboard } from "../types";
import type { ClipboardContent, HiddenPageCalls } from "./calls";
import callsScript from "./calls?script";

export interface Bitmap {
  readonly width: number;
  readonly height: number;
  readonly rgba: Buffer;
}

export class HiddenPage implements Clipboard {
  /**
   * Asked at each call and not kept, so that a call after a restart reaches the engine that runs
   * now.
   */
  constructor(private readonly engine: () => Promise<Engine>) {}

  async writeText(text: string): Promise<void> {
    await this.call("writeText", text);
  }

  readText(): Promise<string> {
    return this.call("readText");
  }

  /**
   * False when the page cannot decode the image; the clipboard then keeps what it had.
   */
  writeImage(bytes: Uint8Array, mimeType: string): Promise<boolean> {
    return this.call("writeImage", Buffer.from(bytes).toString("base64"), mimeType);
  }

  /** Text, markup and image, whichever are there. */
  read(): Promise<ClipboardContent> {
    return this.call("read");
  }

  write(content: ClipboardContent): Promise<void> {
    return this.call("write", content);
  }

  /** The height follows in proportion. */
  async shrink(png: Buffer, width: number): Promise<Buffer> {
    // Gives the same image back, unshrunk, when the page cannot decode it.
    return Buffer.from(await this.call("shrink", png.toString("base64"), width), "base64");
  }

  async decode(png: Uint8Array): Promise<Bitmap> {
    const pixels = await this.call("pixels", Buffer.from(png).toString("base64"));
    if (!pixels) throw new Error("The icon is not a readable PNG image.");
    return { width: pixels.width, height: pixels.height, rgba: Buffer.from(pixels.base64, "base64") };
  }

  /**
   * Sends the whole script along with each call, so it works in a page that has not run it yet;
   * running it again merely replaces `shellCalls`. The values are written into the expression as a
   * JSON array and spread: `call("shrink", "iVBO", 32)` ends in
   * `shellCalls.shrink(...["iVBO",32])`. The call counts as a user's gesture, which browsers may
   * demand for the clipboard.
   */
  private async call<Name extends keyof HiddenPageCalls>(
    name: Name,
    ...values: Parameters<HiddenPageCalls[Name]>
  ): Promise<Awaited<ReturnType<HiddenPageCalls[Name]>>> {
    const page = await (await this.engine()).hiddenPage();
    return page.evaluate<Awaited<ReturnType<HiddenPageCalls[Name]>>>(
      `${callsScript};shellCalls.${name}(...${JSON.stringify(values)})`,
      { userGesture: true },
    );
  }
}
