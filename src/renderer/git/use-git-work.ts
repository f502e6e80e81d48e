// The writes of a view that shows the repository, and the moments at which it has to read again.
import { useCallback, useEffect, useReducer, useRef } from "react";
import { useAction, useReport } from "../ui";

export interface GitWork {
  /** Rises whenever what was read may be out of date. */
  readonly version: number;
  readonly reload: () => void;
  readonly busy: boolean;
  /** Does nothing while busy. Failed or not, the work ends in a reload: git may have done half of it. */
  readonly act: (work: () => Promise<unknown>) => void;
}

/**
 * Runs a view's git steps and tells it when to read again. `live`: the repository can change in another window, and is
 * within reach.
 */
export function useGitWork(live = true): GitWork {
  const report = useReport();
  const [version, reload] = useReducer((count: number) => count + 1, 0);
  const { run, busy } = useAction();
  const act = useCallback(
    (work: () => Promise<unknown>) => run(() => work().catch(report).then(reload)),
    [run, report],
  );
  const missed = useRef(false);
  useEffect(() => {
    function look(): void {
      missed.current = !live;
      if (live) reload();
    }
    if (missed.current) look();
    window.addEventListener("focus", look);
    return () => window.removeEventListener("focus", look);
  }, [live]);
  return { version, reload, busy, act };
}
