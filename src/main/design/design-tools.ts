// The agent's tools for designs. A call and its result on the branch are the record.
import { Type } from "@sinclair/typebox";
import { defineTool, type NamedExtension, type ToolContext, textResult } from "@tolvan-ai/cli";
import {
  type CanvasBoard,
  DESIGN_THEMES,
  type Design,
  type DesignTheme,
  SLIDE_HEIGHT,
  SLIDE_WIDTH,
  VIEWPORT_WIDTH,
  VIEWPORTS,
  type Viewport,
} from "../../shared/design";
import { oneOf } from "../../shared/schema";
import {
  applyEdits,
  DESIGN_CALL_ENTRY,
  DESIGN_EDIT_TOOL_NAME,
  DESIGN_READ_TOOL_NAME,
  DESIGN_SCREENSHOT_TOOL_NAME,
  DESIGN_WRITE_TOOL_NAME,
  DesignName,
  type DesignStore,
  EditArgs,
  MAX_DESIGNS,
  readEditArgs,
  readWriteArgs,
  slideCount,
  WriteArgs,
} from "./designs";

/**
 * Registers the tools with which the model writes, edits, reads and looks at the designs of its
 * session. The two that change something do all their checks first and record the call as the last
 * step before answering, so a refused call leaves the designs as they were. What is recorded is
 * the call's arguments, not the finished design. Refusals are thrown with texts meant for the
 * model, which where possible name what it could have asked for.
 */
const LABEL = "Design";
const SLIDE_SIZE = `${SLIDE_WIDTH}×${SLIDE_HEIGHT}`;

/**
 * The sizes come from the shared constants, so what the model is told cannot drift from the widths
 * that the answers state.
 */
const WRITE_DESCRIPTION = [
  `Make a design on the canvas of Tolvan Desktop's Design tab, or write one again whole: a prototype of an interface, drawn at each viewport (desktop ${VIEWPORT_WIDTH.desktop}, tablet ${VIEWPORT_WIDTH.tablet}, phone ${VIEWPORT_WIDTH.phone} pixels wide), or a deck of slides, in which each <section data-slide> is a ${SLIDE_SIZE} slide.`,
  "The HTML is the page's body (a whole document works too), with inline <style> and <script>. Nothing loads from the network: no CDNs, web fonts or remote images. Files of the session's folder load as relative URLs starting with files/ (files/src/styles.css, files/public/logo.svg).",
  "Write in the user's language. Use design_edit for small changes; design_write replaces the whole design.",
].join(" ");

export interface DesignToolsHost {
  /**
   * The store of one session. The tools ask for it during each call and do not keep it.
   */
  designs(sessionId: string): DesignStore;
  /** Publishes the designs and shows their pane. */
  designChanged(sessionId: string): void;
  /** A PNG in base64. */
  screenshot(sessionId: string, design: Design, board: CanvasBoard, theme: DesignTheme): Promise<string>;
  /**
   * Also takes the empty string, which lists the resources.
   */
  resource(path: string): Promise<string>;
}

export function designTools(host: DesignToolsHost): NamedExtension {
  return {
    name: "desktop-design",
    hidden: true,
    factory(api) {
      // Each tool is made here with the host bound to it, so the host is all that the tools share.
      for (const tool of [writeTool, editTool, readTool, screenshotTool]) api.registerTool(tool(host));
    },
  };
}

function writeTool(host: DesignToolsHost) {
  return defineTool({
    name: DESIGN_WRITE_TOOL_NAME,
    label: LABEL,
    description: WRITE_DESCRIPTION,
    executionMode: "sequential",
    parameters: WriteArgs,
    async execute(callId, args, _signal, _onUpdate, ctx) {
      const design = readWriteArgs(args);
      // Arguments can match the declared parameters and still be refused by this second reading,
      // which also gives the design that the checks below look at.
      if (!design) throw new Error("The design does not fit the tool's parameters.");
      const store = storeOf(host, ctx);
      const { length } = store.current().designs;
      // At the limit only a new name is refused. With 50 designs, writing p again replaces one and
      // the number stays the same.
      if (length >= MAX_DESIGNS && !store.get(design.name))
        throw new Error(`The session has ${length} designs, the most it can have.`);
      if (lacksSlides(design)) throw new Error("A deck needs at least one <section data-slide> element.");
      // Must stay after every check, since from here on the change counts.
      record(host, ctx, { callId, name: DESIGN_WRITE_TOOL_NAME, args });
      return textResult(`${describe(design)} is on the Design canvas.`, { name: design.name });
    },
  });
}

