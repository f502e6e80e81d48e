// Signing in to one hop: which method is offered next, and what the user is asked for it.
import type { Sentence } from "@tolvan-ai/base";
import type { AnyAuthMethod, KeyboardInteractiveAuthMethod, ParsedKey } from "ssh2";
import type { HopQuestion } from "../../../shared/servers";
import type { PromptReply } from "../machine-prompts";
import { type AgentKeys, agentKeys } from "./agent-keys";
import type { Endpoint } from "./endpoint";
import { openKeyFile } from "./key-file";

const SECRET_TRIES = 3;

export interface SignInOptions {
  readonly endpoint: Endpoint;
  /** The hop has failed already when the reply is no answer. */
  ask(question: HopQuestion): Promise<PromptReply>;
  /** Gets what may explain a refusal later. */
  note(reason: Sentence): void;
}

async function readKey(keyFile: string, { ask, note }: SignInOptions): Promise<ParsedKey | "cancelled" | undefined> {
  const parse = await openKeyFile(keyFile);
  if (!parse) return undefined;
  let key = parse();
  for (let asks = 0; key instanceof Error && /passphrase/i.test(key.message) && asks < SECRET_TRIES; asks++) {
    const reply = await ask({ kind: "passphrase", keyFile, retry: asks > 0 });
    if (reply.kind !== "secret") return "cancelled";
    key = parse(reply.value);
  }
  if (!(key instanceof Error)) return key;
  note({ key: "ssh.keyUnusable", values: { file: keyFile, reason: key.message } });
  return undefined;
}

function keyboardInteractive({ endpoint, ask }: SignInOptions): KeyboardInteractiveAuthMethod {
  return {
    type: "keyboard-interactive",
    username: endpoint.user,
    prompt(name, instructions, _language, prompts, finish) {
      const questions = prompts.map(({ prompt, echo }) => ({ text: prompt, echo: echo === true }));
      void ask({ kind: "keyboard-interactive", name, instructions, questions }).then((reply) => {
        if (reply.kind === "answers") finish([...reply.values]);
      });
    },
  };
}

type Allowed = readonly string[];

/** Yields each method to offer, and is told after its refusal which methods the server still allows. */
export async function* signIn(options: SignInOptions): AsyncGenerator<AnyAuthMethod, void, Allowed> {
  const { user: username, agent, identityFiles } = options.endpoint;
  // As `ssh` does: the refusal names the methods, so nobody is asked for a passphrase that is of no use.
  let allowed = yield { type: "none", username };
  let held: AgentKeys | undefined;
  if (agent !== null && allowed.includes("publickey")) {
    held = await agentKeys(agent, options.endpoint);
    // The client keeps the server's answers to the agent's keys to itself, and one may have been "now a second factor".
    allowed = [...(yield { type: "agent", username, agent: held.agent }), "keyboard-interactive"];
  }
  for (const file of identityFiles) {
    // Offered twice, a key would use up the tries that the server allows.
    const isDue = allowed.includes("publickey") && !held?.hasOffered(file);
    const key = isDue ? await readKey(file, options) : undefined;
    if (key === "cancelled") return;
    if (key) allowed = yield { type: "publickey", username, key };
  }
  if (allowed.includes("keyboard-interactive")) allowed = yield keyboardInteractive(options);
  for (let asks = 0; asks < SECRET_TRIES && allowed.includes("password"); asks++) {
    const reply = await options.ask({ kind: "password", retry: asks > 0 });
    if (reply.kind !== "secret") return;
    allowed = yield { type: "password", username, password: reply.value };
  }
}
