// Lays the shown tab and its DevTools over the pane of the window that asked last.
import type { AppWindow, PageView, Size } from "desktop-shell";
import type { BrowserBounds, PageBounds } from "../../../shared/browser";

const DEFAULT_SIZE: Size = { width: 1024, height: 768 };

export interface TabViews {
  readonly view: PageView | undefined;
  readonly devtools: PageView | undefined;
}

export class BrowserPlacement {
  /** The pane's page area as it was last. A page that is off screen lays out at this size. */
  size = DEFAULT_SIZE;
  private place: { readonly window: AppWindow; readonly bounds: BrowserBounds } | undefined;
  private stopWatching: (() => void)[] = [];
  private readonly attached = new Map<PageView, AppWindow>();

  constructor(private readonly shownTab: () => TabViews | undefined) {}

  /** Null counts only from the window that holds the place. */
  set(window: AppWindow, bounds: BrowserBounds | null): void {
    if (!bounds && this.place?.window !== window) return;
    this.drop();
    if (bounds) {
      this.place = { window, bounds };
      const { width, height } = bounds.page;
      if (width >= 1 && height >= 1) this.size = { width: Math.round(width), height: Math.round(height) };
      // A page that is loaded anew has no chance to take its place back.
      const leave = () => this.set(window, null);
      this.stopWatching = [window.on("closed", leave), window.page.on("new-document", leave)];
    }
    this.layout();
  }

  shows(view: PageView | undefined): boolean {
    return view !== undefined && this.attached.has(view);
  }

  /** Gives a view the size it has while off screen. */
  park(view: PageView): void {
    view.setBounds({ x: 0, y: 0, ...this.size });
  }

  layout(): void {
    const wanted = this.wantedBoxes();
    const target = this.place?.window;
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
    this.drop();
    this.layout();
  }

  private drop(): void {
    for (const stop of this.stopWatching.splice(0)) stop();
    this.place = undefined;
  }

  private wantedBoxes(): Map<PageView, PageBounds> {
    const boxes = new Map<PageView, PageBounds>();
    const tab = this.shownTab();
    if (!this.place || this.place.window.isDestroyed() || !tab?.view) return boxes;
    const { page, devtools } = this.place.bounds;
    boxes.set(tab.view, page);
    if (tab.devtools && devtools) boxes.set(tab.devtools, devtools);
    return boxes;
  }
}
