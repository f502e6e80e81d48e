// What is done with designs outside the agent's tools: serving, drawing, presenting, exporting and importing them.
// It owns none: they are the sessions'.
import { UserError, writeFileAtomic } from "@tolvan-ai/base";
import type { AppWindow, SchemeResponse } from "desktop-shell";
import {
  type ArtboardPlace,
  type ArtboardPlaces,
  artboardKey,
  artboardsOf,
  type Design,
  VIEWPORTS,
} from "../../shared/design";
import type { RequestAnswer, RequestParams } from "../../shared/ipc";
import {
  CANVAS_FOLDER,
  type Canvas,
  canvasFiles,
  designName,
  folderReader,
  htmlExport,
  PROJECT_DESIGN_FOLDER,
  readCanvas,
  withFreeNames,
} from "./design-export";
import type { DesignFolder } from "./design-folder";
import { designFileResponse, designPage, designPageResponse, designTarget } from "./design-pages";
import type { DesignRenderer, Subject } from "./design-render";
import type { Presentation } from "./design-windows";
import { boardOf, type DesignStore, MAX_DESIGNS, summarize, TITLE_LIMIT } from "./designs";
import { NOT_FOUND } from "./sandboxed-page";
import { Snapshots } from "./snapshots";
import { visualAsDesign } from "./visuals";

/**
 * Answers the addresses of design pages, draws snapshots and exports, opens the presenting window,
 * and moves designs between a session's canvas and folders. The methods look up the canvas by
 * session id when they are called and hand changes back to it, so the class itself keeps just its
 * snapshots and the last presentation. Drawings start from a subject that ties an artboard to the
 * hash of its design's HTML. Designs that come in from a folder or a visual pass through one
 * private method, which checks the limit before it puts them.
 */
const EXPORT_SCALE = 2;

/** The designs of one open session. */
interface SessionCanvas {
  /**
   * Stands for the session in the addresses of its pages; the options' designSession finds the
   * session by it.
   */
  readonly token: string;
  readonly store: DesignStore;
  readonly folder: DesignFolder;
  require(name: string): Design;
  /**
   * The note is addressed to the model, as importNote words it.
   */
  put(designs: readonly Design[], places: ArtboardPlaces, note: string): void;
  placeArtboards(places: Readonly<Record<string, ArtboardPlace | null>>): void;
}

interface DesignServiceOptions {
  readonly renderer: Pick<DesignRenderer, "png" | "pdf">;
  /** Fails for a session that is not open. */
  canvasOf(sessionId: string): SessionCanvas;
  /**
   * Gives undefined for an unknown token instead of failing, so that an old address can be
   * answered as not found.
   */
  designSession(token: string): { readonly designs: DesignStore; readonly folder: DesignFolder } | undefined;
  visual(sessionId: string, itemId: string): { readonly title: string; readonly html: string } | undefined;
  openPresentWindow(presentation: Presentation): AppWindow;
  /**
   * Null when no file was chosen, which ends the export without writing.
   */
  saveFile(window: AppWindow, name: string): Promise<string | null>;
  pickFolder(window: AppWindow): Promise<string | null>;
}

export class DesignService {
  private readonly snapshots: Snapshots;
  private presenting: { readonly sessionId: string; readonly window: AppWindow } | undefined;

  constructor(private readonly options: DesignServiceOptions) {
    this.snapshots = new Snapshots(options.renderer);
  }

  async respond(address: string): Promise<SchemeResponse> {
    const target = designTarget(address);
    const session = target && this.options.designSession(target.token);
    // An address that cannot be read and a token without a session get the same answer.
    if (!target || !session) return NOT_FOUND;
    // A failed read becomes undefined and is left to designFileResponse, so a missing file does
    // not reject the request.
    if (target.kind === "file")
      return designFileResponse(await session.folder.read(target.path).catch(() => undefined), target.path);
    const { token, view, theme } = target;
    const design = session.designs.get(view.design);
    return designPageResponse(design && designPage(design.html, token, view, theme), token);
  }

  place({ sessionId, places }: RequestParams<"design.place">): void {
    const canvas = this.options.canvasOf(sessionId);
    // Only artboards that exist now can be placed. With a deck a of one slide, a/slide-1 is kept
    // and a/slide-2 is dropped without an error, as the design may have changed since the user
    // moved it.
    const keys = new Set(canvas.store.current().designs.map(summarize).flatMap(artboardsOf).map(artboardKey));
    // A null place is passed on as null. Others are rounded to whole pixels and marked as the
    // user's.
    const changes = Object.entries(places)
      .filter(([key]) => keys.has(key))
      .map(([key, at]) => [key, at && { x: Math.round(at.x), y: Math.round(at.y), user: true }]);
    if (changes.length > 0) canvas.placeArtboards(Object.fromEntries(changes));
  }

  snapshot(params: RequestParams<"design.snapshot">, window: AppWindow): Promise<string> {
    const subject = this.subjectOf(params);
    // The function tells whether the drawing is still wanted. It looks the design up again by
    // token, so a closed window, a closed session, a removed design or changed HTML all make it
    // false.
    return this.snapshots.get(subject, () => {
      const design = this.options.designSession(subject.token)?.designs.get(params.design);
      return !window.isDestroyed() && design !== undefined && summarize(design).hash === subject.hash;
    });
  }

  present({ sessionId, design: name, slide, theme }: RequestParams<"design.present">): void {
    const canvas = this.options.canvasOf(sessionId);
    const design = canvas.require(name);
    if (design.kind !== "deck") throw new Error(`${name} is not a deck.`);
    // The old window goes only after the new design was found to be a deck, so a refused request
    // leaves the running presentation alone.
    this.presenting?.window.destroy();
    const window = this.options.openPresentWindow({ token: canvas.token, design, slide, theme });
    this.presenting = { sessionId, window };
  }

