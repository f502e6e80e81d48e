// The side column of the settings view: the way back, the search, and the pages.
import { useEffect, useRef, useState } from "react";
import type { SettingsPage } from "../../shared/settings";
import { searchFields } from "../../shared/settings-search";
import type { StringKey } from "../../shared/strings";
import { useActions } from "../actions";
import { useT } from "../i18n";
import { Empty, Row, SearchInput, SectionTitle } from "../ui";
import "./SettingsNav.css";

/**
 * The order here is the order on the screen, and a page that stands in no group gets no row in the
 * list of pages. Each label also serves as the React key of its section, so no two groups may
 * share one.
 */
const GROUPS: readonly { readonly label: StringKey; readonly pages: readonly SettingsPage[] }[] = [
  { label: "settings.groupApp", pages: ["general", "appearance", "archived"] },
  { label: "settings.groupAgent", pages: ["models", "permissions", "trust", "subagents", "memory", "worktrees"] },
  { label: "settings.groupCustomize", pages: ["instructions", "hooks"] },
  { label: "settings.groupTolvan", pages: ["about", "report"] },
];

interface SettingsNavProps {
  readonly page: SettingsPage;
  /** The way back leads to the first-run setup. */
  readonly inSetup: boolean;
  readonly onBack: () => void;
}

/**
 * The query narrows two lists: single fields, whose rows navigate with a `field`, and whole pages,
 * whose rows go without one. Choosing a row does not clear the query, so the results stay for a
 * next choice.
 */
export function SettingsNav({ page: shown, inSetup, onBack }: SettingsNavProps) {
  const t = useT();
  const { navigate } = useActions();
  const [query, setQuery] = useState("");
  const search = useRef<HTMLInputElement>(null);
  // Runs on mount only, so a new `page` or a changed query does not pull the keyboard back to the
  // search.
  useEffect(() => {
    // What had the keyboard has gone with the view before, unless the page has taken it for a field.
    if (document.activeElement === document.body) search.current?.focus();
  }, []);
  // The key is put together from the page's name, so a new page needs a string under `settings.`
  // with exactly that name.
  const pageLabel = (page: SettingsPage) => t(`settings.${page}`);
  // Compares with the translated label, without regard to case or outer spaces. An empty query is
  // part of every label, so all pages are listed then.
  const listed = (page: SettingsPage) => pageLabel(page).toLowerCase().includes(query.trim().toLowerCase());
  // A field that this platform does not have is dropped, or its row would lead to a page without
  // it.
  const fields = searchFields(query, t).filter(({ absentOn }) => absentOn !== window.tolvan.platform);
  // Groups left without a page go too, so no title stands over nothing, and an empty array here
  // can mean "no match" below.
  const groups = GROUPS.map(({ label, pages }) => ({ label, pages: pages.filter(listed) })).filter(
    ({ pages }) => pages.length > 0,
  );
  return (
    <nav className="frame-side settings-nav" aria-label={t("settings.label")}>
      <div className="settings-nav-head">
        <Row onClick={onBack}>{t(inSetup ? "onboarding.back" : "settings.back")}</Row>
        <SearchInput ref={search} placeholder={t("settings.search")} value={query} onValue={setQuery} />
      </div>
      <div className="settings-nav-list scrolls">
        {fields.length > 0 && (
          <section>
            <SectionTitle>{t("settings.searchResults")}</SectionTitle>
            {fields.map(({ page, id, label }) => (
              <Row key={id} onClick={() => navigate({ kind: "settings", page, field: id })}>
                {t("settings.fieldIn", { field: t(label), page: pageLabel(page) })}
              </Row>
            ))}
          </section>
        )}
        {groups.map(({ label, pages }) => (
          <section key={label}>
            <SectionTitle>{t(label)}</SectionTitle>
            {pages.map((page) => (
              <Row key={page} current={page === shown} onClick={() => navigate({ kind: "settings", page })}>
                {pageLabel(page)}
              </Row>
            ))}
          </section>
        ))}
        {fields.length === 0 && groups.length === 0 && (
          <Empty className="settings-nav-none">{t("settings.noMatch")}</Empty>
        )}
      </div>
    </nav>
  );
}
