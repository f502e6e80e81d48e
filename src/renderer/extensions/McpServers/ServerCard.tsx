// One MCP server: how it is reached, what the session has of it, and what can be done with it.
import { useEffect, useEffectEvent, useState } from "react";
import { awaitsTools, MCP_EXPOSURES, type McpServerView, type McpView } from "../../../shared/extensions";
import type { RequestParams } from "../../../shared/ipc";
import { useT } from "../../i18n";
import { request } from "../../request";
import { Choice, SettingRow, SettingsSection, TextBlock } from "../../settings/controls";
import { Badge, Button, RemoveQuestion } from "../../ui";
import { extensionsChanged } from "../changes";
import { sessionLine, stateBadge, stateText, transportText } from "./server-text";

/**
 * Shows one server and sends each action on it as a request. Changes to the configuration go
 * through follow, which announces them with extensionsChanged so that views are read again.
 * Commands to the session go through command instead, and report to onCommand, upon which the
 * parent polls for their effect. The log below is fetched separately and read again when the
 * server's state gives occasion.
 */
const EXPOSURE_OPTIONS = MCP_EXPOSURES.map((value) => ({ value, label: value }));

interface ServerCardProps {
  readonly server: McpServerView;
  readonly view: McpView;
  /**
   * Sent with each change to the configuration, but not with session commands, which go by the
   * session's id.
   */
  readonly folder: string | null;
  /** A command was sent to the session. */
  readonly onCommand: () => void;
  readonly onEdit: () => void;
  readonly onFail: (failure: unknown) => void;
}

/**
 * The parent keys the card by server name, so an open removal question and the log lines do not
 * carry over when another server is picked.
 */
export function ServerCard({ server, view, folder, onCommand, onEdit, onFail }: ServerCardProps) {
  const t = useT();
  const [removing, setRemoving] = useState(false);
  const { name, scope, file, enabled, override } = server;
  // Only an explicit false counts. A project override that leaves enabled unset does not switch
  // the server off here.
  const offHere = override?.enabled === false;
  // Both handlers go into one then, so onFail hears of a failed request only. Nothing is returned,
  // and a caller cannot wait for the outcome.
  const follow = (sent: Promise<unknown>) => void sent.then(extensionsChanged, onFail);
  // The place decides what is switched: "server" the server's own setting, "project" the override
  // for this project. The project button passes offHere as the new state: with override.enabled
  // false, offHere is true, and the request enables the server here.
  const setEnabled = (where: "server" | "project", enabled: boolean) =>
    follow(request("mcp.setEnabled", { folder, name, enabled, where }));

  function command(action: RequestParams<"mcp.command">["action"]): void {
    // Without a session there is nobody to carry the command out, so nothing is sent; the buttons
    // are disabled then as well. Success means only that the command was sent, which is why it
    // starts polling and does not announce a change.
    if (view.session) request("mcp.command", { sessionId: view.session.id, name, action }).then(onCommand, onFail);
  }

  // The session is named because signing in happens through it; one without a title gets the
  // "untitled" text.
  const signInHelp = view.session
    ? t("mcp.signInHelp", { session: view.session.title ?? t("session.untitled") })
    : t("mcp.signInNoSession");
  // Switching off for the project alone is offered only for a global server in a trusted project.
  // The help under exposure names the project's file when an override exists and otherwise the
  // file that defines the server.
  return (
    <section aria-label={name}>
      <header className="mcp-servers-head">
        <h2>{name}</h2>
        <Badge tone={stateBadge(server)}>{stateText(server, t)}</Badge>
        <div>
          <Button variant="quiet" onClick={() => setEnabled("server", !enabled)}>
            {t(enabled ? "mcp.disable" : "mcp.enable")}
          </Button>
          {scope === "global" && view.project?.trusted && (
            <Button variant="quiet" onClick={() => setEnabled("project", offHere)}>
              {t(offHere ? "mcp.enableHere" : "mcp.disableHere")}
            </Button>
          )}
          <Button variant="quiet" onClick={onEdit}>
            {t("mcp.edit")}
          </Button>
          <Button variant="quiet" onClick={() => setRemoving(true)}>
            {t("mcp.remove")}
          </Button>
        </div>
      </header>
      {removing && (
        <RemoveQuestion
          onRemove={() => follow(request("mcp.remove", { folder, scope, name }))}
          onClose={() => setRemoving(false)}
        >
          {t("mcp.confirmRemove", { name, file })}
        </RemoveQuestion>
      )}
      {server.description && <p className="mcp-servers-description dim">{server.description}</p>}
      <SettingRow
        id="mcp-transport"
        label={t("mcp.transport")}
        help={<span className="mono">{transportText(server)}</span>}
      />
      <SettingRow
        id="mcp-file"
        label={t("mcp.definedIn")}
        help={
          <>
            <span className="mono">{file}</span>
            {override && ` · ${t("mcp.overridden")}`}
          </>
        }
      />
      <SettingRow id="mcp-session" label={t("mcp.inSession")} help={sessionLine(server, view, t)}>
        <Button disabled={!view.session} onClick={() => command("reconnect")}>
          {t("mcp.reconnect")}
        </Button>
      </SettingRow>
      {server.oauth && (
        <SettingRow id="mcp-sign-in" label={t("mcp.signIn")} help={signInHelp}>
          <Button variant="strong" disabled={!view.session} onClick={() => command("login")}>
            {t("mcp.signInAction")}
          </Button>
          <Button variant="quiet" disabled={!view.session} onClick={() => command("logout")}>
            {t("mcp.signOut")}
          </Button>
        </SettingRow>
      )}
      <SettingRow
        id="mcp-exposure"
        label={t("mcp.exposure")}
        help={t("mcp.exposureHelp", { file: (override && view.project?.file) ?? file })}
      >
        <Choice
          label={t("mcp.exposure")}
          value={server.exposure}
          options={EXPOSURE_OPTIONS}
          onChange={(exposure) => follow(request("mcp.setExposure", { folder, name, exposure }))}
        />
      </SettingRow>
      <ServerLog server={server} file={view.logFile} onFail={onFail} />
    </section>
  );
}

