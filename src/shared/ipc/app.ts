// The app itself: its windows, setup, updates and problem reports.
import { Type } from "@sinclair/typebox";
import type { TrayEntry } from "../app-shell";
import type { FolderChoice } from "../onboarding";
import { Id, oneOf, orNull, request, SessionId, text, YesNo } from "../schema";
import type { AboutInfo, ReportBundle, ReportInfo, ToolCheck } from "../support";
import type { AppInfo } from "../window";

/**
 * May be empty, so a report can be summarized or built without any words from the user.
 */
const Description = text(0, 10_000);

/**
 * Each key is a request's name, and its value holds the schema of the parameters. `answers` takes
 * only a type argument, so an answer's shape is known to the compiler, while the parameters have a
 * schema that exists at run time. An entry without `answers` declares no answer type. Names must
 * stay distinct from those in the other tables, because index.ts joins them all into one. In
 * "report.build" the session and the summary may each be null.
 */
export const appRequests = {
  "app.info": request({}).answers<AppInfo>(),
  "app.menu": request({ menu: oneOf(["file", "edit", "view", "help"]), x: Type.Number(), y: Type.Number() }),
  "app.copy": request({ text: text() }),
  "app.trayMenu": request({}).answers<readonly TrayEntry[]>(),
  "app.setStartAtLogin": request({ open: YesNo }),
  "window.new": request({}),

  "onboarding.folders": request({}).answers<readonly FolderChoice[]>(),
  "onboarding.tools": request({}).answers<readonly ToolCheck[]>(),
  "onboarding.finish": request({}),

  "about.info": request({}).answers<AboutInfo>(),
  "about.openFolder": request({ folder: oneOf(["agent", "sessions"]) }),

  "update.check": request({}),
  "update.install": request({}),

  "report.info": request({}).answers<ReportInfo>(),
  "report.summarize": request({ ...SessionId, description: Description }).answers<string>(),
  "report.build": request({
    sessionId: orNull(Id),
    description: Description,
    conversation: oneOf(["transcript", "summary", "none"]),
    summary: orNull(text(1, 100_000)),
  }).answers<ReportBundle>(),
  "report.save": request({ reportId: Id }).answers<{ file: string } | null>(),
  "report.send": request({ reportId: Id }).answers<{ id: string }>(),
};
