// The menu of a right click in a site.
import type { ShellTexts } from "../texts";
import type { MenuItem } from "../types";
import type { EditCommand } from "../world-messages";
import type { TabNotice } from "./messages";
import type { ViewPage } from "./page";

interface MenuActions {
  readonly page: Pick<ViewPage, "canGoBack" | "canGoForward" | "steerForUser">;
  edit(command: EditCommand): void;
  openLink(address: string): void;
  copyText(text: string): void;
}

/**
 * The first match decides: an editable field, then a link, then a selection, then the page itself.
 * A link inside an editable field thus gets the editing entries and none for the link.
 */
export function contextMenu(
  { link, editable, selection }: Extract<TabNotice, { kind: "menu" }>,
  { page, edit, openLink, copyText }: MenuActions,
  texts: ShellTexts,
): MenuItem[] {
  const editing = (command: Exclude<EditCommand, "undo" | "redo">, key: string, enabled = true): MenuItem => ({
    label: texts[command],
    accelerator: `CmdOrCtrl+${key}`,
    enabled,
    click: () => edit(command),
  });
  // Shared by three menus. It can be disabled in an editable field alone, as the other two leave
  // it out or are not chosen without a selection.
  const copy = editing("copy", "C", selection);
  if (editable) return [editing("cut", "X", selection), copy, editing("paste", "V"), editing("selectAll", "A")];
  // A link such as "mailto:someone" shows the open entry disabled, but its address can still be
  // copied.
  if (link)
    return [
      { label: texts.openLink, enabled: /^https?:/.test(link), click: () => openLink(link) },
      { label: texts.copyLink, click: () => copyText(link) },
      ...(selection ? [{ separator: true } as const, copy] : []),
    ];
  if (selection) return [copy, editing("selectAll", "A")];
  // The states of back and forward are read once, when the menu is built.
  return [
    { label: texts.back, accelerator: "Alt+Left", enabled: page.canGoBack(), click: () => page.steerForUser("back") },
    {
      label: texts.forward,
      accelerator: "Alt+Right",
      enabled: page.canGoForward(),
      click: () => page.steerForUser("forward"),
    },
    { label: texts.reload, accelerator: "CmdOrCtrl+R", click: () => page.steerForUser("reload") },
  ];
}
