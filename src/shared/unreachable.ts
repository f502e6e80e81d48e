/** Ends a switch over a tagged record: a kind that is not handled fails to compile at the call. */
export function unreachable(value: never): never {
  throw new Error(`Unexpected value ${JSON.stringify(value)}.`);
}
