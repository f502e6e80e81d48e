// Finds the sentence in what a provider answers when it fails.
import { isRecord } from "@tolvan-ai/base";

/** Nothing for a web page. */
export function providerWords(body: string): string {
  try {
    return errorWords(JSON.parse(body));
  } catch {
    return body.trimStart().startsWith("<") ? "" : body.trim();
  }
}

/** The sentence in an error record; providers nest it in different ways. */
export function errorWords(value: unknown): string {
  if (typeof value === "string") return value;
  if (Array.isArray(value)) return errorWords(value[0]);
  if (!isRecord(value)) return "";
  // A router says only that the provider behind it failed, and quotes that one's answer beside it.
  const quoted = isRecord(value["metadata"]) && value["metadata"]["raw"];
  if (typeof quoted === "string" && quoted !== "") return providerWords(quoted);
  return (
    errorWords(value["error"]) ||
    errorWords(value["message"]) ||
    errorWords(value["detail"]) ||
    errorWords(value["msg"])
  );
}
