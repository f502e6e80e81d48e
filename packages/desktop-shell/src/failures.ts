// What nobody awaits is logged with what failed.

/** The page, window or engine that a command was meant for has ended: expected at every close. */
export class GoneError extends Error {}

/** For `catch`: logs the failure under that sentence, unless its subject has merely gone. */
export function logAs(what: string): (error: unknown) => void {
  return (error) => {
    if (!(error instanceof GoneError)) console.error(what, error);
  };
}
