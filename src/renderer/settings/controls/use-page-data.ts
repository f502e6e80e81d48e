import { errorMessage } from "@tolvan-ai/base/portable";
import { useCallback, useEffect, useRef, useState } from "react";

export interface PageData<Data> {
  /** Null until the first answer; a failure leaves what was there. */
  readonly data: Data | null;
  readonly error: string | null;
  readonly reload: () => void;
  /** Shows the failure of one of the page's actions in its error line. */
  readonly fail: (failure: unknown) => void;
}

/** Runs `load` (keep it in `useCallback`) whenever it changes; only the latest load's outcome counts. */
export function usePageData<Data>(load: () => Promise<Data>): PageData<Data> {
  const [state, setState] = useState<Pick<PageData<Data>, "data" | "error">>({ data: null, error: null });
  const latest = useRef(0);
  const fail = useCallback((failure: unknown) => setState(({ data }) => ({ data, error: errorMessage(failure) })), []);
  const reload = useCallback(() => {
    const turn = ++latest.current;
    load().then(
      (data) => turn === latest.current && setState({ data, error: null }),
      (failure: unknown) => turn === latest.current && fail(failure),
    );
  }, [load, fail]);
  useEffect(reload, [reload]);
  return { ...state, reload, fail };
}
