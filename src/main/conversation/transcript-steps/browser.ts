// The steps of the browser's tools.
import type { BrowserAction, StepOf, TranscriptStep } from "../../../shared/transcript";
import { listField, numberField, stringField } from "../../base/fields";

/**
 * Target and text default to null, so step("read") carries neither. When the call returns,
 * endBrowserStep may replace the target, while the text stays as it was set here.
 */
function step(action: BrowserAction, target: string | null = null, text: string | null = null): TranscriptStep {
  return { kind: "browser", action, target, text };
}

/** The step that a browser tool's call shows as; nothing for any other tool. */
export function browserStep(name: string, args: unknown): TranscriptStep | undefined {
  // A field that gives no text becomes an empty string. Where absence means something else, the
  // case calls stringField itself.
  const arg = (key: string) => stringField(args, key) ?? "";
  switch (name) {
    case "browser_open": {
      const server = stringField(args, "server");
      // A call that names a server gets a dev-server step and its url is ignored. That kind also
      // decides that endDevServerStep handles the result.
      if (server === undefined) return step("open", withoutScheme(arg("url")));
      return { kind: "dev-server", name: server, command: null, port: null };
    }
    case "browser_click":
      return step("click", arg("ref"));
    case "browser_type":
      return step("type", arg("ref"), arg("text"));
    case "browser_navigate": {
      const action = arg("action");
      // Anything but back or forward counts as a reload, a missing action included.
      return step(action === "back" || action === "forward" ? action : "reload");
    }
    case "browser_hover":
      return step("hover", arg("ref"));
    case "browser_press_key":
      return step("press", stringField(args, "ref") ?? null, arg("key"));
    case "browser_select":
      return step("select", arg("ref"), joinedTexts(args, "values"));
    case "browser_wait":
      return step("wait", null, awaited(args));
    case "browser_evaluate":
      return step("evaluate", null, arg("expression"));
    case "browser_upload":
      return step("upload", arg("ref"), joinedTexts(args, "paths"));
    case "browser_drag":
      return step("drag", `${arg("from")} → ${arg("to")}`);
    case "browser_resize": {
      const width = numberField(args, "width");
      const height = numberField(args, "height");
      // A size needs both numbers. A width of 400 alone gives "resize-back" without text.
      if (width === undefined || height === undefined) return step("resize-back");
      return step("resize", null, `${width}×${height}`);
    }
    case "browser_read":
      return step("read");
    case "browser_screenshot":
      return step("screenshot");
    case "browser_console":
      return step("console");
    case "browser_network":
      return step("network");
    default:
      return undefined;
  }
}

/**
 * A browser step once its call returned. The tool's own words for the element or page read better than the reference
 * that the model gave.
 */
export function endBrowserStep(started: StepOf<"browser">, details: unknown): TranscriptStep {
  // Only an open step takes its target from the result's URL. A click on e1 whose result has just
  // a url keeps e1.
  const opened = started.action === "open" ? withoutScheme(stringField(details, "url") ?? "") : "";
  const target = stringField(details, "target") ?? opened;
  // An empty target never replaces the one from the start.
  return target ? { ...started, target } : started;
}

export function endDevServerStep(started: StepOf<"dev-server">, details: unknown): TranscriptStep {
  const port = stringField(details, "port") ?? "";
  const command = stringField(details, "command") ?? null;
  // The port comes as text. Without the digit test an empty string would turn into port 0, as
  // Number("") is 0; "5173" becomes 5173.
  return { ...started, command, port: /^\d+$/.test(port) ? Number(port) : null };
}

export function withoutScheme(url: string): string {
  return url.replace(/^https?:\/\//, "");
}

function joinedTexts(args: unknown, name: string): string {
  // Values that are not strings are dropped, so ["a", 2, "b"] reads "a, b".
  return listField(args, name)
    .filter((value) => typeof value === "string")
    .join(", ");
}

function awaited(args: unknown): string {
  const seconds = numberField(args, "seconds");
  const text = stringField(args, "text") ?? stringField(args, "text_gone") ?? stringField(args, "selector");
  // The seconds count only when no text, text_gone or selector was given: 1.5 alone reads "1.5s",
  // and no argument at all gives an empty string.
  return text ?? (seconds === undefined ? "" : `${seconds}s`);
}
