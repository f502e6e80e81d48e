import { isWebUrl } from "../shared/models";

/** The main process hands a new window's address to the user's browser. Only a web address is opened. */
export function openInBrowser(address: string): void {
  if (isWebUrl(address)) window.open(address, "_blank", "noreferrer");
}
