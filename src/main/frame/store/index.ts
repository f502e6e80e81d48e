// The desktop state: in memory for the whole run, written whole to its file on every change.
import { renameSync } from "node:fs";
import { MAX_FILE_BYTES, parseJson, readStoredTextSync, writeFileAtomicSync } from "@tolvan-ai/base";
import { numberField } from "../../base/fields";
import { DEFAULT_SETTINGS, type DesktopState, defaultState, readState, STATE_VERSION } from "./state";

export type { DesktopState, SessionFlags, Workspace } from "./state";

export type StoreOpening =
  | { readonly kind: "missing" }
  | { readonly kind: "loaded" }
  | { readonly kind: "newer"; readonly version: number }
  /** Nobody knows what the file holds, so it stays as it is. */
  | { readonly kind: "unread"; readonly error: unknown }
  | { readonly kind: "invalid"; readonly movedTo: string };

function parsed(text: string): unknown {
  try {
    return parseJson(text);
  } catch {
    return undefined;
  }
}

export class DesktopStore {
  private constructor(
    private readonly file: string,
    private current: DesktopState,
    readonly opening: StoreOpening,
  ) {}

  /** A file that is not understood is never damaged: a newer one stays untouched, a broken one is moved aside. */
  static open(file: string, now = new Date()): DesktopStore {
    let text: string | undefined;
    try {
      text = readStoredTextSync(file, MAX_FILE_BYTES);
    } catch (error) {
      return new DesktopStore(file, defaultState(), { kind: "unread", error });
    }
    if (text === undefined) return new DesktopStore(file, defaultState(), { kind: "missing" });
    const stored = parsed(text);
    const version = numberField(stored, "version") ?? 0;
    if (version > STATE_VERSION) return new DesktopStore(file, defaultState(), { kind: "newer", version });
    const state = readState(stored);
    if (state) return new DesktopStore(file, state, { kind: "loaded" });
    const movedTo = `${file}.invalid-${now.toISOString().replace(/\D/g, "").slice(0, 14)}`;
    renameSync(file, movedTo);
    return new DesktopStore(file, defaultState(), { kind: "invalid", movedTo });
  }

  get state(): DesktopState {
    return this.current;
  }

  /** Those of the state, with the default of each that it leaves out. */
  get settings() {
    return { ...DEFAULT_SETTINGS, ...this.current.settings };
  }

  /** A failure to write reaches the caller; the new state is kept in memory all the same. */
  update(change: (state: DesktopState) => DesktopState): void {
    this.current = change(this.current);
    if (this.opening.kind !== "newer" && this.opening.kind !== "unread") this.save();
  }

  private save(): void {
    writeFileAtomicSync(this.file, `${JSON.stringify(this.current, null, "\t")}\n`);
  }
}
