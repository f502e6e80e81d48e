import { tryParseJson } from "@tolvan-ai/base";

/** Many times a whole reply, which some interfaces repeat in their last event. */
const MAX_EVENT_LENGTH = 32_000_000;

/** Splits a stream of server-sent events into their data. Event names are ignored: the interfaces repeat them inside. */
export class ServerEvents {
  private unfinishedLine = "";
  private data: string[] = [];
  private dataLength = 0;

  /** An event that never ends would fill the memory, and is never silent for long enough to time out. */
  get isOverlong(): boolean {
    return this.dataLength + this.unfinishedLine.length > MAX_EVENT_LENGTH;
  }

  /** The data of each event that this text completes. */
  read(text: string): string[] {
    const lines = text.split("\n");
    lines[0] = this.unfinishedLine + lines[0];
    this.unfinishedLine = lines.pop() ?? "";
    const events: string[] = [];
    for (const line of lines) {
      if (line.startsWith("data:")) {
        this.data.push(line.slice("data:".length).trim());
        this.dataLength += line.length;
      } else if (line === "" || line === "\r") {
        events.push(this.data.splice(0).join("\n"));
        this.dataLength = 0;
      }
    }
    return events.filter((data) => data !== "");
  }

  /** The last event of a stream that ended without its blank line, unless it was cut. */
  end(): string[] {
    return this.read("\n\n").filter((data) => data === "[DONE]" || tryParseJson(data) !== undefined);
  }
}
