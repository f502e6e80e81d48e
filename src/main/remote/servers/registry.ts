// The stored list of servers, and the machine and connection of each. The SSH configuration is read afresh at every need.
import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { UserError } from "@tolvan-ai/base";
import {
  type ConnectionState,
  type DirListing,
  type ImportableHosts,
  NOT_CONNECTED,
  type ServerSpec,
  type ServersView,
  type ServerTest,
} from "../../../shared/servers";
import { inWords, type Translate } from "../../../shared/strings";
import type { DesktopStore } from "../../frame/store";
import { Disconnected, type Machine, runChecked } from "../machine";
import { MachinePrompts } from "../machine-prompts";
import { concreteAliases, readSshConfig, type SshConfig } from "../ssh-config";
import { type Route, SshConnection } from "../ssh-connection";
import { SshMachine } from "../ssh-machine";
import { addressOf, aliasAddress, routeOf, type SshHome } from "./route";

/**
 * Limits what `listDir` returns of one folder.
 */
const MAX_ENTRIES = 2_000;

export interface ServersOptions extends SshHome {
  readonly store: DesktopStore;
  readonly promptTimeoutMs: number;
  readonly t: Translate;
  /** The view has changed. */
  onChange(): void;
}

/**
 * `id` ties the stored entry to its machine, its last error and the handles given out. The name
 * may change freely and need not be unique.
 */
interface StoredServer {
  readonly id: string;
  readonly name: string;
  readonly spec: ServerSpec;
}

/**
 * The store holds the list; the maps beside it hold what lives only for this run, keyed by server
 * id. Machines are made on first use by `machine`, and every change ends in `onChange`, upon which
 * the windows can ask for `view` again.
 */
export class Servers {
  readonly configFile: string;
  readonly prompts: MachinePrompts;
  /**
   * An entry can be there without being connected: `disconnect` closes a machine but keeps it,
   * while `forget` also takes it out.
   */
  private readonly machines = new Map<string, SshMachine>();
  /**
   * Kept apart from the connection's state, so the last failure can still be shown after a later
   * connection succeeded. Removing the server clears it.
   */
  private readonly lastErrors = new Map<string, Disconnected>();
  /**
   * Never goes back to false. From then on `machine` hands out only what is connected.
   */
  private quitting = false;

  constructor(private readonly options: ServersOptions) {
    this.configFile = join(options.sshDir, "config");
    this.prompts = new MachinePrompts(options.onChange, options.promptTimeoutMs);
  }

  /**
   * The configuration is read once for all servers. Errors are put into words here and not when
   * they happen, so they follow the language in use. A server without a machine counts as not
   * connected; looking at it makes none.
   */
  view(): ServersView {
    const config = this.configForView();
    const servers = this.stored.map(({ id, name, spec }) => {
      const lastError = this.lastErrors.get(id);
      return {
        id,
        name,
        spec,
        address: addressOf(spec, config, this.options.home),
        state: this.machines.get(id)?.connection.state ?? NOT_CONNECTED,
        lastError: lastError ? inWords(lastError.sentences, this.options.t) : null,
      };
    });
    return { servers, configFile: this.configFile, prompts: this.prompts.list() };
  }

  /** Nothing watches the configuration file. */
  refresh(): ServersView {
    this.options.onChange();
    return this.view();
  }

  /**
   * Offers the aliases that no stored server uses yet. Unlike `view`, it throws when the
   * configuration cannot be parsed.
   */
  importable(): ImportableHosts {
    const { config, errors } = this.readConfig();
    const hosts = concreteAliases(config)
      .filter((alias) => !this.withAlias(alias))
      .map((alias) => ({ alias, address: aliasAddress(alias, config, this.options.home) }));
    return { file: this.configFile, exists: existsSync(this.configFile), hosts, errors };
  }

  add(name: string, spec: ServerSpec): string {
    const id = randomUUID();
    this.refuseSecond(id, spec);
    this.save([...this.stored, { id, name: name.trim(), spec }]);
    return id;
  }

