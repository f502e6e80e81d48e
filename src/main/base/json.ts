/** The value of a JSON text; nothing when it is none. A byte-order mark, which some editors add, is passed over. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text.replace(/^\uFEFF/, ""));
  } catch {
    return undefined;
  }
}
