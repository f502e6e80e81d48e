// What every section of the page is given.

import type {
  DesktopChange,
  DesktopSettings,
  SharedChange,
  SharedSettingsView,
} from "../../../shared/settings-schemas";
import { request } from "../../request";
import type { Scope } from "../controls";

export interface Rows {
  readonly scope: Scope;
  readonly shared: SharedSettingsView["settings"];
  readonly desktop: DesktopSettings;
  readonly setShared: (change: SharedChange) => void;
  readonly setDesktop: (change: DesktopChange) => void;
  readonly fail: (failure: unknown) => void;
}

export function rowsOf(
  scope: Scope,
  view: SharedSettingsView,
  desktop: DesktopSettings,
  { reload, fail }: { readonly reload: () => void; readonly fail: Rows["fail"] },
): Rows {
  return {
    scope,
    shared: view.settings,
    desktop,
    // A stored shared change can alter what the view shows, so success runs `reload`. `fail` as
    // the second argument of `then` hears of a failed request, though not of an error thrown by
    // `reload` itself.
    setShared: (change) => request("settings.setShared", { change }).then(reload, fail),
    // Nothing is read again here: `desktop` stays as it was passed until the caller builds new
    // rows.
    setDesktop: (change) => request("settings.setDesktop", { change }).catch(fail),
    fail,
  };
}
