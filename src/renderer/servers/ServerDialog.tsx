// Adding servers, from the SSH configuration or by hand, and editing one.
import { useCallback, useState } from "react";
import type { ImportableHosts, ServerSpec, ServerView } from "../../shared/servers";
import { useT } from "../i18n";
import { request } from "../request";
import { useServers } from "../streams";
import {
  type Action,
  Beside,
  Busy,
  Button,
  Checkbox,
  Dialog,
  DialogButtons,
  ErrorLine,
  Field,
  Input,
  Lines,
  Note,
  useAction,
  useLoaded,
} from "../ui";
import "./ServerDialog.css";

/**
 * ServerDialog takes all three; the two steps below derive their own props from this with Omit.
 */
interface ServerDialogProps {
  /** The one to edit; null adds. */
  readonly server: ServerView | null;
  readonly onOpenConfig: () => Promise<void>;
  readonly onClose: () => void;
}

/**
 * Chooses between two steps: picking hosts from the configuration, or typing one in. Both get the
 * same action, so its busy state and error outlive a change of step.
 */
export function ServerDialog({ server, onOpenConfig, onClose }: ServerDialogProps) {
  // Read at mount only. Editing starts at the form, and since onBack is then null, the import step
  // can't be reached from there.
  const [direct, setDirect] = useState(server !== null);
  const action = useAction();
  // Switching steps unmounts the other one, and with it go the ticked hosts or the typed texts.
  return direct ? (
    <DirectStep server={server} action={action} onBack={server ? null : () => setDirect(false)} onClose={onClose} />
  ) : (
    <ImportStep action={action} onOpenConfig={onOpenConfig} onDirect={() => setDirect(true)} onClose={onClose} />
  );
}

/** For the window's overlay; nothing while the server is not listed. */
export function EditServer({ serverId, onClose }: { serverId: string; onClose: () => void }) {
  // Looked up on each render, so the dialog disappears as soon as the server leaves the list. A
  // newer view of the same server doesn't overwrite what is being typed, because DirectStep fills
  // its texts once, at mount.
  const server = useServers()?.servers.find(({ id }) => id === serverId);
  const action = useAction();
  return server && <DirectStep server={server} action={action} onBack={null} onClose={onClose} />;
}

interface ImportStepProps extends Omit<ServerDialogProps, "server"> {
  readonly action: Action;
  readonly onDirect: () => void;
}

/**
 * Kept outside the component so that useLoaded gets the same function on every render, as Home
 * does with useCallback.
 */
const readImportable = () => request("servers.importable", {});

/**
 * The ticks live here and not in Hosts, so they outlast a reload of the list. Importing closes the
 * dialog only when the request succeeds.
 */
function ImportStep({ action: { run, busy, error }, onOpenConfig, onDirect, onClose }: ImportStepProps) {
  const t = useT();
  const { value: found, error: unread, reload } = useLoaded(readImportable);
  const [chosen, setChosen] = useState<readonly string[]>([]);
  // A reload can drop a host that was ticked. With "a" and "b" chosen and "b" gone, only "a" is
  // sent; "b" stays in chosen and shows ticked again if it returns. Before anything is loaded this
  // is empty, which disables the submit button.
  const aliases = chosen.filter((alias) => found?.hosts.some((host) => host.alias === alias));
  return (
    <Dialog
      wide
      title={t("servers.addTitle")}
      subtitle={t("servers.importHelp")}
      footer={
        <>
          <Button onClick={onDirect}>{t("servers.addDirectly")}</Button>
          <Button type="submit" variant="primary" disabled={busy || aliases.length === 0}>
            {t("servers.addSelected")}
          </Button>
        </>
      }
      onSubmit={() => run(() => request("servers.import", { aliases }).then(onClose))}
      onClose={onClose}
    >
      <ErrorLine text={error ?? unread} />
      <Beside>
        <span className="gap cut small dim">{t("servers.thisMachine", { file: found?.file ?? "~/.ssh/config" })}</span>
        <Button variant="quiet" onClick={() => run(onOpenConfig)}>
          {t("servers.openConfig")}
        </Button>
        <Button variant="quiet" onClick={reload}>
          {t("servers.refresh")}
        </Button>
      </Beside>
      {found && <Hosts found={found} chosen={chosen} onChosen={setChosen} />}
      {!found && !unread && <Busy>{t("servers.reading")}</Busy>}
      {found && found.errors.length > 0 && (
        <Note kind="warn">{t("servers.configErrors", { errors: found.errors.join("; ") })}</Note>
      )}
    </Dialog>
  );
}

interface HostsProps {
  readonly found: ImportableHosts;
  readonly chosen: readonly string[];
  /**
   * Receives the whole new list, not the one alias that changed.
   */
  readonly onChosen: (chosen: readonly string[]) => void;
}

function Hosts({ found: { hosts, exists }, chosen, onChosen }: HostsProps) {
  const t = useT();
  // React calls a ref callback again whenever its identity changes. Without useCallback each tick
  // would render a new function and throw the focus back to the first checkbox. On unmount it is
  // called with null, hence the optional chaining.
  const takeFocus = useCallback((list: HTMLElement | null) => list?.querySelector("input")?.focus(), []);
  // This return has to stay below the hooks, which must run in the same order on every render. It
  // tells a configuration without usable hosts from one that doesn't exist.
  if (hosts.length === 0) return <p className="dim">{t(exists ? "servers.noAliases" : "servers.noConfig")}</p>;
  return (
    <Lines ref={takeFocus} role="group" aria-label={t("servers.addTitle")}>
      {hosts.map(({ alias, address }) => (
        <Checkbox
          key={alias}
          checked={chosen.includes(alias)}
          onValue={(checked) => onChosen(checked ? [...chosen, alias] : chosen.filter((other) => other !== alias))}
          label={
            <>
              <b className="server-dialog-alias">{alias}</b> <span className="help">{address}</span>
            </>
          }
        />
      ))}
    </Lines>
  );
}

