// Where in its repository a new session runs: on a branch of the folder, in a worktree, or on a pull request.
import { FolderGit2, GitBranch, GitPullRequest } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { BRANCH_NAME, WORKTREE_NAME } from "../../../shared/branch-names";
import type { WorkspaceGit } from "../../../shared/changes";
import type { RequestParams } from "../../../shared/ipc";
import { lastSegment } from "../../../shared/last-segment";
import type { Translate } from "../../../shared/strings";
import { unreachable } from "../../../shared/unreachable";
import { useT } from "../../i18n";
import { Button, Field, Input, Item, markedForFocus, Popover, useAnchor, useMenuKeys } from "../../ui";
import "./LocationPicker.css";

/**
 * Taken from the `session.create` request, so a choice made here can go into that request
 * unchanged. A kind added there needs an entry in `ICONS` and a case in `locationLabel`.
 */
export type RunLocation = RequestParams<"session.create">["location"];

const ICONS = { local: GitBranch, "new-worktree": FolderGit2, worktree: FolderGit2, "pull-request": GitPullRequest };

/**
 * The steps that ask for typed text. The keys double as step names, and `as const` keeps the
 * string keys literal, so `Naming` can be derived from them. The pattern for a pull request asks
 * only for one character that is not a space, so "#123" and " 123 " both pass while "   " does
 * not.
 */
const NAMINGS = {
  branch: {
    label: "home.branchName",
    help: "home.branchHint",
    example: "feature-x",
    valid: BRANCH_NAME,
  },
  worktree: {
    label: "home.worktreeName",
    help: "home.worktreeHint",
    example: "feature-x",
    valid: WORKTREE_NAME,
  },
  "pull-request": { label: "home.pullRequest", help: "home.pullRequestHint", example: "#123", valid: /\S/ },
} as const;

type Naming = keyof typeof NAMINGS;
/**
 * Two steps show lists. The others are the keys of `NAMINGS`, so a new entry there becomes a step
 * that `Steps` sends to the form.
 */
type Step = "list" | "existing" | Naming;

interface StepsProps {
  readonly git: WorkspaceGit;
  readonly location: RunLocation;
  readonly onLocation: (location: RunLocation) => void;
  /** Changes the folder's branch at once, before any session starts. */
  readonly onBranch: (name: string, create: boolean) => void;
}

/**
 * Shows the current location on a button and mounts `Steps` only while the popover has an anchor.
 * Closing therefore throws away the step and the typed name, and the next opening starts at the
 * branch list. Both callbacks are wrapped so that any final choice closes the popover first and
 * then reaches the parent, while moving between steps leaves it open.
 */
export function LocationPicker({ disabled, onOpen, ...steps }: StepsProps & { disabled: boolean; onOpen: () => void }) {
  const t = useT();
  const menu = useAnchor("above");
  const Icon = ICONS[steps.location.kind];
  const label = locationLabel(steps, t);
  return (
    <>
      <Button
        variant="quiet"
        menu
        icon={<Icon />}
        aria-label={t("home.locationButton", { location: label })}
        aria-haspopup="dialog"
        aria-expanded={menu.anchor !== null}
        disabled={disabled}
        onClick={(event) => {
          menu.open(event);
          onOpen();
        }}
      >
        <span className="cut">{label}</span>
      </Button>
      {menu.anchor && (
        <Popover anchor={menu.anchor} label={t("home.location")} className="location-picker" onClose={menu.close}>
          <Steps
            {...steps}
            onLocation={(location) => {
              menu.close();
              steps.onLocation(location);
            }}
            onBranch={(name, create) => {
              menu.close();
              steps.onBranch(name, create);
            }}
          />
        </Popover>
      )}
    </>
  );
}

/**
 * Gives the button its text, and its accessible name through the same string. A new worktree shows
 * the name it will get, an existing one only the last part of its path, and a pull request the
 * reference as submitted.
 */
function locationLabel({ location, git }: StepsProps, t: Translate): string {
  switch (location.kind) {
    case "local":
      // Without a current branch the text is empty, which leaves only the icon visible on the
      // button.
      return git.branch ?? "";
    case "new-worktree":
      return t("home.newWorktreeNamed", { name: location.name });
    case "worktree":
      return t("home.worktreeAt", { name: lastSegment(location.path) });
    case "pull-request":
      return t("home.pullRequestRef", { ref: location.ref });
    default:
      return unreachable(location);
  }
}

/**
 * Holds which step is showing. The typed name lives here and not in `NameForm`, so it survives
 * going back: type "feature-x" for a branch, return to the list, choose a new worktree, and the
 * field already holds "feature-x".
 */
function Steps(props: StepsProps) {
  const [step, setStep] = useState<Step>("list");
  const [name, setName] = useState("");
  const back = () => setStep("list");
  // Both lists are the same component in the same place, so without the key React would keep the
  // instance when moving between them. The key forces a fresh mount, which runs the focus effect
  // in `Choices` again.
  if (step === "list" || step === "existing")
    return <Choices key={step} {...props} existing={step === "existing"} onStep={setStep} />;

  // A new branch goes through `onBranch` and is created at once, while the other two only describe
  // a location for the session to come. Only the pull request reference is trimmed, because its
  // pattern lets surrounding spaces through: " #123 " is passed on as "#123".
  function submit(): void {
    if (step === "branch") props.onBranch(name, true);
    else
      props.onLocation(
        step === "worktree" ? { kind: "new-worktree", name } : { kind: "pull-request", ref: name.trim() },
      );
  }
  return <NameForm naming={step} name={name} onName={setName} onBack={back} onSubmit={submit} />;
}

