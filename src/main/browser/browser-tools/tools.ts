// Each tool's words and parameters, and the operation of the browser that it calls.
import { type Static, type TObject, type TProperties, Type } from "@sinclair/typebox";
import { kindOfPath } from "@tolvan-ai/base";
import { defineTool, type StatedSubject, type ToolContext, type ToolDefinition, type ToolResult } from "@tolvan-ai/cli";
import { oneOf } from "../../../shared/schema";
import { type ResolvedPath, resolveInside } from "../../files/file-service";
import { chordText, keyEvents, parseKeys } from "../browser-keys";
import type {
  AgentCall,
  BrowserService,
  CallFacts,
  HistoryAction,
  OpenTarget,
  WaitCondition,
} from "../browser-service";
import { webAddress } from "../site-approval";
import {
  actResult,
  censored,
  consoleResult,
  dragResult,
  evaluateResult,
  LOG_LINES,
  navigateResult,
  networkResult,
  openResult,
  pressResult,
  readResult,
  resizeResult,
  screenshotResult,
  selectResult,
  typeResult,
  waitResult,
} from "./results";

/**
 * The default of browser_wait's `timeout`. Its descriptions quote the constant too, so the words
 * and the behaviour change together.
 */
const WAIT_SECONDS = 10;
/**
 * Bounds both `seconds` and `timeout`, through the parameters' schema.
 */
const WAIT_MAX_SECONDS = 30;

/**
 * Finds the browser by session. The tools ask for it in each call and not when they are
 * registered, so one registration serves every session that the host knows.
 */
export interface BrowserToolsHost {
  browser(sessionId: string): BrowserService;
}

/**
 * `limits` is spread first, so it can add bounds such as `minLength` but cannot replace the
 * description.
 */
const optionalText = (description: string, limits = {}) => Type.Optional(Type.String({ ...limits, description }));
const flag = (description: string) => Type.Optional(Type.Boolean({ description }));
/**
 * Both bounds are themselves allowed, and fractions are not.
 */
const wholeNumber = (minimum: number, maximum: number, description: string) =>
  Type.Optional(Type.Integer({ minimum, maximum, description }));

/**
 * Shared by the tools that work on a tab. Left out, it means what `BrowserTabs.meant` makes of it:
 * the calling agent's own tab, else the one that shows.
 */
const tab = optionalText(`Such as "b2"; yours when left out`);
/**
 * Required wherever it is listed. browser_press_key declares an optional one of its own, because
 * keys can also go to whatever has the focus.
 */
const ref = Type.String({ description: `From browser_read, such as "e4"` });

/**
 * The arguments after settling: what the model gave, plus the facts that are recorded about the
 * call. `execute` takes `page`, `focus` and `command` out of them again.
 */
type Settled<Fields extends TProperties> = Static<TObject<Fields>> & CallFacts;

/**
 * A tool that looks runs unasked and beside others; one that moves runs unasked and alone; one that acts is approved. One
 * that stirs moves on this computer's pages and acts on others: a site could read a message from what reaches it.
 */
const NATURES = {
  looks: { annotations: { readOnlyHint: true } },
  moves: { annotations: { readOnlyHint: true }, executionMode: "sequential" },
  stirs: { annotations: { readOnlyHint: true }, executionMode: "sequential" },
  acts: { annotations: { readOnlyHint: false }, executionMode: "sequential" },
} as const;

/**
 * What a tool below declares; `browserTool` makes the real definition from it. `Fields` ties the
 * schema to the arguments of `settle`, `subject` and `run`, so a renamed parameter shows up as a
 * type error in them.
 */
