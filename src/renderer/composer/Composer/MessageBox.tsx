// The box in which the user writes. It alone follows the draft, so a keystroke draws nothing else again.
import { type KeyboardEvent, type MouseEvent, useRef } from "react";
import type { Translate } from "../../../shared/strings";
import { useT } from "../../i18n";
import { holdsMod, modChord } from "../../keys";
import { useDesktopSettings } from "../../streams";
import { Column, DropZone, ErrorLine, useChord } from "../../ui";
import { Attachments } from "./Attachments";
import { Bar } from "./Bar";
import { CompletionList } from "./CompletionList";
import type { BoxProps } from "./controls";
import { type PlusActions, PlusMenu } from "./PlusMenu";
import { useAttaching } from "./use-attaching";
import { useCompletion } from "./use-completion";
import { useMessageText } from "./use-message-text";
import { useSending } from "./use-sending";
import "./MessageBox.css";

const DOUBLE_ESCAPE_MS = 500;

interface MessageBoxProps extends BoxProps {
  readonly waiting: boolean;
  /** A dock takes its place while it is empty; it only keeps dropped files from being opened. */
  readonly replaced: boolean;
}

export function isMessageBox(target: EventTarget | null): boolean {
  return target instanceof Element && target.matches(".message-box textarea");
}

export function MessageBox(props: MessageBoxProps) {
  const { sessionId, waiting, run, approval } = props;
  const t = useT();
  const keys = useSendKeys();
  const { text, caret, attachments, edit, hidden, field } = useMessageText(sessionId, waiting, props.replaced);
  const { send, runCommand, failure, showFailure } = useSending(sessionId);
  const attaching = useAttaching(sessionId, waiting, showFailure);
  const completion = useCompletion(props.completion ?? null, { text, caret }, (picked, enter) =>
    enter ? submit(picked.text, keys.queues(enter)) : edit(picked),
  );
  const onEscape = useSecondPress(props.onDoubleEscape);
  useChord("U", () => !waiting && attaching.pick());
  if (hidden) return null;

  const refused = props.disabled || props.starting || waiting;
  const planning = approval?.state.mode === "plan";
  const blind = !props.model?.image && attachments.some(({ kind }) => kind === "image") && props.model?.id;
  const actions: PlusActions = {
    attach: attaching.pick,
    plan: approval ? { planning, toggle: planning ? approval.leavePlan : () => approval.setMode("plan") } : null,
    goal: props.onGoal,
    insert: (name) => edit({ text: `/${name} ${text}`, caret: name.length + 2 }),
  };

  function submit(typed: string, queue: boolean): void {
    if (refused) return;
    const command = props.commandOf?.(typed);
    if (command) void runCommand(typed, command);
    else void send(typed, queue && run ? run.onQueue : props.onSend);
  }

  /** Escape dismisses the decision and Shift+Tab leads there, but for an Escape that is meant for the hidden suggestions. */
  function onKeyWaiting(event: KeyboardEvent): void {
    if (event.nativeEvent.isComposing) return;
    if (event.key === "Escape") completion.keyDown(event);
    else if (keys.sends(event)) event.preventDefault();
  }

  function onKeyDown(event: KeyboardEvent): void {
    if (event.nativeEvent.isComposing || completion.keyDown(event)) return;
    if (event.key === "Escape" && text === "" && attachments.length === 0) onEscape(event);
    else if (event.key === "Tab" && event.shiftKey && actions.plan) actions.plan.toggle();
    else if (keys.sends(event)) {
      // One that is still held from a decision or a dialog must not send what is half written.
      if (!event.repeat) submit(text, keys.queues(event));
    } else return;
    event.preventDefault();
  }

  /** A press on the ground, a button or a suggestion leaves the keyboard in the text, and menus give it back there. */
  function keepFocus(event: MouseEvent): void {
    const own = event.target instanceof Node && event.currentTarget.contains(event.target);
    if (!own || event.target === field.ref.current) return;
    event.preventDefault();
    field.ref.current?.focus();
  }

  const suggests = completion.options.length > 0;
  return (
    <>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: it only steers where a press leaves the focus */}
      <div className="message-box" onMouseDown={keepFocus}>
        <Column className="message-box-column">
          <CompletionList completion={completion} />
          <Attachments sessionId={sessionId} attachments={attachments} />
          <textarea
            {...field}
            aria-label={t("composer.label")}
            aria-controls={suggests ? completion.active.list.id : undefined}
            aria-activedescendant={completion.active.field["aria-activedescendant"]}
            placeholder={placeholderOf(props, keys, t)}
            spellCheck={false}
            onKeyDown={waiting ? onKeyWaiting : onKeyDown}
            onPaste={attaching.onPaste}
          />
          {/* Among the controls it would be cut off beside an open panel. */}
          <p className="message-box-blind small warn" role="status">
            {blind && t("composer.noImages", { model: blind })}
          </p>
          <Bar
            {...props}
            plus={<PlusMenu source={props.completion} mcp={props.mcp} disabled={waiting} actions={actions} />}
            onSubmit={!refused && (attachments.length > 0 || text.trim()) ? () => submit(text, false) : null}
          />
        </Column>
        {attaching.dragging && <DropZone>{t("composer.dropHere")}</DropZone>}
        <input type="file" multiple hidden {...attaching.picker} />
      </div>
      <FailureLine text={failure} />
    </>
  );
}

/** A failure under the box. */
export function FailureLine({ text }: { text: string | null }) {
  return text ? (
    <Column className="message-box-failure">
      <ErrorLine text={text} />
    </Column>
  ) : null;
}

/** What Enter does, as the user has set it. */
function useSendKeys() {
  const settings = useDesktopSettings();
  const followUp = settings?.sendWhileRunning === "follow-up";
  const modEnter = settings?.enterKey === "mod-enter";
  return {
    followUp,
    name: modEnter ? modChord("Enter") : "Enter",
    sends: (event: KeyboardEvent) => event.key === "Enter" && !event.shiftKey && (!modEnter || holdsMod(event)),
    queues: (event: KeyboardEvent) => event.altKey !== followUp,
  };
}

function useSecondPress(act: (() => void) | undefined): (event: KeyboardEvent) => void {
  const first = useRef(Number.NEGATIVE_INFINITY);
  return ({ repeat, timeStamp }) => {
    if (repeat) return;
    const second = timeStamp - first.current < DOUBLE_ESCAPE_MS;
    first.current = second ? Number.NEGATIVE_INFINITY : timeStamp;
    if (second) act?.();
  };
}

function placeholderOf(
  { waiting, run, placeholder }: MessageBoxProps,
  keys: ReturnType<typeof useSendKeys>,
  t: Translate,
): string {
  if (waiting) return t("composer.placeholderWaiting");
  if (run) return t(keys.followUp ? "composer.placeholderQueue" : "composer.placeholderRunning", { key: keys.name });
  return placeholder ?? t("composer.placeholder");
}
