// Work that a view starts or waits for, with what the user needs to see of it.

import { errorMessage } from "@tolvan-ai/base/portable";
import { useCallback, useEffect, useRef, useState } from "react";

export interface Action {
  readonly busy: boolean;
  readonly error: string | null;
  /** Does nothing while busy, so a double click acts once. A failure lands in `error`. */
  readonly run: (work: () => Promise<unknown>) => void;
  readonly clearError: () => void;
}

export function useAction(): Action {
  const running = useRef(false);
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const run = useCallback(async (work: () => Promise<unknown>) => {
    if (running.current) return;
    running.current = true;
    setBusy(true);
    setError(null);
    try {
      await work();
    } catch (failure) {
      setError(errorMessage(failure));
    } finally {
      running.current = false;
      setBusy(false);
    }
  }, []);
  const clearError = useCallback(() => setError(null), []);
  return { busy, error, run, clearError };
}

export interface Loaded<Value> {
  /** Undefined until the first answer of this `load`; it stays while `reload` asks again. */
  readonly value: Value | undefined;
  readonly error: string | null;
  readonly reload: () => void;
}

/** Runs `load` (keep it in `useCallback`) whenever it changes, and drops answers that come too late. */
export function useLoaded<Value>(load: () => Promise<Value>): Loaded<Value> {
  const [result, setResult] = useState<{ load: typeof load; value?: Value; error?: string }>();
  const latest = useRef(0);
  const reload = useCallback(() => {
    const turn = ++latest.current;
    load().then(
      (value) => turn === latest.current && setResult({ load, value }),
      (failure: unknown) => turn === latest.current && setResult({ load, error: errorMessage(failure) }),
    );
  }, [load]);
  useEffect(reload, [reload]);
  const current = result?.load === load ? result : undefined;
  return { value: current?.value, error: current?.error ?? null, reload };
}
