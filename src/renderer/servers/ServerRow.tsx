/*
 * Shows one server with its state, its address and the buttons that act on it. The connection
 * state comes in with the server, while the outcome of a connection test is kept in the row.
 * Testing and connecting send requests from here; opening a folder, editing and removing are
 * handed to the parent. A line below the buttons reports the test or the last connection error,
 * and the two are coordinated so that a failed test hides the older error.
 */
import { errorMessage } from "@tolvan-ai/base/portable";
import { useState } from "react";
import type { ServerTest, ServerView } from "../../shared/servers";
import type { Translate } from "../../shared/strings";
import { useT } from "../i18n";
import { request } from "../request";
import { Button, Mark, type Report } from "../ui";
import { StateMark, stateLook } from "./StateDot";

/**
 * The text of a failure exists just in the failed case and the result just in the done case, so
 * the row can't show a leftover of an earlier test.
 */
type Test =
  | { readonly kind: "none" | "running" }
  | { readonly kind: "done"; readonly result: ServerTest }
  | { readonly kind: "failed"; readonly text: string };

interface ServerRowProps {
  readonly server: ServerView;
  readonly onOpenFolder: () => void;
  readonly onEdit: () => void;
  readonly onRemove: () => void;
  /**
   * Takes the failures that the row has no place for itself, which here means those of
   * disconnecting.
   */
  readonly fail: Report;
}

export function ServerRow({ server, onOpenFolder, onEdit, onRemove, fail }: ServerRowProps) {
  const t = useT();
  const [test, setTest] = useState<Test>({ kind: "none" });
  const { id: serverId, name, state, lastError } = server;
  const connected = state.kind === "connected";
  // Holds back both the test button and the connect button. As toggle can't run during a test, a
  // late result can't bring back a line that toggle has cleared.
  const busy = state.kind === "connecting" || test.kind === "running";

  // Handles the rejection itself and doesn't use fail, because the message belongs in this row's
  // status line.
  function runTest(): void {
    setTest({ kind: "running" });
    request("servers.test", { serverId }).then(
      (result) => setTest({ kind: "done", result }),
      (failure: unknown) => setTest({ kind: "failed", text: errorMessage(failure) }),
    );
  }

  function toggle(): void {
    // Must go before a new attempt: a failed test left standing would hide the server's last
    // error, and with it the reason why connecting failed.
    setTest({ kind: "none" });
    if (connected) request("servers.disconnect", { serverId }).catch(fail);
    // The row shows its failure as the server's last error.
    else request("servers.connect", { serverId }).catch(() => {});
  }

  // Truly disabled while it waits, a button would lose the focus.
  const button = (word: "test" | "connect" | "disconnect" | "edit" | "remove", act: () => void, waits = false) => (
    <Button
      variant="quiet"
      aria-label={t(`servers.${word}Label`, { name })}
      aria-disabled={waits}
      onClick={waits ? undefined : act}
    >
      {t(`servers.${word}`)}
    </Button>
  );

  // The status element stays in the page even when empty, so that assistive technology can
  // announce the lines that appear in it. The last error is left out once the server is connected.
  return (
    <div className="servers-page-row">
      <Mark>
        <StateMark state={state} />
      </Mark>
      <div className="gap">
        <div className="servers-page-main">
          <div className="servers-page-facts">
            <b>{name}</b> <span className="small dim">{t(stateLook(state).word)}</span>
            <p className="help">{whereabouts(server, t)}</p>
          </div>
          <div className="servers-page-buttons">
            <Button aria-label={t("servers.openFolderLabel", { name })} onClick={onOpenFolder}>
              {t("servers.openFolder")}
            </Button>
            {button("test", runTest, busy)}
            {button(connected ? "disconnect" : "connect", toggle, busy)}
            {button("edit", onEdit)}
            {button("remove", onRemove)}
          </div>
        </div>
        <div className="small" role="status">
          {test.kind === "running" && <p className="faint">{t("servers.testing")}</p>}
          {test.kind === "done" && <p className="ok">{t("servers.tested", { ...test.result })}</p>}
          {test.kind === "failed" && <p className="err">{test.text}</p>}
          {test.kind !== "failed" && lastError !== null && !connected && (
            <p className="err">{t("servers.lastError", { error: lastError })}</p>
          )}
        </div>
      </div>
    </div>
  );
}

/**
 * Gives the address alone for a server entered by host. For an alias "web" it joins the
 * servers.viaConfig text and the address with a dot between them.
 */
function whereabouts({ spec, address }: ServerView, t: Translate): string | null {
  if (spec.kind === "host") return address;
  const { alias } = spec;
  // A null address here means that the alias no longer leads to a host, and the row says so in
  // place of an address.
  return address === null ? t("servers.aliasGone", { alias }) : `${t("servers.viaConfig", { alias })} · ${address}`;
}
