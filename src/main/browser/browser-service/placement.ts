// Lays the shown tab and its DevTools over the pane of one window: of those that show the tab the one that has the focus,
// else the one that asked last.
import type { AppWindow, PageView, Size } from "desktop-shell";
import type { BrowserBounds, PageBounds } from "../../../shared/browser";

const DEFAULT_SIZE: Size = { width: 1024, height: 768 };

export interface TabViews {
  readonly view: PageView | undefined;
  readonly devtools: PageView | undefined;
}

interface Place {
  readonly bounds: BrowserBounds;
  readonly stopWatching: readonly (() => void)[];
}

export class BrowserPlacement {
  /** The pane's page area as it was last. A page that is off screen lays out at this size. */
  size = DEFAULT_SIZE;
  /** The last one has the tab. */
  private readonly places = new Map<AppWindow, Place>();
  private readonly attached = new Map<PageView, AppWindow>();

  constructor(private readonly shownTab: () => TabViews | undefined) {}

  /** With null the window gives its place up. */
  set(window: AppWindow, bounds: BrowserBounds | null): void {
    this.drop(window);
    if (bounds && !window.isDestroyed()) {
      // A page that is loaded anew has no chance to take its place back.
      const leave = () => this.set(window, null);
      const stopWatching = [
        window.on("closed", leave),
        window.page.on("new-document", leave),
        window.on("focus", () => this.choose()),
      ];
      this.places.set(window, { bounds, stopWatching });
    }
    this.choose();
  }

  shows(view: PageView | undefined): boolean {
    return view !== undefined && this.attached.has(view);
  }

  /** Gives a view the size it has while off screen. */
  park(view: PageView): void {
    view.setBounds({ x: 0, y: 0, ...this.size });
  }

  layout(): void {
    const [target, place] = [...this.places].at(-1) ?? [];
    const wanted = this.wantedBoxes(place?.bounds);
    for (const [view, window] of this.attached) {
      if (wanted.has(view) && window === target) continue;
      this.attached.delete(view);
      window.detach(view);
      this.park(view);
    }
    if (!target) return;
    const zoomed = (length: number) => Math.round(length * target.page.zoom);
    for (const [view, { x, y, width, height }] of wanted) {
      view.setBounds({ x: zoomed(x), y: zoomed(y), width: zoomed(width), height: zoomed(height) });
      if (!this.attached.has(view)) target.attach(view);
      this.attached.set(view, target);
    }
  }

  dispose(): void {
    for (const window of [...this.places.keys()]) this.drop(window);
    this.layout();
  }

  private drop(window: AppWindow): void {
    for (const stop of this.places.get(window)?.stopWatching ?? []) stop();
    this.places.delete(window);
  }

  /** The focused window comes last, and stays there when the user goes on to another program. */
  private choose(): void {
    const focused = [...this.places].find(([window]) => window.isFocused());
    if (focused) {
      this.places.delete(focused[0]);
      this.places.set(...focused);
    }
    const { width, height } = [...this.places.values()].at(-1)?.bounds.page ?? this.size;
    if (width >= 1 && height >= 1) this.size = { width: Math.round(width), height: Math.round(height) };
    this.layout();
  }

  private wantedBoxes(bounds: BrowserBounds | undefined): Map<PageView, PageBounds> {
    const boxes = new Map<PageView, PageBounds>();
    const tab = this.shownTab();
    if (!bounds || !tab?.view) return boxes;
    boxes.set(tab.view, bounds.page);
    if (tab.devtools && bounds.devtools) boxes.set(tab.devtools, bounds.devtools);
    return boxes;
  }
}
