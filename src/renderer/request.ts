import type { RequestAnswer, RequestName, RequestParams } from "../shared/ipc";

/** Asks the main process; an error answer becomes a failure that names the request. */
export async function request<Name extends RequestName>(
  name: Name,
  params: RequestParams<Name>,
): Promise<RequestAnswer<Name>> {
  const response = await window.tolvan.request(name, params);
  if (response.kind === "error") throw new Error(`${name} failed: ${response.message}`);
  // The handler table of the main process is checked against the same types.
  return response.value as RequestAnswer<Name>;
}
