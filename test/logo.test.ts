/*
 * Checks the logo's PNG data against the drawing on the page by having the browser engine decode
 * both. The page's symbol is serialised as SVG, scaled to the same square as the two PNG variants,
 * and all three are painted on white and returned as lists of colour values. The small variant is
 * compared with the drawing value by value, the template only at two points.
 */
import { expect, test } from "vitest";
import { logoPng } from "../src/main/support/logo-png";
import { openApp } from "../src/testing/open-app";

const SIZE = 128;

test("the raster opens in the engine and shows what the page draws", async () => {
  const { page } = await openApp({ provider: false, firstRun: true });
  await page.see(".ui-logo-symbol");
  const address = (variant: "small" | "template") =>
    JSON.stringify(`data:image/png;base64,${logoPng(SIZE, variant).toString("base64")}`);
  const [drawn, small, template] = await page.evaluate<[number[], number[], number[]]>(`(() => {
    const symbol = document.querySelector(".ui-logo-symbol").cloneNode(true);
    for (const side of ["width", "height"]) symbol.setAttribute(side, ${SIZE});
    const drawing = "data:image/svg+xml," + encodeURIComponent(new XMLSerializer().serializeToString(symbol));
    return Promise.all([drawing, ${address("small")}, ${address("template")}].map(async (src) => {
      const image = Object.assign(new Image(), { src });
      await image.decode();
      const canvas = new OffscreenCanvas(${SIZE}, ${SIZE}).getContext("2d");
      canvas.fillStyle = "white";
      canvas.fillRect(0, 0, ${SIZE}, ${SIZE});
      canvas.drawImage(image, 0, 0);
      return [...canvas.getImageData(0, 0, ${SIZE}, ${SIZE}).data];
    }));
  })()`);

  // Edges are smoothed a little differently; a pixel on the wrong side of one would differ by far more.
  const differences = drawn.map((value, index) => Math.abs(value - (small[index] ?? 0)));
  expect(Math.max(...differences)).toBeLessThan(64);
  expect(differences.filter((difference) => difference > 3).length / differences.length).toBeLessThan(0.02);
  // Each pixel takes four values, of which the alpha is dropped. Pixel (64, 30) starts at (30 *
  // 128 + 64) * 4 = 15616.
  const pixel = (x: number, y: number) => template.slice((y * SIZE + x) * 4, (y * SIZE + x) * 4 + 3);
  expect([pixel(64, 30), pixel(5, 100)].map(String)).toEqual(["0,0,0", "255,255,255"]);
});
