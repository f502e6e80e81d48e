// The tray icon and its menu. It has a connection of its own: closing that is the only way to take an icon away.
import { logAs } from "../../failures";
import type { Bitmap } from "../../hidden-page";
import type { MenuItem } from "../../types";
import type { PlatformSetting, PlatformTray, TrayWish } from "../platform";
import { type Bus, connectBus, DAEMON, type Offer, type Service, type Variant } from "./bus";

const WATCHER: Service = {
  destination: "org.kde.StatusNotifierWatcher",
  path: "/StatusNotifierWatcher",
  interface: "org.kde.StatusNotifierWatcher",
};
const MENU = { path: "/Menu", interface: "com.canonical.dbusmenu" };
const LAYOUT = "(ia{sv}av)";
/**
 * CmdOrCtrl+Shift+Q becomes Control, Shift, Q; keys without an entry pass through as they are.
 */
const KEY_NAMES: Readonly<Record<string, string>> = { CmdOrCtrl: "Control", Ctrl: "Control" };

interface MenuNode {
  readonly id: number;
  readonly item: MenuItem;
  readonly children: readonly MenuNode[];
}

const flatten = (node: MenuNode): MenuNode[] => [node, ...node.children.flatMap(flatten)];

/**
 * A separator carries its type and nothing else. For other items, an empty submenu still counts as
 * one, since an empty array is truthy.
 */
function propertiesOf({ separator, label = "", enabled = true, submenu, accelerator }: MenuItem): [string, Variant][] {
  if (separator) return [["type", ["s", "separator"]]];
  const properties: [string, Variant][] = [
    ["label", ["s", label.replaceAll("_", "__")]], // a single one would mark an access key
    ["enabled", ["b", enabled]],
  ];
  if (submenu) properties.push(["children-display", ["s", "submenu"]]);
  if (accelerator) properties.push(["shortcut", ["aas", [accelerator.split("+").map((key) => KEY_NAMES[key] ?? key)]]]);
  return properties;
}

/**
 * Depth counts the levels below this node: 0 gives none, 1 gives the children without theirs. A
 * depth of -1 never reaches 0 on the way down, so it gives the whole tree.
 */
function layoutOf({ id, item, children }: MenuNode, depth: number): unknown[] {
  return [id, propertiesOf(item), depth === 0 ? [] : children.map((child) => [LAYOUT, layoutOf(child, depth - 1)])];
}

/**
 * Moves the alpha byte to the front of each pixel: 10, 20, 30, 255 becomes 255, 10, 20, 30.
 */
function toPixmap({ width, height, rgba }: Bitmap): unknown[] {
  const argb = Buffer.alloc(rgba.length);
  for (let at = 0; at < rgba.length; at += 4) {
    rgba.copy(argb, at, at + 3, at + 4);
    rgba.copy(argb, at + 1, at, at + 3);
  }
  return [width, height, argb];
}

/**
 * The constructor starts the connection and does not wait for it, so setMenu and destroy may be
 * called before there is a bus. The menu lives in root and is read when the desktop asks; setMenu
 * replaces it and announces the change, and clicks come back by id.
 */
export class LinuxTray implements PlatformTray {
  private bus: Bus | undefined;
  /**
   * The root keeps id 0 through every change of menu, and its empty submenu marks it as a node
   * with children.
   */
  private root: MenuNode = { id: 0, item: { submenu: [] }, children: [] };
  /** Ids are never given again: a click in a menu that has been replaced must not run another item. */
  private lastId = 0;
  private revision = 0;
  private announcing = false;
  private destroyed = false;

  constructor(
    private readonly wish: TrayWish,
    private readonly app: PlatformSetting,
  ) {
    this.appear().catch(logAs("Failed to show the tray icon"));
  }