/**
 * The form's raw contents. The port is a string too, so that an empty or half-typed number can be
 * held until specOf judges it.
 */
type Texts = Readonly<Record<"name" | "alias" | "host" | "port" | "user" | "keyFile", string>>;

/**
 * The way from a saved server to the form; specOf is the way back. A missing user or key file
 * becomes "" here and null again there.
 */
function textsOf(server: ServerView | null): Texts {
  const blank = { name: server?.name ?? "", alias: "", host: "", port: "22", user: "", keyFile: "" };
  if (!server) return blank;
  const { spec } = server;
  // The host fields keep their blanks, since the form for an alias doesn't show them.
  if (spec.kind === "alias") return { ...blank, alias: spec.alias };
  return {
    ...blank,
    host: spec.host,
    port: String(spec.port),
    user: spec.user ?? "",
    keyFile: spec.identityFile ?? "",
  };
}

/** Null while the texts are not ready to be saved. */
function specOf(texts: Texts, byAlias: boolean): ServerSpec | null {
  // Number is strict about trailing characters: "22a" gives NaN and fails the integer check below.
  // An empty port gives 0 and fails the lower bound, while " 22 " still gives 22.
  const [alias, host, port] = [texts.alias.trim(), texts.host.trim(), Number(texts.port)];
  if (byAlias) return alias === "" ? null : { kind: "alias", alias };
  // Besides a host, a whole port from 1 to 65535 is needed: "22.5", "0" and "65536" all yield
  // null, which keeps the submit button disabled.
  if (host === "" || !Number.isInteger(port) || port < 1 || port > 65_535) return null;
  return { kind: "host", host, port, user: texts.user.trim() || null, identityFile: texts.keyFile.trim() || null };
}

interface DirectStepProps extends Omit<ServerDialogProps, "onOpenConfig"> {
  readonly action: Action;
  readonly onBack: (() => void) | null;
}

/**
 * Holds the raw texts and derives the spec and the fallback name from them on each render, so the
 * submit button follows the typing without state of its own.
 */
function DirectStep({ server, action: { run, busy, error }, onBack, onClose }: DirectStepProps) {
  const t = useT();
  const [texts, setTexts] = useState(textsOf(server));
  // False for a new server, so an alias can be edited here but not added. The form offers no
  // change between the two kinds.
  const byAlias = server?.spec.kind === "alias";
  const spec = specOf(texts, byAlias);
  // Serves twice: as the placeholder of the name field, and as the name that save sends when that
  // field is left blank.
  const usualName = (byAlias ? texts.alias : texts.host).trim();
  // Updates from the latest texts, not those of the render that made this function. pickKey calls
  // it after a wait, and what was typed meanwhile would otherwise be lost.
  const set = (field: keyof Texts, text: string) => setTexts((before) => ({ ...before, [field]: text }));
  const bind = (field: keyof Texts) => ({ value: texts[field], onValue: (text: string) => set(field, text) });

  async function save(): Promise<void> {
    // Narrows the type for the requests, and covers a submit that comes while the spec is null.
    if (!spec) return;
    const name = texts.name.trim() || usualName;
    if (server) await request("servers.update", { serverId: server.id, name, spec });
    else await request("servers.add", { name, spec });
    // Reached only when the request succeeded. A rejection goes to the action, and the dialog
    // stays open with its texts.
    onClose();
  }

  async function pickKey(): Promise<void> {
    const file = await request("servers.pickKey", {});
    // Null means that no file was chosen, and the path already in the field stays.
    if (file !== null) set("keyFile", file);
  }

  return (
    <Dialog
      wide
      title={t(server ? "servers.editTitle" : "servers.directTitle")}
      subtitle={!server && t("servers.directHelp")}
      footer={
        <>
          {onBack && <Button onClick={onBack}>{t("common.back")}</Button>}
          <DialogButtons
            submit={t(server ? "common.save" : "servers.addOne")}
            disabled={busy || !spec}
            onCancel={onClose}
          />
        </>
      }
      onSubmit={() => run(save)}
      onClose={onClose}
    >
      <ErrorLine text={error} />
      {byAlias ? (
        <Field label={t("servers.alias")}>
          <Input data-autofocus {...bind("alias")} />
        </Field>
      ) : (
        <>
          <div className="server-dialog-address">
            <Field label={t("servers.host")}>
              <Input data-autofocus placeholder="server.example.com" {...bind("host")} />
            </Field>
            <Field label={t("servers.port")}>
              <Input inputMode="numeric" {...bind("port")} />
            </Field>
          </div>
          <Field label={t("servers.user")} help={t("servers.userHelp")}>
            <Input {...bind("user")} />
          </Field>
          <Field label={t("servers.keyFile")} help={t("servers.keyHelp")}>
            <Beside>
              <Input mono placeholder="~/.ssh/id_ed25519" {...bind("keyFile")} />
              <Button onClick={() => run(pickKey)}>{t("servers.chooseKey")}</Button>
            </Beside>
          </Field>
        </>
      )}
      <Field label={t("servers.name")}>
        <Input placeholder={usualName} {...bind("name")} />
      </Field>
    </Dialog>
  );
}
