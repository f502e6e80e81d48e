import { tryParseJson } from "@tolvan-ai/base";

/** Splits a stream of server-sent events into their data. Event names are ignored: the interfaces repeat them inside. */
export class ServerEvents {
  private unfinishedLine = "";
  private data: string[] = [];

  /** The data of each event that this text completes. */
  read(text: string): string[] {
    const lines = text.split("\n");
    lines[0] = this.unfinishedLine + lines[0];
    this.unfinishedLine = lines.pop() ?? "";
    const events: string[] = [];
    for (const line of lines) {
      if (line.startsWith("data:")) this.data.push(line.slice("data:".length).trim());
      else if (line === "" || line === "\r") events.push(this.data.splice(0).join("\n"));
    }
    return events.filter((data) => data !== "");
  }

  /** The last event of a stream that ended without its blank line, unless it was cut. */
  end(): string[] {
    return this.read("\n\n").filter((data) => data === "[DONE]" || tryParseJson(data) !== undefined);
  }
}