  /**
   * A parent takes its number before its children. If the last menu ended at 3, an item with one
   * child gets 4, the child 5 and the next item 6.
   */
  setMenu(items: readonly MenuItem[]): void {
    const toNode = (item: MenuItem): MenuNode => ({
      id: ++this.lastId,
      item,
      children: (item.submenu ?? []).map(toNode),
    });
    this.root = { ...this.root, children: items.map(toNode) };
    this.revision++;
    if (this.announcing) return;
    this.announcing = true;
    // Several menus set in one turn lead to a single signal, which carries the latest revision.
    // Its 0 is the root's id, so the whole layout is to be read again. Without a bus there is
    // nobody to tell yet.
    setImmediate(() => {
      this.announcing = false;
      this.bus?.signal(MENU, "LayoutUpdated", "ui", [this.revision, 0]);
    });
  }

  destroy(): void {
    this.destroyed = true;
    this.bus?.close();
  }

  private async appear(): Promise<void> {
    const bus = await connectBus(this.app.environment["DBUS_SESSION_BUS_ADDRESS"]);
    this.bus = bus;
    // destroy may have run while the connection was being made and found no bus to close, so it is
    // closed here.
    if (!bus || this.destroyed) return bus?.close();
    // Both objects are offered before the icon is registered, since the panel may read them as
    // soon as it hears of it.
    bus.offer(this.icon(await this.wish.images()));
    bus.offer(this.menu());
    const register = () => bus.call(WATCHER, "RegisterStatusNotifierItem", "s", [bus.name]);
    // The desktop's panel may come after the app, or be started again.
    await bus.watch(DAEMON, "NameOwnerChanged", ([name, , owner]) => {
      // The new owner is empty when the name is given up, so only an arrival leads to registering.
      if (name === WATCHER.destination && owner) register().catch(logAs("Failed to show the tray icon"));
    });
    // Asked after the watch is in place: a watcher that arrives between the two steps would
    // otherwise be missed.
    if (await bus.call(DAEMON, "NameHasOwner", "s", [WATCHER.destination])) await register();
  }

  private icon(images: readonly Bitmap[]): Offer {
    return {
      path: "/StatusNotifierItem",
      interface: "org.kde.StatusNotifierItem",
      properties: {
        Category: ["s", "ApplicationStatus"],
        Id: ["s", this.app.name],
        Title: ["s", this.app.title],
        Status: ["s", "Active"],
        IconName: ["s", ""],
        IconPixmap: ["a(iiay)", images.map(toPixmap)],
        ToolTip: ["(sa(iiay)ss)", ["", [], this.wish.tooltip, ""]],
        ItemIsMenu: ["b", false],
        Menu: ["o", MENU.path],
      },
      methods: { Activate: { takes: "ii", gives: "", run: () => this.wish.activate() } },
    };
  }

  private menu(): Offer {
    // Reads root at the time of each call, so the menu is offered once and still answers for later
    // ones. An id from a replaced menu finds nothing, and its click is ignored.
    const find = (id: number) => flatten(this.root).find((node) => node.id === id);
    const hear = (id: number, event: string) => {
      const item = find(id)?.item;
      if (item && event === "clicked") this.wish.run(item);
    };
    // An unknown id gets the root's layout. The list of wanted property names, the third argument,
    // is not used: all properties are sent.
    const layout = (id: number, depth: number) => [this.revision, layoutOf(find(id) ?? this.root, depth)];
    // An empty list of ids asks for every node, the root included.
    const properties = (ids: number[]) =>
      flatten(this.root)
        .filter(({ id }) => ids.length === 0 || ids.includes(id))
        .map(({ id, item }) => [id, propertiesOf(item)]);
    const hearAll = (events: [number, string][]) => {
      for (const [id, event] of events) hear(id, event);
      return [];
    };
    return {
      ...MENU,
      properties: {
        Version: ["u", 3],
        Status: ["s", "normal"],
        TextDirection: ["s", "ltr"],
        IconThemePath: ["as", []],
      },
      methods: {
        GetLayout: { takes: "iias", gives: `u${LAYOUT}`, run: layout },
        GetGroupProperties: { takes: "aias", gives: "a(ia{sv})", run: properties },
        AboutToShow: { takes: "i", gives: "b", run: () => false },
        AboutToShowGroup: { takes: "ai", gives: "aiai", run: () => [[], []] },
        Event: { takes: "isvu", gives: "", run: hear },
        EventGroup: { takes: "a(isvu)", gives: "ai", run: hearAll },
      },
    };
  }
}
