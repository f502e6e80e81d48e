// The chip that names what is compared, with its menu of scopes and the list of commits behind that.
import { useState } from "react";
import type { ChangeScope, CommitEntry, RepoState } from "../../../shared/changes";
import { updateChangesView, useChangesView } from "../../git/changes-view";
import { fileCountText, scopeName, shortCommit } from "../../git/git-text";
import { useT } from "../../i18n";
import { request } from "../../request";
import { ago } from "../../time";
import { Button, Menu, type MenuEntry, type PopoverAnchor, useAnchor, useReport } from "../../ui";

/**
 * The commits together with the place of the menu they were asked from, so the second menu can
 * open there after the first has closed.
 */
interface CommitList {
  readonly anchor: PopoverAnchor;
  readonly commits: readonly CommitEntry[];
}

interface ScopeChipProps {
  readonly sessionId: string;
  readonly repo: RepoState;
  readonly remote: boolean;
}

/**
 * Runs two menus in turn: the scopes, and the commits once they have been fetched. The chip counts
 * as expanded while either is open.
 */
export function ScopeChip({ sessionId, repo, remote }: ScopeChipProps) {
  const t = useT();
  const report = useReport();
  const { scope, turnId } = useChangesView(sessionId);
  const menu = useAnchor();
  const [list, setList] = useState<CommitList | null>(null);
  const { counts, head, defaultBranch } = repo;
  // Clearing `turnId` gives the chip its scope name back. The scope is a new object even when the
  // same entry is chosen again, and `listingOf` matches reads by identity, so a git listing waits
  // for a fresh read.
  const choose = (chosen: ChangeScope) =>
    updateChangesView(sessionId, (view) => ({ ...view, scope: chosen, turnId: null }));

  // A null detail means the scope cannot be compared and disables the entry. A count of 0 is still
  // a detail: with nothing staged the entry shows 0 and can be chosen.
  function scopeEntry(kind: Exclude<ChangeScope["kind"], "commit">, detail: string | null): MenuEntry {
    const label = scopeName({ kind }, defaultBranch, t);
    return {
      kind: "item",
      label,
      detail,
      disabled: detail === null,
      selected: scope.kind === kind,
      onSelect: () => choose({ kind }),
    };
  }

  // Takes the anchor because the entry for one commit passes it on to the commit list.
  function scopeEntries(anchor: PopoverAnchor): MenuEntry[] {
    return [
      // Which files a turn has changed is recorded on this computer alone.
      ...(remote ? [] : [scopeEntry("last-turn", fileCountText(counts.lastTurn, t))]),
      scopeEntry("uncommitted", String(counts.uncommitted)),
      scopeEntry("unstaged", String(counts.unstaged)),
      scopeEntry("staged", String(counts.staged)),
      { kind: "separator" },
      scopeEntry("branch", counts.branch === null ? null : fileCountText(counts.branch, t)),
      {
        kind: "item",
        label: t("changes.oneCommit"),
        detail: scope.kind === "commit" ? shortCommit(scope.sha) : head,
        disabled: head === null,
        selected: scope.kind === "commit",
        // The list opens only when the commits have arrived. A rejected request goes to `report`
        // and leaves `list` as it was.
        onSelect: () => request("git.commits", { sessionId }).then((commits) => setList({ anchor, commits }), report),
      },
    ];
  }

  function commitEntry({ sha, short, subject, at }: CommitEntry): MenuEntry {
    return {
      kind: "item",
      label: `${short} ${subject}`,
      detail: ago(at, Date.now(), t),
      selected: scope.kind === "commit" && scope.sha === sha,
      // The full hash is stored and compared; the short one is only for show.
      onSelect: () => choose({ kind: "commit", sha }),
    };
  }

  return (
    <>
      <Button menu className="changes-scope" aria-expanded={Boolean(menu.anchor ?? list)} onClick={menu.open}>
        <span className="cut">{turnId === null ? scopeName(scope, defaultBranch, t) : t("changes.thisTurn")}</span>
      </Button>
      {menu.anchor && (
        <Menu
          anchor={menu.anchor}
          label={t("changes.scope")}
          entries={scopeEntries(menu.anchor)}
          onClose={menu.close}
        />
      )}
      {list && (
        <Menu
          anchor={list.anchor}
          label={t("changes.pickCommit")}
          entries={list.commits.map(commitEntry)}
          onClose={() => setList(null)}
        />
      )}
    </>
  );
}