interface BrowserTool<Fields extends TProperties> {
  readonly name: string;
  /**
   * Decides how the tool is annotated, whether it runs alone, and whether it goes to approval. A
   * tool that changes something on a page must not be given "looks" or "moves", or it would run
   * unasked.
   */
  readonly nature: keyof typeof NATURES;
  readonly description: string;
  /**
   * The bare properties; `browserTool` wraps them into an object schema.
   */
  readonly parameters: Fields;
  /** Gives the arguments as the call will use them. */
  settle?(browser: BrowserService, args: Static<TObject<Fields>>, cwd: string): Promise<Settled<Fields>>;
  /** What else than the tool's nature sends the call to approval. */
  subject?(browser: BrowserService, args: Settled<Fields>): StatedSubject | undefined;
  /**
   * Gets the arguments without the recorded facts in their type; a tool that needs those finds
   * them in `call`.
   */
  run(browser: BrowserService, call: AgentCall, args: Static<TObject<Fields>>, cwd: string): Promise<ToolResult>;
}

/**
 * Turns a declaration into a function that still waits for its host. That lets the tools be
 * constants of this module while the browser is looked up per call. The steps build on each other:
 * `settle` fixes the arguments, `approvalSubject` judges them, and `execute` runs with them.
 */
function browserTool<Fields extends TProperties>(tool: BrowserTool<Fields>) {
  // `words` is left with the name and the description. The tool's own `settle` has to be taken out
  // here, as it has another signature than the hook of the same name below.
  const { nature, parameters, settle, subject, run, ...words } = tool;
  return (host: BrowserToolsHost): ToolDefinition => {
    const browserOf = (ctx: ToolContext) => host.browser(ctx.sessionManager.getSessionId());
    return defineTool({
      ...words,
      ...NATURES[nature],
      label: "Browser",
      parameters: Type.Object(parameters),
      // The tool's own settling comes first, so that the browser records its facts about the final
      // arguments. Only tools that act or stir get those facts; for the others the tool's own
      // result is used as it is.
      async settle(args, ctx, shown) {
        const browser = browserOf(ctx);
        const settled: Settled<Fields> = settle ? await settle(browser, args, ctx.cwd) : args;
        return nature === "acts" || nature === "stirs" ? browser.pages.settle(settled, ctx.subagentId, shown) : settled;
      },
      // The nature goes first, and `subject` is asked only when it does not already call for
      // approval. Hovering on a page of this computer yields undefined and runs unasked; on
      // another site the same call yields a tool subject.
      approvalSubject(args, ctx) {
        const browser = browserOf(ctx);
        const acts = nature === "acts" || (nature === "stirs" && browser.pages.isAbroad(args, ctx.subagentId));
        return acts ? { kind: "tool" } : subject?.(browser, args);
      },
      async execute(_callId, args, signal, _onUpdate, ctx) {
        const browser = browserOf(ctx);
        const { subagentId } = ctx;
        // The facts recorded by `settle` travel on in `call`, so the operation can compare them
        // with the page as it is by then. They are undefined for tools whose settling adds none.
        const { tab, page, focus, command } = args;
        const call = { tab, page, focus, command, subagentId, signal };
        const result = await run(browser, call, args, ctx.cwd);
        // The one place where results are cleared of secrets, so a tool's `run` can return its
        // words as they are. It comes last because the page's text and address are known only
        // after the run.
        return censored(result, (text) => browser.hideSecrets(text, call));
      },
    });
  };
}

/**
 * Handed over as the `risk` of the approval when browser_open is given the address of such a
 * server.
 */
const UNKNOWN_SERVER =
  "Neither the user nor Tolvan has opened the program that serves this page. Its scripts can send on whatever the agent has put into it.";

/**
 * Has the nature "moves", so by itself it runs unasked; its `subject` picks out the two cases that
 * need approval. Other sites are asked about while the page is being opened, which is why
 * `openResult` knows a denied outcome.
 */
