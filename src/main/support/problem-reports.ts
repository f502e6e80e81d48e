// Builds a problem report for the user to read, and keeps the last one until it is saved or sent.
import { korrinGateway, type ModelRuntime, uuidv7 } from "@tolvan-ai/ai";
import { UserError } from "@tolvan-ai/base";
import { isOffline, SettingsManager } from "@tolvan-ai/cli";
import type { Facts } from "desktop-shell";
import type { ReportBundle, ReportDraft, ReportInfo } from "../../shared/support";
import type { SessionHost } from "../session/session-host";
import {
  type CrashRecord,
  clearCrashes,
  gatewayToken,
  ownSecrets,
  readCrashes,
  reportFiles,
  uploadReport,
} from "./bug-report";
import { writeZip } from "./zip";

const REPORT_ENTRY = "tolvan.bug-report";
const SUMMARY_TIMEOUT_MS = 120_000;

interface ProblemReportsOptions {
  readonly agentDir: string;
  readonly app: Facts;
  readonly host: Pick<SessionHost, "list" | "session" | "find" | "issues">;
  readonly runtime: ModelRuntime;
}

/**
 * What was built, along with the draft and the crashes it was built from, so that the record of
 * its delivery describes this report and not a later state.
 */
interface KeptReport {
  readonly bundle: ReportBundle;
  readonly draft: ReportDraft;
  readonly crashes: readonly CrashRecord[];
  readonly createdAt: string;
}

type Delivery = { readonly delivery: "zip"; readonly path: string } | { readonly delivery: "upload" };

/** With a wrong address in the environment, a report can still be saved. */
function reportServer(): string | null {
  // Both the lookup and the parsing stand inside the `try`, so a failure of either gives null, as
  // does a missing gateway.
  try {
    const gateway = korrinGateway();
    return gateway ? new URL(gateway).host : null;
  } catch {
    return null;
  }
}

/**
 * Holds one report at a time. `build` makes and keeps it, and `save` or `send` then deliver it by
 * its id. A new build replaces it, after which the old id is refused; a delivery leaves it in
 * place, so a saved report can still be sent.
 */
export class ProblemReports {
  private kept: KeptReport | undefined;

  constructor(private readonly options: ProblemReportsOptions) {}

  info(): ReportInfo {
    const { agentDir, host } = this.options;
    const crash = readCrashes(agentDir).at(-1);
    return {
      host: reportServer(),
      offline: isOffline(),
      sessions: host
        .list()
        .sort((a, b) => b.active - a.active)
        .map(({ id, title }) => ({ id, title, model: host.session(id).agent.model?.name ?? null })),
      crash: crash ? { at: crash.timestamp, message: crash.message } : null,
      extensionErrors: host.issues(null).filter(({ kind }) => kind === "load-error" || kind === "runtime-error").length,
    };
  }

  /**
   * The summary is only returned, not kept: it has to come back in the draft that goes to `build`.
   * A blank description is passed on as undefined.
   */
  summarize(sessionId: string, description: string): Promise<string> {
    const { agent } = this.options.host.session(sessionId);
    return agent.summarizeForBugReport(description.trim() || undefined, { timeoutMs: SUMMARY_TIMEOUT_MS });
  }

  build(draft: ReportDraft): ReportBundle {
    if (draft.conversation === "summary" && draft.summary === null) throw new Error("Write the summary first.");
    const { agentDir, app, host } = this.options;
    // The crashes are read once, for the files and for the later clearing alike, so that both
    // speak of the same records.
    const [id, createdAt, crashes] = [uuidv7(), new Date().toISOString(), readCrashes(agentDir)];
    const session = draft.sessionId === null ? null : host.session(draft.sessionId).agent;
    const files = reportFiles({
      ...draft,
      id,
      createdAt,
      hint: draft.description.trim() || null,
      app,
      session,
      globalSettings: this.userSettings().getGlobalSettings(),
      crashes,
      secrets: ownSecrets(agentDir, session?.sessionManager.getCwd()),
    });
    // Set only after the files were made: if that throws, the report built before stays the kept
    // one.
    this.kept = { bundle: { id, files }, draft, crashes, createdAt };
    return this.kept.bundle;
  }

  /** Null when the user picks no place. */
  async save(reportId: string, pick: (name: string) => Promise<string | null>): Promise<{ file: string } | null> {
    // Held in a local from here on, so a build that runs while the user picks a place does not
    // change what is written or recorded.
    const report = this.keptReport(reportId);
    const path = await pick(`tolvan-bug-report-${reportId}.zip`);
    if (path === null) return null;
    // Recording comes after the write, so a failed one leaves no entry in the session and clears
    // no crashes. The same order holds for the upload in `send`.
    await writeZip(path, report.bundle.files);
    this.record(report, { delivery: "zip", path });
    return { file: path };
  }

  async send(reportId: string): Promise<{ id: string }> {
    const report = this.keptReport(reportId);
    // Checked before the token is asked for, so that nothing is requested while offline.
    if (isOffline()) throw new UserError({ key: "failure.reportOffline" });
    const gateway = korrinGateway();
    if (!gateway) throw new Error("No report server is set up.");
    // May be undefined, in which case the report goes up without an authorization header.
    const token = await gatewayToken(this.options.runtime);
    const { proxy } = this.userSettings().getRequestSettings();
    const id = await uploadReport(report.bundle.files, { gateway, token, proxy });
    this.record(report, { delivery: "upload" });
    return { id };
  }

  /**
   * Created anew for each call, with the agent folder in both places and the project marked as not
   * trusted.
   */
  private userSettings(): SettingsManager {
    const { agentDir } = this.options;
    return SettingsManager.create(agentDir, agentDir, { projectTrusted: false });
  }

  /**
   * The id ties a delivery to the report the user was shown: one from before the latest build, or
   * before any build, throws instead of delivering other files.
   */
  private keptReport(id: string): KeptReport {
    if (this.kept?.bundle.id !== id) throw new Error("Build the report again: this one is no longer kept.");
    return this.kept;
  }

  /** The report has arrived whatever fails here, and the user must not be told to send it again. */
  private record({ bundle: { id }, draft, crashes, createdAt }: KeptReport, delivery: Delivery): void {
    const { agentDir, host } = this.options;
    // With no session found, the entry is skipped and the crashes are still cleared.
    const session = draft.sessionId === null ? undefined : host.find(draft.sessionId);
    try {
      session?.agent.sessionManager.appendCustomEntry(REPORT_ENTRY, {
        id,
        createdAt,
        hint: draft.description.trim() || null,
        sessionIncluded: draft.conversation === "transcript",
        summaryIncluded: draft.conversation === "summary",
        ...delivery,
      });
      // Is handed the crashes read by `build`, not a fresh reading, which could include one that
      // the report does not contain. If the entry above throws, this is not reached and they stay.
      clearCrashes(agentDir, crashes);
    } catch (error) {
      // Logged and not thrown, so `save` and `send` still return their result.
      console.error("The report's delivery was not recorded", error);
    }
  }
}