type ListProps = StepsProps & { readonly onStep: (step: Step) => void };

function Choices({ existing, ...list }: ListProps & { existing: boolean }) {
  const ref = useRef<HTMLDivElement>(null);
  useMenuKeys(ref);
  // The control that led to this step is gone.
  useEffect(() => {
    // Runs once per mount, which the key given by `Steps` turns into once per list shown. Both
    // lists mark their last-resort item as well as the preferred rows, so there is a target even
    // when no row qualifies.
    if (ref.current) markedForFocus(ref.current)?.focus();
  }, []);
  return <div ref={ref}>{existing ? <Worktrees {...list} /> : <Branches {...list} />}</div>;
}

function Branches({ git, location, onLocation, onBranch, onStep }: ListProps) {
  const t = useT();
  return (
    <>
      <div className="location-picker-rows">
        {git.branches.map((branch) => {
          // When the folder has no current branch, no row matches and "new branch" is the marked
          // item. Picking the current branch only selects the local location, whereas picking
          // another one switches the folder's branch without creating it. The focus mark must be
          // undefined and not false, since React writes a false `data-` attribute out as the text
          // "false".
          const current = branch === git.branch;
          // Git does not normally check out one branch in two worktrees, so a branch held by
          // another one is disabled. With the folder on "main" and a worktree on "feature-x", only
          // "feature-x" is blocked. The current branch is exempt, even if the worktree list names
          // it too.
          const taken = !current && git.worktrees.some((worktree) => worktree.branch === branch);
          return (
            <Item
              key={branch}
              icon={<GitBranch size={15} />}
              selected={current && location.kind === "local"}
              disabled={taken}
              detail={taken && t("home.inWorktree")}
              data-autofocus={current || undefined}
              onClick={() => (current ? onLocation({ kind: "local" }) : onBranch(branch, false))}
            >
              {branch}
            </Item>
          );
        })}
      </div>
      <hr />
      <Item data-autofocus onClick={() => onStep("branch")}>
        {t("home.newBranch")}
      </Item>
      <Item detail=".tolvan/worktrees/<name>" onClick={() => onStep("worktree")}>
        {t("home.newWorktree")}
      </Item>
      <Item onClick={() => onStep("existing")}>{t("home.existingWorktree")}</Item>
      <Item detail={t("home.pullRequestShort")} onClick={() => onStep("pull-request")}>
        {t("home.pullRequestItem")}
      </Item>
    </>
  );
}

/**
 * The path identifies a worktree: it is the row key, the value compared for the selected mark, and
 * all that a pick hands on. The branch is only a description and is left out when there is none.
 */
function Worktrees({ git, location, onLocation, onStep }: ListProps) {
  const t = useT();
  return (
    <>
      <fieldset className="location-picker-rows" aria-label={t("home.existingWorktree")}>
        {git.worktrees.length === 0 && <p className="location-picker-none help">{t("home.noWorktrees")}</p>}
        {git.worktrees.map(({ path, branch }) => (
          <Item
            key={path}
            selected={location.kind === "worktree" && location.path === path}
            description={branch && `⎇ ${branch}`}
            data-tip={path}
            data-autofocus
            onClick={() => onLocation({ kind: "worktree", path })}
          >
            <span className="location-picker-path mono small cut path">
              <bdi>{path}</bdi>
            </span>
          </Item>
        ))}
      </fieldset>
      <hr />
      <Item data-autofocus onClick={() => onStep("list")}>
        {t("common.back")}
      </Item>
    </>
  );
}

interface NameFormProps {
  readonly naming: Naming;
  readonly name: string;
  readonly onName: (name: string) => void;
  readonly onBack: () => void;
  readonly onSubmit: () => void;
}

/**
 * Keeps no state of its own. Validity is worked out from the untrimmed name on each render, and a
 * disabled submit button also stops Enter from submitting the form, so `onSubmit` relies on that
 * check and does not repeat it.
 */
function NameForm({ naming, name, onName, onBack, onSubmit }: NameFormProps) {
  const t = useT();
  const { label, help, example, valid } = NAMINGS[naming];
  return (
    <form
      className="location-picker-form"
      onSubmit={(event) => {
        // Without this the browser would carry out its own form submission and navigate the page
        // away.
        event.preventDefault();
        onSubmit();
      }}
    >
      <Field label={t(label)} help={t(help)}>
        <Input autoFocus placeholder={example} value={name} onValue={onName} />
      </Field>
      <footer>
        <Button onClick={onBack}>{t("common.back")}</Button>
        <Button type="submit" variant="strong" disabled={!valid.test(name)}>
          {t("common.ok")}
        </Button>
      </footer>
    </form>
  );
}
