/** One letter or digit beyond ASCII, as an address writes it. */
const ENCODED = /%[C-F][\dA-F](?:%[89AB][\dA-F])+/gi;

/** Some letters, such as the Hangul filler, draw nothing. */
const SHOWN = /^(?!\p{DI})[\p{L}\p{M}\p{N}]$/u;

/**
 * The address with its letters as people write them. Only letters and digits are decoded: they lead to the same page when
 * the text is typed again, and can imitate neither a blank nor what parts an address.
 */
export function readableAddress(url: string): string {
  return url.replace(ENCODED, (encoded) => {
    try {
      const decoded = decodeURIComponent(encoded);
      return SHOWN.test(decoded) ? decoded : encoded;
    } catch {
      return encoded; // in another encoding than UTF-8
    }
  });
}
