// Whether a folder may load its own settings, hooks and extensions, and the user's answers about that.
import { join, resolve } from "node:path";
import { readJsonObject, runProgram, type Sentence, samePath, sentencesOf, UserError } from "@tolvan-ai/base";
import {
  findTrustRequiringProjectResources,
  getProjectTrustOptions,
  getProjectTrustParentPath,
  LIST_GIT_SETTINGS,
  ProjectTrustStore,
  parseGitPrograms,
  repositoryNamesPrograms,
  type TrustOption,
} from "@tolvan-ai/cli";
import { revealedPath } from "../../shared/revealed";
import type {
  DefaultTrust,
  FolderTrust,
  TrustChoice,
  TrustDecision,
  TrustOverview,
  TrustPrompt,
} from "../../shared/settings";
import { pullRequestCheckout } from "../git/git";
import type { AllowedPrograms } from "../git/git-service";
import { SettingsQueue, userSettings } from "./agent-settings";

const MATCHES: Readonly<Record<TrustChoice, (option: TrustOption, parent: string | null) => boolean>> = {
  trust: ({ trusted, savedPath }, parent) => trusted && savedPath !== undefined && savedPath !== parent,
  "trust-parent": ({ trusted, savedPath }, parent) => trusted && savedPath === parent,
  session: ({ trusted, savedPath }) => trusted && savedPath === undefined,
  deny: ({ trusted, savedPath }) => !trusted && savedPath !== undefined,
  "deny-session": ({ trusted, savedPath }) => !trusted && savedPath === undefined,
};

/** Only this run's answers are kept: the agent's terminal program changes the same files. */
export class ProjectTrust {
  private readonly forThisRun = new Map<string, boolean>();

  constructor(private readonly agentDir: string) {}

  trusted(folder: string): boolean {
    const answer = this.answer(folder);
    if (answer !== undefined) return answer;
    if (pullRequestCheckout(folder)) return false;
    return findTrustRequiringProjectResources(folder).length === 0 || this.trustsByDefault();
  }

  /** Trusted by the user's own word, not merely for holding nothing of the agent's. */
  vouchedFor(folder: string): boolean {
    return this.answer(folder) ?? (!pullRequestCheckout(folder) && this.trustsByDefault());
  }

  gitPrograms(folder: string): AllowedPrograms {
    if (this.vouchedFor(folder)) return "all";
    return this.trusted(folder) ? "hooks-only" : "none";
  }

  /**
   * To be awaited before we write one of a project's own files for the user. Refuses an untrusted folder. One that is
   * trusted only for holding nothing would lose that by our write, so its trust is saved, unless that would also let
   * loose what the user has not thought of: git's programs, or nearly all folders.
   */
  async keepThroughWrite(folder: string): Promise<void> {
    const reachesFurther = async () =>
      getProjectTrustParentPath(join(folder, "any")) === undefined || repositoryNamesPrograms(folder);
    const mustAsk = !this.vouchedFor(folder) && (await reachesFurther());
    if (!this.trusted(folder)) throw new UserError({ key: "failure.untrustedSettings", values: { folder } });
    if (mustAsk) throw new UserError({ key: "failure.trustByWord", values: { folder } });
    if (!this.vouchedFor(folder)) this.save(folder, true);
  }

  /** Null when nothing needs asking. */
  prompt(folder: string): TrustPrompt | null {
    if (this.answer(folder) !== undefined || this.trusted(folder) || this.defaultTrust() === "never") return null;
    const resources = findTrustRequiringProjectResources(folder);
    return resources.length > 0 ? { folder, resources, parent: parentToOffer(folder) } : null;
  }

  decide(folder: string, choice: TrustChoice): void {
    const parent = parentToOffer(folder);
    const option = getProjectTrustOptions(folder, { includeSessionOnly: true }).find((offered) =>
      MATCHES[choice](offered, parent),
    );
    if (!option) throw new Error(`"${choice}" is not offered for ${folder}.`);
    if (option.updates.length === 0) {
      this.forThisRun.set(resolve(folder), option.trusted);
      return;
    }
    this.store().setMany(option.updates);
    // Another window may have answered for this run meanwhile, which would go before what was just saved.
    this.forThisRun.delete(resolve(folder));
  }

