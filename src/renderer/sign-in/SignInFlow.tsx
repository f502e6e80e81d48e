// One running sign-in: a dialog for the step that the main process publishes.
import { type ReactNode, useEffect, useEffectEvent, useRef, useState } from "react";
import type { FlowStep, FlowStepOf, SignInField, SignInNote, SignInState } from "../../shared/sign-in";
import { inWords } from "../../shared/strings";
import { unreachable } from "../../shared/unreachable";
import { useAgentFile } from "../agent-folder";
import { useT } from "../i18n";
import { openInBrowser } from "../open-in-browser";
import { request } from "../request";
import { useSignIn } from "../streams";
import { useNow } from "../time";
import {
  Beside,
  Busy,
  Button,
  Dialog,
  DialogButtons,
  type DialogProps,
  ErrorLine,
  Field,
  Input,
  RadioGroup,
  useCopy,
  useReport,
} from "../ui";
import { countdown, siteOf } from "./device-text";
import { SignedIn } from "./SignedIn";
import "./SignInFlow.css";

/**
 * As SignInDialog fills these, onBack ends the sign-in and returns to the picker, while onDone
 * ends it and closes the dialog too.
 */
interface Ways {
  readonly onBack: () => void;
  readonly onDone: () => void;
}

interface Flow extends Ways {
  readonly state: SignInState;
  readonly answer: (fieldId: string, value: string) => void;
}

/**
 * Ties a component to the step kinds it draws, so that it can read their fields without checking
 * the kind again.
 */
interface StepProps<Kind extends FlowStep["kind"]> {
  readonly flow: Flow;
  readonly step: FlowStepOf<Kind>;
}

/**
 * Follows one sign-in by its id and draws the step it is at. The steps change nothing themselves:
 * they send an answer, and the next published state brings the next dialog.
 */
export function SignInFlow({ signInId, onBack, onDone }: Ways & { readonly signInId: string }) {
  const report = useReport();
  const state = useSignIn(signInId);
  const cancelled = state?.step.kind === "cancelled";
  // The caller passes a new onBack on each render. As an effect event it stays out of the
  // dependencies, so the effect runs when cancelled changes and not on every render.
  const goBack = useEffectEvent(onBack);
  // A cancelled sign-in has nothing left to show, so it takes the same way out as the Back button.
  useEffect(() => {
    if (cancelled) goBack();
  }, [cancelled]);
  // Nothing is drawn until the stream's snapshot has come.
  if (!state) return null;
  // The field's id goes along with the value, so the answer names the question it belongs to. A
  // failure is reported and the step stays open.
  const answer = (fieldId: string, value: string) =>
    void request("auth.answer", { signInId, fieldId, value }).catch(report);
  // Made anew for each question, so that its field takes the focus and nothing typed for the last one stays.
  return <Step key={identityOf(state.step)} flow={{ state, answer, onBack, onDone }} />;
}

/**
 * Gives the key that decides whether Step is made anew. Two field steps with different ids get
 * different keys, so the second starts empty. A browser step that is published again with new
 * progress keeps its key, so a half-typed paste survives.
 */
function identityOf(step: FlowStep): string {
  if (step.kind === "browser") return step.paste?.id ?? step.kind;
  if (step.kind === "field") return step.field.id;
  return step.kind === "choice" ? step.id : step.kind;
}

function Step({ flow }: { flow: Flow }) {
  const { step } = flow.state;
  switch (step.kind) {
    case "working":
    case "cancelled":
    case "finishing":
      return <WaitingStep flow={flow} step={step} />;
    case "browser":
      return <BrowserStep flow={flow} step={step} />;
    case "device":
      return <DeviceStep flow={flow} step={step} />;
    case "field":
      return <FieldStep flow={flow} step={step} />;
    case "choice":
      return <ChoiceStep flow={flow} step={step} />;
    case "done":
      return <DoneStep flow={flow} step={step} />;
    case "failed":
      return <FailedStep flow={flow} step={step} />;
    default:
      return unreachable(step);
  }
}

/**
 * Puts the provider, the method and the notes so far around each step. Closing a finished sign-in
 * must call onDone, as onBack would bring the picker back; callers can't pass an onClose of their
 * own.
 */
function StepDialog({ flow, children, ...dialog }: Omit<DialogProps, "onClose"> & { flow: Flow }) {
  const t = useT();
  const { provider, methodName, notes, step } = flow.state;
  return (
    <Dialog
      eyebrow={`${provider.name} · ${inWords([methodName], t)}`}
      onClose={step.kind === "done" ? flow.onDone : flow.onBack}
      {...dialog}
    >
      <Notes notes={notes} />
      {children}
    </Dialog>
  );
}