  /**
   * All names are checked before anything is saved, so one unknown alias refuses the whole import.
   * Repeated ones and those stored already are skipped: "web", "web", "db" with db present adds
   * web alone.
   */
  importAliases(aliases: readonly string[]): void {
    const named = concreteAliases(this.readConfig().config);
    const stranger = aliases.find((alias) => !named.includes(alias));
    if (stranger !== undefined) throw new Error(`${stranger} is not a Host of ${this.configFile}.`);
    const added = [...new Set(aliases)]
      .filter((alias) => !this.withAlias(alias))
      .map((alias): StoredServer => ({ id: randomUUID(), name: alias, spec: { kind: "alias", alias } }));
    this.save([...this.stored, ...added]);
  }

  update(id: string, name: string, spec: ServerSpec): void {
    const [before, after] = [this.require(id), { id, name: name.trim(), spec }];
    this.refuseSecond(id, spec);
    // A new name alone leaves the connection be. With another spec the same machine object
    // connects again, and its route callback reads what is stored by then.
    if (!isDeepStrictEqual(before.spec, spec)) this.machines.get(id)?.reconnect();
    this.save(this.stored.map((server) => (server.id === id ? after : server)));
  }

  /** Its workspaces stay. */
  remove(id: string): void {
    this.require(id);
    this.forget(id);
    // Follows `forget`, since closing may report a state that sets the error once more.
    this.lastErrors.delete(id);
    this.save(this.stored.filter((server) => server.id !== id));
  }

  name(id: string): string {
    return this.require(id).name;
  }

  /** A machine to keep: each call reaches the server as it is stored at that moment. */
  handle(id: string): Machine {
    // Being async, it turns the error for a removed server into a rejection, as callers of a
    // machine's methods expect. The lookup is repeated at each call, so no handle holds on to a
    // machine that was forgotten.
    const machine = async () => this.machine(id);
    return {
      kind: "ssh",
      // Asks the map alone, so the question neither makes a machine nor throws for a removed
      // server.
      isConnected: () => this.isConnected(id),
      facts: async () => (await machine()).facts(),
      run: async (...args) => (await machine()).run(...args),
      shell: async (...args) => (await machine()).shell(...args),
      readFile: async (...args) => (await machine()).readFile(...args),
      writeFile: async (...args) => (await machine()).writeFile(...args),
      stat: async (...args) => (await machine()).stat(...args),
      list: async (...args) => (await machine()).list(...args),
      mkdir: async (...args) => (await machine()).mkdir(...args),
      remove: async (...args) => (await machine()).remove(...args),
      rename: async (...args) => (await machine()).rename(...args),
      realPath: async (...args) => (await machine()).realPath(...args),
      home: async () => (await machine()).home(),
      hasCommand: async (...args) => (await machine()).hasCommand(...args),
      close: () => this.machine(id).close(),
    };
  }

  async connect(id: string): Promise<void> {
    await this.machine(id).connection.connect();
  }

  disconnect(id: string): void {
    this.require(id);
    // The machine stays in the map, and a later call can connect it again.
    this.machines.get(id)?.close();
  }

  /**
   * Connects first, so a failure to reach the server shows before any command is run.
   */
  async test(id: string): Promise<ServerTest> {
    await this.connect(id);
    const machine = this.machine(id);
    const { os, home } = await machine.facts();
    return { uname: (await runChecked(machine, "uname -a", home)).trim(), os, home };
  }

  /** Null and a leading "~" stand for the home folder. */
  async listDir(id: string, folder: string | null): Promise<DirListing> {
    const machine = this.machine(id);
    const asked = folder ?? "~";
    // With the home "/home/ada", "~/z" becomes "/home/ada/z" and "~" the home itself. "~bob" does
    // not fit the expression and is passed on unchanged.
    const path = await machine.realPath(/^~(\/|$)/.test(asked) ? (await machine.home()) + asked.slice(1) : asked);
    const { compare } = new Intl.Collator();
    // Sorting comes before the cut to MAX_ENTRIES, so in a very full folder it is the files that
    // drop out first.
    const entries = (await machine.list(path))
      .map(({ name, kind }) => ({ name, kind }))
      .sort((a, b) => Number(b.kind === "directory") - Number(a.kind === "directory") || compare(a.name, b.name));
    return { path, entries: entries.slice(0, MAX_ENTRIES) };
  }

  /** As a quit begins: what is connected stays so for the sessions to stop, and nothing waits for a new connection. */
  stopConnecting(): void {
    // Set before the loop, so a call that comes in meanwhile cannot make a new machine for a
    // server just forgotten. Deleting from a Map while going through its keys is allowed.
    this.quitting = true;
    for (const id of this.machines.keys()) if (!this.isConnected(id)) this.forget(id);
  }