  decided(folder: string): boolean {
    return this.saved(folder) !== null;
  }

  overview(folder: string | null): Omit<TrustOverview, "gitPrograms"> {
    const file = join(this.agentDir, "trust.json");
    const current = folder === null ? null : this.folderTrust(folder);
    const overview = { current, defaultTrust: this.defaultTrust(), decisions: [], file, error: null };
    try {
      return { ...overview, decisions: savedDecisions(file) };
    } catch (error) {
      return { ...overview, error: sentencesOf(error) };
    }
  }

  /** Null removes the folder's own decision. */
  save(folder: string, trusted: boolean | null): void {
    this.store().set(folder, trusted);
    this.forThisRun.delete(resolve(folder));
  }

  setDefault(value: DefaultTrust): Promise<void> {
    return new SettingsQueue(userSettings(this.agentDir)).change((manager) => manager.setDefaultProjectTrust(value));
  }

  /** "Always" spares no folder that the user has refused, and only the file of the decisions tells which those are. */
  private trustsByDefault(): boolean {
    return this.defaultTrust() === "always" && this.overview(null).error === null;
  }

  private defaultTrust(): DefaultTrust {
    return userSettings(this.agentDir).getDefaultProjectTrust();
  }

  private answer(folder: string): boolean | undefined {
    return this.forThisRun.get(resolve(folder)) ?? this.saved(folder)?.trusted;
  }

  private saved(folder: string): TrustDecision | null {
    const entry = this.store().getEntry(folder);
    return entry && { path: entry.path, trusted: entry.decision };
  }

  private folderTrust(folder: string): FolderTrust {
    const saved = this.saved(folder);
    return {
      folder,
      trusted: this.trusted(folder),
      thisRun: this.forThisRun.has(resolve(folder)),
      saved: saved && { ...saved, own: samePath(saved.path, folder) },
      resources: findTrustRequiringProjectResources(folder),
      pullRequest: pullRequestCheckout(folder) !== null,
    };
  }

  private store(): ProjectTrustStore {
    return new ProjectTrustStore(this.agentDir);
  }
}

const CONFIG_LIMITS = { timeoutMs: 5_000, maxBytes: 16 * 1024 * 1024 };
const MOST_NAMED = 5;
const LONGEST_NAME = 80;

/** What git runs once the user vouches for a folder: its repository names those programs itself. */
export async function programsOfRepository(folder: string): Promise<Sentence[]> {
  const run = await runProgram("git", LIST_GIT_SETTINGS, { cwd: folder, ...CONFIG_LIMITS });
  const all = run.kind === "exited" && run.code === 0 ? parseGitPrograms(run.stdout.toString()) : [];
  const own = all.filter((program) => program.own).map(({ key, value }) => revealedPath(`${key}=${value}`));
  const named = own
    .slice(0, MOST_NAMED)
    .map((text) => (text.length > LONGEST_NAME ? `${text.slice(0, LONGEST_NAME)}…` : text));
  if (own.length > MOST_NAMED) named.push("…");
  // They can also stand in a hook or in a submodule.
  if (own.length === 0 && (await repositoryNamesPrograms(folder))) named.push(".git");
  return named.length === 0 ? [] : [{ key: "trust.gitPrograms", values: { programs: named.join(", ") } }];
}

function parentToOffer(folder: string): string | null {
  return pullRequestCheckout(folder) ? null : (getProjectTrustParentPath(folder) ?? null);
}

function savedDecisions(file: string): TrustDecision[] {
  return Object.entries(readJsonObject(file))
    .flatMap(([path, trusted]) => (typeof trusted === "boolean" ? { path, trusted } : []))
    .sort((a, b) => a.path.localeCompare(b.path));
}