const open = browserTool({
  name: "browser_open",
  nature: "moves",
  description:
    "Open a page in Tolvan Desktop's Browser pane, where the user sees it: a web address, or a dev server of the project's .tolvan/launch.json by its name, which is started in a Terminal tab when it is not running; its page opens once its port answers. Pages on this machine (localhost) open at once; any other site asks the user first. The page opens in your tab (the one you opened or used last) unless new_tab is true. Read it with browser_read next. The browser keeps the user's own sign-ins: at a sign-in page, stop and let the user sign in.",
  parameters: {
    url: optionalText("The web address, such as localhost:5173/login"),
    server: optionalText("The name of a dev server in .tolvan/launch.json, instead of url"),
    new_tab: flag("Open a new tab instead of using yours"),
  },
  // Checks the choice between `url` and `server` at once, before anything is approved or started.
  async settle(browser, args) {
    const target = openTarget(args);
    // Stores the parsed form of the address, so that approval and opening work with the same one
    // and not with two readings of what the model wrote.
    if (target.kind === "url") return { ...args, url: webAddress(target.url).href };
    // Undefined when there is nothing to start; the key is then left out altogether, and `subject`
    // sees no command.
    const command = await browser.devServers.commandToStart(target.name);
    return { ...args, ...(command !== undefined && { command }) };
  },
  // A command to start outranks the address, since it runs a program on the user's computer and is
  // shown for approval as that command. Without one, only an address whose server is unknown needs
  // approval; a server that already runs needs none.
  subject(browser, { url, command }) {
    if (command !== undefined) return { kind: "command", command };
    return url && browser.pages.isUnknownServer(url) ? { kind: "tool", risk: UNKNOWN_SERVER } : undefined;
  },
  // Derives the target again from the settled arguments, whose address is by now in its final
  // form. The list of tabs is made after the opening has finished, because arguments are evaluated
  // in order, so it shows the tabs as they are afterwards.
  async run(browser, call, args) {
    return openResult(
      await browser.pages.open(openTarget(args), args.new_tab ?? false, call),
      browser.describeTabs(call.subagentId),
    );
  },
});

const read = browserTool({
  name: "browser_read",
  nature: "looks",
  description:
    "Read the page of a Browser pane tab as text: its title and address, its text, and the elements you can act on, each with a reference such as [e4] for browser_click, browser_type and the other browser tools. References belong to this read: read again after the page changed. Password and one-time-code fields are marked; the user types those.",
  parameters: { tab },
  // The references in this text are what the `ref` parameters of the other tools expect back.
  run: async ({ pages }, call) => readResult(await pages.read(call)),
});

const click = browserTool({
  name: "browser_click",
  nature: "acts",
  description:
    "Click an element of a tab's page, such as a link or a button; the user sees where you clicked. Waits briefly for a page it opens. A page of a site the user has not allowed is not followed.",
  parameters: { ref, tab },
  // The callback is used only when the click took place; a refusal has its own words in
  // `actResult`.
  run: async ({ pages }, call, { ref }) => actResult(await pages.click(call, ref), (element) => `Clicked ${element}.`),
});

const type = browserTool({
  name: "browser_type",
  nature: "acts",
  description:
    "Type text into a field of a tab's page; the text replaces what the field holds. With submit, submit its form (or press Enter) afterwards. Never types into password or one-time-code fields: the user types those.",
  parameters: {
    ref,
    text: Type.String({ description: "The text to type" }),
    submit: flag("Submit the field's form, or press Enter, after typing"),
    tab,
  },
  // Leaving `submit` out means typing only, so a form is never sent without the model asking for
  // it.
  run: async ({ pages }, call, { ref, text, submit = false }) => typeResult(await pages.type(call, ref, text, submit)),
});

const screenshot = browserTool({
  name: "browser_screenshot",
  nature: "looks",
  description:
    "Take a screenshot of a tab's page as the user sees it, for layout and visual checks; browser_read is cheaper for text.",
  parameters: { tab },
  run: async ({ pages }, call) => screenshotResult(await pages.screenshot(call)),
});

const consoleLog = browserTool({
  name: "browser_console",
  nature: "looks",
  description: `Read the console of a tab's page since it loaded: logs, warnings, errors and uncaught exceptions, with where they came from (the latest ${LOG_LINES}). It keeps recording while the user has DevTools open on the tab.`,
  parameters: { tab, errors: flag("Only errors and warnings") },
  // The filter works on the finished log and does not change what is recorded, so a later call
  // without `errors` still lists the rest.
  run: async ({ pages }, call, { errors = false }) => consoleResult(await pages.consoleLog(call), errors),
});

