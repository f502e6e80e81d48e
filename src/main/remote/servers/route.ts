// From a server and the SSH configuration to its address and to the hops that lead there.
import { existsSync } from "node:fs";
import { userInfo } from "node:os";
import { join } from "node:path";
import type { ServerSpec } from "../../../shared/servers";
import { concreteAliases, expandHome, parseJump, type ResolvedHost, resolveHost, type SshConfig } from "../ssh-config";
import type { Endpoint, Route } from "../ssh-connection";

/**
 * Looked for in the user's SSH folder, and only for a host whose configuration names no key.
 */
const DEFAULT_KEYS = ["id_rsa", "id_ecdsa", "id_ecdsa_sk", "id_ed25519", "id_ed25519_sk", "id_dsa"];
/**
 * Joins the list of what is not followed, so the user can learn why such a route falls short.
 */
const NESTED_JUMP = "the ProxyJump of a jump host (name every hop in that of the server)";
const WINDOWS_AGENT = "\\\\.\\pipe\\openssh-ssh-agent";

export interface SshHome {
  readonly home: string;
  readonly sshDir: string;
  /** The agent of a host whose configuration names none. */
  readonly agent: string | null;
}

/** The agent that the user's `ssh` would use. */
export function defaultAgent(platform: NodeJS.Platform): string | null {
  // `||` also passes over a variable that is set but empty.
  return process.env["SSH_AUTH_SOCK"] || (platform === "win32" && existsSync(WINDOWS_AGENT) ? WINDOWS_AGENT : null);
}

function localUser(): string {
  try {
    // Node throws here when the account has no entry in the system's user list, as can happen in
    // containers; the environment then has to do.
    return userInfo().username;
  } catch {
    return process.env["USER"] || process.env["USERNAME"] || "user";
  }
}

/**
 * No IdentityAgent means the default one, "none" in any case of letters means no agent, and
 * SSH_AUTH_SOCK means the socket in that variable. Anything else is a path, in which "~" is
 * expanded.
 */
function agentOf({ identityAgent }: ResolvedHost, { agent, home }: SshHome) {
  if (identityAgent === null) return agent;
  if (identityAgent.toLowerCase() === "none") return null;
  return identityAgent === "SSH_AUTH_SOCK" ? process.env["SSH_AUTH_SOCK"] || null : expandHome(identityAgent, home);
}

/**
 * Fills what the configuration left open: the local user, the default keys and the agent.
 * `identitiesOnly` is kept only beside keys that the configuration names; the defaults do not
 * count as such. The last two fields are absent when they do not apply, not false or empty.
 */
function endpointOf(resolved: ResolvedHost, own: SshHome): Endpoint {
  const { host, port, user, identityFiles, identitiesOnly, notFollowed } = resolved;
  return {
    host,
    port,
    user: user ?? localUser(),
    identityFiles: identityFiles.length > 0 ? identityFiles : DEFAULT_KEYS.map((name) => join(own.sshDir, name)),
    agent: agentOf(resolved, own),
    ...(identitiesOnly && identityFiles.length > 0 && { identitiesOnly }),
    ...(notFollowed.length > 0 && { notFollowed }),
  };
}

/** What the user typed for a host stands in place of what the configuration says; a jump host's own jumps are left out. */
export function routeOf(spec: ServerSpec, config: SshConfig, own: SshHome): Route {
  const resolve = (name: string) => resolveHost(config, name, own.home, localUser());
  const resolved = resolve(spec.kind === "alias" ? spec.alias : spec.host);
  // Each hop is looked up as a host of its own, and the order of the jumps is kept. What the jump
  // itself says wins: "ada@inner:2" gives user ada and port 2 even if the entry for inner has Port
  // 3.
  const jumps = resolved.jumps.map(parseJump).map(({ host, user, port }) => {
    const hop = resolve(host);
    // Going on from here would need a route within the route; the hop carries a note in its place.
    const notFollowed = hop.jumps.length > 0 ? [...hop.notFollowed, NESTED_JUMP] : hop.notFollowed;
    return { ...endpointOf({ ...hop, notFollowed }, own), ...(user && { user }), ...(port && { port }) };
  });
  const target = endpointOf(resolved, own);
  if (spec.kind === "alias") return { jumps, target };
  // A typed key replaces the whole list, defaults included. With none typed, the keys found for
  // the target stay.
  const identityFiles = spec.identityFile === null ? target.identityFiles : [expandHome(spec.identityFile, own.home)];
  return {
    jumps,
    target: { ...target, host: spec.host, port: spec.port, user: spec.user ?? target.user, identityFiles },
  };
}

function address({ user, host, port }: { user: string | null; host: string; port: number }): string {
  return `${user === null ? "" : `${user}@`}${host}:${port}`;
}

export function aliasAddress(alias: string, config: SshConfig, home: string): string {
  return address(resolveHost(config, alias, home, localUser()));
}

/** Null for an alias that the configuration no longer has. */
export function addressOf(spec: ServerSpec, config: SshConfig, home: string): string | null {
  // Shows a typed host as it was entered: an open user is left out, though `routeOf` fills it in
  // when connecting.
  if (spec.kind === "host") return address(spec);
  return concreteAliases(config).includes(spec.alias) ? aliasAddress(spec.alias, config, home) : null;
}
