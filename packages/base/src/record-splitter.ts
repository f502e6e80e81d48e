// Cuts a command's output into records as it arrives.

/** A longer record is cut short: one minified file must not fill our memory. */
const MAX_RECORD_CHARACTERS = 4 * 1024 * 1024;

/** `onRecords` gets those that each chunk completes, and at `end` a last one without its separator. */
export function recordSplitter(
  separator: string,
  onRecords: (records: string[]) => void,
  longest = MAX_RECORD_CHARACTERS,
) {
  const decoder = new TextDecoder();
  let rest = "";
  return {
    write(chunk: Buffer): void {
      const [first = "", ...records] = decoder.decode(chunk, { stream: true }).split(separator);
      if (rest.length < longest) rest += first;
      if (records.length === 0) return;
      records.unshift(rest);
      rest = records.pop() ?? "";
      onRecords(records);
    },
    end(): void {
      if (rest !== "") onRecords([rest]);
    },
  };
}