const networkLog = browserTool({
  name: "browser_network",
  nature: "looks",
  description: `Read the network requests of a tab's page since it loaded: method, address, status and time, or why one failed (the latest ${LOG_LINES}). It keeps recording while the user has DevTools open on the tab.`,
  parameters: { tab, filter: optionalText("Only requests whose address contains this text") },
  run: async ({ pages }, call, { filter = "" }) => networkResult(await pages.networkLog(call), filter),
});

/**
 * Counts as acting even for a plain reload, since that can send a form again.
 */
const navigate = browserTool({
  name: "browser_navigate",
  nature: "acts",
  description:
    "Go back or forward in a tab's history, or reload its page, as the pane's buttons do. Going to a page of a site the user has not allowed asks first. A reload sends a form again when the page came from one. Open an address with browser_open.",
  parameters: {
    action: Type.Unsafe<HistoryAction>({
      ...oneOf(["back", "forward", "reload"]),
      description: "back, forward or reload",
    }),
    tab,
  },
  // The action is passed twice: once to carry it out, and once to choose the sentence or to name
  // the direction that has no history.
  run: async ({ pages }, call, { action }) => navigateResult(await pages.navigateHistory(call, action), action),
});

/**
 * Stirs and does not merely move, because a page notices the pointer: on another site the call
 * needs approval, on this computer's pages it does not.
 */
const hover = browserTool({
  name: "browser_hover",
  nature: "stirs",
  description:
    "Move the pointer over an element of a tab's page, as the user's mouse would: for menus, tooltips and hover styles. Read the page again to see what showed.",
  parameters: { ref, tab },
  run: async ({ input }, call, { ref }) =>
    actResult(await input.hover(call, ref), (element) => `Hovered over ${element}.`),
});

const pressKey = browserTool({
  name: "browser_press_key",
  nature: "acts",
  description: `Press a key or a key combination in a tab's page, as real key events: on the element named by its reference from browser_read (focused first), or on what has the focus. Name a key such as "Enter", "Escape", "Tab", "ArrowDown", "PageDown", "F5", or give one character; combinations such as "Control+A", "Shift+Tab" or "ControlOrMeta+A" (Meta on macOS, Control elsewhere). Never reaches a password or one-time-code field. The tab must be on screen in the Browser pane. Use browser_type for text.`,
  parameters: {
    key: Type.String({
      minLength: 1,
      maxLength: 60,
      description: `The key or combination, such as "Enter" or "Control+A"`,
    }),
    ref: optionalText("The element's reference from browser_read; leave it out for what has the focus"),
    tab,
  },
  // Parses the key once and takes both the events and the wording from that, so the result names
  // the keys that were really sent. Parsing and events get the same platform, as "ControlOrMeta"
  // stands for different keys on macOS and elsewhere.
  async run({ input }, call, { key, ref }) {
    const chord = parseKeys(key, process.platform);
    const keys = chordText(chord);
    // Null stands for "whatever has the focus"; a reference that was left out becomes that.
    return pressResult(await input.press(call, keys, keyEvents(chord, process.platform), ref || null), keys);
  },
});

const select = browserTool({
  name: "browser_select",
  nature: "acts",
  description:
    "Choose options of a <select> on a tab's page: each option by its value or by the label the user sees. Several only where the select takes several; the others are no longer chosen. For a menu that is not a <select>, click it and then its option.",
  parameters: {
    ref,
    values: Type.Array(Type.String(), {
      minItems: 1,
      maxItems: 50,
      description: "The options to choose, by value or label",
    }),
    tab,
  },
  // The result lists what the page reports as chosen, not the `values` asked for, since an option
  // can be named by its value or by its label.
  run: async ({ input }, call, { ref, values }) => selectResult(await input.selectOption(call, ref, values)),
});

