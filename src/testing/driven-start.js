// What `npm start` runs, in a process whose parent drives the window: see "./program".
await import("../../scripts/start.js");

// Both are imported only now, when the line above has built them.
/** @type {typeof import("../main")} */
const { shell } = await import(new URL("../../dist/main/index.js", import.meta.url).href);
const { driveShell } = await import("desktop-shell/testing");
const driver = driveShell(shell);

/** @param {import("./program").Call} call */
async function carryOut({ receiver, method, values }) {
  if (receiver === "windows") return shell.windows().length;
  const [window] = shell.windows();
  if (!window) throw new Error("No window is open.");
  if (receiver === "driver") return Reflect.get(driver, method)(window, ...values);
  const page = driver.page(window);
  return Reflect.get(page, method).apply(page, values);
}

process.on("message", (/** @type {import("./program").Call} */ call) => {
  carryOut(call).then(
    (value) => process.send?.({ id: call.id, value }),
    (error) => process.send?.({ id: call.id, error }),
  );
});
process.on("disconnect", () => shell.exit(1));
process.send?.("started");
