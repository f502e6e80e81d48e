// The app itself: its windows, setup, updates and problem reports.
import { Type } from "@sinclair/typebox";
import type { TrayEntry } from "../app-shell";
import { Id, oneOf, orNull, request, SessionId, text, YesNo } from "../schema";
import type { AppInfo } from "../window";

const Description = text(0, 10_000);

export const appRequests = {
  "app.info": request({}).answers<AppInfo>(),
  "app.menu": request({ menu: oneOf(["file", "edit", "view", "help"]), x: Type.Number(), y: Type.Number() }),
  "app.copy": request({ text: text() }),
  "app.trayMenu": request({}).answers<readonly TrayEntry[]>(),
  "app.setStartAtLogin": request({ open: YesNo }),
  "window.new": request({}),

  "onboarding.folders": request({}).answers<unknown>(),
  "onboarding.tools": request({}).answers<unknown>(),
  "onboarding.finish": request({}),

  "about.info": request({}).answers<unknown>(),
  "about.openFolder": request({ folder: oneOf(["agent", "sessions"]) }),

  "update.check": request({}),
  "update.install": request({}),

  "report.info": request({}).answers<unknown>(),
  "report.summarize": request({ ...SessionId, description: Description }).answers<string>(),
  "report.build": request({
    sessionId: orNull(Id),
    description: Description,
    conversation: oneOf(["transcript", "summary", "none"]),
    summary: orNull(text(1, 100_000)),
  }).answers<unknown>(),
  "report.save": request({ reportId: Id }).answers<{ file: string } | null>(),
  "report.send": request({ reportId: Id }).answers<unknown>(),
};