const wait = browserTool({
  name: "browser_wait",
  nature: "moves",
  description: `Wait until a tab's page shows a text, stops showing one, or shows an element (a CSS selector), looking four times a second for up to timeout seconds (default ${WAIT_SECONDS}, at most ${WAIT_MAX_SECONDS}); or wait a number of seconds. Give one of text, text_gone, selector and seconds.`,
  parameters: {
    text: optionalText("Wait until the page shows this text", { minLength: 1 }),
    text_gone: optionalText("Wait until the page no longer shows this text", { minLength: 1 }),
    selector: optionalText("Wait until an element matching this CSS selector shows", { minLength: 1 }),
    seconds: Type.Optional(
      Type.Number({ minimum: 0.1, maximum: WAIT_MAX_SECONDS, description: "Just wait this many seconds" }),
    ),
    timeout: wholeNumber(
      1,
      WAIT_MAX_SECONDS,
      `How long to wait for text, text_gone or selector, in seconds (default ${WAIT_SECONDS})`,
    ),
    tab,
  },
  // The schema cannot say "exactly one of these four", so the rule is kept here: each condition
  // given is collected, and there has to be one and no more.
  async run({ input }, call, { text, text_gone, selector, seconds, timeout = WAIT_SECONDS }) {
    const given: WaitCondition[] = [];
    if (text !== undefined) given.push({ kind: "text", text });
    if (text_gone !== undefined) given.push({ kind: "text-gone", text: text_gone });
    if (selector !== undefined) given.push({ kind: "selector", selector });
    if (seconds !== undefined) given.push({ kind: "seconds", seconds });
    // Two places are enough to tell none, one and several apart. With `text` and `seconds` both
    // given, `another` is set and the call fails before any waiting starts.
    const [condition, another] = given;
    if (!condition || another) throw new Error("Give one of text, text_gone, selector and seconds.");
    // The same condition goes to the wait and to the wording, so the sentence names what was
    // really waited for.
    return waitResult(await input.wait(call, condition, timeout), condition);
  },
});

const evaluate = browserTool({
  name: "browser_evaluate",
  nature: "acts",
  description:
    "Run a JavaScript expression in a tab's page, in the page's own world (its globals, such as an app's state, are there), and get its value as JSON; a promise is awaited. Only on pages of this machine (localhost and the loopback addresses), never on other sites, and never on a sign-in page. The value must be JSON data: return a node's text or attributes, not the node. Runs for at most 10 seconds.",
  parameters: {
    expression: Type.String({
      minLength: 1,
      maxLength: 20_000,
      description: "The expression, such as document.title or (() => { …; return value; })()",
    }),
    tab,
  },
  // Which pages may run code is decided in the operation and not here; a page that may not comes
  // back as an outcome that `evaluateResult` explains.
  run: async ({ input }, call, { expression }) => evaluateResult(await input.evaluate(call, expression)),
});

const upload = browserTool({
  name: "browser_upload",
  nature: "acts",
  description:
    "Put files into a file input of a tab's page, as if the user picked them. Many pages hide it: then give the reference of the button that asks for files. Only files inside the session's folder, named relative to it.",
  parameters: {
    ref,
    paths: Type.Array(Type.String({ minLength: 1, maxLength: 4_096 }), {
      minItems: 1,
      maxItems: 20,
      description: "The files, relative to the session's folder",
    }),
    tab,
  },
  // Replaces the paths given by the resolved ones before approval, so what is approved is where
  // the files really lie. `run` relies on this when it compares them again.
  settle: async (_browser, args, cwd) => ({
    ...args,
    paths: (await sessionFiles(cwd, args.paths)).map(({ path }) => path),
  }),
  async run({ input }, call, { ref, paths }, cwd) {
    // Handed over as a function and not called here, so the files are looked up when the upload
    // needs them and not before. Time passes between approval and that moment, and a path may lead
    // elsewhere by then.
    const locate = async () => {
      const files = await sessionFiles(cwd, paths);
      // Comparing by index works because `sessionFiles` keeps order and length. If "a.png" was
      // approved and now resolves to "b.png", the two differ and nothing is uploaded.
      if (files.some(({ path }, index) => path !== paths[index]))
        throw new Error("A link has taken a file's place since this call was made. Look again, then repeat it.");
      // The page's input gets the full paths, while the result's sentence keeps the relative ones.
      return files.map(({ full }) => full);
    };
    const outcome = await input.upload(call, ref, locate);
    return actResult(outcome, (element) => `Put ${paths.join(", ")} into ${element}.`);
  },
});