function Notes({ notes }: { notes: readonly SignInNote[] }) {
  // A note's place is its key, so two notes with the same text stay apart.
  return [...notes.entries()].map(([place, { message, links }]) => (
    <p key={place} className="dim sign-in-flow-note">
      {message}
      {links.map(({ url, label }) => (
        <button key={url} type="button" className="link" data-tip={url} onClick={() => openInBrowser(url)}>
          {label ?? url}
        </button>
      ))}
    </p>
  ));
}

export function BackAndSubmit({ submit, onBack }: { submit: string; onBack: () => void }) {
  const t = useT();
  return (
    <>
      <Button onClick={onBack}>{t("common.back")}</Button>
      <Button type="submit" variant="primary">
        {submit}
      </Button>
    </>
  );
}

/**
 * Calls the same onBack as a Back button, so cancelling ends the sign-in and shows the picker.
 */
function Cancel({ flow }: { flow: Flow }) {
  const t = useT();
  return <Button onClick={flow.onBack}>{t("common.cancel")}</Button>;
}

/** What is typed stays in the input until it is sent, and never enters the page's state. */
function useFieldForm(flow: Flow, field: SignInField | null, help?: string): { form: ReactNode; send: () => void } {
  const ref = useRef<HTMLInputElement>(null);
  // Reads the input at the moment of submitting. Blank text sends nothing, and neither does a
  // browser step without a paste field, whose form is never drawn.
  function send(): void {
    const input = ref.current;
    const value = input?.value.trim();
    if (!field || !input || !value) return;
    // Emptied before the answer goes out, so a second submit finds no value and doesn't answer the
    // same question twice.
    input.value = "";
    flow.answer(field.id, value);
  }
  // Null without a field, which lets BrowserStep call this hook on every render and place the form
  // unconditionally.
  const form = field && (
    <Field label={field.message} help={help}>
      <Input
        ref={ref}
        mono
        data-autofocus
        type={field.secret ? "password" : "text"}
        placeholder={field.placeholder ?? undefined}
      />
    </Field>
  );
  return { form, send };
}

/**
 * Also draws "cancelled", for the moment until the effect in SignInFlow has gone back.
 */
function WaitingStep({ flow, step }: StepProps<"working" | "cancelled" | "finishing">) {
  const t = useT();
  const finishing = step.kind === "finishing";
  // Only a working step has progress to read. Without it, the text says that the sign-in is
  // starting or finishing.
  const progress = step.kind === "working" ? step.progress : null;
  return (
    <StepDialog
      flow={flow}
      title={t("signIn.toProvider", { name: flow.state.provider.name })}
      footer={!finishing && <Cancel flow={flow} />}
    >
      <Busy>{progress ?? t(finishing ? "signIn.finishing" : "signIn.starting")}</Busy>
    </StepDialog>
  );
}

/**
 * The paste field is optional. With one, the dialog gets a submit button that sends it; without
 * one, it can only be waited out or cancelled.
 */
function BrowserStep({ flow, step: { url, instructions, paste, progress } }: StepProps<"browser">) {
  const t = useT();
  const { copied, copy } = useCopy();
  const { form, send } = useFieldForm(flow, paste);
  return (
    <StepDialog
      flow={flow}
      title={t("signIn.browserTitle")}
      onSubmit={send}
      footer={paste ? <DialogButtons submit={t("common.continue")} onCancel={flow.onBack} /> : <Cancel flow={flow} />}
    >
      {instructions && <p className="dim">{instructions}</p>}
      <Beside>
        <span className="gap cut mono small dim" data-tip={url}>
          {url}
        </span>
        <Button variant="quiet" data-tip={copied ? t("actions.copied") : undefined} onClick={() => copy(url)}>
          {t("signIn.copyLink")}
        </Button>
        <Button onClick={() => openInBrowser(url)}>{t("signIn.openAgain")}</Button>
      </Beside>
      {form}
      <Busy>{progress ?? t("signIn.waitingBrowser")}</Busy>
    </StepDialog>
  );
}

