// Failures that nobody caught. Node would end the process on one, and every session that runs would end with it.

export function surviveCrashes(): void {
  // Whoever reads them may go first, as a terminal that is closed. To report that would fail again and again, and no
  // promise would settle meanwhile.
  for (const output of [process.stdout, process.stderr]) output.on("error", () => {});
  process.on("uncaughtException", report);
  process.on("unhandledRejection", report);
}

function report(error: unknown): void {
  console.error("Uncaught failure", error);
  // The runtime is loaded here, since this module is the first of the start and must stay light.
  import("@tolvan-ai/cli")
    .then(({ recordCrash }) => recordCrash(error))
    .catch((failure: unknown) => console.error("The failure could not be recorded", failure));
}