  /** Ends every connection for good. */
  dispose(): void {
    this.quitting = true;
    for (const id of this.machines.keys()) this.forget(id);
  }

  /**
   * Runs anew for each connection through the callback given to `SshConnection`, so an edited
   * configuration counts from the next one on. An alias that is gone must fail here, or its bare
   * name would be taken for a host to reach.
   */
  route(spec: ServerSpec): Route {
    const { config } = this.readConfig();
    if (spec.kind === "alias" && !concreteAliases(config).includes(spec.alias)) {
      throw new UserError({ key: "ssh.aliasGone", values: { alias: spec.alias, file: this.configFile } });
    }
    return routeOf(spec, config, this.options);
  }

  /**
   * A state that was never given any servers has no such field.
   */
  private get stored(): readonly StoredServer[] {
    return this.options.store.state.servers ?? [];
  }

  private require(id: string): StoredServer {
    const server = this.stored.find((each) => each.id === id);
    if (!server) throw new Error(`No server ${id}.`);
    return server;
  }

  private withAlias(alias: string): StoredServer | undefined {
    return this.stored.find(({ spec }) => spec.kind === "alias" && spec.alias === alias);
  }

  /**
   * Keeps each alias to one server; typed hosts may repeat. `?? id` lets an unused alias pass, and
   * a server may keep its own alias on an update. Only a different holder is refused.
   */
  private refuseSecond(id: string, spec: ServerSpec): void {
    if (spec.kind !== "alias") return;
    const { alias } = spec;
    if ((this.withAlias(alias)?.id ?? id) !== id) throw new UserError({ key: "ssh.aliasAdded", values: { alias } });
  }

  /**
   * The single place where machines are made. It throws for an id that is not stored, and during a
   * quit for a server without a connection; otherwise it returns the existing machine or makes
   * one. Making it does not connect yet.
   */
  private machine(serverId: string): SshMachine {
    const { name } = this.require(serverId);
    if (this.quitting && !this.isConnected(serverId)) throw new Disconnected({ key: "ssh.disconnected" });
    const machine =
      this.machines.get(serverId) ??
      new SshMachine(
        new SshConnection({
          serverId,
          // A removed server still has failures to tell of.
          name: () => this.stored.find(({ id }) => id === serverId)?.name ?? name,
          // Looked up when asked for and not fixed at creation, so that a machine follows its
          // server to a new address.
          route: () => this.route(this.require(serverId).spec),
          knownHosts: join(this.options.sshDir, "known_hosts"),
          prompts: this.prompts,
          onState: (state, reason) => this.stateChanged(serverId, state, reason),
        }),
      );
    this.machines.set(serverId, machine);
    return machine;
  }

  /**
   * Does not go through `machine`, which would make one and itself asks this.
   */
  private isConnected(id: string): boolean {
    return this.machines.get(id)?.isConnected() ?? false;
  }

  /**
   * An error is remembered only when the new state carries a reason as well. The windows hear of
   * every change of state.
   */
  private stateChanged(id: string, state: ConnectionState, reason?: Disconnected): void {
    if (reason && "reason" in state && state.reason !== null) this.lastErrors.set(id, reason);
    this.options.onChange();
  }

  /**
   * A later use makes a new machine, unless a quit has begun.
   */
  private forget(id: string): void {
    this.machines.get(id)?.close();
    this.machines.delete(id);
  }

  private readConfig() {
    return readSshConfig(this.configFile, this.options.sshDir, this.options.home);
  }

  /** A file that cannot be parsed must not take the open questions from the windows. Importing and connecting tell of it. */
  private configForView(): SshConfig {
    // Typed hosts show their address without the configuration, so it is read only when some
    // server is an alias. If reading fails, the empty list makes the address of each alias null.
    try {
      return this.stored.some(({ spec }) => spec.kind === "alias") ? this.readConfig().config : [];
    } catch {
      return [];
    }
  }

  /** The windows hear of the change even when it could not be saved: it holds for this run. */
  private save(servers: StoredServer[]): void {
    // An error from the store still goes on to the caller after `onChange` has run.
    try {
      this.options.store.update((state) => ({ ...state, servers }));
    } finally {
      this.options.onChange();
    }
  }
}
