// Browsing a server's folders for the one that is to be a workspace.
import { ChevronRight, Folder, House } from "lucide-react";
import { Fragment, useCallback, useState } from "react";
import type { DirListing, ServerView } from "../../shared/servers";
import { useActions } from "../actions";
import { useT } from "../i18n";
import { request } from "../request";
import { useServers } from "../streams";
import {
  Beside,
  Busy,
  Button,
  Dialog,
  ErrorLine,
  Field,
  IconButton,
  Input,
  Lines,
  Mark,
  Select,
  stepByArrows,
  useLoaded,
} from "../ui";
import type { RemotePick } from "./remote-place";
import { StateDot } from "./StateDot";
import "./FolderPicker.css";

interface FolderPickerProps {
  /** The server to start at; null for the first. */
  readonly machineId: string | null;
  /**
   * Gets the server's id and name with the folder's path. The picker does not call `onClose` after
   * it, so closing is up to the host.
   */
  readonly onPick: (pick: RemotePick) => void;
  readonly onClose: () => void;
}

/**
 * Two states drive the dialog: `asked`, the server and path last requested, and `typing`, the
 * user's unsent text. The listing is loaded from `asked`, and the trail, the rows, the server
 * choice and the form all go through `list` to change it.
 */
export function FolderPicker({ machineId, onPick, onClose }: FolderPickerProps) {
  const t = useT();
  const { navigate } = useActions();
  // Undefined until the servers are known; the dialog then shows neither the hint about having
  // none nor the browsing controls.
  const servers = useServers()?.servers;
  // A new record lists again. A path of null is the home folder.
  const [asked, setAsked] = useState<Record<"serverId" | "path", string | null>>({ serverId: machineId, path: null });
  // Falls back to the first server when none was asked for or the one asked for is no longer in
  // the list.
  const server = servers?.find(({ id }) => id === asked.serverId) ?? servers?.[0];
  const serverId = server?.id;
  const { value: shown, error } = useLoaded(
    useCallback(async () => {
      // Without a server there is nothing to ask, and the undefined result keeps the open button
      // disabled.
      if (serverId === undefined) return undefined;
      // A path is only meaningful on the server it was asked for. If "/srv" was asked on a server
      // that has since gone, the first server is listed at its home folder instead of at "/srv".
      return request("servers.listDir", { serverId, path: serverId === asked.serverId ? asked.path : null });
    }, [serverId, asked]),
  );
  /** Null after each question: the answer brings the path, unless the user has begun to write another. */
  const [typing, setTyping] = useState<string | null>(null);
  // An emptied field stays empty, because "" is not null and so does not fall through to the
  // listed path.
  const typed = typing ?? shown?.path ?? asked.path ?? "";

  // `on` defaults to the server in effect, not to `asked.serverId`, so after a fallback the path
  // is tied to the server the user sees. Changing the server passes a null path, which starts at
  // the new one's home folder.
  function list(path: string | null, on = serverId ?? null): void {
    setAsked({ serverId: on, path });
    setTyping(null);
  }

  // Closes the picker first, so it does not stay open over the servers page.
  function manage(): void {
    onClose();
    navigate({ kind: "servers" });
  }

  // Takes the path from the answered listing, not from the text field: typing another path has no
  // effect on the pick until it has been listed.
  const pick = server && shown && { machineId: server.id, name: server.name, path: shown.path };
  // Submitting the form lists the typed path; picking happens only through the button in the
  // footer.
  return (
    <Dialog
      wide
      title={t("remotePicker.title")}
      footer={
        <>
          <Button onClick={onClose}>{t("common.cancel")}</Button>
          <Button variant="primary" disabled={!pick} onClick={() => pick && onPick(pick)}>
            {t("remotePicker.open")}
          </Button>
        </>
      }
      onSubmit={() => list(typed.trim())}
      onClose={onClose}
    >
      {servers?.length === 0 && (
        <Beside>
          <span className="gap dim">{t("remotePicker.noServers")}</span>
          <Button data-autofocus onClick={manage}>
            {t("remotePicker.manage")}
          </Button>
        </Beside>
      )}
      {servers && server && (
        <>
          <Field label={t("remotePicker.server")}>
            <Beside className="folder-picker-server small">
              <Select
                value={server.id}
                options={servers.map(({ id, name }) => ({ value: id, label: name }))}
                onValue={(id) => list(null, id)}
              />
              <StateDot state={server.state} />
            </Beside>
          </Field>
          <Beside>
            <Input
              mono
              aria-label={t("remotePicker.path")}
              placeholder="/home/you/project"
              value={typed}
              onValue={setTyping}
            />
            <Button type="submit" disabled={typed.trim() === ""}>
              {t("remotePicker.go")}
            </Button>
          </Beside>
          <div>
            <Trail path={shown?.path ?? ""} onList={list} />
            <Folders server={server} listing={shown} error={error} onList={list} />
          </div>
        </>
      )}
    </Dialog>
  );
}

