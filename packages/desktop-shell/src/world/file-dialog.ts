// The dialog that picks a folder or a file, or a name to save under.

import { TaskQueue } from "@tolvan-ai/base/portable";
import { fillName, type ShellTexts } from "../texts";
import type { FileDialogRequest, FileFailure, FolderEntry, Found, Listing } from "../world-messages";
import { messageBox, openDialog } from "./dialog";
import { button, element, icon } from "./elements";
import { FileList } from "./file-list";
import { isWriting, keepWordsFrom, layer, writingEnds } from "./layer";
import { fileSystem } from "./main-process";

const TITLES = { folder: "chooseFolderTitle", file: "chooseFileTitle", save: "saveFileTitle" } as const;

function field(className: string, label: string): HTMLInputElement {
  return element("input", { className, ariaLabel: label, spellcheck: false, autocomplete: "off" });
}

/** Shows the file dialog. Gives no path when it is cancelled. */
export async function fileDialog(request: FileDialogRequest, texts: ShellTexts, alone: boolean): Promise<string[]> {
  // Only a request that the user did not ask for waits, and only if they are writing at this
  // moment. `open` gets the same flag, to treat the focus with care.
  const unexpected = request.unasked && isWriting();
  if (unexpected) await writingEnds();
  // The folder is read before the dialog is built, so it opens filled. A failure is passed on too
  // and is shown inside the dialog.
  const first = await fileSystem.list(request.folder, "");
  return new Promise((resolve) => new FileDialog(request, texts, resolve).open(first, alone, unexpected));
}

/**
 * Clicks and keys become tasks in `act`. A task asks the main process about a path, and the answer
 * goes either to `show`, which changes the folder, or to `take`, which finishes, complains, asks
 * or moves on. `listing` is the folder that relative paths start from, and it changes only in
 * `show`, after a successful answer. `finish` is the single way out.
 */
class FileDialog {
  private listing: Listing;
  /** What the user does waits for the answer to what they did before. */
  private readonly tasks = new TaskQueue();
  private close: (() => void) | undefined;
  private readonly list: FileList;
  private readonly path: HTMLInputElement;
  private readonly name: HTMLInputElement;
  private readonly newName: HTMLInputElement;
  private readonly hidden = element("input", { type: "checkbox", onchange: () => this.fillList() });
  private readonly filter = element("select", { onchange: () => this.fillList() });
  private readonly up = button("", "quiet square", () => this.goUp());
  private readonly newFolderRow = element("div", { className: "row", hidden: true });
  private readonly places = element("nav");
  private readonly problem = element("p", { className: "problem", role: "alert", hidden: true });

  constructor(
    private readonly request: FileDialogRequest,
    private readonly texts: ShellTexts,
    private readonly done: (paths: string[]) => void,
  ) {
    this.listing = { kind: "listing", path: request.folder, parent: null, entries: [] };
    this.path = field("path", texts.path);
    this.name = field("name", texts.fileName);
    this.newName = Object.assign(field("", texts.folderName), { placeholder: texts.folderName });
    this.list = new FileList({
      label: texts.contents,
      emptyText: texts.emptyFolder,
      several: request.several,
      // When a folder is wanted, files are still listed for orientation but cannot be selected.
      canSelect: ({ folder }) => folder || request.mode !== "folder",
      // Selecting puts the folder's path back into the path field. A half-typed path is dropped,
      // so `typedPath` gives undefined and the selection decides. A selected file also lends its
      // name to the name field; a folder leaves that field alone.
      onSelect: (entry) => {
        this.path.value = this.listing.path;
        if (entry && !entry.folder) this.name.value = entry.name;
      },
      onOpen: (entry) => this.act(() => this.openEntry(entry)),
    });
  }

  open(first: Listing | FileFailure, alone: boolean, unexpected: boolean): void {
    const { request, texts } = this;
    const saving = request.mode === "save";
    this.close = openDialog({
      title: texts[TITLES[request.mode]],
      className: "files",
      alone,
      body: [
        this.drawPathRow(),
        this.drawNewFolderRow(),
        element("div", { className: "browser" }, this.drawPlaces(), this.list.box),
        ...(saving ? [element("label", { className: "row" }, texts.fileName, this.name)] : []),
        this.problem,
      ],
      footer: [
        this.drawOptions(),
        button(texts.cancel, "", () => this.finish([])),
        button(saving ? texts.save : texts.choose, "accept", () => this.act(() => this.accept())),
      ],
      // A handled key must not also act in the browser, for example by pressing a button or typing
      // a character.
      onKey: (event) => this.onKey(event) && event.preventDefault(),
    });
    // The requested folder is shown before the real answer. If `first` is a failure, `show` only
    // sets the message, and the path field still holds the requested path over an empty list.
    this.show(this.listing);
    this.show(first);
    this.name.value = request.name;
    // Selects the name without its ending, so that typing keeps the ending: in "report.final.pdf"
    // the first 12 characters are selected. The lookbehind wants a character before the dot, so
    // ".bashrc" is selected whole.
    this.name.setSelectionRange(0, request.name.replace(/(?<=.)\.[^.]*$/, "").length);
    const dialog = this.list.box.closest("dialog");
    // A dialog that came unexpectedly does not take the focus here, as the user's next keys may be
    // meant for what they were writing.
    if (dialog && unexpected) keepWordsFrom(dialog);
    else (saving ? this.name : this.list.box).focus();
  }

