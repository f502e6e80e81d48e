// The plus button: what can be added to a message or switched on.
import { FileText, Goal, ListTodo, Paperclip, Plug, Plus, Sparkles } from "lucide-react";
import { type ReactNode, useRef, useState } from "react";
import { awaitsTools, type McpServerView, toolCount } from "../../../shared/extensions";
import type { SlashCommand } from "../../../shared/session";
import type { Translate } from "../../../shared/strings";
import { useT } from "../../i18n";
import { isMac } from "../../keys";
import { IconButton, Menu, type MenuEntry, type MenuItemEntry, useAnchor } from "../../ui";
import type { CompletionSource } from "../commands";
import type { McpSource } from "./controls";

/**
 * Shows one menu in four views: the main list, skills, prompts and MCP servers. A click on the
 * button returns to the main view and reads commands and servers into state, and the rows are
 * rebuilt from that state on each render, so they fill in as the answers arrive. A row that leads
 * to another view switches `kind` and opens the menu again at the button. The other rows end in a
 * callback of the host: an action from `PlusActions`, or `manage` of the MCP source.
 */
const SUBMENUS = [
  ["skill", "composer.skills", Sparkles],
  ["prompt", "composer.prompts", FileText],
] as const;

/**
 * The submenu kinds double as values of a command's `source`, so `plusEntries` can filter the
 * commands by the kind itself.
 */
type MenuKind = "main" | "mcp" | (typeof SUBMENUS)[number][0];

export interface PlusActions {
  readonly attach: () => void;
  /**
   * Null leaves the plan row out of the menu.
   */
  readonly plan: { readonly planning: boolean; readonly toggle: () => void } | null;
  /** Without it, the goal is typed as a command. */
  readonly goal: (() => void) | undefined;
  /** Puts a command at the start of the box. */
  readonly insert: (name: string) => void;
}

interface PlusMenuProps {
  readonly source: CompletionSource | null | undefined;
  readonly mcp: McpSource | undefined;
  readonly disabled: boolean;
  readonly actions: PlusActions;
}

export function PlusMenu({ source, mcp, disabled, actions }: PlusMenuProps) {
  const t = useT();
  const button = useRef<HTMLButtonElement>(null);
  const menu = useAnchor("above");
  const [kind, setKind] = useState<MenuKind>("main");
  // Both lists outlive a closed menu: the next opening shows the earlier rows until the new
  // answers replace them.
  const [commands, setCommands] = useState<readonly SlashCommand[]>([]);
  const [servers, setServers] = useState<readonly McpServerView[]>([]);

  // The two reads are independent, so a failure of one leaves the other list working. A failed
  // read is only logged and keeps what was listed before.
  function readLists(): void {
    mcp?.read().then(
      (view) => setServers(view.servers),
      (failure: unknown) => console.error("Listing the MCP servers failed", failure),
    );
    source?.commands().then(
      (options) => setCommands(options.flatMap((option) => (option.kind === "session" ? [option.command] : []))),
      (failure: unknown) => console.error("Listing the commands failed", failure),
    );
  }

  // A picked row passes no event to anchor at, so the menu opens at the button again. The kind is
  // also the menu's key, so each view mounts afresh instead of inheriting state from the last one.
  function open(next: MenuKind): void {
    setKind(next);
    if (button.current) menu.openAt(button.current);
  }

  function entries(): MenuEntry[] {
    if (kind === "mcp" && mcp) return mcpEntries(servers, mcp.manage, actions.insert, t);
    const listed = plusEntries(kind, commands, { ...actions, open }, t);
    if (kind !== "main" || !mcp) return listed;
    const count = servers.filter(awaitsTools).length;
    // Servers that wait for their tools take precedence over the total. With three servers, one of
    // them waiting, the row tells of 1; with none waiting it shows "3 ▸", and without servers the
    // arrow stands alone instead of a zero.
    const detail = count > 0 ? t("composer.mcpWaiting", { count }) : `${servers.length || ""} ▸`;
    return [...listed, { ...item(t("composer.mcp"), () => open("mcp"), <Plug />), detail }];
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
          // The kind may still be that of the submenu used last.
          setKind("main");
          menu.open(event);
          // `menu.anchor` is the value from before this click, so the lists are read only when the
          // click found the menu closed.
          if (!menu.anchor) readLists();
        }}
      />
      {menu.anchor && (
        <Menu key={kind} anchor={menu.anchor} label={t("composer.add")} entries={entries()} onClose={menu.close} />
      )}
    </>
  );
}

function item(label: string, onSelect: () => void, icon?: ReactNode): MenuItemEntry {
  return { kind: "item", label, icon, onSelect };
}

function plusEntries(
  kind: MenuKind,
  commands: readonly SlashCommand[],
  { attach, plan, goal, insert, open }: PlusActions & { readonly open: (kind: MenuKind) => void },
  t: Translate,
): MenuItemEntry[] {
  const from = (origin: SlashCommand["source"]) => commands.filter(({ source }) => source === origin);
  // Only the label loses the prefix: "skill:review" shows as "review", but the whole name is
  // inserted.
  if (kind === "skill" || kind === "prompt")
    return from(kind).map(({ name }) => item(name.replace(/^skill:/, ""), () => insert(name)));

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
  // The row depends on an extension that offers a command named "goal", even when the host passes
  // its own `goal` action.
  if (from("extension").some(({ name }) => name === "goal")) {
    entries.push(item(t("composer.goal"), goal ?? (() => insert("goal")), <Goal />));
  }
  for (const [source, label, Icon] of SUBMENUS) {
    // A group without commands gets no row, so its submenu is never offered empty.
    const count = from(source).length;
    if (count > 0) entries.push({ ...item(t(label), () => open(source), <Icon />), detail: `${count} ▸` });
  }
  return entries;
}

function mcpEntries(
  servers: readonly McpServerView[],
  manage: McpSource["manage"],
  insert: PlusActions["insert"],
  t: Translate,
): MenuEntry[] {
  function state({ enabled, session }: McpServerView): string {
    // Being disabled is tested first, whatever the session still says. An enabled server without a
    // session counts as having no tools.
    if (!enabled) return t("mcp.disabled");
    return session?.kind === "tools" ? toolCount(session.count, t) : t("mcp.noTools");
  }
  // These servers get a second row below the list, which puts the login command into the box;
  // their first row still opens the server's page.
  const signedOut = servers.filter(({ oauth, enabled, session }) => oauth && enabled && session?.kind !== "tools");
  return [
    ...servers.map((server) => ({ ...item(server.name, () => manage(server.name)), detail: state(server) })),
    ...signedOut.map(({ name }) => item(t("composer.mcpSignIn", { name }), () => insert(`mcp login ${name}`))),
    ...(servers.length > 0 ? [{ kind: "separator" } as const] : []),
    item(t("composer.mcpManage"), () => manage()),
  ];
}
