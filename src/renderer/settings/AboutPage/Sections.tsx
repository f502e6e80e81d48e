// The lower half of the About page: releases, the environment and the maker's pages.
import { Fragment, type ReactNode } from "react";
import type { Translate } from "../../../shared/strings";
import type { AboutInfo, Release, ToolCheck } from "../../../shared/support";
import { useActions } from "../../actions";
import { Markdown } from "../../content/Markdown";
import { useT } from "../../i18n";
import { request } from "../../request";
import { useDesktopSettings } from "../../streams";
import { toolText } from "../../support/tool-text";
import { Button, WebLink } from "../../ui";
import { Disclosure, SettingsSection } from "../controls";

/**
 * Keeps the order in which the releases arrive and opens only the first. The version serves as the
 * key, so it must be unique in the list.
 */
export function Releases({ releases }: { releases: readonly Release[] }) {
  const t = useT();
  return (
    <SettingsSection title={t("about.whatsNew")}>
      <p className="help">{t("about.whatsNewNote")}</p>
      {releases.map(({ version, date, body }, place) => (
        <Disclosure key={version} title={date ? `${version} · ${date}` : version} startsOpen={place === 0}>
          <div className="about-page-release">
            <Markdown text={body} level={3} />
          </div>
        </Disclosure>
      ))}
    </SettingsSection>
  );
}

/**
 * Gathers where the files lie, which tools were found and how the sandbox is set. Only the folders
 * and the sandbox have a button; the tools are just told.
 */
export function Environment({ info: { agentDir, sessionsDir, tools, sandbox } }: { info: AboutInfo }) {
  const t = useT();
  const { navigate, report } = useActions();

  function found(wanted: ToolCheck["tool"]): string {
    const state = tools.find(({ tool }) => tool === wanted)?.state;
    // A tool that is absent from the list reads the same as one that was checked and is missing.
    return !state || state.kind === "missing" ? t("about.missing") : toolText(state, t);
  }

  // The folder's name does double duty: "agent" picks the label about.agentDir and tells the
  // request what to open. The path is only displayed and is not sent.
  const folderRow = (folder: "agent" | "sessions", path: string) => (
    <Fact label={t(`about.${folder}Dir`)} value={<span className="mono small">{path}</span>}>
      <Button variant="quiet" onClick={() => request("about.openFolder", { folder }).catch(report)}>
        {t("common.open")}
      </Button>
    </Fact>
  );

  return (
    <SettingsSection id="environment" title={t("about.environment")}>
      <table className="about-page-facts" aria-label={t("about.environment")}>
        <tbody>
          {folderRow("agent", agentDir)}
          {folderRow("sessions", sessionsDir)}
          <Fact label={t("about.shell")} value={<span className="mono small">{found("shell")}</span>} />
          <Fact label={t("about.searchTools")} value={`${found("ripgrep")} · ${t("about.fdUnneeded")}`} />
          <Fact label={t("about.sandbox")} value={sandboxText(sandbox, t)}>
            <Button variant="quiet" onClick={() => navigate({ kind: "settings", page: "permissions" })}>
              {t("settings.permissions")}
            </Button>
          </Fact>
        </tbody>
      </table>
    </SettingsSection>
  );
}

/**
 * The third cell is drawn even without children, so that every row has the same columns.
 */
function Fact({ label, value, children }: { label: string; value: ReactNode; children?: ReactNode }) {
  return (
    <tr>
      <th scope="row">{label}</th>
      <td>{value}</td>
      <td>{children}</td>
    </tr>
  );
}

function sandboxText({ mode, network, windows }: AboutInfo["sandbox"], t: Translate): string {
  // With the sandbox off, neither the network nor the Windows backend is mentioned.
  if (mode === "off") return t("about.sandboxOff");
  // Any mode left other than read-only is worded as write. Read-only without network on Windows
  // gives three parts: the mode, the network and the backend.
  const parts = [
    t(mode === "read-only" ? "about.sandboxReadOnly" : "about.sandboxWrite"),
    t(network ? "about.networkOn" : "about.networkOff"),
  ];
  const backend = t(windows === "elevated" ? "about.windowsElevated" : "about.windowsUnelevated");
  // The backend is worded on every platform but joins the line only on Windows.
  return [...parts, ...(window.tolvan.platform === "win32" ? [backend] : [])].join(" · ");
}

/** Only those that have an address. */
export function Links({ links }: { links: AboutInfo["links"] }) {
  const t = useT();
  // English stands in until the settings have loaded.
  const language = useDesktopSettings()?.language ?? "en";
  // Undefined when there is no site for the language. The website, changelog, privacy and terms
  // links then all drop out, and only the repository can remain.
  const site = links.site?.[language];
  // The page names are appended without a separator, so the site's address has to end in a slash.
  const all = [
    ["about.website", site],
    ["about.changelog", site && `${site}changelog.html`],
    ["about.privacy", site && `${site}privacy.html`],
    ["about.terms", site && `${site}terms.html`],
    ["about.github", links.repository],
  ] as const;
  // Removes the entries without an address and narrows the type, so WebLink gets a real one each
  // time.
  const offered = all.flatMap(([key, address]) => (address ? [{ key, address }] : []));
  if (offered.length === 0) return null;
  // The dot goes before each link but the first. Places are counted after the filtering, so the
  // row cannot start with a dot when the website is absent.
  return (
    <nav className="about-page-links small faint" aria-label={t("about.links")}>
      {offered.map(({ key, address }, place) => (
        <Fragment key={key}>
          {place > 0 && <span aria-hidden>·</span>}
          <WebLink className="link" address={address}>
            {t(key)}
          </WebLink>
        </Fragment>
      ))}
    </nav>
  );
}