  private drawPathRow(): HTMLElement {
    const label = this.texts.parentFolder;
    Object.assign(this.up, { ariaLabel: label, title: label }).append(icon("up"));
    const create = button(this.texts.newFolder, "", () => this.askForFolderName(true));
    create.prepend(icon("newFolder"));
    return element("div", { className: "row" }, this.up, this.path, this.request.create && create);
  }

  private drawNewFolderRow(): HTMLElement {
    this.newFolderRow.append(
      element("span", { className: "mark" }, icon("newFolder")),
      this.newName,
      button(this.texts.create, "", () => this.act(() => this.makeFolder())),
    );
    return this.newFolderRow;
  }

  private drawPlaces(): HTMLElement {
    this.places.ariaLabel = this.texts.places;
    for (const { kind, name, path } of this.request.places) {
      const onclick = () => this.act(() => this.go(path));
      this.places.append(
        element("button", { value: path, ariaLabel: name, onclick }, icon(kind), element("span", {}, name)),
      );
    }
    return this.places;
  }

  private drawOptions(): HTMLElement {
    const { filter, hidden } = this.request;
    this.hidden.checked = hidden;
    this.filter.ariaLabel = this.texts.fileType;
    // The order matters: `fillList` applies the filter only at index 0. Without a filter the
    // select is left out of the dialog and stays at index 0, where there are no endings to test
    // and everything fits.
    this.filter.append(new Option(filter?.name), new Option(this.texts.allFiles));
    const showHidden = element("label", {}, this.hidden, this.texts.showHidden);
    return element("div", { className: "options" }, showHidden, filter && this.filter);
  }

  /** False for a key that is left to the control that has the focus. */
  private onKey(event: KeyboardEvent): boolean {
    const { key } = event;
    const focused = layer().activeElement;
    const command = event.ctrlKey || event.metaKey;
    const inList = focused === this.list.box;
    // Escape undoes one step at a time: it closes the new folder row if that is open, and cancels
    // the dialog only otherwise.
    if (key === "Escape" && this.newFolderRow.hidden) this.finish([]);
    else if (key === "Escape") this.askForFolderName(false);
    else if (key === "Enter" && command) this.act(() => this.accept());
    else if (key === "Enter" && (inList || focused instanceof HTMLInputElement)) this.act(() => this.enter(focused));
    else if ((key === "ArrowUp" && event.altKey) || (key === "Backspace" && inList)) this.goUp();
    else if (key === "l" && command) this.editPath();
    else if (inList && (key === "/" || key === "~")) this.editPath(key);
    else return inList && !command && this.list.onKey(event);
    return true;
  }

  /**
   * `close` is checked when the task's turn comes, not when it is queued. A second Enter that
   * waited while the first one finished the dialog therefore does nothing.
   */
  private act(work: () => Promise<void>): void {
    void this.tasks.run(async () => this.close && work());
  }

  private editPath(beginning?: string): void {
    this.path.focus();
    if (beginning) this.path.value = beginning;
    else this.path.select();
  }

  private askForFolderName(asking: boolean): void {
    this.newFolderRow.hidden = !asking;
    this.newName.value = "";
    (asking ? this.newName : this.list.box).focus();
  }

  private async makeFolder(): Promise<void> {
    const name = this.newName.value.trim();
    // The row closes only after success. On a failure the typed name stays, to be corrected
    // beneath the message from `show`.
    if (name && this.show(await fileSystem.makeFolder(this.listing.path, name))) this.askForFolderName(false);
  }

  /**
   * What Enter means depends on the focus. In the new name field it makes the folder; in the list
   * with exactly one entry selected it opens that entry; in an edited path field it follows the
   * path. Everything else is the same as pressing the accept button.
   */
  private async enter(focused: Element | null): Promise<void> {
    if (focused === this.newName) return this.makeFolder();
    const [first, second] = this.list.selected();
    if (focused === this.list.box && first && !second) return this.openEntry(first);
    const typed = this.typedPath();
    if (focused !== this.path || typed === undefined) return this.accept();
    const found = await fileSystem.find(this.listing.path, typed);
    // A typed folder is entered, even when a folder is wanted. The accept button would choose it
    // instead.
    return found.kind === "folder" ? this.go(found.path) : this.take(found);
  }

  /**
   * Undefined means that the field still shows the open folder, so the list or the name field
   * decides.
   */
  private typedPath(): string | undefined {
    return this.path.value === this.listing.path ? undefined : this.path.value;
  }

