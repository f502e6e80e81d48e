/*
 * Covers how attachments come in and go out: `readFiles` sorts files into attached and refused,
 * `foldPaste` decides when a paste becomes a chip, and `outgoing` joins text and attachments into
 * one message. The limits are tested on both sides of their edge.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { type Attachment, foldPaste, MAX_IMAGE_BYTES, MAX_TEXT_BYTES, outgoing, readFiles } from "./attachments";

// Exactly `MAX_TEXT_BYTES` is accepted and one byte more is refused. The folder is imitated by a
// file whose `text` rejects.
test("a refused file never stops the others", async () => {
  const { attached, failed } = await readFiles([
    new File([new Uint8Array(MAX_IMAGE_BYTES + 1)], "huge.png", { type: "image/png" }),
    new File(["x".repeat(MAX_TEXT_BYTES)], "full.txt"),
    new File(["x".repeat(MAX_TEXT_BYTES + 1)], "over.txt"),
    new File(["BM\0"], "old.bmp", { type: "image/bmp" }),
    new File([], "empty.png", { type: "image/png" }),
    Object.assign(new File([], "folder"), { text: () => Promise.reject(new Error("NotFoundError")) }),
    new File(["<svg/>"], "logo.svg", { type: "image/svg+xml" }),
  ]);

  // The SVG has an image type and is still attached as a text file.
  expect(attached).toMatchObject([{ name: "full.txt" }, { kind: "file", name: "logo.svg", text: "<svg/>" }]);
  expect(attached[0]?.id).not.toBe(attached[1]?.id);
  expect(failed.map(({ name, reason }) => `${name} ${reason}`)).toEqual([
    "huge.png too-large",
    "over.txt too-large",
    "old.bmp not-text",
    "empty.png not-text",
    "folder unreadable",
  ]);
});

// In the first case the page's language leads to the right characters, in the second the system's.
test.each([
  ["zh-CN", "en-US", [0xb6, 0xa9, 0xb5, 0xa5], "订单"],
  ["en", "ja", [0x8e, 0x52], "山"],
  ["en", "de", [0x6e, 0xe9], "né"],
])("in %s on a system in %s, a text that is not UTF-8 reads as elsewhere", async (lang, system, bytes, text) => {
  vi.stubGlobal("document", { documentElement: { lang } });
  vi.stubGlobal("navigator", { languages: [system, "en"] });
  // Registered before the assertion, so the globals are restored even when it fails.
  onTestFinished(() => void vi.unstubAllGlobals());
  const { attached } = await readFiles([new File([new Uint8Array(bytes)], "orders.csv")]);
  expect(attached).toMatchObject([{ text }]);
});

test("a paste of more than ten lines or 1,000 characters becomes a chip", () => {
  // Nine breaks padded to 1,000 characters make ten lines, which meets both limits without passing
  // either.
  expect(foldPaste("\n".repeat(9).padEnd(1000, "x"))).toBeNull();
  expect(foldPaste("\n".repeat(10))).toMatchObject({ kind: "paste", lines: 11 });
  expect(foldPaste("x".repeat(1001))).toMatchObject({ lines: 1 });
});

test("the message is the typed text followed by each attachment", () => {
  const image = { mimeType: "image/png", data: "AAAA" } as const;
  const attachments: Attachment[] = [
    { kind: "file", id: 1, name: 'say "hi".txt', text: "line" },
    { kind: "image", id: 2, name: "a.png", image },
    { kind: "paste", id: 3, text: "pasted\nPush it.", lines: 2 },
  ];

  // Double quotes in a name become single ones, as the name stands inside a quoted attribute.
  // `words` leaves out the file and the image, and quotes the paste.
  expect(outgoing(" Look\n", attachments)).toEqual({
    text: `Look\n\n<file name="say 'hi'.txt">\nline\n</file>\n\n<file name="a.png"></file>\n\npasted\nPush it.`,
    words: "Look\n\n> pasted\n> Push it.",
    images: [image],
  });
  expect(outgoing(" ", attachments.slice(1, 2))?.text).toBe('<file name="a.png"></file>');
  // An attachment is enough for a message, but blank text alone gives null.
  expect(outgoing(" ", [])).toBeNull();
});
