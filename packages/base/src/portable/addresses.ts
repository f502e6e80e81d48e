// What an address tells without being asked.

const LOOPBACK = /^(127(\.\d+){3}|0\.0\.0\.0|\[::1?\]|\[::ffff:7f[\da-f]{2}:[\da-f]+\]|(.+\.)?localhost\.?)$/;

export function isThisComputer(address: string): boolean {
  return LOOPBACK.test(URL.parse(address)?.hostname ?? "");
}

/** Whether a user name or a password stands before the site, where it can read as the name of another one. */
export function namesUser({ username, password }: URL): boolean {
  return username !== "" || password !== "";
}