function editTool(host: DesignToolsHost) {
  return defineTool({
    name: DESIGN_EDIT_TOOL_NAME,
    label: LABEL,
    description:
      "Change part of a design on the Design tab's canvas: each oldText must match exactly once in the design's HTML (as the edits before it left it), and is replaced by newText. Read the design with design_read first when you do not know its HTML exactly.",
    executionMode: "sequential",
    parameters: EditArgs,
    async execute(callId, args, _signal, _onUpdate, ctx) {
      const call = readEditArgs(args);
      if (!call) throw new Error("The edits do not fit the tool's parameters.");
      const store = storeOf(host, ctx);
      const design = find(store, call.name);
      // The edits are tried on the current HTML to learn whether they match and what they leave.
      // The result serves the checks and the answer; the record gets the arguments alone.
      const result = applyEdits(design.html, call.edits);
      if (result.kind === "failed") throw new Error(result.reason);
      // A copy, so the store's own design stays as it is if the next check refuses the edit.
      const edited = { ...design, html: result.html };
      // Edits may match and still ruin a deck: removing data-slide from its only section would
      // leave no slide to draw.
      if (lacksSlides(edited)) throw new Error("The deck would have no <section data-slide> element left.");
      record(host, ctx, { callId, name: DESIGN_EDIT_TOOL_NAME, args });
      const { length } = call.edits;
      const text = `Changed ${describe(edited)} with ${length} edit${length > 1 ? "s" : ""}.`;
      return textResult(text, { name: call.name });
    },
  });
}

function readTool(host: DesignToolsHost) {
  return defineTool({
    name: DESIGN_READ_TOOL_NAME,
    label: LABEL,
    description: `Read a design's HTML from the Design tab's canvas by its name; without a name, list the session's designs. With resource, read a bundled design resource instead (the design skill as skill/SKILL.md, a design system's DESIGN.md, a deck template); resource "" lists them.`,
    annotations: { readOnlyHint: true },
    parameters: Type.Object({
      name: Type.Optional(DesignName),
      resource: Type.Optional(
        Type.String({
          maxLength: 300,
          description: `A bundled resource's path, such as "systems/<name>/DESIGN.md"; "" lists them`,
        }),
      ),
    }),
    async execute(_callId, { name, resource }, _signal, _onUpdate, ctx) {
      // A resource wins over a name given with it. The test is for undefined, not for a falsy
      // value, because an empty string is the request for the listing.
      if (resource !== undefined) return textResult(await host.resource(resource), { resource });
      const store = storeOf(host, ctx);
      // No name is a valid question here, so an empty session gets a plain answer and not an
      // error.
      if (name === undefined) return textResult(namesText(store), { name: null });
      const design = find(store, name);
      return textResult(`${describe(design)}\n\n${design.html}`, { name });
    },
  });
}

function screenshotTool(host: DesignToolsHost) {
  return defineTool({
    name: DESIGN_SCREENSHOT_TOOL_NAME,
    label: LABEL,
    description:
      "Take a screenshot of one artboard of a design on the Design tab's canvas: a prototype at a viewport, or one slide of a deck, in the light or dark theme, to check how it looks.",
    annotations: { readOnlyHint: true },
    parameters: Type.Object({
      name: DesignName,
      viewport: Type.Optional(
        Type.Unsafe<Viewport>({ ...oneOf(VIEWPORTS), description: "A prototype's viewport (default its first)" }),
      ),
      slide: Type.Optional(Type.Integer({ minimum: 1, description: "A deck's slide (default 1)" })),
      theme: Type.Optional(
        Type.Unsafe<DesignTheme>({ ...oneOf(DESIGN_THEMES), description: "The theme (default light)" }),
      ),
    }),
    async execute(_callId, { name, viewport, slide, theme = "light" }, _signal, _onUpdate, ctx) {
      // An ordinary answer, not an error, and it comes before the design is looked up, so nothing
      // is drawn in vain. Having no model at all counts as taking no images.
      if (!ctx.model?.input.includes("image")) {
        const text =
          "The current model takes no images, so no screenshot was taken. Ask the user to look at the Design tab.";
        return textResult(text, { name, taken: false });
      }
      const design = find(storeOf(host, ctx), name);
      // Settles the defaults and refuses a wrong viewport or slide before the host starts to draw.
      const board = chosenBoard(design, viewport, slide);
      const data = await host.screenshot(ctx.sessionManager.getSessionId(), design, board, theme);
      // Read from the chosen artboard, not from the arguments, so the text also names a viewport
      // or slide that was filled in by default.
      const where = board.kind === "slide" ? `slide ${board.slide}` : `the ${board.viewport} viewport`;
      return {
        content: [
          { type: "text", text: `Screenshot of ${name} at ${where}, ${theme} theme.` },
          { type: "image", data, mimeType: "image/png" },
        ],
        details: { name, taken: true },
      };
    },
  });
}

