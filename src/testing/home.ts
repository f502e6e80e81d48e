/** What would let the machine's own keys, folders, language or desktop reach the application under test. */
const OUTSIDE =
  /_(API_KEY|TOKEN)$|^(TOLVAN_(?!BROWSER$)|XDG_(?!RUNTIME_DIR$)|GIT_|LC_|DBUS_)|^(LANGUAGE|VISUAL|EDITOR|DISPLAY|WAYLAND_DISPLAY|NODE_ENV)$/;

/** Keeps a model server that runs on the developer's machine out of the catalog. */
const CLOSED_PORT = "1";

/** This process's environment, as that of an English-speaking user with this home folder and no display. */
export function homeEnvironment(home: string): NodeJS.ProcessEnv {
  const kept = Object.entries(process.env).filter(([name]) => !OUTSIDE.test(name));
  return {
    ...Object.fromEntries(kept),
    HOME: home,
    LANG: "C.UTF-8",
    SHELL: "/bin/bash",
    GIT_CONFIG_NOSYSTEM: "1",
    LLAMA_ARG_PORT: CLOSED_PORT,
  };
}

export function replaceEnvironment(environment: NodeJS.ProcessEnv): void {
  for (const name of Object.keys(process.env)) delete process.env[name];
  Object.assign(process.env, environment);
}

/** The files of a home folder whose user has been through the first-run setup. */
export const SET_UP = {
  ".config/tolvan-desktop/desktop-state.json": JSON.stringify({
    version: 3,
    settings: { language: "system", onboarded: true },
    workspaces: [],
    sessions: {},
  }),
};
