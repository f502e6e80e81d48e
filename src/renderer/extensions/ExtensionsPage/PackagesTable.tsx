// The declared packages, and the task that failed last.
import { useState } from "react";
import {
  type PackageAction,
  type PackageRef,
  type PackageTask,
  type PackageView,
  RESOURCE_KINDS,
  type ResourceToggle,
} from "../../../shared/extensions";
import type { Translate } from "../../../shared/strings";
import { useT } from "../../i18n";
import { request } from "../../request";
import { SettingsTable } from "../../settings/controls";
import { Badge, Button, Empty, RemoveQuestion } from "../../ui";
import { ChooseResourcesDialog } from "../ChooseResourcesDialog";
import { extensionsChanged } from "../changes";

/**
 * Shows one row per declared package, with buttons to update it, choose its resources or remove
 * it, and a last row for a failed task with a retry. Updates and removals are only started here:
 * the request is sent, and the task prop tells whether it runs or has failed. Choosing resources
 * is different, as it is awaited and then announced through extensionsChanged. Removing and
 * choosing each go through a dialog, whose package is held in state until it closes.
 */
interface PackagesTableProps {
  readonly packages: readonly PackageView[];
  readonly task: PackageTask;
  readonly updates: readonly PackageRef[];
  readonly onFail: (failure: unknown) => void;
}

/**
 * One source can be declared in two scopes, so neither part identifies a package alone. Scope
 * "user" and source "npm:x" give "package-user-npm:x". The result is the React key, the match
 * between packages and updates, and, after "setting-", the id of the row.
 */
const idOf = ({ scope, source }: PackageRef) => `package-${scope}-${source}`;

/**
 * Rows have four cells under three headings, the last cell being for the buttons. The failed row
 * keeps to this by letting its text span the first three.
 */
export function PackagesTable({ packages, task, updates, onFail }: PackagesTableProps) {
  const t = useT();
  const [choosing, setChoosing] = useState<PackageView | null>(null);
  const [removing, setRemoving] = useState<PackageView | null>(null);
  // A failed task needs the table even with no packages: when the very first installation fails,
  // its error and the retry button have no other place here. The return stands after the hooks,
  // since React requires them to run in the same order on each render.
  if (packages.length === 0 && task.kind !== "failed") return <Empty>{t("extensions.noPackages")}</Empty>;

  // The action becomes part of the request name, so the row buttons and the retry of a failed task
  // share this one path. Retry passes the failed task itself, which carries the source and scope
  // that are read here. A rejected request goes to onFail.
  function start(action: PackageAction, { source, scope }: PackageRef): void {
    request(`extensions.${action}`, { source, scope, folder: null }).catch(onFail);
  }

  // Rejections are not caught here: the promise is handed back to the dialog through onSave.
  async function choose({ source, scope }: PackageRef, choices: ResourceToggle[]): Promise<void> {
    await request("extensions.choose", { source, scope, folder: null, choices });
    // Reached only when the request succeeded, so after a failure the dialog stays open with the
    // choices made in it.
    setChoosing(null);
    extensionsChanged();
  }

  // One running task disables Update and Remove in all rows, whichever package it concerns.
  // Choosing stays possible, as it depends only on the package having resources.
  const running = task.kind === "running";
  return (
    <>
      <SettingsTable
        label={t("extensions.packages")}
        columns={[t("extensions.package"), t("extensions.version"), t("extensions.provides")]}
      >
        {packages.map((pkg) => (
          <tr key={idOf(pkg)} id={`setting-${idOf(pkg)}`}>
            <PackageCells pkg={pkg} outdated={updates.some((update) => idOf(update) === idOf(pkg))} />
            <td>
              {pkg.kind !== "local" && (
                <Button
                  aria-label={t("extensions.updateLabel", { source: pkg.source })}
                  disabled={running}
                  onClick={() => start("update", pkg)}
                >
                  {t("extensions.update")}
                </Button>
              )}
              <Button
                variant="quiet"
                aria-label={t("extensions.chooseLabel", { source: pkg.source })}
                disabled={pkg.resources.length === 0}
                onClick={() => setChoosing(pkg)}
              >
                {t("extensions.choose")}
              </Button>
              <Button
                variant="quiet"
                aria-label={t("extensions.removeLabel", { source: pkg.source })}
                disabled={running}
                onClick={() => setRemoving(pkg)}
              >
                {t("extensions.remove")}
              </Button>
            </td>
          </tr>
        ))}
        {task.kind === "failed" && (
          <tr>
            <td colSpan={3} data-wraps>
              <b className="mono small">{task.source}</b>
              <p className="extensions-page-failure small err" role="alert">
                {t(`extensions.failed.${task.action}`, { error: task.error })}
              </p>
            </td>
            <td>
              <Button onClick={() => start(task.action, task)}>{t("extensions.retry")}</Button>
              <Button variant="quiet" onClick={() => void request("extensions.dismissTask", {}).catch(onFail)}>
                {t("common.dismiss")}
              </Button>
            </td>
          </tr>
        )}
      </SettingsTable>
      {removing && (
        <RemoveQuestion
          key={idOf(removing)}
          onRemove={() => start("remove", removing)}
          onClose={() => setRemoving(null)}
        >
          {t(removing.kind === "local" ? "extensions.confirmRemoveLocal" : "extensions.confirmRemove", {
            source: removing.source,
          })}
        </RemoveQuestion>
      )}
      {choosing && (
        <ChooseResourcesDialog
          pkg={choosing}
          onSave={(choices) => choose(choosing, choices)}
          onClose={() => setChoosing(null)}
        />
      )}
    </>
  );
}

/**
 * Fills the first three cells of a row; the caller adds the one with the buttons. A commit takes
 * precedence over a version, and a dash stands where there is neither.
 */
function PackageCells({ pkg, outdated }: { pkg: PackageView; outdated: boolean }) {
  const t = useT();
  return (
    <>
      <td data-wraps>
        <b className="mono small">{pkg.source}</b>
        <p className="help">{packageLine(pkg, t)}</p>
      </td>
      <td>
        <p>
          {pkg.commit ? (
            <span className="mono small">{pkg.commit}</span>
          ) : (
            (pkg.version ?? <span className="faint">—</span>)
          )}
        </p>
        {outdated && <Badge tone="accent">{t("extensions.updateAvailable")}</Badge>}
      </td>
      <td className="dim">{provides(pkg, t)}</td>
    </>
  );
}

function packageLine({ scope, kind, filtered, installedPath }: PackageView, t: Translate): string {
  // Conditions that do not hold leave false in the list, which the filter drops before joining. A
  // filtered local package of the user that is installed gives three parts: scope, local path,
  // filtered.
  const words = [
    t(`extensions.${scope}`),
    kind === "local" && t("extensions.localPath"),
    filtered && t("extensions.filtered"),
    installedPath === null && t("extensions.notInstalled"),
  ];
  return words.filter(Boolean).join(" · ");
}

function provides({ resources }: PackageView, t: Translate): string {
  // Walks the kinds in their fixed order, so the summary does not depend on how the package lists
  // its resources. With three skills, one of them switched off, and one prompt, it gives the
  // plural text with count 2 and the singular text for prompts.
  return RESOURCE_KINDS.flatMap((kind) => {
    const count = resources.filter((resource) => resource.kind === kind && resource.enabled).length;
    // An empty array adds nothing to the flatMap result, so a kind without enabled resources
    // leaves no stray separator.
    if (count === 0) return [];
    return count === 1 ? t(`extensions.one.${kind}`) : t(`extensions.count.${kind}`, { count });
  }).join(" · ");
}
