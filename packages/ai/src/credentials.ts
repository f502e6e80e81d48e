// auth.json, and the forms that a key may take.
import { homedir } from "node:os";
import { type Static, Type } from "@sinclair/typebox";
import { Value } from "@sinclair/typebox/value";
import {
  errorMessage,
  ownValue,
  type RunResult,
  readJsonObject,
  runCommandLine,
  setOwnValue,
  UserError,
  updateJsonFile,
} from "@tolvan-ai/base";
import type { OAuthDefinition } from "./types";

const Credential = Type.Union([
  Type.Object({
    type: Type.Literal("api_key"),
    key: Type.String(),
    /** The region where it holds, of a provider that has several. */
    address: Type.Optional(Type.String()),
  }),
  Type.Object({ type: Type.Literal("oauth"), access: Type.String(), refresh: Type.String(), expires: Type.Number() }),
]);
export type Credential = Static<typeof Credential>;

function checked(value: unknown): Credential | undefined {
  return Value.Check(Credential, value) ? value : undefined;
}

export class CredentialStore {
  problem: string | undefined;
  private stored: Record<string, unknown> = {};

  constructor(private readonly path: string) {}

  get(providerId: string): Credential | undefined {
    return checked(ownValue(this.stored, providerId));
  }

  reload(): void {
    try {
      this.stored = readJsonObject(this.path);
      this.problem = undefined;
    } catch (error) {
      // What was read last stays in use, as of settings.json.
      this.problem = errorMessage(error);
    }
  }

  set(providerId: string, credential: Credential): Promise<void> {
    return this.update((file) => setOwnValue(file, providerId, credential));
  }

  remove(providerId: string, signal: AbortSignal | undefined): Promise<void> {
    return this.update((file) => void delete file[providerId], signal);
  }

  /** Looks again under the lock: a refresh token may work only once, and another runtime may just have used it. */
  renew(providerId: string, oauth: OAuthDefinition, validUntil: number): Promise<void> {
    return this.update(async (file) => {
      const current = checked(ownValue(file, providerId));
      if (current?.type !== "oauth" || current.expires > validUntil) return;
      setOwnValue(file, providerId, { ...current, ...(await oauth.refresh(current)), type: "oauth" });
    });
  }

  private async update(change: (file: Record<string, unknown>) => void | Promise<void>, signal?: AbortSignal) {
    await updateJsonFile(this.path, change, signal);
    this.reload();
  }
}

const KEY_COMMAND_TIMEOUT_MS = 10_000;
const commandOutputs = new Map<string, Promise<string>>();

/** The key itself or the value of "$NAME"; a "!command" stays as it is. Undefined when there is none. */
export function keyText(key: string | undefined): string | undefined {
  const variable = /^\$(\w+)$/.exec(key ?? "")?.[1];
  return (variable ? ownValue(process.env, variable) : key) || undefined;
}

export async function resolveKey(key: string, providerName: string): Promise<string | undefined> {
  if (!key.startsWith("!")) return keyText(key);
  const output = commandOutputs.get(key) ?? runKeyCommand(key.slice(1), providerName);
  commandOutputs.set(key, output);
  try {
    return await output;
  } catch (error) {
    commandOutputs.delete(key);
    throw error;
  }
}

/** What a key that was just typed stands for: one that names a variable or a command must give a key now. */
export async function resolveTypedKey(key: string, providerName: string): Promise<string> {
  if (!key) throw new UserError({ key: "failure.keyEmpty" });
  forgetCommandOutput(key);
  const apiKey = await resolveKey(key, providerName);
  if (!apiKey) throw new UserError({ key: "failure.variableUnset", values: { name: key.slice(1) } });
  return apiKey;
}

/** To be called when the key was refused: a command may give another by now. False for a key that none gave. */
export function forgetCommandOutput(key: string | undefined): boolean {
  return key !== undefined && commandOutputs.delete(key);
}

async function runKeyCommand(command: string, providerName: string): Promise<string> {
  const run = await runCommandLine(command, { cwd: homedir(), timeoutMs: KEY_COMMAND_TIMEOUT_MS });
  const key = run.stdout.toString().trim();
  if (run.kind === "exited" && run.code === 0 && key) return key;
  // Neither the command nor what it printed is quoted: both may hold the key.
  throw new Error(`The command that gives the key for ${providerName} ${endingOf(run)}.`);
}

function endingOf(run: RunResult): string {
  if (run.kind === "exited") return run.code === 0 ? "printed nothing" : `exited with code ${run.code}`;
  return run.kind === "timed-out" ? "timed out" : "failed";
}
