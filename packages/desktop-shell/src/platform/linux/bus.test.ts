// The test plays the desktop's side on a private bus.
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { installed, startServer } from "../../testing/system";
import type { MenuItem } from "../../types";
import { connectBus, DAEMON, type Offer } from "./bus";
import { linux } from "./index";

/**
 * One half-transparent red pixel, with its bytes in the order red, green, blue, alpha.
 */
const RED = { width: 1, height: 1, rgba: Buffer.from([255, 0, 0, 128]) };

/**
 * Starts a bus daemon for one test and connects to it twice: `desktop` plays the services that a
 * real desktop would offer, while `platform` is what is tested and finds the same bus through its
 * environment.
 */
async function privateDesktop() {
  const [address, daemon] = await startServer("dbus-daemon", ["--session", "--nofork", "--print-address"]);
  const desktop = await connectBus(address);
  if (!desktop) throw new Error(`No bus at ${address}.`);
  const environment = { DBUS_SESSION_BUS_ADDRESS: address };
  const platform = linux({ name: "sample", title: "Sample", appId: "test.sample", command: [], environment });
  onTestFinished(() => void daemon.kill());

  async function serve(name: string, path: string, methods: Offer["methods"]): Promise<void> {
    // The object is offered before the name is taken, because a client that waits for the name may
    // call as soon as it appears.
    desktop?.offer({ path, interface: name, properties: {}, methods });
    await desktop?.call(DAEMON, "RequestName", "su", [name, 0]);
  }
  return { desktop, platform, serve };
}

test("a bus that is not there is no error", async () => {
  // The first two addresses name no socket and end before any connection is tried. The third does
  // name one, but nothing listens there.
  for (const address of [undefined, "autolaunch:", "unix:path=/nowhere/bus"])
    expect(await connectBus(address)).toBeUndefined();
});

describe.runIf(installed("dbus-daemon"))("with a session bus", () => {
  test("a notice is shown as plain text, and its click and end are heard", async () => {
    const { desktop, platform, serve } = await privateDesktop();
    const service = { path: "/org/freedesktop/Notifications", interface: "org.freedesktop.Notifications" };
    const heard: string[] = [];
    const notice = {
      title: "Done",
      body: "<b> & 世界",
      action: "Open",
      icon: async () => RED,
      tell: (event: string) => heard.push(event),
    };
    // The 7 is the notice's id, by which the signals below refer to it.
    const shown = vi.fn((..._values: unknown[]) => 7);
    await serve(service.interface, service.path, {
      GetCapabilities: { takes: "", gives: "as", run: () => ["body-markup"] },
      Notify: { takes: "susssasa{sv}i", gives: "u", run: shown },
    });

    expect(await platform.notify?.(notice)).toBe(true);
    // A notice whose icon cannot be made must still be shown.
    const withoutEngine = { ...notice, icon: () => Promise.reject(new Error("No engine runs.")) };
    expect(await platform.notify?.(withoutEngine)).toBe(true);
    // The server says that it reads markup in the body, so the text must arrive escaped to appear
    // as written.
    expect(shown.mock.calls[0]?.slice(0, 6)).toEqual([
      "Sample",
      0,
      "",
      "Done",
      "&lt;b&gt; &amp; 世界",
      ["default", "Open"],
    ]);
    // Id 8 belongs to somebody else's notice. If it were not ignored, "clicked" would be heard
    // twice.
    desktop.signal(service, "ActionInvoked", "us", [8, "default"]);
    desktop.signal(service, "ActionInvoked", "us", [7, "default"]);
    desktop.signal(service, "NotificationClosed", "uu", [7, 2]);
    await expect.poll(() => heard).toEqual(["clicked", "closed"]);
  });

  test("the tray appears when the panel does, runs only items of its present menu, and goes", async () => {
    const { desktop, platform, serve } = await privateDesktop();
    const ran: unknown[] = [];
    const run = ({ label }: MenuItem) => ran.push(label);
    const tray = platform.createTray?.({
      tooltip: "Tip",
      images: async () => [RED],
      activate: () => ran.push("icon"),
      run,
    });
    // Set while no panel is there to show it; the tray must register itself once the watcher's
    // name appears.
    tray?.setMenu([{ label: "Old" }]);
    let destination = "";
    await serve("org.kde.StatusNotifierWatcher", "/StatusNotifierWatcher", {
      RegisterStatusNotifierItem: { takes: "s", gives: "", run: (name: string) => (destination = name) },
    });
    await expect.poll(() => destination).not.toBe("");

    const item = { destination, path: "/StatusNotifierItem", interface: "org.kde.StatusNotifierItem" };
    const menu = { destination, path: "/Menu", interface: "com.canonical.dbusmenu" };
    const properties = { ...item, interface: "org.freedesktop.DBus.Properties" };
    // The tray sends its pixels with alpha first, so the red pixel 255, 0, 0, 128 arrives as 128,
    // 255, 0, 0.
    expect(JSON.stringify(await desktop.call(properties, "GetAll", "s", [item.interface]))).toContain("[128,255,0,0]");

    const updated = vi.fn();
    await desktop.watch(menu, "LayoutUpdated", updated);
    // Two menus set in a row must cause a single update signal, and the layout read afterwards has
    // to be that of the last one.
    tray?.setMenu([{ label: "Replaced at once" }]);
    tray?.setMenu([
      { label: "fix_tests", accelerator: "CmdOrCtrl+N" },
      { separator: true },
      { label: "More", submenu: [{ label: "Quit" }] },
    ]);
    await expect.poll(() => updated).toHaveBeenCalledOnce();
    // The first value of the answer is the layout's revision, which is 3 after three calls of
    // `setMenu`.
    expect(await desktop.call(menu, "GetLayout", "iias", [0, -1, []])).toBe(3);
    const entries = (await desktop.call(menu, "GetGroupProperties", "aias", [[], []])) as [number, unknown][];
    // A single underscore in a label marks an access key in this menu protocol, so "fix_tests"
    // must be sent with the underscore doubled.
    const idOf = (label: string) => entries.find((entry) => JSON.stringify(entry).includes(`"${label}"`))?.[0];
    // Id 1 comes from a menu that has been replaced since. A panel may still send such a late
    // click, and it must not run whatever item is there now.
    for (const id of [1, idOf("fix__tests"), idOf("Quit")])
      await desktop.call(menu, "Event", "isvu", [id, "clicked", ["i", 0], 0]);
    await desktop.call(item, "Activate", "ii", [0, 0]);
    expect(ran).toEqual(["fix_tests", "Quit", "icon"]);

    tray?.destroy();
    // The tray has a bus name of its own, and giving it up is how the panel learns that the tray
    // has gone.
    await expect.poll(() => desktop.call(DAEMON, "NameHasOwner", "s", [destination])).toBe(false);
  });

  test("the file manager is asked to show the very file", async () => {
    const { platform, serve } = await privateDesktop();
    const shown = vi.fn();
    await serve("org.freedesktop.FileManager1", "/org/freedesktop/FileManager1", {
      ShowItems: { takes: "ass", gives: "", run: shown },
    });
    // The space and the "#" must be encoded; a bare "#" would make the rest of the name a fragment
    // of the URL.
    await platform.reveal("/tmp/a b#1.txt");
    expect(shown.mock.calls[0]?.[0]).toEqual(["file:///tmp/a%20b%231.txt"]);
  });
});
