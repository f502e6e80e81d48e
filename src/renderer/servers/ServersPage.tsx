// The user's SSH servers: their state, and all that can be done with one.
import { errorMessage } from "@tolvan-ai/base/portable";
import { RotateCw, Server } from "lucide-react";
import { useCallback, useEffect, useState } from "react";
import type { ServerView } from "../../shared/servers";
import { useActions } from "../actions";
import { useT } from "../i18n";
import { request } from "../request";
import { useServers } from "../streams";
import { Button, ErrorLine, IconButton, Mark, Page, RemoveQuestion, SectionTitle } from "../ui";
import { ConfigDialog } from "./ConfigDialog";
import { ServerDialog } from "./ServerDialog";
import { ServerRow } from "./ServerRow";
import "./ServersPage.css";

/**
 * The list itself comes from the stream, and no request here changes it directly. The page keeps
 * only the error line and which dialog or question is open.
 */
export function ServersPage() {
  const t = useT();
  const { openRemoteFolder } = useActions();
  // Until the view has come, neither the rows nor the note about an empty list appear, so the page
  // doesn't claim that there are no servers.
  const view = useServers();
  const [error, setError] = useState<string | null>(null);
  // Null is closed, an object with a null server adds, and one with a server edits. The wrapping
  // object is needed to tell the first two apart.
  const [dialog, setDialog] = useState<{ readonly server: ServerView | null } | null>(null);
  // The path of the configuration file that was not there, which also serves as the switch for
  // ConfigDialog.
  const [missingConfig, setMissingConfig] = useState<string | null>(null);
  const [removingId, setRemovingId] = useState<string | null>(null);
  // Only the id is kept, so the question shows the current name and vanishes by itself when the
  // server leaves the list, for instance once it is removed.
  const removing = view?.servers.find(({ id }) => id === removingId);

  // Must keep its identity: refresh depends on it, and the effect below depends on refresh. A new
  // function on each render would send a request after every render.
  const fail = useCallback((failure: unknown) => setError(errorMessage(failure)), []);
  // Clears the old error first, so that a message from an earlier failure doesn't stay beside a
  // fresh list.
  const refresh = useCallback(() => {
    setError(null);
    request("servers.refresh", {}).catch(fail);
  }, [fail]);
  // Refreshes when the page opens. As refresh is stable, the effect doesn't run again with later
  // renders.
  useEffect(refresh, [refresh]);

  // Lets a failed request reject, because its callers show it in different places: the page's
  // button passes it to fail, and ServerDialog runs it through its own action.
  async function openConfig(): Promise<void> {
    // With create false, a missing file is answered as an outcome and not an error, and the page
    // then opens ConfigDialog with its path.
    const outcome = await request("servers.openConfig", { create: false });
    if (outcome.kind === "missing") setMissingConfig(outcome.file);
  }

  const actions = (
    <>
      <IconButton label={t("servers.refresh")} icon={<RotateCw />} onClick={refresh} />
      <Button variant="quiet" onClick={() => openConfig().catch(fail)}>
        {t("servers.openConfig")}
      </Button>
      <Button variant="strong" onClick={() => setDialog({ server: null })}>
        {t("servers.add")}
      </Button>
    </>
  );
  // The dialogs depend on separate states. Opening the configuration from within ServerDialog can
  // therefore bring up ConfigDialog while the first one, with its ticks, remains.
  return (
    <Page title={t("servers.heading")} actions={actions}>
      <ErrorLine className="servers-page-error" text={error} />
      <section className="servers-page-list" aria-label={t("servers.section")}>
        <SectionTitle className="servers-page-title">{t("servers.section")}</SectionTitle>
        {view?.servers.length === 0 && (
          <div className="servers-page-row">
            <Mark className="faint">
              <Server />
            </Mark>
            <div>
              <b>{t("servers.empty")}</b>
              <p className="help">{t("servers.emptyHelp")}</p>
            </div>
          </div>
        )}
        {view?.servers.map((server) => (
          <ServerRow
            key={server.id}
            server={server}
            onOpenFolder={() => openRemoteFolder(server.id)}
            onEdit={() => setDialog({ server })}
            onRemove={() => setRemovingId(server.id)}
            fail={fail}
          />
        ))}
      </section>
      {removing && (
        <RemoveQuestion
          key={removing.id}
          words="servers"
          className="servers-page-question"
          onRemove={() => request("servers.remove", { serverId: removing.id }).catch(fail)}
          onClose={() => setRemovingId(null)}
        >
          {t("servers.removeConfirm", { name: removing.name })}
        </RemoveQuestion>
      )}
      {dialog && <ServerDialog server={dialog.server} onOpenConfig={openConfig} onClose={() => setDialog(null)} />}
      {missingConfig !== null && <ConfigDialog file={missingConfig} onClose={() => setMissingConfig(null)} />}
    </Page>
  );
}
