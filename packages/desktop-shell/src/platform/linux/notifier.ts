// Notices through the desktop's notification service.
import type { NoticeWish, PlatformSetting } from "../platform";
import type { Bus, Service, Variant } from "./bus";

const SERVICE: Service = {
  destination: "org.freedesktop.Notifications",
  path: "/org/freedesktop/Notifications",
  interface: "org.freedesktop.Notifications",
};
const DESKTOPS_OWN_TIME = -1;

const escapeMarkup = (text: string) => text.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;");

/** The function it gives fails where the bus has no such service. */
export async function openNotifier(bus: Bus, app: PlatformSetting): Promise<(notice: NoticeWish) => Promise<void>> {
  const showing = new Map<unknown, NoticeWish>();
  await bus.watch(SERVICE, "ActionInvoked", ([id]) => showing.get(id)?.tell("clicked"));
  await bus.watch(SERVICE, "NotificationClosed", ([id]) => {
    showing.get(id)?.tell("closed");
    showing.delete(id);
  });

  return async (notice) => {
    const abilities = await bus.call(SERVICE, "GetCapabilities", "", []);
    const readsMarkup = Array.isArray(abilities) && abilities.includes("body-markup");
    // The engine decodes it, and the notice may be that this does not run any more.
    const icon = await notice.icon().catch(() => undefined);
    const hints: [string, Variant][] = [["desktop-entry", ["s", app.appId]]];
    if (icon) {
      const { width, height, rgba } = icon;
      hints.push(["image-data", ["(iiibiiay)", [width, height, width * 4, true, 8, 4, rgba]]]);
    }
    const body = readsMarkup ? escapeMarkup(notice.body) : notice.body;
    const values = [app.title, 0, "", notice.title, body, ["default", notice.action], hints, DESKTOPS_OWN_TIME];
    showing.set(await bus.call(SERVICE, "Notify", "susssasa{sv}i", values), notice);
  };
}
