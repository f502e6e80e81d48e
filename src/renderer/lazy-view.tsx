import { type ComponentType, useEffect, useState } from "react";

/**
 * A component whose code loads when it is first shown. Unlike a suspended one, which the framework holds back
 * for 300 ms after a fallback, it appears the moment its code is there.
 */
export function lazyView<Props extends object>(load: () => Promise<ComponentType<Props>>) {
  let loaded: ComponentType<Props> | undefined;

  /** Loads it ahead. Where that fails, showing it tries again and tells why. */
  async function prepare(): Promise<void> {
    loaded = await load().catch(() => undefined);
  }

  function LazyView(props: Props) {
    const [View, setView] = useState(() => loaded);
    useEffect(() => {
      if (View) return;
      load().then(
        (view) => {
          loaded = view;
          setView(() => view);
        },
        // Thrown while drawing, so that the nearest `Boundary` shows it.
        (error: unknown) =>
          setView(() => {
            throw error;
          }),
      );
    }, [View]);
    return View ? <View {...props} /> : null;
  }

  return Object.assign(LazyView, { prepare });
}
