/*
 * Draws the suggestions for what is being typed, files as plain rows first and commands under
 * their group titles after them. It keeps no state: the options and the active row come from the
 * completion, and each row gets its props from active.option by its place in the flat options
 * list. MessageBox handles the keys and points its text field at this list by id.
 */
import { Copy, CopyPlus, Download, FoldVertical, GitFork, Goal, Info, ListTodo, Pencil, Plus } from "lucide-react";
import type { ComponentProps, ReactNode } from "react";
import type { CompletionHit } from "../../../shared/files";
import { useT } from "../../i18n";
import { Badge, Item, ItemGroupTitle } from "../../ui";
import { aboutCommand, type CommandOption, GROUPS, optionName } from "../commands";
import type { Completion } from "./use-completion";
import "./CompletionList.css";

/**
 * A Map because command names are looked up in it: in a plain object, a command called
 * "constructor" would find an inherited member instead of no icon.
 */
const ICONS: ReadonlyMap<string, ReactNode> = new Map(
  Object.entries({
    compact: <FoldVertical />,
    fork: <GitFork />,
    clone: <CopyPlus />,
    copy: <Copy />,
    name: <Pencil />,
    export: <Download />,
    session: <Info />,
    new: <Plus />,
    plan: <ListTodo />,
    goal: <Goal />,
  }),
);

export function CompletionList({ completion: { options, active } }: { completion: Completion }) {
  const t = useT();
  if (options.length === 0) return null;
  // The index is fixed before the commands are split into groups. A command at place 3 that comes
  // first in its group still asks for active.option(3), so the highlight and the choice hit the
  // right one.
  const rows = options.map((option, index) => ({ option, index }));
  // GROUPS sets the order of the titles, and a command shows only if its group is listed there.
  // The flatMap filters and unwraps in one step; groups left empty are dropped below, so no title
  // stands alone.
  const groups = [...GROUPS].map(([group, title]) => ({
    title: t(title),
    members: rows.flatMap(({ option, index }) =>
      option.kind === "command" && option.group === group ? [{ command: option.option, index }] : [],
    ),
  }));
  return (
    <div
      className="completion-list"
      {...active.list}
      role="listbox"
      aria-label={t("composer.completion")}
      tabIndex={-1}
    >
      {rows.map(
        ({ option, index }) =>
          option.kind === "file" && <FileRow key={index} hit={option.hit} {...active.option(index)} />,
      )}
      {groups
        .filter(({ members }) => members.length > 0)
        .map(({ title, members }) => (
          <fieldset key={title} aria-label={title}>
            <ItemGroupTitle>{title}</ItemGroupTitle>
            {members.map(({ command, index }) => (
              <CommandRow key={index} option={command} {...active.option(index)} />
            ))}
          </fieldset>
        ))}
    </div>
  );
}

type RowProps = ComponentProps<typeof Item>;

function CommandRow({ option, ...row }: RowProps & { option: CommandOption }) {
  const t = useT();
  const name = optionName(option);
  // A session command carries source and hint on its inner command, the others have the hint on
  // the option itself. The null source gives both the same shape.
  const { source, hint } = option.kind === "session" ? option.command : { ...option, source: null };
  // Skills and prompts get a badge and never an icon, even where the name matches one: a skill
  // called "plan" shows the badge and an empty span.
  const written = source === "skill" || source === "prompt";
  const end = (
    <>
      {hint && <span className="completion-list-hint mono cut">{hint}</span>}
      {written && <Badge>{t(source === "skill" ? "composer.sourceSkill" : "composer.sourcePrompt")}</Badge>}
    </>
  );
  // The row's props are spread last, so what active.option hands over wins over the icon and end
  // set here.
  return (
    <Item icon={(!written && ICONS.get(name)) || <span />} end={end} {...row}>
      <b className="mono small">/{name}</b>
      <span className="completion-list-about">{aboutCommand(option, t)}</span>
    </Item>
  );
}

/**
 * Adds a note to folders only, since the path alone need not tell them from files.
 */
function FileRow({ hit, ...row }: RowProps & { hit: CompletionHit }) {
  const t = useT();
  return (
    <Item {...row}>
      <span className="mono small">{hit.path}</span>
      {hit.folder && <span className="completion-list-about">{t("composer.folder")}</span>}
    </Item>
  );
}
