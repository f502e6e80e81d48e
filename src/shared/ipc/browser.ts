// The browser that the agent and the user share, and a project's dev servers.
import { Type } from "@sinclair/typebox";
import type { BrowsingDataSummary } from "../browser";
import { between, Id, oneOf, orNull, request, SessionId, text, whole } from "../schema";

/**
 * May be negative, since a page's corner can lie left of or above the origin; a width or height
 * starts at 0.
 */
const Position = between(-20_000, 20_000);
const Extent = between(0, 20_000);
const PageBoundsSchema = Type.Object({ x: Position, y: Position, width: Extent, height: Extent });
/**
 * Spread into the requests that act on one tab: a tab is named together with its session, not by
 * its id alone.
 */
const BrowserTabRef = { ...SessionId, tabId: Id };
const DevServerRef = { ...SessionId, name: text(1, 100) };

/**
 * In "browser.place" the bounds may be null as a whole, and `devtools` may be null beside a page,
 * but developer tools without a page do not fit the schema. "browser.setDock" needs a side every
 * time, while its size is null or a whole number from 160 up.
 */
export const browserRequests = {
  "browser.place": request({
    ...SessionId,
    bounds: orNull(Type.Object({ page: PageBoundsSchema, devtools: orNull(PageBoundsSchema) })),
  }),
  "browser.newTab": request(SessionId).answers<{ tabId: string }>(),
  "browser.select": request(BrowserTabRef),
  "browser.navigate": request({ ...BrowserTabRef, address: text(1, 8192) }),
  "browser.go": request({ ...BrowserTabRef, action: oneOf(["back", "forward", "reload"]) }),
  "browser.openOutside": request(BrowserTabRef),
  "browser.inspect": request(BrowserTabRef),
  "browser.setDock": request({ side: oneOf(["right", "bottom"]), size: orNull(whole(160, 20_000)) }),
  "browser.takeOver": request(BrowserTabRef),
  "browser.handBack": request(BrowserTabRef),
  "browser.servers": request(SessionId),
  /** Runs that command and no other: the launch file may have changed since the user saw it. */
  "browser.startServer": request({ ...DevServerRef, command: text(1, 4000) }),
  "browser.stopServer": request(DevServerRef),
  "browser.openServer": request(DevServerRef),
  "browser.serverOutput": request(DevServerRef),
  "browser.data": request({}).answers<BrowsingDataSummary>(),
  "browser.clearData": request({}),
};
