// The files of a problem report.
import { release, version } from "node:os";
import { basename } from "node:path";
import { type AgentSession, CURRENT_SESSION_VERSION, VERSION } from "@tolvan-ai/cli";
import type { Facts } from "desktop-shell";
import type { ReportDraft, ReportFile } from "../../../shared/support";
import type { CrashRecord } from "./crashes";
import { hideSecrets, redactJson, redactSettings } from "./redact";

const SCHEMA_VERSION = 1;

interface ReportSource extends Pick<ReportDraft, "conversation" | "summary"> {
  readonly id: string;
  readonly createdAt: string;
  readonly hint: string | null;
  readonly app: Pick<Facts, "version" | "shell">;
  readonly session: AgentSession | null;
  readonly globalSettings: Readonly<Record<string, unknown>>;
  readonly crashes: readonly CrashRecord[];
  readonly secrets: readonly string[];
}

/** No file holds one of the `secrets`. But for that, what the user wrote and the transcript go as they are. */
export function reportFiles(source: ReportSource): ReportFile[] {
  const { session, conversation, summary, createdAt, secrets } = source;
  const json = (value: unknown, indent?: number) =>
    `${JSON.stringify(value, (_, member) => (typeof member === "string" ? hideSecrets(member, secrets) : member), indent)}\n`;
  const jsonFile = (name: string, value: unknown) => ({ name, contentType: "application/json", text: json(value, 2) });
  const files = [jsonFile("report.json", metadata(source)), jsonFile("diagnostics.json", diagnostics(source))];
  if (conversation === "transcript" && session) {
    const lines = branchLines(session, createdAt).map((line) => json(line));
    files.push({ name: "session.jsonl", contentType: "application/x-ndjson", text: lines.join("") });
  }
  if (conversation === "summary" && summary !== null) {
    const text = hideSecrets(summary, secrets).replace(/\n?$/, "\n");
    files.push({ name: "summary.md", contentType: "text/markdown", text });
  }
  return files;
}

function metadata({ id, createdAt, hint, app, session, conversation, summary, globalSettings }: ReportSource) {
  const included = session !== null && conversation === "transcript";
  const { extensions = [], errors = [] } = session?.resourceLoader.getExtensions() ?? {};
  return {
    schemaVersion: SCHEMA_VERSION,
    id,
    createdAt,
    hint,
    environment: environment(app),
    session: {
      id: session?.sessionId ?? null,
      included,
      summaryIncluded: conversation === "summary" && summary !== null,
      messageCount: session?.messages.length ?? 0,
      cwd: included ? session.sessionManager.getCwd() : undefined,
    },
    model: session && redactJson(modelFacts(session)),
    provider: session && redactJson(providerFacts(session)),
    thinkingLevel: session?.thinkingLevel ?? null,
    extensions: extensions.map(({ path, source, scope, origin, hidden }) =>
      redactJson({ path, source, scope, origin, hidden }),
    ),
    extensionErrors: errors.map(({ path, error }) => redactJson({ path, error })),
    settings: {
      global: redactSettings(session?.settingsManager.getGlobalSettings() ?? globalSettings),
      project: redactSettings(session?.settingsManager.getProjectSettings() ?? {}),
    },
  };
}

function environment(app: ReportSource["app"]) {
  return {
    version: VERSION,
    userAgent: `Tolvan-Desktop/${app.version}`,
    runtime: `${app.shell} node/${process.versions.node}`,
    platform: process.platform,
    arch: process.arch,
    osRelease: release(),
    osVersion: version(),
    shell: basename(process.env["SHELL"] ?? "") || null,
    terminal: null,
    desktop: { version: app.version },
    tolvanEnvironmentVariables: namesOf(process.env).filter((name) => name.startsWith("TOLVAN_")),
  };
}

function namesOf(record: object = {}): string[] {
  return Object.keys(record).sort();
}

function modelFacts({ model }: AgentSession) {
  if (!model) return null;
  return {
    provider: model.provider,
    id: model.id,
    name: model.name,
    api: model.api,
    baseUrl: model.baseUrl,
    reasoning: model.reasoning,
    input: model.input,
    contextWindow: model.contextWindow,
    maxTokens: model.maxTokens,
    samplingParams: model.samplingParams ?? null,
    compat: model.compat ?? null,
    thinkingLevelMap: model.thinkingLevelMap ?? null,
    headerNames: namesOf(model.headers),
  };
}

function providerFacts({ model, modelRuntime }: AgentSession) {
  const provider = model && modelRuntime.getProvider(model.provider);
  if (!provider) return null;
  return {
    id: provider.id,
    name: provider.name,
    baseUrl: provider.baseUrl ?? null,
    headerNames: namesOf(provider.headers),
    authTypes: [provider.auth.apiKey && "api_key", provider.auth.oauth && "oauth"].filter(Boolean),
    authStatus: modelRuntime.getProviderAuthStatus(provider.id),
    usingOAuth: modelRuntime.isUsingOAuth(provider.id),
    registeredByExtension: provider.registeredByExtension,
  };
}

function diagnostics({ session, crashes }: ReportSource) {
  const entries = session?.sessionManager.getEntries() ?? [];
  const replies = entries.flatMap((entry) => {
    if (entry.type !== "message" || entry.message.role !== "assistant") return [];
    const { provider, model, api, stopReason, errorMessage, diagnostics = [] } = entry.message;
    return {
      entryId: entry.id,
      timestamp: entry.timestamp,
      provider,
      model,
      api,
      stopReason,
      errorMessage,
      diagnostics,
    };
  });
  return redactJson({
    schemaVersion: SCHEMA_VERSION,
    sessionId: session?.sessionId ?? null,
    entryCount: entries.length,
    assistantMessageCount: replies.length,
    assistant: replies.filter(
      ({ stopReason, errorMessage, diagnostics }) =>
        diagnostics.length > 0 || stopReason === "error" || stopReason === "aborted" || errorMessage,
    ),
    crashes: crashes.map(({ notified: _, ...crash }) => crash),
  });
}

/** The current branch as a session file of its own, one straight line. */
function branchLines({ sessionId: id, sessionManager }: AgentSession, timestamp: string): object[] {
  const header = { type: "session", version: CURRENT_SESSION_VERSION, id, timestamp, cwd: sessionManager.getCwd() };
  const branch = sessionManager.getBranch();
  const entries = branch.map((entry, index) => ({ ...entry, parentId: branch[index - 1]?.id ?? null }));
  return [header, ...entries];
}
