// What a tab without a page shows: the project's dev servers, and what the browser has stored.
import { useEffect, useEffectEvent, useState } from "react";
import type { BrowserState, BrowsingDataSummary } from "../../../shared/browser";
import type { DevServerState } from "../../../shared/dev-servers";
import { revealedCommand, revealedPath } from "../../../shared/revealed";
import { useT } from "../../i18n";
import { request } from "../../request";
import { byteSize } from "../../sizes";
import { Button, Dialog, Dot, ErrorLine, Mark, Spinner, useReport } from "../../ui";

/**
 * Keyed by the kind of a server's status. The elements are made once and shared by the rows, so
 * they can show nothing that belongs to a single server.
 */
const MARKS = {
  starting: <Spinner />,
  running: <Dot tone="ok" />,
  exited: <Dot tone="err" />,
  stopped: <Dot tone="hollow" />,
};

/**
 * The label is a text key, and the name is the request that a press sends. ServerRow compares
 * these objects by identity, so ACTIONS has to hold the constants themselves and not copies of
 * them.
 */
const OPEN = { label: "browser.open", name: "browser.openServer", variant: "plain" } as const;
const STOP = { label: "browser.stop", name: "browser.stopServer", variant: "quiet" } as const;
const START = { label: "browser.start", name: "browser.startServer", variant: "plain" } as const;
const OUTPUT = { label: "browser.output", name: "browser.serverOutput", variant: "quiet" } as const;
/**
 * Sends the same request as Start under another label, since the spread keeps its name.
 */
const RETRY = { ...START, label: "browser.retry" } as const;
/**
 * The order counts: ServerRow takes the last entry of a list for the button that starts or stops
 * the server. That is STOP while running and RETRY after an exit, so a further action belongs
 * before it.
 */
const ACTIONS = { running: [OPEN, STOP], starting: [STOP], stopped: [START], exited: [OUTPUT, RETRY] };

interface ServersProps {
  readonly sessionId: string;
  /** A server's page is about to take this one's place. */
  readonly onOpen: () => void;
}

export function StartPage({ browser: { servers, launch }, ...props }: ServersProps & { browser: BrowserState }) {
  const t = useT();
  const report = useReport();
  const { sessionId } = props;
  const failed = useEffectEvent(report);
  // The answer is not used here, as the rows are drawn from the browser prop. The request goes out
  // when the page appears and again for another session.
  useEffect(() => void request("browser.servers", { sessionId }).catch(failed), [sessionId]);
  return (
    <div className="browser-start scrolls">
      {(servers.length > 0 || launch.kind === "invalid") && (
        <section aria-label={t("browser.devServers")}>
          <header>
            <h2 className="gap">{t("browser.devServers")}</h2>
            <code className="faint">.tolvan/launch.json</code>
          </header>
          {servers.map((server) => (
            <ServerRow key={server.name} server={server} {...props} />
          ))}
          {launch.kind === "invalid" && (
            <ErrorLine className="browser-launch-error" text={t("browser.badLaunch", { error: launch.error })} />
          )}
        </section>
      )}
      <BrowsingDataCard />
    </div>
  );
}

function ServerRow({ sessionId, server, onOpen }: ServersProps & { server: DevServerState }) {
  const t = useT();
  const report = useReport();
  const { name, command, port, status } = server;
  const actions = ACTIONS[status.kind];
  // Leaves out parts that are false, null or empty, so no separator is left dangling: "a", false
  // and ":5173" give "a · :5173".
  const line = (...parts: (string | false | null)[]) => parts.filter(Boolean).join(" · ");
  return (
    <div className="browser-server">
      <Mark>{MARKS[status.kind]}</Mark>
      <p className="gap">
        <b>{revealedPath(name)}</b>{" "}
        {status.kind === "exited" ? (
          <span className="small err">{line(t("browser.serverExited", { code: status.code }), status.line)}</span>
        ) : (
          <code className="small dim">
            {line(revealedCommand(command), `:${port}`, status.kind === "starting" && t("browser.serverStarting"))}
          </code>
        )}
      </p>
      {actions.map((action) => (
        <Button
          // Start, Stop and Retry are one button, which keeps the keyboard as the server comes and goes.
          key={action === actions.at(-1) ? "switch" : action.name}
          variant={action.variant}
          aria-label={`${t(action.label)} ${name}`}
          onClick={() => {
            // The parent hears of it before the request is sent, not after the answer.
            if (action === OPEN) onOpen();
            // Only a start sends the command along, the one that this row was drawn with.
            // Comparing the name also narrows its type, so that each request is checked against
            // its own parameters.
            const server = { sessionId, name };
            const done =
              action.name === "browser.startServer"
                ? request(action.name, { ...server, command })
                : request(action.name, server);
            done.catch(report);
          }}
        >
          {t(action.label)}
        </Button>
      ))}
    </div>
  );
}

function BrowsingDataCard() {
  const t = useT();
  const report = useReport();
  const [data, setData] = useState<BrowsingDataSummary | null>(null);
  const [asking, setAsking] = useState(false);
  // A failure ends in report and leaves the data as it was. After a failed first read that is
  // null, and the card keeps its reading text.
  const read = () => request("browser.data", {}).then(setData, report);
  const readAtFirst = useEffectEvent(read);
  useEffect(() => void readAtFirst(), []);
  const close = () => setAsking(false);

  function clear(): void {
    // The dialog goes at once and does not wait for the answer.
    close();
    // The summary is read again rather than set to zero, so the card shows what is really left.
    // When clearing fails, the old figures stay.
    request("browser.clearData", {}).then(read, report);
  }

  // Null until a read has succeeded. One site has a text of its own, while 0 and 2 both take the
  // text with a count.
  const sites = data && (data.sites === 1 ? t("browser.oneSite") : t("browser.sites", { count: data.sites }));
  // The autofocus mark is on Cancel, not on the button that deletes.
  const footer = (
    <>
      <Button data-autofocus onClick={close}>
        {t("common.cancel")}
      </Button>
      <Button variant="danger" onClick={clear}>
        {t("browser.clearConfirm")}
      </Button>
    </>
  );
  return (
    <section className="browser-data" aria-label={t("browser.data")}>
      <div className="gap">
        <h2>{t("browser.data")}</h2>
        <p className="small dim">
          {sites ? t("browser.dataSummary", { sites, cache: byteSize(data.cacheBytes) }) : t("browser.dataReading")}
        </p>
      </div>
      <Button onClick={() => setAsking(true)}>{t("browser.clear")}</Button>
      {asking && (
        <Dialog title={t("browser.clearTitle")} footer={footer} onClose={close}>
          <p>{t("browser.clearBody")}</p>
        </Dialog>
      )}
    </section>
  );
}
