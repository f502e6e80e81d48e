// The bar above the canvas, with the menus and dialogs that it opens.
import {
  Download,
  FolderInput,
  LayoutGrid,
  Maximize2,
  MessageSquarePlus,
  Minimize2,
  Moon,
  Presentation,
  Save,
  Scan,
  Sun,
  Undo2,
} from "lucide-react";
import { type ComponentProps, useState } from "react";
import type { DesignsState, DesignTheme } from "../../../shared/design";
import type { RequestParams } from "../../../shared/ipc";
import { useT } from "../../i18n";
import { request } from "../../request";
import { UndoDialog } from "../../transcript/UndoDialog";
import { Button, Dialog, IconButton, Menu, type MenuEntry, Segments, Spinner, useAnchor, useReport } from "../../ui";
import { PaneBar } from "../PaneBar";
import type { PanelCover } from "../panes";
import { boardName, boardParams, type PlacedBoard } from "./layout";
import type { Boards, Viewing } from "./use-canvas";

/**
 * Offers the actions on the designs and shows the state they depend on. Most buttons send a
 * request for the session and pass a failure to the common report; theme, commenting and notices
 * go up to the pane through callbacks, and zooming goes to the shared view. Export and save act on
 * the selected artboard and have menus of their own, with saving able to ask before it replaces a
 * file. No selection disables the tools that need an artboard.
 */
interface ToolbarProps {
  readonly sessionId: string;
  readonly designs: DesignsState;
  readonly running: boolean;
  readonly boards: Boards;
  readonly viewing: Viewing;
  readonly theme: DesignTheme;
  readonly commenting: boolean;
  readonly cover: PanelCover | null;
  readonly onTheme: (theme: DesignTheme) => void;
  readonly onComment: () => void;
  readonly onNotice: (text: string | null) => void;
}

export function Toolbar(props: ToolbarProps) {
  const { sessionId, designs, running, boards, viewing, theme, commenting, cover, onNotice } = props;
  const t = useT();
  const report = useReport();
  // The turn as it was when the button was pressed. The open dialog keeps to it even if another
  // turn becomes the one to undo.
  const [undoing, setUndoing] = useState<string | null>(null);
  const { selected } = boards;
  // The selected board is tried first, then the others in order. With a prototype selected,
  // presenting therefore starts at the first slide found, and without any slide the button is
  // disabled.
  const slide = [selected, ...boards.all].find((one) => one?.board.kind === "slide")?.board;
  // Never shown as zero: a zoom of 0.004 rounds to 0 and is shown as 1%.
  const percent = `${Math.max(1, Math.round(viewing.view.zoom * 100))}%`;
  // The agent may have named artboards that do not exist, and a design may have gone.
  const placed = boards.all.map(({ key }) => key).filter((key) => key in designs.places);

  function present(): void {
    // Narrows the type, so that the slide number can be read below.
    if (slide?.kind !== "slide") return;
    request("design.present", { sessionId, design: slide.design, slide: slide.slide, theme }).catch(report);
  }

  function importCanvas(): void {
    // A count of 0 says nothing. The failure handler stands beside the success handler, so a
    // failed import gives a report and no notice.
    request("design.import", { sessionId }).then((count) => {
      if (count > 0) onNotice(t(count === 1 ? "design.importedOne" : "design.imported", { count }));
    }, report);
  }

  function arrange(): void {
    // Sends null in place of a position for each placed artboard, so keys a and b give { a: null,
    // b: null }. Boards without a place of their own are left out, and with none placed the button
    // is disabled.
    request("design.place", { sessionId, places: Object.fromEntries(placed.map((key) => [key, null])) }).catch(report);
  }

  return (
    <PaneBar className="design-bar" role="toolbar" aria-label={t("design.toolbar")}>
      <Segments
        label={t("design.theme")}
        value={theme}
        options={[
          { value: "light", label: t("design.light"), icon: <Sun /> },
          { value: "dark", label: t("design.dark"), icon: <Moon /> },
        ]}
        onValue={props.onTheme}
      />
      <Tool
        label={t("design.comment")}
        icon={<MessageSquarePlus />}
        aria-pressed={commenting}
        disabled={!selected}
        onClick={props.onComment}
      />
      <Tool label={t("design.present")} icon={<Presentation />} disabled={!slide} onClick={present} />
      <ExportTool sessionId={sessionId} selected={selected} theme={theme} />
      <SaveTool sessionId={sessionId} selected={selected} onNotice={onNotice} />
      <IconButton label={t("design.import")} icon={<FolderInput />} onClick={importCanvas} />
      <IconButton
        label={t("design.undo")}
        icon={<Undo2 />}
        disabled={designs.undoTurn === null || running}
        onClick={() => setUndoing(designs.undoTurn)}
      />
      <span className="design-bar-end">
        <IconButton
          label={t("design.arrange")}
          icon={<LayoutGrid />}
          disabled={placed.length === 0}
          onClick={arrange}
        />
        <IconButton label={t("design.fitAll")} icon={<Scan />} disabled={!selected} onClick={viewing.fit} />
        <Button
          variant="quiet"
          className="design-zoom num"
          aria-label={`${percent} · ${t("design.actualSize")}`}
          data-tip={t("design.actualSize")}
          onClick={() => viewing.zoomTo(() => 1)}
        >
          {percent}
        </Button>
        {cover && (
          <IconButton
            label={t(cover.side ? "design.collapse" : "design.expand")}
            icon={cover.side ? <Minimize2 /> : <Maximize2 />}
            pressed={cover.side}
            onClick={() => cover.setSide(!cover.side)}
          />
        )}
      </span>
      {undoing !== null && <UndoDialog sessionId={sessionId} turnId={undoing} onClose={() => setUndoing(null)} />}
    </PaneBar>
  );
}

