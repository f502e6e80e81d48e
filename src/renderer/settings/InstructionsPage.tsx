// The files that the agent adds to every prompt in the project's folder, and the text of one of them.
import { useCallback, useState } from "react";
import type { InstructionFile, InstructionFilesView } from "../../shared/extensions";
import { useT } from "../i18n";
import { request } from "../request";
import { Badge, Button, Empty, SectionTitle } from "../ui";
import type { SettingsPageProps } from "./controls";
import { FootNote, Page, PickList, PickRow, TextBlock, useFieldFocus, usePageData } from "./controls";
import "./InstructionsPage.css";

/**
 * `as const` keeps the values as literal types, so `t` can check them as string keys. The kind
 * `context` has no entry, as `KindBadge` handles it before looking here.
 */
const PROMPT_KEYS = { system: "instructions.replaces", append: "instructions.appends" } as const;

export function InstructionsPage({ project, field }: SettingsPageProps) {
  const t = useT();
  const folder = project?.folder ?? null;
  // Without a folder this gives null and sends no request. `data` then stays null, and the page
  // shows the hint that there is no project instead of the files.
  const { data, error, fail } = usePageData(
    useCallback(async () => (folder === null ? null : request("settings.instructions", { folder })), [folder]),
  );
  useFieldFocus(field, data !== null);

  function open(path: string): void {
    request("settings.openFile", { folder, file: { kind: "instruction", path } }).catch(fail);
  }

  // This is false without a folder, which React renders as nothing.
  const where = folder !== null && (
    <span className="instructions-page-for mono small faint cut">{t("instructions.for", { folder })}</span>
  );
  return (
    <Page title={t("settings.instructions")} actions={where} lead={t("instructions.intro")} error={error}>
      {folder === null && <Empty>{t("instructions.noProject")}</Empty>}
      {data && <Files view={data} onOpen={open} />}
      <FootNote>{t("instructions.note")}</FootNote>
    </Page>
  );
}

/**
 * The left side lists the files in the order of the view, then the kinds that are missing. The
 * right side shows the text of one file. The pick is kept as a path, not as an object, so it still
 * finds its file when the view is read anew.
 */
function Files({ view: { files, missing }, onOpen }: { view: InstructionFilesView; onOpen: (path: string) => void }) {
  const t = useT();
  const [picked, setPicked] = useState<string | null>(null);
  // The picked file comes first, then the last context file, then the first file of any kind. For
  // system, context A, context B and no pick, B is shown. A picked path that has gone falls
  // through in the same way. With no files this is undefined, and the text section is left out.
  const shown =
    files.find(({ path }) => path === picked) ?? files.findLast(({ kind }) => kind === "context") ?? files[0];
  // `file === shown` can compare objects because `shown` comes out of the same array. The key on
  // `TextBlock` makes a new block for each path, so no state of one file's block passes to the
  // next.
  return (
    <div id="setting-instruction-files" className="instructions-page-files">
      <PickList label={t("instructions.order")}>
        <SectionTitle>{t("instructions.order")}</SectionTitle>
        {files.length === 0 && <p className="help instructions-page-missing">{t("instructions.none")}</p>}
        {files.map((file) => (
          <PickRow
            key={file.path}
            name={baseName(file.path)}
            detail={
              <span className="mono cut path">
                <bdi>{folderOf(file.path)}</bdi>
              </span>
            }
            end={<KindBadge file={file} />}
            current={file === shown}
            onPick={() => setPicked(file.path)}
          />
        ))}
        {missing.map((kind) => (
          <div key={kind} className="instructions-page-missing">
            <p className="faint">{t(`instructions.${kind}Missing`)}</p>
            <p className="help">{t(`instructions.${kind}Help`)}</p>
          </div>
        ))}
      </PickList>
      {shown && (
        <section
          className="instructions-page-text"
          aria-label={t("instructions.contents", { name: baseName(shown.path) })}
        >
          <header>
            <span className="gap mono small dim cut path">
              <bdi>{shown.path}</bdi>
            </span>
            <Button onClick={() => onOpen(shown.path)}>{t("settings.openInEditor")}</Button>
          </header>
          <TextBlock key={shown.path}>{shown.content}</TextBlock>
        </section>
      )}
    </div>
  );
}

function KindBadge({ file: { kind, level } }: { file: InstructionFile }) {
  const t = useT();
  // Returning here also narrows `kind` to the two keys of `PROMPT_KEYS`. `level` matters to
  // context files only.
  if (kind === "context") return <Badge>{t(`instructions.${level}`)}</Badge>;
  return <Badge tone="accent">{t(PROMPT_KEYS[kind])}</Badge>;
}

function baseName(path: string): string {
  // The greedy match runs to the last slash or backslash, so both path styles work, and the `s`
  // flag lets it cross a line break in a name. A path without a separator comes back whole.
  return path.replace(/^.*[/\\]/s, "");
}

function folderOf(path: string): string {
  // The extra 1 drops the separator too: "/home/a/AGENTS.md" has 17 characters and its name 9, so
  // 10 are cut and "/home/a" is left. A bare file name gives an empty string.
  return path.slice(0, -baseName(path).length - 1);
}
