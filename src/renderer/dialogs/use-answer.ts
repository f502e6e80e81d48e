import { useEffect, useEffectEvent } from "react";
import { useLoaded, useReport } from "../ui";

/** What a dialog asks for when it opens. Without it there is nothing to show: a failure is reported and closes the dialog. */
export function useAnswer<Value>(load: () => Promise<Value>, onClose: () => void): Value | undefined {
  const report = useReport();
  const { value, error } = useLoaded(load);
  const giveUp = useEffectEvent((failure: string) => {
    report(failure);
    onClose();
  });
  useEffect(() => {
    if (error !== null) giveUp(error);
  }, [error]);
  return value;
}
