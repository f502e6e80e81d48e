import { useEffect, useRef } from "react";

/** Whether the caller is still on the page: an answer that comes after the user has left must not fetch them back. */
export function useShown(): { readonly current: boolean } {
  const shown = useRef(false);
  useEffect(() => {
    shown.current = true;
    return () => {
      shown.current = false;
    };
  }, []);
  return shown;
}
