// Light or dark: the app's choice, else the desktop's.
import type { Engine } from "./engine";
import { logAs } from "./failures";
import type { Theme } from "./types";

/** The helper's page knows the desktop's look, but never hears of a change. */
const ASK_EVERY_MS = 1000;

export class ShellTheme implements Theme {
  private chosen: Theme["source"] = "system";
  private desktopIsDark = false;

  constructor(private readonly onChange: () => void) {}

  get source(): Theme["source"] {
    return this.chosen;
  }

  set source(source: Theme["source"]) {
    this.change(source, this.desktopIsDark);
  }

  isDark(): boolean {
    return this.chosen === "system" ? this.desktopIsDark : this.chosen === "dark";
  }

  /** Settles once the desktop's look is known. */
  async followDesktop(engine: Engine): Promise<void> {
    const page = await engine.hiddenPage();
    const ask = async () => {
      const dark = await page.evaluate<boolean>("matchMedia('(prefers-color-scheme: dark)').matches");
      this.change(this.chosen, dark);
    };
    await ask();
    const timer = setInterval(() => ask().catch(logAs("Failed to read the desktop's look")), ASK_EVERY_MS).unref();
    page.on("ended", () => clearInterval(timer));
  }

  private change(chosen: Theme["source"], desktopIsDark: boolean): void {
    const before = this.isDark();
    this.chosen = chosen;
    this.desktopIsDark = desktopIsDark;
    if (this.isDark() !== before) this.onChange();
  }
}
