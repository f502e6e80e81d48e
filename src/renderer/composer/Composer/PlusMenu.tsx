// The plus button: what can be added to a message or switched on.
import { FileText, Goal, ListTodo, Paperclip, Plus, Sparkles } from "lucide-react";
import { type ReactNode, useRef, useState } from "react";
import type { SlashCommand } from "../../../shared/session";
import type { Translate } from "../../../shared/strings";
import { useT } from "../../i18n";
import { isMac } from "../../keys";
import { IconButton, Menu, type MenuItemEntry, useAnchor } from "../../ui";
import type { CompletionSource } from "../commands";

const SUBMENUS = [
  ["skill", "composer.skills", Sparkles],
  ["prompt", "composer.prompts", FileText],
] as const;

type MenuKind = "main" | (typeof SUBMENUS)[number][0];

export interface PlusActions {
  readonly attach: () => void;
  readonly plan: { readonly planning: boolean; readonly toggle: () => void } | null;
  /** Without it, the goal is typed as a command. */
  readonly goal: (() => void) | undefined;
  /** Puts a command at the start of the box. */
  readonly insert: (name: string) => void;
}

interface PlusMenuProps {
  readonly source: CompletionSource | null | undefined;
  readonly disabled: boolean;
  readonly actions: PlusActions;
}

export function PlusMenu({ source, disabled, actions }: PlusMenuProps) {
  const t = useT();
  const button = useRef<HTMLButtonElement>(null);
  const menu = useAnchor("above");
  const [kind, setKind] = useState<MenuKind>("main");
  const [commands, setCommands] = useState<readonly SlashCommand[]>([]);

  function readCommands(): void {
    source?.commands().then(
      (options) => setCommands(options.flatMap((option) => (option.kind === "session" ? [option.command] : []))),
      (failure: unknown) => console.error("Listing the commands failed", failure),
    );
  }

  function open(next: MenuKind): void {
    setKind(next);
    if (button.current) menu.openAt(button.current);
  }

  return (
    <>
      <IconButton
        ref={button}
        label={t("composer.add")}
        icon={<Plus />}
        disabled={disabled}
        aria-haspopup="menu"
        aria-expanded={menu.anchor !== null}
        onClick={(event) => {
          setKind("main");
          menu.open(event);
          if (!menu.anchor) readCommands();
        }}
      />
      {menu.anchor && !disabled && (
        <Menu
          key={kind}
          anchor={menu.anchor}
          label={t("composer.add")}
          entries={plusEntries(kind, commands, { ...actions, open }, t)}
          onClose={menu.close}
        />
      )}
    </>
  );
}

function plusEntries(
  kind: MenuKind,
  commands: readonly SlashCommand[],
  { attach, plan, goal, insert, open }: PlusActions & { readonly open: (kind: MenuKind) => void },
  t: Translate,
): MenuItemEntry[] {
  const item = (label: string, onSelect: () => void, icon?: ReactNode): MenuItemEntry => ({
    kind: "item",
    label,
    icon,
    onSelect,
  });
  const from = (origin: SlashCommand["source"]) => commands.filter(({ source }) => source === origin);
  if (kind !== "main") return from(kind).map(({ name }) => item(name.replace(/^skill:/, ""), () => insert(name)));

  const entries: MenuItemEntry[] = [
    {
      ...item(t("composer.attachMenu"), attach, <Paperclip />),
      hint: t(isMac() ? "composer.attachKeyMac" : "composer.attachKey"),
    },
  ];
  if (plan) {
    const label = t(plan.planning ? "composer.leavePlan" : "composer.plan");
    entries.push({ ...item(label, plan.toggle, <ListTodo />), hint: t("composer.planKey") });
  }
  if (from("extension").some(({ name }) => name === "goal")) {
    entries.push(item(t("composer.goal"), goal ?? (() => insert("goal")), <Goal />));
  }
  for (const [source, label, Icon] of SUBMENUS) {
    const count = from(source).length;
    if (count > 0) entries.push({ ...item(t(label), () => open(source), <Icon />), detail: `${count} ▸` });
  }
  return entries;
}