  private async openEntry({ name, folder }: FolderEntry): Promise<void> {
    // With "./", an entry that is named "~" is not taken for the home folder.
    return folder ? this.go(`./${name}`) : this.take(await fileSystem.find(this.listing.path, `./${name}`));
  }

  private async accept(): Promise<void> {
    const { mode } = this.request;
    const typed = this.typedPath();
    if (mode === "save") {
      // An edited path is taken as the folder to save in and is opened first, because the name
      // below is looked up from `listing.path`. If it cannot be listed, the message stays and
      // nothing is saved.
      if (typed !== undefined && !this.show(await fileSystem.list(this.listing.path, typed))) return;
      if (this.name.value.trim() === "") return this.name.focus();
      return this.take(await fileSystem.find(this.listing.path, this.name.value));
    }
    const selected = this.list.selected();
    const files = selected.filter(({ folder }) => !folder);
    // Files win over folders selected along with them. A typed path wins over both.
    if (typed === undefined && files.length > 0) return this.takeFiles(files);
    // With "src" selected this asks for "./src"; with nothing selected it asks for "./", the open
    // folder itself, which is how a folder is chosen from inside.
    return this.take(await fileSystem.find(this.listing.path, typed ?? `./${selected[0]?.name ?? ""}`));
  }

  private async takeFiles(files: readonly FolderEntry[]): Promise<void> {
    const found = await Promise.all(files.map(({ name }) => fileSystem.find(this.listing.path, `./${name}`)));
    // All or nothing: a single entry that is no longer a file goes to `take`, which reports it or
    // handles it as what it is now, and no paths are given.
    const other = found.find(({ kind }) => kind !== "file");
    return other ? this.take(other) : this.finish(found.flatMap((one) => (one.kind === "file" ? one.path : [])));
  }

  private async take(found: Found | FileFailure): Promise<void> {
    const { mode } = this.request;
    if (found.kind === "failed") return this.complain(found.message);
    // A free path is a success only when saving; otherwise it means that nothing is there.
    if (found.kind === mode || (found.kind === "free" && mode === "save")) return this.finish([found.path]);
    if (found.kind === "free") return this.complain(fillName(this.texts.notFound, found.path));
    if (mode === "folder") return this.complain(fillName(this.texts.notAFolder, found.path));
    // A file gets this far only when saving: the file mode has finished above, and the folder mode
    // has complained.
    if (found.kind === "file") return this.askToReplace(found);
    // What is left is a folder where a file was meant, such as "docs" typed as the name to save
    // under. The dialog goes into it and puts the suggested name back.
    this.name.value = this.request.name;
    return this.go(found.path);
  }

  private async askToReplace({ name, path }: Found): Promise<void> {
    const { replaceQuestion, replaceDetail: detail, cancel, replace } = this.texts;
    const question = { message: fillName(replaceQuestion, name), detail, buttons: [cancel, replace], cancel: 0 };
    // The indexes follow `buttons`: 0 is cancel, which Escape gives too, and 1 is replace. On 0
    // the file dialog stays open for another name.
    if ((await messageBox(question, false, "replacing")) === 1) this.finish([path]);
  }

  private goUp(): void {
    this.act(() => this.go(".."));
  }

  private async go(typed: string): Promise<void> {
    this.show(await fileSystem.list(this.listing.path, typed));
  }

  /**
   * Returns whether the folder was shown. A failure leaves the folder, path and list as they were;
   * a success clears the previous message, since the text passed is then empty.
   */
  private show(answer: Listing | FileFailure): boolean {
    this.complain(answer.kind === "failed" ? answer.message : "");
    if (answer.kind === "failed") return false;
    this.listing = answer;
    this.path.value = answer.path;
    this.up.disabled = answer.parent === null;
    for (const place of this.places.querySelectorAll("button"))
      place.ariaCurrent = place.value === answer.path ? "true" : null;
    this.fillList();
    return true;
  }

  private fillList(): void {
    const endings = this.filter.selectedIndex === 0 ? this.request.filter?.extensions : undefined;
    // The dot is part of the test: "png" fits "A.PNG" but not "apng". Without endings the result
    // is undefined, which counts as a fit.
    const fits = (name: string) =>
      endings?.some((ending) => name.toLowerCase().endsWith(`.${ending.toLowerCase()}`)) ?? true;
    const shows = ({ name, folder }: FolderEntry) =>
      (this.hidden.checked || !name.startsWith(".")) && (folder || fits(name));
    this.list.show(this.listing.entries.filter(shows));
  }

  private complain(message: string): void {
    Object.assign(this.problem, { textContent: message, hidden: message === "" });
  }

  private finish(paths: string[]): void {
    this.close?.();
    // Clearing `close` is what makes `act` drop the tasks that are still waiting.
    this.close = undefined;
    this.done(paths);
  }
}
