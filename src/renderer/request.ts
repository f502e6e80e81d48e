import type { RequestAnswer, RequestName, RequestParams } from "../shared/ipc";
import { translate } from "../shared/strings";

/** A request that was refused or failed. */
export class RequestFailure extends Error {
  constructor(
    name: RequestName,
    /** What the main process answered, without the request's name. */
    readonly sentence: string,
  ) {
    // The window's root sets the document's language.
    const language = document.documentElement.lang === "zh-CN" ? "zh-CN" : "en";
    super(translate(language, "common.requestFailed", { name, message: sentence }));
  }
}

/** Asks the main process; an error answer becomes a failure that names the request. */
export async function request<Name extends RequestName>(
  name: Name,
  params: RequestParams<Name>,
): Promise<RequestAnswer<Name>> {
  const response = await window.tolvan.request(name, params);
  if (response.kind === "error") throw new RequestFailure(name, response.message);
  // The handler table of the main process is checked against the same types.
  return response.value as RequestAnswer<Name>;
}