  /** For a session that has closed or moved: its addresses are answered no longer. */
  closePresent(sessionId: string): void {
    if (this.presenting?.sessionId === sessionId) this.presenting.window.destroy();
  }

  async export(params: RequestParams<"design.export">, window: AppWindow): Promise<void> {
    const { renderer, canvasOf, saveFile } = this.options;
    const { sessionId, design: name, format, theme } = params;
    // Found before the dialog opens, so that a missing design or artboard fails before the user is
    // asked for a file.
    const subject = this.subjectOf(params);
    // A PNG shows one artboard and is named after it: a/slide-1 becomes a-slide-1.png, without a
    // slash in the file name. The other formats take the design's name.
    const stem = format === "png" ? artboardKey(subject.board).replace("/", "-") : name;
    const file = await saveFile(window, `${stem}.${format}`);
    if (file === null) return;
    // The dialog may have stood open for long.
    const canvas = canvasOf(sessionId);
    // Looked up again, so the export fails if the session was closed or the design removed in the
    // meantime.
    const design = canvas.require(name);
    // Functions, so that only the chosen format is made.
    const makers = {
      html: () => htmlExport(design, canvas.folder, theme),
      png: () => renderer.png(subject, EXPORT_SCALE),
      pdf: () => renderer.pdf(subject, design.title),
    };
    await writeFileAtomic(file, await makers[format](), { shared: true });
  }

  async save({ sessionId, target, replace }: RequestParams<"design.save">): Promise<RequestAnswer<"design.save">> {
    const canvas = this.options.canvasOf(sessionId);
    const { folder } = canvas;
    const design = target.kind === "design" ? canvas.require(target.design) : undefined;
    const path = `${PROJECT_DESIGN_FOLDER}/${design ? `${design.name}.html` : CANVAS_FOLDER}`;
    // Nothing is written in this case. The caller can ask the user and call again with replace.
    if (!replace && (await folder.exists(path))) return { kind: "exists", path };
    if (design) await folder.write(path, await htmlExport(design, folder, "light"));
    else await writeCanvas(canvas.store.current(), folder, path);
    return { kind: "saved", path };
  }

  /** Gives the number of designs put on the canvas. */
  async import(sessionId: string, window: AppWindow): Promise<number> {
    const folder = await this.options.pickFolder(window);
    if (folder === null) return 0;
    // The whole folder is read and checked before the canvas is touched, so one bad file means
    // that no design is imported.
    const found = await readCanvas(folderReader(folder));
    if (found.designs.length === 0) throw new UserError({ key: "failure.noDesigns" });
    const canvas = this.options.canvasOf(sessionId);
    // Designs whose names are taken get new ones, and their places move to the new keys with them.
    this.put(canvas, withFreeNames(found, namesOn(canvas)));
    return found.designs.length;
  }

  /** Gives the new design's name. */
  putVisual(sessionId: string, itemId: string): string {
    const canvas = this.options.canvasOf(sessionId);
    const visual = this.options.visual(sessionId, itemId);
    if (!visual) throw new Error("The visual is gone.");
    const name = designName(visual.title, new Set(namesOn(canvas)));
    // A card takes any title, but the replay skips a design whose title is empty or too long.
    const title = visual.title.slice(0, TITLE_LIMIT) || name;
    const design = { name, title, kind: "prototype", html: visualAsDesign(visual.html), viewports: VIEWPORTS } as const;
    this.put(canvas, { designs: [design], places: {} });
    return name;
  }

  private put(canvas: SessionCanvas, { designs, places }: Canvas): void {
    // Both callers have already made the names free, so each design counts as an addition: 50
    // there and 1 new give 51, which is refused. The check comes before the put, so either all are
    // put or none.
    const count = namesOn(canvas).length + designs.length;
    if (count > MAX_DESIGNS) throw new UserError({ key: "design.limit", values: { limit: MAX_DESIGNS, count } });
    canvas.put(designs, places, importNote(designs.map(({ name }) => name)));
  }

  /**
   * Fails for a session that is not open, an unknown design or an artboard that the design lacks.
   * The hash pins the version that was asked for.
   */
  private subjectOf({ sessionId, design: name, board, theme }: RequestParams<"design.snapshot">): Subject {
    const canvas = this.options.canvasOf(sessionId);
    const design = canvas.require(name);
    return { token: canvas.token, board: boardOf(design, board), theme, hash: summarize(design).hash };
  }
}

async function writeCanvas(canvas: Canvas, folder: DesignFolder, path: string): Promise<void> {
  const write = ([name, text]: readonly [string, string]) => folder.write(`${path}/${name}`, text);
  // Relies on canvasFiles giving the manifest first and the designs' files after it. Without any
  // design there is no first file, and the error comes before anything is written.
  const [manifest, first, ...others] = canvasFiles(canvas);
  if (!manifest || !first) throw new UserError({ key: "failure.noDesigns" });
  // The first alone, which makes the folder. The others together, since on a server each takes many round trips. The
  // manifest last, so that it names no file that is missing.
  await write(first);
  // If one of these fails, the manifest is not written either.
  await Promise.all(others.map(write));
  await write(manifest);
}

function namesOn({ store }: SessionCanvas): string[] {
  return store.current().designs.map(({ name }) => name);
}

function importNote(names: readonly string[]): string {
  return `The user put these designs on the Design canvas: ${names.join(", ")}. Read them with design_read before changing them.`;
}
