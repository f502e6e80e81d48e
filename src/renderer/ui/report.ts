// How anything on the page tells the user of a failure that it has no place of its own for.
import { createContext, use } from "react";

export type Report = (failure: unknown) => void;

export const ReportContext = createContext<Report>(console.error);

/** The error notice of whatever window the caller shows in, a panel window included. */
export function useReport(): Report {
  return use(ReportContext);
}