function Trail({ path, onList }: { path: string; onList: (path: string | null) => void }) {
  const t = useT();
  // Dropping empty parts copes with leading, trailing and doubled slashes, and leaves no steps for
  // "/" or for the empty path used before a listing arrives.
  const names = path.split("/").filter(Boolean);
  // Each step carries the whole path up to itself: "/srv/app" gives "srv" to "/srv" and "app" to
  // "/srv/app". The root is put in front when rendering, since no name stands for it.
  const steps = names.map((name, index) => ({ name, to: `/${names.slice(0, index + 1).join("/")}` }));
  return (
    <nav className="folder-picker-trail small" aria-label={t("remotePicker.path")}>
      <IconButton small label={t("remotePicker.home")} icon={<House />} onClick={() => onList(null)} />
      {[{ name: "/", to: "/" }, ...steps].map(({ name, to }) => (
        <Fragment key={to}>
          {to !== "/" && <ChevronRight size={12} className="faint" />}
          <button type="button" className="link cut" onClick={() => onList(to)}>
            {name}
          </button>
        </Fragment>
      ))}
    </nav>
  );
}

interface FoldersProps {
  readonly server: ServerView;
  /**
   * Undefined until an answer has come, which is different from a listing without folders: only
   * the latter shows the text for an empty folder.
   */
  readonly listing: DirListing | undefined;
  readonly error: string | null;
  /**
   * Null asks for the home folder. The retry button uses it too, so after an error the user gets
   * home rather than the path that failed.
   */
  readonly onList: (path: string | null) => void;
}

/** One stop for Tab, with the arrows inside. It keeps the keyboard while its rows come and go. */
function Folders({ server, listing, error, onList }: FoldersProps) {
  const t = useT();
  // What a link leads to shows only when it is opened.
  const folders = listing?.entries.filter(({ kind }) => kind === "directory" || kind === "symlink");
  // Only chooses the waiting text, since a listing can be asked for before the server is
  // connected.
  const connected = server.state.kind === "connected";
  // A row's path is the listed path without its trailing slash, then "/" and the name. At the
  // root, "/" becomes "" and "etc" gives "/etc" rather than "//etc"; from "/srv", "app" gives
  // "/srv/app". The rows are out of the Tab order, so the arrow handler on the list is what
  // reaches them from the keyboard.
  return (
    <Lines
      className="folder-picker-list"
      role="group"
      aria-label={t("remotePicker.folders")}
      tabIndex={0}
      data-autofocus
      onKeyDown={(event) => stepByArrows(event, "button", event.currentTarget)}
    >
      {error !== null && (
        <div className="folder-picker-said">
          <ErrorLine className="gap" text={error} />
          <Button onClick={() => onList(null)}>{t("remotePicker.retry")}</Button>
        </div>
      )}
      {!listing && error === null && (
        <Busy className="folder-picker-said">
          {connected ? t("remotePicker.loading") : t("remotePicker.connecting", { name: server.name })}
        </Busy>
      )}
      {folders?.length === 0 && <p className="folder-picker-said faint">{t("remotePicker.empty")}</p>}
      {folders?.map(({ name }) => (
        <button
          key={name}
          type="button"
          tabIndex={-1}
          onClick={() => onList(`${listing?.path.replace(/\/$/, "")}/${name}`)}
        >
          <Mark className="dim">
            <Folder />
          </Mark>
          <span className="cut">{name}</span>
        </button>
      ))}
    </Lines>
  );
}
