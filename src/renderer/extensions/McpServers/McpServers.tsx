// The MCP servers of the user and the project: a list, and one server's card beside it.
import { useEffect, useState } from "react";
import {
  awaitsTools,
  type McpScope,
  type McpServer,
  type McpServerSpec,
  type McpView,
} from "../../../shared/extensions";
import { inWords } from "../../../shared/strings";
import { useActions } from "../../actions";
import { useT } from "../../i18n";
import { request } from "../../request";
import { PickList, PickRow } from "../../settings/controls";
import { Beside, Button, classes, Dot, Empty, Note } from "../../ui";
import { extensionsChanged } from "../changes";
import { McpServerDialog } from "../McpServerDialog";
import { ServerCard } from "./ServerCard";
import { scopeText, stateDot, stateText } from "./server-text";
import "./McpServers.css";

/** Servers connect in the background, and no stream tells of it. */
const POLL_MS = 2000;
/**
 * With a poll every 2000 ms this makes 30 seconds of reloading after a command, even if no server
 * is waiting for its tools.
 */
const POLLS_AFTER_COMMAND = 15;

interface McpServersProps {
  readonly view: McpView;
  readonly folder: string | null;
  /** The server to show first. */
  readonly field: string | undefined;
  /**
   * A dependency of the polling effect, so it should keep its identity between renders. Each new
   * function clears the timer and starts the interval over, which puts off the next poll.
   */
  readonly onReload: () => void;
  readonly onFail: (failure: unknown) => void;
}

/**
 * Keeps the selection, the dialog and the polling, while the servers themselves come in through
 * view. Changes go out as requests, and what they did becomes visible only with a newer view. The
 * card and the dialog therefore report back through callbacks and do not alter the list
 * themselves.
 */
export function McpServers({ view, folder, field, onReload, onFail }: McpServersProps) {
  const t = useT();
  const { navigate } = useActions();
  // The field gives only the starting value; from then on picking a row or saving a server
  // decides.
  const [selected, setSelected] = useState(field);
  // Three states: null is closed, an object with a null server adds one, an object with a server
  // edits it. The wrapper is what tells "adding" from "closed".
  const [dialog, setDialog] = useState<{ server: McpServer | null } | null>(null);
  // Falls back to the first server when nothing is selected or the selected one is gone, for
  // instance after its removal. A server just saved is selected by name before the view contains
  // it, and shows as soon as it does. Undefined only for an empty list.
  const shown = view.servers.find(({ name }) => name === selected) ?? view.servers[0];
  const projectFile = view.project?.trusted ? view.project.file : null;

  // A session carries a command out in its own time, and may lose the tools that it has now.
  const [pollsLeft, setPollsLeft] = useState(0);
  // Two independent reasons to poll: a command sent lately, or a server that still awaits its
  // tools. The second has no limit in time and ends only when a newer view says so.
  const watching = pollsLeft > 0 || view.servers.some(awaitsTools);
  useEffect(() => {
    if (!watching) return;
    const timer = setInterval(() => {
      // The updater form is needed because one timer serves many ticks and would otherwise keep
      // counting from the value it started with. The count stops at 0 since polling may go on for
      // a server that awaits tools. From 15, the fifteenth tick reaches 0, and the timer is
      // cleared if no server is waiting.
      setPollsLeft((left) => Math.max(0, left - 1));
      onReload();
    }, POLL_MS);
    return () => clearInterval(timer);
  }, [watching, onReload]);

  /** The user's file is read without the project, whose own server hides the user's of the same name. */
  async function isTaken(scope: McpScope, name: string): Promise<boolean> {
    const { servers } = await request("mcp.read", { folder: scope === "global" ? null : folder, sessionId: null });
    // A name is taken only within its own scope, so one used in the project does not keep the user
    // from having it too.
    return servers.some((other) => other.name === name && other.scope === scope);
  }

  async function save(scope: McpScope, name: string, spec: McpServerSpec): Promise<void> {
    // Awaited before the dialog closes: a rejection skips the rest and returns to the dialog,
    // which shows it and keeps what was typed.
    await request("mcp.save", { folder, scope, name, spec });
    setDialog(null);
    setSelected(name);
    // Announced only after the write, so that whoever reads again finds the saved server.
    extensionsChanged();
  }

  function openLog(): void {
    request("settings.openFile", { folder, file: { kind: "mcp-log" } }).catch(onFail);
  }

  return (
    <>
      <Beside className="mcp-servers-buttons">
        <Button variant="quiet" onClick={openLog}>
          {t("mcp.viewLog")}
        </Button>
        <Button onClick={() => setDialog({ server: null })}>{t("mcp.add")}</Button>
      </Beside>
      {view.unreachable && (
        <Note kind="warn">
          {t("mcp.unreachable")}
          {t("common.gap")}
          <button
            type="button"
            className="link"
            onClick={() => navigate({ kind: "settings", page: "general", field: "tools" })}
          >
            {t("mcp.turnOn")}
          </button>
        </Note>
      )}
      {view.errors
        .map((error) => inWords([error], t))
        .map((error) => (
          <Note key={error} kind="err">
            {error}
          </Note>
        ))}
      {shown ? (
        <div className="mcp-servers-split">
          <PickList label={t("mcp.servers")}>
            {view.servers.map((server) => (
              <PickRow
                key={server.name}
                mark={<Dot tone={stateDot(server)} />}
                name={<span className={classes(!server.enabled && "faint")}>{server.name}</span>}
                detail={`${stateText(server, t)} · ${scopeText(server, t)}`}
                current={server === shown}
                onPick={() => setSelected(server.name)}
              />
            ))}
          </PickList>
          <ServerCard
            key={shown.name}
            server={shown}
            view={view}
            folder={folder}
            onCommand={() => setPollsLeft(POLLS_AFTER_COMMAND)}
            onEdit={() => setDialog({ server: shown })}
            onFail={onFail}
          />
        </div>
      ) : (
        <Empty>{t("mcp.none", { file: projectFile ?? view.userFile })}</Empty>
      )}
      {dialog && (
        <McpServerDialog
          server={dialog.server}
          isTaken={isTaken}
          userFile={view.userFile}
          projectFile={projectFile}
          onSave={save}
          onClose={() => setDialog(null)}
        />
      )}
    </>
  );
}
