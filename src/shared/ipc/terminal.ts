// A session's terminal tabs.

import { Type } from "@sinclair/typebox";
import { Id, oneOf, orNull, request, SessionId, text, whole } from "../schema";
import { SHELL_KINDS, type ShellChoice } from "../terminals";

/**
 * For requests about a tab that exists. "terminal.open" cannot use it, since the tab's id is what
 * it answers with.
 */
const TerminalTab = { ...SessionId, tabId: Id };

/**
 * A size needs at least 2 columns and 1 row, so one measured as 0 is refused. One write holds up
 * to 1,000,000 characters; longer input has to be split.
 */
export const terminalRequests = {
  "terminal.shells": request(SessionId).answers<readonly ShellChoice[]>(),
  "terminal.open": request({ ...SessionId, shell: orNull(oneOf(SHELL_KINDS)) }).answers<{
    tabId: string;
  }>(),
  "terminal.signInGh": request(SessionId),
  "terminal.write": request({ ...TerminalTab, data: text(0, 1_000_000) }),
  "terminal.resize": request({ ...TerminalTab, cols: whole(2, 1000), rows: whole(1, 500) }),
  "terminal.clear": request(TerminalTab),
  "terminal.runsProgram": request(TerminalTab).answers<boolean>(),
  "terminal.showCommand": request({
    ...SessionId,
    source: Type.Object({ kind: oneOf(["background", "step"]), id: Id }),
  }),
};
