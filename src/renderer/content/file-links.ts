import { createContext } from "react";
import type { FileTarget } from "../../shared/files";

/** Opens a file in the session's panel; null where links have no session. */
export const FileLinks = createContext<((target: FileTarget) => void) | null>(null);
