// A terminal channel as the terminal service holds it.
import { StringDecoder } from "node:string_decoder";
import { errorMessage } from "@tolvan-ai/base";
import type { ClientChannel } from "ssh2";
import type { MachineTerminal } from "../machine";

export function channelPty(channel: ClientChannel, lost: AbortSignal): MachineTerminal {
  const decoder = new StringDecoder();
  let exitCode = 0;
  channel.stderr.resume();
  channel.on("exit", (code: number | null) => {
    exitCode = code ?? 1;
  });
  return {
    // The channel holds its output until the first listener comes.
    onData(listener) {
      channel.on("data", (chunk: Buffer) => listener(decoder.write(chunk)));
      channel.once("close", () => lost.aborted && listener(`\r\n${errorMessage(lost.reason)}\r\n`));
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
