// The session bus, in the few shapes that the shell needs. Having none is no error.
import type { EventEmitter } from "node:events";
import { connect, type Socket } from "node:net";
import { deferred } from "../../deferred";
import { GoneError } from "../../failures";

/** A value with its type. Records are lists of pairs. */
export type Variant = readonly [signature: string, value: unknown];

export interface Service {
  readonly destination: string;
  readonly path: string;
  readonly interface: string;
}

export interface Offer {
  readonly path: string;
  readonly interface: string;
  readonly properties: Readonly<Record<string, Variant>>;
  /** The bus has checked a call's values only against its own signature, not against `takes`. */
  readonly methods: Readonly<Record<string, { takes: string; gives: string; run(...values: never[]): unknown }>>;
}

export interface Bus {
  readonly name: string;
  /** Gives the first value of the answer. */
  call(service: Service, member: string, signature: string, values: readonly unknown[]): Promise<unknown>;
  /**
   * Calls the listener with the signal's values. There is no way to stop watching short of closing
   * the bus.
   */
  watch(service: Service, member: string, listener: (values: readonly unknown[]) => void): Promise<void>;
  offer(offer: Offer): void;
  signal(from: Omit<Service, "destination">, member: string, signature: string, values: readonly unknown[]): void;
  close(): void;
}

/** The part of the library that its own type declarations leave out. */
interface Client {
  readonly name: string;
  readonly connection: EventEmitter;
  readonly signals: EventEmitter;
  invoke(message: object, done: (error: { name: string; message: string } | null, value: unknown) => void): void;
  mangle(path: string, face: string, member: string): string;
  exportInterface(members: object, path: string, description: object): void;
  sendSignal(path: string, face: string, member: string, signature: string, values: readonly unknown[]): void;
}

export const DAEMON: Service = {
  destination: "org.freedesktop.DBus",
  path: "/org/freedesktop/DBus",
  interface: "org.freedesktop.DBus",
};

/**
 * An address may list several ways to connect, parted by semicolons; the first that names a Unix
 * socket is taken. "unix:path=/run/user/1000/bus" gives that path, and
 * "unix:abstract=/tmp/x,guid=1" gives "/tmp/x" behind a NUL character, which is how Linux marks a
 * socket outside the file system. Names are percent-encoded in the address.
 */
function socketOf(address: string | undefined): string | undefined {
  const [, kind, name] = /(?:^|;)unix:(?:[^;]*,)?(path|abstract)=([^,;]+)/.exec(address ?? "") ?? [];
  return name && (kind === "abstract" ? "\0" : "") + decodeURIComponent(name);
}

export async function connectBus(address: string | undefined): Promise<Bus | undefined> {
  const path = socketOf(address);
  if (!path) return undefined;
  // Loaded only once there is a socket to connect to, so a system without a bus does without the
  // library.
  const library: { default: object } = await import("@homebridge/dbus-native");
  const { createClient } = library.default as { createClient(options: object): Client };
  const stream = connect(path);
  const bus = wrap(createClient({ stream, authMethods: ["EXTERNAL"] }), stream);
  try {
    await bus.call(DAEMON, "GetId", "", []); // answered after the greeting, which gives the connection its name
    return bus;
  } catch {
    bus.close();
    return undefined;
  }
}

function mapValues<From, To>(record: Readonly<Record<string, From>>, change: (value: From) => To): Record<string, To> {
  return Object.fromEntries(Object.entries(record).map(([name, value]) => [name, change(value)]));
}

function wrap(client: Client, stream: Socket): Bus {
  // The reject functions of the calls still open. When the stream closes, no answer can come any
  // more, and without this set their callers would wait forever.
  const waiting = new Set<(error: Error) => void>();
  const gone = () => new GoneError("The session bus has gone.");
  // Node throws an "error" event that has no listener, which would bring the process down.
  // Destroying the stream leads to its "close" event, which fails the open calls.
  client.connection.on("error", () => stream.destroy());
  stream.on("close", () => {
    for (const fail of waiting) fail(gone());
  });

  const call: Bus["call"] = async (service, member, signature, body) => {
    // Once "close" has fired, nothing would reject a newly added call, so it has to fail here.
    if (stream.destroyed) throw gone();
    const { promise, resolve, reject } = deferred<unknown>();
    waiting.add(reject);
    // With an empty signature both fields are left out, since a message without values carries
    // neither.
    client.invoke({ ...service, member, ...(signature && { signature, body }) }, (error, value) =>
      error ? reject(new Error(`${error.name}: ${error.message}`)) : resolve(value),
    );
    return promise.finally(() => waiting.delete(reject));
  };

  return {
    // Read afresh each time, because the connection gets its name from the greeting, after this
    // object has been made.
    get name() {
      return client.name;
    },
    call,
    async watch({ destination, path, interface: face }, member, listener) {
      // Listens before asking the daemon for the signals, so that one sent right after the match
      // is added is not missed.
      client.signals.on(client.mangle(path, face, member), listener);
      await call(DAEMON, "AddMatch", "s", [
        `type='signal',sender='${destination}',interface='${face}',member='${member}'`,
      ]);
    },
    offer({ path, interface: name, properties, methods }) {
      // The library wants values and functions together in one object and their signatures apart
      // in the description. A method therefore replaces a property of the same name.
      const members = { ...mapValues(properties, ([, value]) => value), ...mapValues(methods, ({ run }) => run) };
      client.exportInterface(members, path, {
        name,
        properties: mapValues(properties, ([signature]) => signature),
        methods: mapValues(methods, ({ takes, gives }) => [takes, gives]),
      });
    },
    signal(from, member, signature, values) {
      // A signal has no answer and so no one to tell of a failure: on a lost bus it is dropped,
      // where `call` would throw.
      if (stream.writable) client.sendSignal(from.path, from.interface, member, signature, values);
    },
    close: () => stream.destroy(),
  };
}
