// Hands a report to the maker's gateway.
import { type ModelRuntime, proxiedFetch } from "@tolvan-ai/ai";
import { errorMessage, isRecord, tryParseJson } from "@tolvan-ai/base";
import { readBody } from "@tolvan-ai/cli";
import type { ReportFile } from "../../../shared/support";

const GATEWAY_PROVIDER = "korrin";
const TOKEN_VALIDITY_MS = 300_000;
const REPORT_UPLOAD_TIMEOUT_MS = 120_000;
const MAX_ANSWER_BYTES = 64 * 1024;

/** The token of a user who is signed in to the gateway. Anybody else reports without one. */
export async function gatewayToken(runtime: ModelRuntime): Promise<string | undefined> {
  if (!runtime.getProvider(GATEWAY_PROVIDER) || !runtime.getProviderAuthStatus(GATEWAY_PROVIDER).configured) return;
  const { apiKey, headers = {} } = (await runtime.getAuth(GATEWAY_PROVIDER, TOKEN_VALIDITY_MS))?.auth ?? {};
  const [, authorization = ""] = Object.entries(headers).find(([name]) => /^authorization$/i.test(name)) ?? [];
  return apiKey || /^Bearer +(.+)$/i.exec(authorization)?.[1];
}

interface Destination {
  readonly gateway: string;
  readonly token: string | undefined;
  readonly proxy: string | undefined;
}

/** Gives the id under which the gateway keeps the report. */
export async function uploadReport(
  files: readonly ReportFile[],
  { gateway, token, proxy }: Destination,
): Promise<string> {
  const body = new FormData();
  for (const { name, contentType, text } of files) body.append(name, new Blob([text], { type: contentType }), name);
  const response = await proxiedFetch(proxy)(new URL("/v1/bug-reports", gateway), {
    method: "POST",
    headers: token ? { Authorization: `Bearer ${token}` } : {},
    body,
    // The user agreed to the host that the review names.
    redirect: "error",
    signal: AbortSignal.timeout(REPORT_UPLOAD_TIMEOUT_MS),
  }).catch(failWithCause);
  const answer = tryParseJson(String((await readBody(response.body, MAX_ANSWER_BYTES).catch(failWithCause)) ?? ""));
  const { bug_report: report, description } = isRecord(answer) ? answer : {};
  if (response.ok && isRecord(report) && typeof report["id"] === "string") return report["id"];
  if (typeof description === "string") throw new Error(`Upload failed: ${description}`);
  // "Upload failed: OK" would explain nothing.
  const detail = response.ok ? "the server's answer names no report" : response.statusText || response.status;
  throw new Error(`Upload failed: ${detail}`);
}

/** The client's own message is only "fetch failed". */
function failWithCause(error: unknown): never {
  const cause = errorMessage((error instanceof Error && error.cause) || error);
  throw new Error(`Upload failed: ${cause || errorMessage(error)}`);
}