/**
 * Reads the log of this one server on its own, since the view carries only the file's name. The
 * refresh button and the effect use the same read, and a failed one leaves the earlier lines in
 * place.
 */
function ServerLog({ server, file, onFail }: Pick<ServerCardProps, "server" | "onFail"> & { file: string }) {
  const t = useT();
  const { name } = server;
  const [lines, setLines] = useState<readonly string[]>([]);
  const read = () => request("mcp.log", { name }).then((log) => setLines(log.lines), onFail);

  // Only the log tells why a server has no tools, so until it has some every new reading of the server is an occasion.
  const occasion = awaitsTools(server) ? server : JSON.stringify(server.session);
  // An effect event sees the current name and onFail without making them dependencies; onFail
  // could otherwise trigger reads just by being a new function. The argument is unused, and only
  // ties the call to its occasion.
  const readOn = useEffectEvent((_occasion: unknown) => void read());
  // Also runs on mount, which loads the log for the first time.
  useEffect(() => readOn(occasion), [occasion]);

  // Doubles as the key of the block: changed text mounts a new element, which calls showEnd again
  // and scrolls to the newest lines. Unchanged text keeps the element, and with it the reader's
  // scroll position.
  const text = lines.join("\n");
  const refresh = (
    <Button variant="quiet" onClick={() => void read()}>
      {t("mcp.refreshLog")}
    </Button>
  );
  return (
    <SettingsSection title={t("mcp.logTitle")} actions={refresh}>
      {text === "" ? (
        <p className="help">{t("mcp.noLog", { name, file })}</p>
      ) : (
        <TextBlock key={text} ref={showEnd} role="log" aria-label={t("mcp.logOf", { name })}>
          {text}
        </TextBlock>
      )}
    </SettingsSection>
  );
}

/**
 * Kept outside the component so that it is the same function on each render. React calls a ref
 * again when its function changes, and an inline one would jump to the end on each render.
 */
function showEnd(block: HTMLElement | null): void {
  // React may pass null when the element goes away. The full height is more than can be scrolled,
  // and the browser limits it to the end.
  block?.scrollTo({ top: block.scrollHeight });
}
