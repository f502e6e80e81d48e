// Runs in a site's own world: `open` gives no new window, as where a browser blocks it. With one that closes a moment
// later, a site would wait for its sign-in for ever.
window.open = new Proxy(window.open, {
  apply(open, self, values) {
    const opened: Window | null = Reflect.apply(open, self, values);
    const isNew = opened !== null && opened !== window.top && opened.top === opened;
    return isNew ? null : opened;
  },
});
// The engine lets a tab's first page close it, which here would look as if the browser had stopped.
window.close = () => {};
