/*
 * Shows a modal that searches sessions and files as the user types. The text and the chosen
 * workspace make up the request, so a change to either asks again, while the scope only filters
 * the answer already in hand. What is left is flattened into one list, sessions before files,
 * which feeds both the rendered rows and the keyboard's active option, so the indexes of the two
 * have to agree. Choosing a match closes the palette and then opens the session or the file.
 */
import { Search } from "lucide-react";
import { type ComponentProps, Fragment, useMemo, useState } from "react";
import type { FileMatch, SearchResults, SessionMatch, WorkspaceView } from "../../shared/workspaces";
import { useActions } from "../actions";
import { useT } from "../i18n";
import { WorkspaceIcon } from "../projects/WorkspaceIcon";
import { request } from "../request";
import { ago } from "../time";
import {
  Badge,
  Empty,
  Item,
  ItemGroupTitle,
  Modal,
  Segments,
  Select,
  useActiveOption,
  useReport,
  useSearch,
} from "../ui";
import "./SearchPalette.css";

const DEBOUNCE_MS = 150;
const SCOPES = ["all", "sessions", "files"] as const;
const ALL_WORKSPACES = "";

type Match = SessionMatch | FileMatch;

export function SearchPalette({ workspaces, onClose }: { workspaces: readonly WorkspaceView[]; onClose: () => void }) {
  const t = useT();
  const { openSession, openFile } = useActions();
  const [text, setText] = useState("");
  const [workspaceId, setWorkspaceId] = useState(ALL_WORKSPACES);
  const [scope, setScope] = useState<(typeof SCOPES)[number]>("all");
  // The scope is not passed on: switching between sessions and files filters the same answer
  // without a new request.
  const results = useResults(text, workspaceId || null);
  const sessions = results && scope !== "files" ? results.sessions : [];
  const files = results && scope !== "sessions" ? results.files : [];
  // Sessions have to come first as one block, since a group title is drawn where a match is the
  // first of its own list. With 2 sessions and 3 files, index 0 gets the sessions title and index
  // 2 the files title.
  const matches: Match[] = [...sessions, ...files];
  const active = useActiveOption(matches, results, open, "stop");

  function open(match: Match): void {
    onClose();
    // Having a `path` is what marks a file match, here as in the row keys and in `Result`, so a
    // session match must not gain a field of that name.
    if ("path" in match) openFile(match.workspaceId, match.path);
    else openSession(match.id);
  }

  return (
    <Modal className="search-palette" label={t("search.label")} onClose={onClose}>
      <header>
        <Search className="faint" />
        <input
          aria-label={t("search.label")}
          placeholder={t("search.placeholder")}
          spellCheck={false}
          value={text}
          onChange={(event) => setText(event.target.value)}
          {...active.field}
        />
        <Select
          aria-label={t("search.scope")}
          value={workspaceId}
          options={[
            { value: ALL_WORKSPACES, label: t("search.allWorkspaces") },
            ...workspaces.map(({ id, name }) => ({ value: id, label: name })),
          ]}
          onValue={setWorkspaceId}
        />
      </header>
      <div
        className="search-palette-results"
        {...active.list}
        role="listbox"
        aria-label={t("search.results")}
        tabIndex={-1}
      >
        {matches.map((match, index) => (
          <Fragment key={"path" in match ? `${match.workspaceId}:${match.path}` : match.id}>
            {(match === sessions[0] || match === files[0]) && (
              <ItemGroupTitle>{t("path" in match ? "search.files" : "search.sessions")}</ItemGroupTitle>
            )}
            <Result
              match={match}
              workspace={workspaces.find(({ id }) => id === match.workspaceId)}
              {...active.option(index)}
            />
          </Fragment>
        ))}
      </div>
      <div role="status">
        {results && matches.length === 0 && <Empty className="search-palette-none">{t("search.none")}</Empty>}
      </div>
      <footer>
        <span>{t("search.keys")}</span>
        <Segments
          label={t("search.show")}
          value={scope}
          options={SCOPES.map((value) => ({ value, label: t(`search.${value}`) }))}
          onValue={setScope}
        />
      </footer>
    </Modal>
  );
}

/**
 * The remaining props come from `active.option(index)` and are passed to `Item` whole, which ties
 * the row to the keyboard handling. A match whose workspace is not in the list is still shown,
 * just without an icon.
 */
function Result({
  match,
  workspace,
  ...option
}: ComponentProps<"button"> & { match: Match; workspace: WorkspaceView | undefined }) {
  const t = useT();
  const icon = workspace && <WorkspaceIcon workspace={workspace} />;
  if ("path" in match)
    return (
      <Item icon={icon} {...option}>
        <code className="small">{match.path}</code>
      </Item>
    );
  const end = (
    <>
      {match.archived && <Badge>{t("search.archived")}</Badge>}
      <span className="fig">{ago(match.modified, Date.now(), t)}</span>
    </>
  );
  return (
    <Item icon={icon} end={end} {...option}>
      <span className="search-palette-session">
        <b className="cut">{match.title ?? t("session.untitled")}</b>
        <span className="cut small faint">· {match.excerpt ? `“${match.excerpt}”` : t("search.matchedTitle")}</span>
      </span>
    </Item>
  );
}

/** Null before the first answer, and for a blank text. */
function useResults(text: string, workspaceId: string | null): SearchResults | null {
  const report = useReport();
  // Rebuilt only when the text or workspace changes, so a render for another reason, such as a new
  // scope, hands `useSearch` the same function. Text made of spaces alone gives null; other text
  // is sent untrimmed.
  const ask = useMemo(
    () => (text.trim() === "" ? null : () => request("search.query", { text, workspaceId })),
    [text, workspaceId],
  );
  return useSearch(ask, DEBOUNCE_MS, report);
}