/** In a narrow pane only its icon shows. */
function Tool({ label, ...rest }: ComponentProps<typeof Button> & { label: string }) {
  // The name stays in the label and the tip, which still tell what the tool does when its text is
  // hidden. Props of the caller come last and win over those set here.
  return (
    <Button variant="quiet" aria-label={label} data-tip={label} {...rest}>
      <span className="design-tool-name">{label}</span>
    </Button>
  );
}

interface ToolProps extends Pick<ToolbarProps, "sessionId"> {
  readonly selected: PlacedBoard | undefined;
}

/**
 * Exports what is selected when the menu entry is chosen. The icon turns into a spinner for the
 * length of the request, and the outcome is only reported here if it fails.
 */
function ExportTool({ sessionId, selected, theme }: ToolProps & Pick<ToolbarProps, "theme">) {
  const t = useT();
  const report = useReport();
  const menu = useAnchor();
  const [exporting, setExporting] = useState(false);

  // Each entry holds on to the board it was built for, so its label and its request speak of the
  // same one. The theme goes along, so the export matches what the canvas shows.
  function entries(board: PlacedBoard): MenuEntry[] {
    const entry = (
      format: RequestParams<"design.export">["format"],
      label: string,
      description?: string,
    ): MenuEntry => ({
      kind: "item",
      label,
      description,
      async onSelect() {
        setExporting(true);
        // The catch turns a failure into a finished wait, so the line below runs and the spinner
        // stops either way.
        await request("design.export", { sessionId, ...boardParams(board), theme, format }).catch(report);
        setExporting(false);
      },
    });
    return [
      entry("pdf", t(board.design.kind === "deck" ? "design.exportPdfDeck" : "design.exportPdf")),
      entry("png", t("design.exportPng", { board: boardName(board, t) }), t("design.exportPngDetail")),
      entry("html", t("design.exportHtml")),
    ];
  }

  const label = t("design.export");
  return (
    <>
      <Tool menu label={label} icon={exporting ? <Spinner /> : <Download />} disabled={!selected} onClick={menu.open} />
      {menu.anchor && selected && (
        <Menu anchor={menu.anchor} label={label} entries={entries(selected)} onClose={menu.close} />
      )}
    </>
  );
}

type SaveTarget = RequestParams<"design.save">["target"];

/**
 * Saves in up to two rounds. The first does not replace anything; if the answer is that the path
 * is taken, the target is kept and a dialog asks. Agreeing sends the same target again with
 * replace set.
 */
function SaveTool({ sessionId, selected, onNotice }: ToolProps & Pick<ToolbarProps, "onNotice">) {
  const t = useT();
  const report = useReport();
  const menu = useAnchor();
  // Set only while the question is open. It holds the target for the second round and the path to
  // name in the dialog.
  const [existing, setExisting] = useState<{ readonly target: SaveTarget; readonly path: string } | null>(null);
  const [saving, setSaving] = useState(false);
  const cancel = () => setExisting(null);

  async function save(target: SaveTarget, replace = false): Promise<void> {
    // Closes the question, if this save is the answer to it, before the request goes out.
    setExisting(null);
    // The word of an earlier save would stand for this one, should it fail.
    onNotice(null);
    setSaving(true);
    // Any answer other than "saved" is taken to mean that the path exists already. A failure goes
    // to report, which leaves the promise resolved, so the spinner still ends.
    await request("design.save", { sessionId, target, replace }).then(
      ({ kind, path }) => (kind === "saved" ? onNotice(t("design.saved", { path })) : setExisting({ target, path })),
      report,
    );
    setSaving(false);
  }

  // The path here is only for reading. The request carries the design's name, and the path in the
  // notice or the dialog comes from the answer.
  const entries = (design: string): MenuEntry[] => [
    {
      kind: "item",
      label: t("design.saveDesign", { path: `design/${design}.html` }),
      // Leaves replace at false, so a menu entry by itself does not ask to overwrite a file.
      onSelect: () => save({ kind: "design", design }),
    },
    { kind: "item", label: t("design.saveCanvas"), onSelect: () => save({ kind: "canvas" }) },
  ];

  const label = t("design.save");
  return (
    <>
      <Tool menu label={label} icon={saving ? <Spinner /> : <Save />} disabled={!selected} onClick={menu.open} />
      {menu.anchor && selected && (
        <Menu anchor={menu.anchor} label={label} entries={entries(selected.design.name)} onClose={menu.close} />
      )}
      {existing && (
        <Dialog
          title={t("design.replaceTitle")}
          footer={
            <>
              <Button data-autofocus onClick={cancel}>
                {t("common.cancel")}
              </Button>
              <Button variant="danger" onClick={() => void save(existing.target, true)}>
                {t("design.replaceAction")}
              </Button>
            </>
          }
          onClose={cancel}
        >
          <p>{t("design.replace", { path: existing.path })}</p>
        </Dialog>
      )}
    </>
  );
}
