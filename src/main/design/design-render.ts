// Draws artboards as images and PDF documents, one at a time, each in a hidden page of its own.
import { setTimeout as pause } from "node:timers/promises";
import { TaskQueue, within } from "@tolvan-ai/base";
import type { Drawing, DrawingPage, Shell, Size } from "desktop-shell";
import { ARTBOARD_MAX_HEIGHT, artboardSize, type CanvasBoard, type DesignTheme, designUrl } from "../../shared/design";
import { printUrl } from "./design-pages";
import { guardDesignWindow } from "./design-windows";

const LOAD_TIMEOUT_MS = 15_000;
const SETTLE_MS = 300;
const PIXELS_PER_INCH = 96;
/** The engine's limit for a side of an image. */
const CAPTURE_MAX_PIXELS = 16_384;

const PAGE_HEIGHT = "Math.ceil(Math.max(document.body?.scrollHeight ?? 0, document.documentElement.scrollHeight))";

/** An artboard of one version of a design. */
export interface Subject {
  readonly token: string;
  readonly board: CanvasBoard;
  readonly theme: DesignTheme;
  readonly hash: string;
}

interface Setup {
  readonly address: string;
  readonly size: Size;
  readonly scale: number;
}

export class DesignRenderer {
  private readonly queue = new TaskQueue();

  constructor(private readonly shell: Pick<Shell, "createDrawing">) {}

  /** `scale` device pixels to a CSS pixel, or fewer where the image would be too tall. */
  png(subject: Subject, scale: number, largestHeight = ARTBOARD_MAX_HEIGHT): Promise<Uint8Array> {
    const { token, board, theme, hash } = subject;
    const address = designUrl(token, board, theme, hash);
    let size = artboardSize(board);
    return this.queue.run(async () => {
      const image = await this.withPage({ address, size, scale }, async (drawing) => {
        const height = board.kind === "slide" ? size.height : await pageHeight(drawing.page, largestHeight);
        const resized = height !== size.height;
        size = { ...size, height };
        if (height * scale > CAPTURE_MAX_PIXELS) return undefined;
        if (resized) {
          drawing.setSize(size);
          await settle(drawing.page, scale);
        }
        return drawing.page.capture();
      });
      const refitted = { address, size, scale: CAPTURE_MAX_PIXELS / size.height };
      return image ?? this.withPage(refitted, ({ page }) => page.capture());
    });
  }

  /** Any slide stands for its whole deck. A prototype becomes one long page. `title` is for a page without its own. */
  pdf({ token, board, theme, hash }: Subject, title: string): Promise<Uint8Array> {
    const deck = board.kind === "slide";
    const address = deck ? printUrl(token, board.design, theme) : designUrl(token, board, theme, hash);
    const size = artboardSize(board);
    return this.queue.run(() =>
      this.withPage({ address, size, scale: 1 }, async ({ page }) => {
        await page.evaluate(`document.title ||= ${JSON.stringify(title)}`);
        if (deck) return page.pdf({ page: "css" });
        const height = await pageHeight(page, ARTBOARD_MAX_HEIGHT);
        return page.pdf({ page: { width: size.width / PIXELS_PER_INCH, height: height / PIXELS_PER_INCH } });
      }),
    );
  }

  private async withPage<Value>({ address, size, scale }: Setup, use: (drawing: Drawing) => Promise<Value>) {
    const drawing = this.shell.createDrawing({ size, scale });
    try {
      await within(LOAD_TIMEOUT_MS, guardDesignWindow(drawing.page)(address));
      await settle(drawing.page, scale);
      return await use(drawing);
    } finally {
      drawing.destroy();
    }
  }
}

/** What a script does after the load gets a moment, except in a small preview: a canvas asks for those by the hundred. */
async function settle(page: DrawingPage, scale: number): Promise<void> {
  if (scale >= 1) await pause(SETTLE_MS);
  await page.settled();
}

async function pageHeight(page: DrawingPage, largest: number): Promise<number> {
  const height = await page.evaluate(PAGE_HEIGHT);
  return typeof height === "number" && Number.isFinite(height) && height > 0 ? Math.min(height, largest) : 1;
}