function DeviceStep({ flow, step: { code, url, expiresAt } }: StepProps<"device">) {
  const t = useT();
  const { copy } = useCopy();
  // A code without an expiry has no countdown to draw, so the flag is false for it.
  const now = useNow(expiresAt !== null);
  // Whole seconds left, never below 0. With 89,600 ms to go this is 90, which countdown writes as
  // 1:30; under 500 ms it is 0, and the error line replaces the wait. Null means no known expiry
  // and must stay distinct from 0.
  const seconds = expiresAt === null ? null : Math.max(0, Math.round((expiresAt - now) / 1000));
  const site = siteOf(url);
  // One press does both, so the code is already copied for the page that opens.
  function copyAndOpen(): void {
    copy(code);
    openInBrowser(url);
  }
  return (
    <StepDialog flow={flow} title={t("signIn.deviceTitle", { site })} footer={<Cancel flow={flow} />}>
      <Beside>
        <span className="gap mono sign-in-flow-code">{code}</span>
        <Button onClick={() => copy(code)}>{t("signIn.copy")}</Button>
      </Beside>
      <Beside>
        <Button variant="primary" data-autofocus onClick={copyAndOpen}>
          {t("signIn.copyAndOpen", { site })}
        </Button>
      </Beside>
      {seconds === 0 ? (
        <ErrorLine text={t("signIn.deviceExpired")} />
      ) : (
        <Busy className="num">
          {seconds === null ? t("signIn.waitingApproval") : t("signIn.waitingExpires", { time: countdown(seconds) })}
        </Busy>
      )}
    </StepDialog>
  );
}

function FieldStep({ flow, step: { field } }: StepProps<"field">) {
  const t = useT();
  const forKey = flow.state.method === "api_key";
  const file = useAgentFile("auth.json");
  // The help that names the key file goes only with a secret field of a key sign-in. Other
  // questions in the same sign-in get none.
  const { form, send } = useFieldForm(flow, field, forKey && field.secret ? t("signIn.keyHelp", { file }) : undefined);
  return (
    <StepDialog
      flow={flow}
      title={forKey ? t("signIn.keyTitle") : t("signIn.toProvider", { name: flow.state.provider.name })}
      onSubmit={send}
      footer={<BackAndSubmit submit={t(forKey ? "common.save" : "common.continue")} onBack={flow.onBack} />}
    >
      {form}
    </StepDialog>
  );
}

function ChoiceStep({ flow, step: { id, message, options } }: StepProps<"choice">) {
  const t = useT();
  // The first option is preselected. With no options this is null, and submitting sends nothing.
  // The initial value is read once, which suffices because each choice id gets a new component.
  const [chosen, setChosen] = useState(options[0]?.id ?? null);
  return (
    <StepDialog
      flow={flow}
      title={message}
      onSubmit={() => chosen !== null && flow.answer(id, chosen)}
      footer={<BackAndSubmit submit={t("common.continue")} onBack={flow.onBack} />}
    >
      <RadioGroup
        takesFocus
        label={message}
        value={chosen}
        options={options.map((option) => ({ value: option.id, label: option.label, help: option.description }))}
        onValue={setChosen}
      />
    </StepDialog>
  );
}

/**
 * Needs no way back: the button and the dialog's own close both call onDone.
 */
function DoneStep({ flow, step }: StepProps<"done">) {
  const t = useT();
  const { provider, method } = flow.state;
  return (
    <StepDialog
      flow={flow}
      title={`✓ ${t(method === "api_key" ? "signIn.savedKey" : "signIn.signedIn", { name: provider.name })}`}
      footer={
        <Button variant="primary" data-autofocus onClick={flow.onDone}>
          {t("signIn.done")}
        </Button>
      }
    >
      <SignedIn providerId={provider.id} outcome={step.outcome} />
    </StepDialog>
  );
}

/**
 * Close leaves the whole dialog through onDone, while trying another returns to the picker through
 * onBack. A "sync" failure has its own words, but both texts are given the provider's name and the
 * message.
 */
function FailedStep({ flow, step: { reason, message } }: StepProps<"failed">) {
  const t = useT();
  return (
    <StepDialog
      flow={flow}
      title={t("signIn.failedTitle")}
      footer={
        <>
          <Button onClick={flow.onDone}>{t("common.close")}</Button>
          <Button variant="primary" data-autofocus onClick={flow.onBack}>
            {t("signIn.tryAnother")}
          </Button>
        </>
      }
    >
      <ErrorLine
        text={t(reason === "sync" ? "signIn.syncFailed" : "signIn.failed", { name: flow.state.provider.name, message })}
      />
    </StepDialog>
  );
}