const drag = browserTool({
  name: "browser_drag",
  nature: "acts",
  description:
    "Drag an element of a tab's page onto another with the pointer: draggable items, sortable lists, sliders. The tab must be on screen in the Browser pane.",
  parameters: {
    from: Type.String({ description: `The reference of the element to drag, such as "e4"` }),
    to: Type.String({ description: "The reference of the element to drop it on" }),
    tab,
  },
  // Both references have to be valid at the same time, so they should come from the same read of
  // the page.
  run: async ({ input }, call, { from, to }) => dragResult(await input.drag(call, from, to)),
});

const resize = browserTool({
  name: "browser_resize",
  nature: "stirs",
  description:
    "Give the page of a Browser pane tab a viewport of another size, for a responsive check: it lays out as on a screen that wide (not a phone: no touch, no mobile user agent). Without width and height it follows the pane's size again; it does too when your run ends.",
  parameters: {
    width: wholeNumber(240, 3840, "Width in CSS pixels"),
    height: wholeNumber(240, 2160, "Height in CSS pixels"),
    tab,
  },
  async run({ input }, call, { width, height }) {
    // The schema leaves each side optional, so the pair is checked here. A width of 800 alone
    // gives false against true, and the call fails instead of guessing a height.
    if ((width === undefined) !== (height === undefined)) throw new Error("Give both width and height, or neither.");
    // Null asks for the pane's own size. Testing for truth is enough, as the smallest size that
    // the schema allows is 240 and never 0.
    return resizeResult(await input.resize(call, width && height ? { width, height } : null));
  },
});

/**
 * Binds each tool to the host and hands it over. A tool declared above reaches the agent only when
 * it stands in one of the two lists; the split between them has no effect beyond the order.
 */
export function registerBrowserTools(api: { registerTool(tool: ToolDefinition): void }, host: BrowserToolsHost): void {
  const pageTools = [open, read, click, type, screenshot, consoleLog, networkLog, navigate];
  const inputTools = [hover, pressKey, select, wait, evaluate, upload, drag, resize];
  for (const tool of [...pageTools, ...inputTools]) api.registerTool(tool(host));
}

/**
 * Accepts exactly one of the two; both or neither end in the same error. browser_open calls it
 * when settling and again when running, so it has to accept its own settled arguments, and it
 * ignores the other keys in them.
 */
function openTarget(args: { url?: string; server?: string }): OpenTarget {
  const { url, server: name } = args;
  if (url && !name) return { kind: "url", url };
  if (name && !url) return { kind: "server", name };
  throw new Error("Give either url or server.");
}

/**
 * Resolves the paths one after the other and keeps their order, which the comparison in
 * browser_upload depends on. The first path that is not a file fails the whole call, so a partial
 * list is never returned.
 */
async function sessionFiles(folder: string, paths: readonly string[]): Promise<ResolvedPath[]> {
  const files: ResolvedPath[] = [];
  for (const path of paths) {
    const file = await resolveInside(folder, path);
    const kind = kindOfPath(file.full);
    // The message names the resolved path, or the one given where that is empty. A folder reads
    // "is a folder, not a file."; a path of no known kind reads just "is not a file."
    if (kind !== "file") throw new Error(`${file.path || path} is ${kind ? "a folder, " : ""}not a file.`);
    files.push(file);
  }
  return files;
}
