// The setup's step that picks the first folder to work in.
import { useEffect, useId, useState } from "react";
import { type FolderChoice, workspaceLook } from "../../shared/onboarding";
import { nameOfFolder, WORKSPACE_NAME_LIMIT } from "../../shared/workspace-look";
import { useT } from "../i18n";
import { isEnter } from "../keys";
import { WorkspaceIcon } from "../projects/WorkspaceIcon";
import { request } from "../request";
import { Badge, Beside, Button, Field, Input, Lines, Radio, useReport } from "../ui";
import { StepFrame, useWay } from "./StepFrame";
import "./WorkspaceStep.css";

/**
 * Nothing is created while the user chooses. The workspace is made when the step is passed, by
 * Continue or by Enter in the name field, and both run `create`.
 */
export function WorkspaceStep({ workspaceId }: { workspaceId: string | null }) {
  const t = useT();
  const report = useReport();
  const { pass } = useWay();
  const listed = useListedFolders(workspaceId);
  // Apart from the list, which may come after them.
  const [picked, setPicked] = useState<readonly FolderChoice[]>([]);
  // Undefined until the user selects a folder or types a name. Until then the choice follows the
  // list as it loads.
  const [selection, setSelection] = useState<{ readonly choice: FolderChoice; readonly name: string }>();

  // A folder appears once, since its path is the row's key and decides which radio is checked. The
  // picked entry wins: with /a and /b listed and /b picked, the result is the listed /a and then
  // the picked /b.
  const choices = [...listed.filter((one) => !picked.some(({ folder }) => folder === one.folder)), ...picked];
  // The user's own selection comes first, then the folder of the setup's workspace, then the first
  // in the list. With no choices at all it is undefined.
  const selected = selection?.choice ?? choices.find((choice) => choice.workspaceId === workspaceId) ?? choices[0];
  // An emptied field is "" and not undefined, so `??` keeps it empty instead of bringing the
  // folder's name back.
  const name = selection?.name ?? selected?.name ?? "";
  // An existing workspace needs no name here. For a new one, a name of nothing but spaces keeps
  // Continue disabled and Enter without effect.
  const ready = selected !== undefined && (selected.workspaceId !== null || name.trim() !== "");
  const select = (choice: FolderChoice) => setSelection({ choice, name: choice.name });

  // An answer of null leaves everything as it was. A folder picked twice is dropped from its
  // earlier place and added at the end. Failures are caught where the button calls this.
  async function pickFolder(): Promise<void> {
    const folder = await request("workspace.pickFolder", {});
    if (folder === null) return;
    const choice = { folder, name: nameOfFolder(folder), workspaceId: null, branch: null };
    setPicked([...picked.filter((earlier) => earlier.folder !== folder), choice]);
    select(choice);
  }

  // A folder that already is a workspace gives its id without a request; only the others are
  // created.
  async function create() {
    if (!selected) return null;
    // The name is trimmed, but the look is made from the name as typed, just as for the icon
    // beside the field, so the workspace gets the look that was shown.
    const wanted = { folder: selected.folder, name: name.trim(), ...workspaceLook(name) };
    return { workspaceId: selected.workspaceId ?? (await request("workspace.create", wanted)).id };
  }

  return (
    <StepFrame title={t("onboarding.workspaceTitle")} body={t("onboarding.workspaceBody")} ready={ready} work={create}>
      {selected && <Folders choices={choices} selected={selected.folder} onSelect={select} />}
      <Button variant={selected ? "plain" : "strong"} onClick={() => pickFolder().catch(report)}>
        {t(selected ? "onboarding.chooseFolder" : "onboarding.chooseFirstFolder")}
      </Button>
      {selected?.workspaceId === null && (
        <Field className="workspace-step-name" label={t("onboarding.workspaceName")} help={t("onboarding.looks")}>
          <Beside>
            <WorkspaceIcon workspace={workspaceLook(name)} />
            <Input
              maxLength={WORKSPACE_NAME_LIMIT}
              value={name}
              onValue={(typed) => setSelection({ choice: selected, name: typed })}
              onKeyDown={(event) => isEnter(event) && ready && pass(create)}
            />
          </Beside>
        </Field>
      )}
    </StepFrame>
  );
}

/**
 * The id is not sent. It is a dependency so that the folders are fetched again when the setup's
 * workspace changes. Until the answer comes, and after a failure, the earlier list stays.
 */
function useListedFolders(workspaceId: string | null): readonly FolderChoice[] {
  const report = useReport();
  const [listed, setListed] = useState<readonly FolderChoice[]>([]);
  useEffect(() => void request("onboarding.folders", {}).then(setListed, report), [workspaceId, report]);
  return listed;
}

interface FoldersProps {
  readonly choices: readonly FolderChoice[];
  /**
   * A folder's path, because a folder that is no workspace yet has no id to compare.
   */
  readonly selected: string;
  readonly onSelect: (choice: FolderChoice) => void;
}

function Folders({ choices, selected, onSelect }: FoldersProps) {
  const t = useT();
  // The radios need a common name to act as one group, and a generated one keeps them apart from
  // other groups in the window.
  const group = useId();
  return (
    <Lines className="workspace-step-folders" role="radiogroup" aria-label={t("onboarding.folders")}>
      {choices.map((choice) => (
        // biome-ignore lint/a11y/noLabelWithoutControl: `Radio` is an input
        <label key={choice.folder}>
          <Radio name={group} checked={choice.folder === selected} onValue={() => onSelect(choice)} />
          <b className="cut">{choice.name}</b>
          <span className="gap cut mono small faint">{choice.folder}</span>
          {choice.workspaceId !== null && <Badge>{t("onboarding.isWorkspace")}</Badge>}
          {choice.branch !== null && <Badge>git · {choice.branch}</Badge>}
        </label>
      ))}
    </Lines>
  );
}