function storeOf(host: DesignToolsHost, ctx: ToolContext): DesignStore {
  return host.designs(ctx.sessionManager.getSessionId());
}

/** Makes a change count. */
function record(host: DesignToolsHost, ctx: ToolContext, call: { callId: string; name: string; args: unknown }): void {
  const { callId, name, args } = call;
  const sessionId = ctx.sessionManager.getSessionId();
  // A call made by a subagent or in a script is stored as an entry of its own with the tool's name
  // and arguments. A direct call is handed to the store under its call id instead.
  if (ctx.subagentId || ctx.inScript) ctx.sessionManager.appendCustomEntry(DESIGN_CALL_ENTRY, { name, args });
  else storeOf(host, ctx).called(callId, name, args);
  // Comes after the recording, so that what is published includes the change.
  host.designChanged(sessionId);
}

function find(store: DesignStore, name: string): Design {
  const design = store.get(name);
  // The list of names saves the model a second call: for x it reads that d (deck) and p
  // (prototype) are there.
  if (!design) throw new Error(`There is no design ${name}. ${namesText(store)}`);
  return design;
}

/**
 * A prototype never lacks slides, so both changing tools can ask this without looking at the kind.
 */
function lacksSlides({ kind, html }: Design): boolean {
  return kind === "deck" && slideCount(html) === 0;
}

/**
 * Turns the optional arguments into one artboard that exists. An argument of the other kind is
 * refused, not ignored, so the model does not take the picture for something it did not ask for.
 */
function chosenBoard(design: Design, viewport: Viewport | undefined, slide: number | undefined): CanvasBoard {
  const { name, kind, html, viewports } = design;
  if (kind === "deck") {
    if (viewport) throw new Error(`${name} is a deck: give slide, not viewport.`);
    // Slides count from 1, so slide 2 of a deck with one slide is refused. The schema already
    // keeps the number from being below 1.
    if ((slide ?? 1) > slideCount(html)) throw new Error(`${name} has ${slideCount(html)} slides.`);
    return { kind: "slide", design: name, slide: slide ?? 1 };
  }
  if (slide !== undefined) throw new Error(`${name} is a prototype: give viewport, not slide.`);
  // Without a viewport the first one matches at once, which makes it the default. With one, only
  // an equal entry matches: desktop finds nothing in a prototype drawn at tablet and phone.
  const drawn = viewports.find((one) => !viewport || one === viewport);
  if (!drawn) throw new Error(`${name} is drawn at ${viewports.join(", ")} only.`);
  return { kind: "viewport", design: name, viewport: drawn };
}

/**
 * The line by which writing, editing and reading name a design. Slides are counted in the HTML
 * passed in, so an edit reports the number after the change.
 */
function describe({ name, title, kind, html, viewports }: Design): string {
  if (kind === "deck") return `Deck ${name} ("${title}", ${slideCount(html)} slides of ${SLIDE_SIZE})`;
  const widths = viewports.map((viewport) => `${viewport} ${VIEWPORT_WIDTH[viewport]}px`);
  return `Prototype ${name} ("${title}", ${widths.join(", ")})`;
}

/**
 * Serves as the whole answer when no name was asked for and as the end of the error for an unknown
 * one, so it has to read as full sentences in both.
 */
function namesText(store: DesignStore): string {
  const names = store.current().designs.map(({ name, kind }) => `${name} (${kind})`);
  return names.length === 0 ? "The session has no designs." : `The session's designs: ${names.join(", ")}.`;
}
