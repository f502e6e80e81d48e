// mcp.log, which all sessions share: one record per line, further lines indented.
import { appendFile, rename, stat } from "node:fs/promises";
import { errorMessage } from "@tolvan-ai/base";

const MAX_LOG_BYTES = 5 * 1024 ** 2;
/** What a server prints faster than the disk takes it is dropped. */
const MAX_WAITING_LENGTH = 1024 ** 2;

export class McpLog {
  private waiting = "";
  private writing: Promise<void> | undefined;

  constructor(private readonly file: string) {}

  /**
   * Never waits for the disk. A message "a\nb" becomes "a", a line break, two spaces and "b", so
   * only a record's start stands at the margin.
   */
  add(server: string, level: string, logger: string, message: string): void {
    if (this.waiting.length > MAX_WAITING_LENGTH) return;
    const record = `${new Date().toISOString()} [${server}] ${level} ${logger}: ${message.trimEnd()}`;
    this.waiting += `${record.replace(/\r\n?|\n/g, "\n  ")}\n`;
    this.writing ??= this.write();
  }

  async written(): Promise<void> {
    await this.writing;
  }

  /**
   * One loop at a time keeps the records in order. Nothing is awaited between the last look at
   * `waiting` and the reset of `writing`, so no record is left without a writer. A failed write
   * loses its batch but never rejects.
   */
  private async write(): Promise<void> {
    while (this.waiting) {
      const text = this.waiting;
      this.waiting = "";
      try {
        await appendFile(this.file, text, { mode: 0o600 });
        if ((await stat(this.file)).size > MAX_LOG_BYTES) await rename(this.file, `${this.file}.1`);
      } catch (error) {
        console.error(`Writing the MCP log failed: ${errorMessage(error)}`);
      }
    }
    this.writing = undefined;
  }
}
