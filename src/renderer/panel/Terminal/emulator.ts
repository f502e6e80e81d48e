// The terminal emulator's view, in the page's type and colours and as large as its element.
import { FitAddon } from "@xterm/addon-fit";
import { Unicode11Addon } from "@xterm/addon-unicode11";
import { type ILinkHandler, type ITheme, Terminal } from "@xterm/xterm";
import { limitEmulator } from "../../../shared/terminal-emulator";
import { holdsMod } from "../../keys";
import { openInBrowser } from "../../open-in-browser";
import "@xterm/xterm/css/xterm.css";

const FONT_SIZE = 12;
const MAX_LINKED_LINES = 1_000;
const PILED_MARKS = /\p{M}{3,}/gu;
const COLOURS = ["Black", "Red", "Green", "Yellow", "Blue", "Magenta", "Cyan", "White"];

function token(name: string): string {
  return getComputedStyle(document.documentElement).getPropertyValue(name).trim();
}

function theme(): ITheme {
  const sixteen = COLOURS.flatMap((colour) => [
    [colour.toLowerCase(), token(`--ansi-${colour.toLowerCase()}`)],
    [`bright${colour}`, token(`--ansi-bright-${colour.toLowerCase()}`)],
  ]);
  return {
    background: token("--code"),
    foreground: token("--text"),
    cursor: token("--text"),
    cursorAccent: token("--code"),
    selectionBackground: token("--term-selection"),
    ...Object.fromEntries(sixteen),
  };
}

/** The emulator measures each character once, when it first comes. A font that fails to load has a fallback. */
export async function terminalFontLoaded(): Promise<void> {
  await Promise.allSettled([document.fonts.load(`${FONT_SIZE}px ${token("--mono")}`, "a─")]);
}

/** A program's link may say anything, so its address shows first.  */
function linkHandler(element: HTMLElement): ILinkHandler {
  return {
    hover: (_event, address) => element.setAttribute("title", address),
    leave: () => element.removeAttribute("title"),
    activate(event, address) {
      if (holdsMod(event)) openInBrowser(address);
    },
  };
}

/**
 * The emulator has the page lay each character out 32 times to measure it, which takes milliseconds where a pile of
 * marks needs a font of its own. Marks take no room, so they are left out there.
 */
function measureWithoutPiles(element: HTMLElement): void {
  for (const measure of element.querySelectorAll(".xterm-width-cache-measure-container > *")) {
    Object.defineProperty(measure, "textContent", {
      set: (text: string) => measure.replaceChildren(text.replace(PILED_MARKS, "")),
    });
  }
}

/** Draws a terminal emulator into `element`, where it lives until `closing` is aborted. */
export function openEmulator(element: HTMLElement, shell: boolean, closing: AbortSignal): Terminal {
  const emulator = new Terminal({
    fontFamily: token("--mono"),
    fontSize: FONT_SIZE,
    lineHeight: 1.2,
    theme: theme(),
    allowProposedApi: true,
    // It would log each sequence that it cannot read.
    logLevel: "off",
    cursorBlink: false,
    scrollback: 5_000,
    // A command's output has not been through a pseudo-terminal, so its line feeds are bare.
    convertEol: !shell,
    // A shell writes the cursor's line anew when the size changes; nobody does so for an output.
    reflowCursorLine: !shell,
    // Programs choose their colours for a dark ground.
    minimumContrastRatio: 3,
    linkHandler: linkHandler(element),
    ...(shell && window.tolvan.platform === "win32" && { windowsPty: { backend: "conpty" } }),
  });
  // Shells count an emoji as two cells, the emulator's own older table as one.
  emulator.loadAddon(new Unicode11Addon());
  emulator.unicode.activeVersion = "11";
  limitEmulator(emulator);
  // The emulator follows each of them as it moves.
  emulator.onWriteParsed(() => {
    for (const line of emulator.markers.slice(0, -MAX_LINKED_LINES)) line.dispose();
  });
  const fitter = new FitAddon();
  emulator.loadAddon(fitter);
  emulator.open(element);
  measureWithoutPiles(element);

  function fit(): void {
    if (element.clientWidth > 0 && element.clientHeight > 0) fitter.fit();
  }
  fit();
  const sizes = new ResizeObserver(fit);
  sizes.observe(element);

  const scheme = matchMedia("(prefers-color-scheme: dark)");
  function recolour(): void {
    emulator.options.theme = theme();
  }
  scheme.addEventListener("change", recolour);
  closing.addEventListener("abort", () => {
    scheme.removeEventListener("change", recolour);
    sizes.disconnect();
    emulator.dispose();
  });
  return emulator;
}
