// What the file is, and everything that can be done with it.
import { AtSign, Diff, Ellipsis } from "lucide-react";
import { type MouseEvent, useState } from "react";
import type { EditorInfo, LineRange } from "../../../shared/files";
import type { OpenFile } from "../../../shared/session";
import type { StringKey } from "../../../shared/strings";
import { useT } from "../../i18n";
import { isMac, modChord } from "../../keys";
import { requestPane } from "../../pane-keyboard";
import { request } from "../../request";
import {
  anchorBelow,
  Badge,
  Button,
  IconButton,
  Menu,
  type MenuEntry,
  type MenuItemEntry,
  type PopoverAnchor,
  SplitButton,
  useCopied,
  useReport,
} from "../../ui";
import { PaneBar } from "../PaneBar";
import type { PaneHost } from "../panes";
import { mentionText } from "./marks";
import type { ViewedFile } from "./use-file";
import { isPreview, viewFacts } from "./view-facts";

interface ViewerBarProps {
  readonly sessionId: string;
  readonly target: OpenFile;
  readonly file: ViewedFile;
  /**
   * Goes into the mention, as a line or a range; null mentions the whole file.
   */
  readonly marked: LineRange | null;
  /**
   * True while the latest edit has not been dismissed, so this badge leaves together with the note
   * below the bar.
   */
  readonly edited: boolean;
  readonly host: PaneHost;
  /** Null in a remote workspace. */
  readonly onOpenInEditor: (() => void) | null;
}

/**
 * Shows the state that `useFile` reports and passes actions on; it keeps no file state of its own.
 * The save button is there while a draft exists and is disabled during a save or a conflict.
 */
export function ViewerBar(props: ViewerBarProps) {
  const report = useReport();
  const { sessionId, target, file, marked, edited, host } = props;
  const { path } = target;
  const { view } = file;
  const t = useT();
  const { copied, showCopied } = useCopied();
  // The word that the path was copied takes the place of the facts while `copied` holds. Before
  // the first read this is null, and for some views it is an empty string; in both cases the span
  // is left out.
  const facts = copied ? t("files.copied") : view && viewFacts(view, t);
  // A text without a hash has no version that a save could be checked against, hence its read-only
  // badge.
  return (
    <PaneBar className="file-viewer-bar">
      <code className="gap cut path" data-tip={path}>
        <bdi>{path}</bdi>
      </code>
      {facts && <span className="fig">{facts}</span>}
      {view?.kind === "text" && view.hash === null && <Badge>{t("files.readOnly")}</Badge>}
      {edited && <Badge tone="warn">{t("files.changed")}</Badge>}
      {target.comparison && (
        <Button
          variant="quiet"
          icon={<Diff />}
          aria-label={t("changes.comparison")}
          data-tip={t("changes.comparison")}
          onClick={() => requestPane("files.comparisonMode", { sessionId, path, mode: "comparison" }).catch(report)}
        >
          <span className="file-viewer-wide">{t("changes.comparison")}</span>
        </Button>
      )}
      {file.unsaved && (
        <Button
          variant="strong"
          disabled={!file.canSave}
          data-tip={t("files.saveHint", { key: modChord("S") })}
          onClick={file.save}
        >
          {t(file.saving ? "files.saving" : "common.save")}
        </Button>
      )}
      <Button
        variant="quiet"
        icon={<AtSign />}
        aria-label={t("files.mention")}
        data-tip={t("files.mentionHint")}
        onClick={() => host.mention(mentionText(path, marked))}
      >
        <span className="file-viewer-roomy">{t("files.mentionShort")}</span>
      </Button>
      <WaysToOpen {...props} onCopied={showCopied} />
    </PaneBar>
  );
}

/**
 * Its presence means that the menu is open. The editor is kept with the anchor because both are
 * settled before the menu shows; a null editor leaves just the entry that copies the path.
 */
interface OpenMenu {
  readonly anchor: PopoverAnchor;
  readonly editor: EditorInfo | null;
}

/**
 * Opening the editor directly needs no knowledge of it, so that button calls its handler at once.
 * The menu asks which editor there is each time it opens, so a changed setting shows without a
 * reload.
 */
function WaysToOpen({ onCopied, ...bar }: ViewerBarProps & { readonly onCopied: () => void }) {
  const { sessionId, target, file, onOpenInEditor } = bar;
  const t = useT();
  const report = useReport();
  const [menu, setMenu] = useState<OpenMenu | null>(null);
  const label = t("files.editorMenu");

  function openMenu(event: MouseEvent): void {
    // Must be taken before the request: `currentTarget` is set only while the event is being
    // handled, and would be null by the time of the answer.
    const anchor = anchorBelow(event.currentTarget, "end");
    // Without a local editor there is nothing to ask, and the menu opens at once. Otherwise it
    // waits for the answer, and a failed request is reported and opens no menu.
    if (!onOpenInEditor) setMenu({ anchor, editor: null });
    else request("files.editor", { sessionId }).then((editor) => setMenu({ anchor, editor }), report);
  }

  // Menu items expect a handler that returns nothing, so a failure of the request is caught and
  // reported here.
  function entry(key: StringKey, send: () => Promise<unknown>): MenuItemEntry {
    return { kind: "item", label: t(key), onSelect: () => send().catch(report) };
  }

  function entries(editor: EditorInfo | null): MenuEntry[] {
    const address = { sessionId, path: target.path };
    // `onCopied` follows the answer, so a failed copy is reported and does not claim success in
    // the bar.
    const copyPath = entry("files.copyPath", () => request("files.copyPath", address).then(onCopied));
    if (!editor || !onOpenInEditor) return [copyPath];
    const detail = t(editor.terminal ? "files.editorTerminal" : "files.editorDetail", { command: editor.command });
    // The empty path under the root "folder" stands for the session's folder itself.
    const openFolder = () => request("files.openInEditor", { sessionId, path: "", line: null, root: "folder" });
    // A terminal editor gets no entry for the folder, and a file that is no preview gets none for
    // the default application. For a text and a terminal editor that leaves open, the separator,
    // copy and reveal.
    return [
      { kind: "item", label: t("files.openInEditor"), detail, onSelect: onOpenInEditor },
      ...(editor.terminal ? [] : [entry("files.openFolderInEditor", openFolder)]),
      ...(isPreview(file.view) ? [entry("files.openDefault", () => request("files.openDefault", address))] : []),
      { kind: "separator" },
      copyPath,
      entry(isMac() ? "files.revealFinder" : "files.revealExplorer", () => request("files.reveal", address)),
    ];
  }

  return (
    <>
      {onOpenInEditor ? (
        <SplitButton>
          <Button aria-label={t("files.openInEditor")} onClick={onOpenInEditor}>
            <span className="file-viewer-wide">{t("files.openInEditor")}</span>
            <span className="file-viewer-narrow">{t("files.openShort")}</span>
          </Button>
          <Button menu aria-label={label} data-tip={label} onClick={openMenu} />
        </SplitButton>
      ) : (
        <IconButton label={label} icon={<Ellipsis />} aria-haspopup="menu" onClick={openMenu} />
      )}
      {menu && <Menu anchor={menu.anchor} label={label} entries={entries(menu.editor)} onClose={() => setMenu(null)} />}
    </>
  );
}
