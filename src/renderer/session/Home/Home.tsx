// The new-session page: where the session will run, how, and its first message.
import { useCallback, useEffect, useMemo, useState } from "react";
import { flushSync } from "react-dom";
import { type ModelView, modelKey } from "../../../shared/models";
import type { WorkspaceView } from "../../../shared/workspaces";
import { useActions } from "../../actions";
import type { OutgoingMessage } from "../../composer/attachments";
import { Composer, FailureLine, type ModelControl } from "../../composer/Composer";
import { workspaceCompletion } from "../../composer/commands";
import { moveDraft } from "../../composer/drafts";
import { useT } from "../../i18n";
import { modelControlText, same } from "../../models/model-text";
import { request } from "../../request";
import { useModels } from "../../streams";
import { Button, Column, Dot, Note, useAction, useLoaded, useShown } from "../../ui";
import { LocationPicker, type RunLocation } from "./LocationPicker";
import { useApprovalChoice } from "./use-approval-choice";
import { WorkspacePicker } from "./WorkspacePicker";
import "./Home.css";

const LOCAL: RunLocation = { kind: "local" };

interface HomeProps {
  /** Those that are not archived. */
  readonly workspaces: readonly WorkspaceView[];
  readonly workspaceId: string | null;
  /** Loads the page of a session. */
  readonly prepareSession: () => Promise<void>;
  readonly onWorkspace: (id: string) => void;
}

/** The workspace that the page shows when it is asked for this one. */
export function homeWorkspace(workspaces: readonly WorkspaceView[], workspaceId: string | null) {
  return (
    workspaces.find(({ id }) => id === workspaceId) ?? workspaces.find(({ isDefault }) => !isDefault) ?? workspaces[0]
  );
}

export function Home({ workspaces, workspaceId, prepareSession, onWorkspace }: HomeProps) {
  const model = useModelChoice();
  useEffect(() => {
    requestIdleCallback(prepareSession);
  }, [prepareSession]);
  const workspace = homeWorkspace(workspaces, workspaceId);
  if (!workspace) return null;
  // What was chosen for one folder means nothing in another; only the model stays.
  const key = `${workspaceId} ${workspace.id} ${workspace.missing} ${workspace.folder}`;
  return (
    <Start
      key={key}
      workspace={workspace}
      workspaces={workspaces}
      model={model}
      prepareSession={prepareSession}
      onWorkspace={onWorkspace}
    />
  );
}

interface StartProps extends Omit<HomeProps, "workspaceId"> {
  readonly workspace: WorkspaceView;
  readonly model: ReturnType<typeof useModelChoice>;
}

function Start({ workspace, workspaces, model, prepareSession, onWorkspace }: StartProps) {
  const t = useT();
  const { startSession, navigate } = useActions();
  const { id: workspaceId, folder, missing } = workspace;
  const approval = useApprovalChoice(missing ? null : folder);
  const git = useLoaded(
    useCallback(async () => (missing ? null : request("workspace.git", { workspaceId })), [workspaceId, missing]),
  );
  const completion = useMemo(() => (missing ? null : workspaceCompletion(workspaceId)), [workspaceId, missing]);
  const [location, setLocation] = useState(LOCAL);
  const [starting, setStarting] = useState(false);
  const switching = useAction();
  const shown = useShown();
  const noModels = useModels()?.models.length === 0;

  function changeBranch(name: string, create: boolean): void {
    switching.run(async () => {
      if (create) await request("workspace.createBranch", { workspaceId, name });
      else await request("workspace.switchBranch", { workspaceId, branch: name });
      setLocation(LOCAL);
      git.reload();
    });
  }

  /** Without any model the task stays here, by the way to sign in. Only a session knows those that extensions bring. */
  async function requireModel(sessionId: string): Promise<void> {
    if (!noModels || (await request("models.list", { sessionId })).length > 0) return;
    // A worktree that was made for the session is there now, and the next try runs in it.
    if (location.kind === "new-worktree")
      setLocation({ kind: "worktree", path: (await request("session.details", { sessionId })).cwd });
    git.reload();
    throw new Error(t("home.signInFirst"));
  }

  async function start(message: OutgoingMessage): Promise<void> {
    setStarting(true);
    switching.clearError();
    try {
      const sessionId = await startSession(workspace, location, model.picked, approval.choice, message, requireModel);
      // What the user types next must find a box: this one until then, and that one in the same moment.
      await prepareSession();
      if (!shown.current) return;
      moveDraft(null, sessionId);
      flushSync(() => navigate({ kind: "session", sessionId }));
    } finally {
      setStarting(false);
    }
  }

  const where = (
    <>
      <WorkspacePicker workspaces={workspaces} shown={workspace} disabled={starting} onPick={onWorkspace} />
      {git.value?.branch && (
        <LocationPicker
          git={git.value}
          location={location}
          disabled={starting}
          onOpen={git.reload}
          onLocation={setLocation}
          onBranch={changeBranch}
        />
      )}
    </>
  );
  return (
    <div className="home">
      <Column className="home-head">
        <h1>{t("home.title")}</h1>
        {missing && <Note kind="warn">{t("home.folderMissing", { folder: workspace.remote?.path ?? folder })}</Note>}
        <NoModelNote />
      </Column>
      <Composer
        sessionId={null}
        disabled={missing || switching.busy}
        starting={starting}
        model={model.control}
        approval={approval.controls}
        where={where}
        completion={completion}
        placeholder={t("composer.placeholderNew")}
        onSend={start}
      />
      <FailureLine text={switching.error} />
    </div>
  );
}

/** A new user's first step. Sending stays possible: an extension may bring a provider that only its sessions know. */
function NoModelNote() {
  const t = useT();
  const { signIn } = useActions();
  if (useModels()?.models.length !== 0) return null;
  const way = (
    <Button variant="primary" onClick={() => signIn()}>
      {t("providers.signIn")}
    </Button>
  );
  return (
    <Note kind="asks" mark={<Dot tone="yours" />} actions={way}>
      <b>{t("models.noneTitle")}</b>
      {t("common.gap")}
      {t("home.signInFirst")}
    </Note>
  );
}

/** `picked` is null while the default model serves. */
function useModelChoice() {
  const t = useT();
  const { modelMenu } = useActions();
  const catalog = useModels();
  const [picked, pick] = useState<ModelView | null>(null);
  const current = picked ?? catalog?.models.find((model) => same(model, catalog.defaults.model)) ?? null;
  const control: ModelControl | null = catalog && {
    text: current
      ? modelControlText(current, catalog.defaults.modelThinking[modelKey(current)] ?? catalog.defaults.thinking, t)
      : t(catalog.models.length === 0 ? "home.noModel" : "home.defaultModel"),
    open: (anchor) => modelMenu(anchor, { kind: "new", current, pick }),
    id: current?.id ?? null,
    image: current?.image ?? true,
  };
  return { picked: picked && { provider: picked.provider, id: picked.id }, control };
}
