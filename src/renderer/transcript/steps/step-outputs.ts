import { createContext } from "react";

/** Opens a step's whole output by the step's id; null where no session can be asked. */
export const StepOutputs = createContext<((stepId: string) => void) | null>(null);
