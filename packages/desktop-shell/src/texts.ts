/** The words of the dialogs and menus that the shell draws itself. "{name}" stands for a file's or folder's name. */
export const DEFAULT_TEXTS = {
  cancel: "Cancel",
  chooseFolderTitle: "Choose a folder",
  chooseFileTitle: "Choose a file",
  saveFileTitle: "Save as",
  choose: "Choose",
  save: "Save",
  create: "Create",
  replace: "Replace",
  replaceQuestion: "Replace “{name}”?",
  replaceDetail: "A file with this name is already in this folder. Its contents will be overwritten.",
  newFolder: "New folder",
  folderName: "Folder name",
  fileName: "Name",
  path: "Path",
  parentFolder: "Parent folder",
  places: "Places",
  contents: "Contents",
  home: "Home",
  documents: "Documents",
  downloads: "Downloads",
  computer: "Computer",
  showHidden: "Show hidden files",
  allFiles: "All files",
  fileType: "File type",
  emptyFolder: "Nothing to show in this folder",
  notFound: "“{name}” does not exist.",
  notAFolder: "“{name}” is not a folder.",
  notAllowed: "You do not have permission to use “{name}”.",
  alreadyExists: "“{name}” already exists.",
  menuBar: "Application menu",
  open: "Open",
};

/**
 * Without `as const` the values are typed as plain strings, so a translation fits, but it must
 * have every key: a key added above becomes required here too.
 */
export type ShellTexts = Readonly<typeof DEFAULT_TEXTS>;

/**
 * The name goes in through a function because a plain replacement string would have its `$`
 * patterns expanded: a folder called "a$&b" would come out as "a{name}b". Only the first "{name}"
 * is filled, and a text without one comes back unchanged.
 */
export function fillName(text: string, name: string): string {
  return text.replace("{name}", () => name);
}
