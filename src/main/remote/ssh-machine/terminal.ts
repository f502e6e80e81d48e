// A terminal channel as the terminal service holds it.
import { StringDecoder } from "node:string_decoder";
import { errorMessage } from "@tolvan-ai/base";
import type { ClientChannel } from "ssh2";
import type { MachineTerminal } from "../machine";

/** What an editor sends as it takes the whole screen, and as it gives that back with another last letter. */
const WHOLE_SCREEN = "\x1b[?1049";
/** Scrolls all of the screen, whatever part of it an editor lets scroll. */
const BELOW_SCREEN = "\x1b[r\x1b[m\x1b[999H";

export function channelPty(
  channel: ClientChannel,
  lost: AbortSignal,
  wordsFor: (reason: unknown) => string = errorMessage,
): Omit<MachineTerminal, "runsProgram"> {
  const decoder = new StringDecoder();
  let exitCode = 0;
  let isWholeScreen = false;
  function decode(chunk: Buffer): string {
    const text = decoder.write(chunk);
    const at = text.lastIndexOf(WHOLE_SCREEN);
    if (at !== -1) isWholeScreen = text[at + WHOLE_SCREEN.length] === "h";
    return text;
  }
  // In the midst of an editor's screen nobody would see it.
  const farewell = () => `${isWholeScreen ? BELOW_SCREEN : ""}\r\n${wordsFor(lost.reason)}\r\n`;
  channel.stderr.resume();
  channel.on("exit", (code: number | null) => {
    exitCode = code ?? 1;
  });
  return {
    // The channel holds its output until the first listener comes.
    onData(listener) {
      channel.on("data", (chunk: Buffer) => listener(decode(chunk)));
      channel.once("close", () => lost.aborted && listener(farewell()));
    },
    onExit: (listener) => void channel.once("close", () => listener({ exitCode: lost.aborted ? 1 : exitCode })),
    write: (data) => void channel.write(data),
    resize: (cols, rows) => channel.setWindow(rows, cols, 0, 0),
    pause: () => void channel.pause(),
    resume: () => void channel.resume(),
    kill() {
      // A shell passes a hang-up on to its jobs; killed outright, it would leave them running.
      channel.signal("HUP");
      channel.resume().close();
    },
  };
}
