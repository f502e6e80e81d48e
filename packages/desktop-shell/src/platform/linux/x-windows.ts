// Two things that the engine cannot be told of a window are told to the X server: the colour that stands where nothing
// has been drawn yet, and that the task bar is to leave it out while it has neither its name nor its icon.
import { logAs } from "../../failures";
import type { PlatformSetting, SystemWindow, SystemWindows } from "../platform";
import { connectX, halves, type XServer } from "./x-server";

const ATTRIBUTES = { background: 0x2, events: 0x800 };
const MASKS = { none: 0, children: 0x8_0000, manager: 0x18_0000, properties: 0x40_0000 };
const EVENTS = { created: 16, propertyChanged: 28, message: 33 };
const FIXED_ATOMS = { any: 0, atom: 4, window: 33, class: 67 };
const LONGEST_PROPERTY_WORDS = 64;

/** A window manager that will not have it is not argued with for ever. */
const MOST_REPEATS = 5;

interface Connection extends XServer {
  readonly atoms: Readonly<Record<"role" | "state" | "unlisted" | "clients", number>>;
}

async function atomOf(x: XServer, name: string): Promise<number> {
  return (await x.ask("internAtom", name.length, Buffer.from(name)))?.readUInt32LE(8) ?? FIXED_ATOMS.any;
}

/** Empty when the window lacks it, or has gone. */
async function propertyOf(x: XServer, window: number, property: number): Promise<Buffer> {
  const answer = await x.ask("getProperty", window, property, FIXED_ATOMS.any, 0, LONGEST_PROPERTY_WORDS);
  return answer?.subarray(32, 32 + (answer.readUInt32LE(16) * answer.readUInt8(1)) / 8) ?? Buffer.alloc(0);
}

function listen(x: XServer, window: number, mask: number): void {
  x.tell("changeAttributes", window, ATTRIBUTES.events, mask);
}

function tellManager(x: Connection, window: number, wish: "list" | "unlist"): void {
  const [kind, fromApplication] = [halves(EVENTS.message + (32 << 8), 0), 1];
  const values = [Number(wish === "unlist"), x.atoms.unlisted, 0, fromApplication, 0];
  x.tell("sendEvent", x.root, MASKS.manager, kind, window, x.atoms.state, ...values);
}

/** A window from when it is expected until the task bar has it. */
interface Hidden {
  background: string;
  repeats: number;
  listed: boolean;
  id?: number;
}

export class XWindows implements SystemWindows {
  private readonly closing = new AbortController();
  /** In the order in which the engine opens them. */
  private readonly hidden = new Set<Hidden>();
  /** Made by any program while one of ours was hidden. A window gets its properties after it was made. */
  private readonly watched = new Set<number>();
  private x: Connection | undefined;

  constructor(private readonly setting: PlatformSetting) {
    this.connect().catch(logAs("Failed to reach the X server"));
  }

  expect(background: string): SystemWindow {
    const window: Hidden = { background, repeats: 0, listed: false };
    this.hidden.add(window);
    if (this.x) listen(this.x, this.x.root, MASKS.children);
    return {
      setBackground: (changed) => {
        window.background = changed;
        this.paint(window);
      },
      list: () => this.list(window),
      forget: () => this.forget(window),
    };
  }

  close(): void {
    this.closing.abort();
  }

  private async connect(): Promise<void> {
    const onEvent = (event: Buffer) => void this.hear(event).catch(logAs("Failed to follow a new window"));
    const x = await connectX(this.setting.environment, { signal: this.closing.signal, onEvent });
    if (!x) return;
    const [role, state, unlisted, clients] = await Promise.all([
      atomOf(x, "WM_WINDOW_ROLE"),
      atomOf(x, "_NET_WM_STATE"),
      atomOf(x, "_NET_WM_STATE_SKIP_TASKBAR"),
      atomOf(x, "_NET_CLIENT_LIST"),
    ]);
    this.x = { ...x, atoms: { role, state, unlisted, clients } };
    if (this.hidden.size > 0) listen(x, x.root, MASKS.children);
  }

  private async hear(event: Buffer): Promise<void> {
    const { x } = this;
    if (!x || this.hidden.size === 0) return;
    if (event[0] === EVENTS.created) {
      const id = event.readUInt32LE(8);
      this.watched.add(id);
      listen(x, id, MASKS.properties);
      return this.examine(x, id);
    }
    if (event[0] !== EVENTS.propertyChanged) return;
    const [id, property] = [event.readUInt32LE(4), event.readUInt32LE(8)];
    if (property === FIXED_ATOMS.class || property === x.atoms.role) return this.examine(x, id);
    if (property === x.atoms.state) return this.followState(x, id);
  }

  private async followState(x: Connection, id: number): Promise<void> {
    const state = await propertyOf(x, id, x.atoms.state);
    const window = [...this.hidden].find((one) => one.id === id);
    if (!window || state.some((_, at) => at % 4 === 0 && state.readUInt32LE(at) === x.atoms.unlisted)) return;
    if (window.listed) {
      // Some task bars look again at a window that they left out only when the list of all windows is touched.
      x.tell("appendProperty", x.root, x.atoms.clients, FIXED_ATOMS.window, 32, 0);
      this.forget(window);
    } else if (window.repeats++ < MOST_REPEATS) {
      this.unlist(x, id); // the engine writes the state anew as it puts a window on the screen
    }
  }

  private async examine(x: Connection, id: number): Promise<void> {
    const [names, role] = await Promise.all([propertyOf(x, id, FIXED_ATOMS.class), propertyOf(x, id, x.atoms.role)]);
    if (`${role}` !== "pop-up" || `${names}`.split("\0")[1] !== this.setting.title) return;
    const next = [...this.hidden].find((one) => one.id === undefined || one.id === id);
    if (!next || next.id === id) return;
    next.id = id;
    this.paint(next);
    this.unlist(x, id);
  }

  /** The window manager reads the property until it has taken the window, and only messages after that. */
  private unlist(x: Connection, id: number): void {
    x.tell("replaceProperty", id, x.atoms.state, FIXED_ATOMS.atom, 32, 1, x.atoms.unlisted);
    tellManager(x, id, "unlist");
  }

  private paint({ id, background }: Hidden): void {
    const opaque = Number.parseInt(`ff${background.slice(1, 7)}`, 16);
    if (id !== undefined) this.x?.tell("changeAttributes", id, ATTRIBUTES.background, opaque);
  }

  private list(window: Hidden): void {
    window.listed = true;
    if (this.x && window.id !== undefined) tellManager(this.x, window.id, "list");
    else this.forget(window);
  }

  private forget(window: Hidden): void {
    const { x } = this;
    if (!this.hidden.delete(window) || this.hidden.size > 0 || !x) return;
    for (const id of [x.root, ...this.watched]) listen(x, id, MASKS.none);
    this.watched.clear();
  }
}
