// A question of a connection. What is typed lives in this dialog alone, which goes when the user has answered or closed it.
import { useState } from "react";
import type { MachineAsk, MachinePrompt, PromptAnswer } from "../../shared/servers";
import type { Translate } from "../../shared/strings";
import { unreachable } from "../../shared/unreachable";
import { useT } from "../i18n";
import { request } from "../request";
import { Button, Dialog, DialogButtons, ErrorLine, Field, FieldGroup, Input, useAction, useReport } from "../ui";
import "./PromptDialog.css";

/**
 * What the dialog says and asks for one question. PromptDialog works it out again on every render
 * from the ask, so nothing here is state.
 */
interface Wording {
  readonly title: string;
  readonly text: string;
  /** In place of the text, when something is wrong. */
  readonly alarm?: string | false;
  /**
   * One entry for each value to type. The position of a field is also the position of its value in
   * the answer. Without a true echo, the input is masked as a password.
   */
  readonly fields: readonly { readonly label: string; readonly echo?: boolean }[];
}

/**
 * A text and an alarm can both be given; the dialog then shows the alarm alone. An alarm of false,
 * as for a first attempt at a password, lets the text through.
 */
function wordingOf(ask: MachineAsk, t: Translate): Wording {
  switch (ask.kind) {
    case "host-key":
      return {
        title: t("servers.hostKeyTitle"),
        text: t("servers.hostKey", { host: ask.host }),
        alarm: ask.hidesKnownKey && t("servers.hostKeyHidden", { host: ask.host }),
        fields: [],
      };
    case "passphrase":
    case "password": {
      // The kind is part of the string key: a password takes servers.passwordTitle and, further
      // down, servers.passwordRetry. Renaming a kind therefore means renaming its strings.
      const title = t(`servers.${ask.kind}Title`);
      const text =
        ask.kind === "password"
          ? t("servers.password", { user: ask.user, host: ask.host })
          : t("servers.passphrase", { file: ask.keyFile });
      return { title, text, alarm: ask.retry && t(`servers.${ask.kind}Retry`), fields: [{ label: title }] };
    }
    case "keyboard-interactive": {
      // A question that is blank after trimming would leave its input without a label, so it gets
      // a number counted from one: index 0 becomes "1".
      const fields = ask.questions.map(({ text, echo }, index) => ({
        label: text.trim() || t("servers.answerLabel", { number: String(index + 1) }),
        echo,
      }));
      // A server words its own questions, and could make one look like ours for the passphrase of a key.
      const title = t(ask.isJump ? "servers.jumpAsks" : "servers.keyboardTitle");
      // Filtering drops an empty name or empty instructions, so no stray line break remains. With
      // both empty the text is "", and the dialog renders no paragraph.
      return { title, text: [ask.name, ask.instructions].filter(Boolean).join("\n"), fields };
    }
    default:
      return unreachable(ask);
  }
}

/**
 * The values must stand in the order of the fields from wordingOf, since the answers carry no
 * labels. Accepting a host key sends no value.
 */
function answerOf(ask: MachineAsk, values: readonly string[]): PromptAnswer {
  if (ask.kind === "host-key") return { kind: "accept" };
  return ask.kind === "keyboard-interactive" ? { kind: "answers", values } : { kind: "secret", value: values[0] ?? "" };
}

export function PromptDialog({ prompt: { id, serverName, ask, isOpen } }: { prompt: MachinePrompt }) {
  const t = useT();
  const report = useReport();
  const { run } = useAction();
  const { title, text, alarm: wrong, fields } = wordingOf(ask, t);
  // A question that is no longer open keeps its title and fields, but this notice replaces its
  // text and alarm, submitting does nothing, and the footer offers just a close button.
  const alarm = isOpen ? wrong : t("servers.questionClosed");
  // Sized once, at mount: three questions give three empty strings. ServerPrompts keys the dialog
  // by the prompt's id, so another prompt starts afresh, and the index given to values.with stays
  // in range, outside which it would throw.
  const [values, setValues] = useState(fields.map(() => ""));
  // Nothing here hides the dialog. It stays while the prompt is first in the list that
  // ServerPrompts reads, so a failed request is reported and leaves the typed values in place.
  const send = (answer: PromptAnswer) => run(() => request("servers.answer", { promptId: id, answer }).catch(report));
  const address = `${ask.user}@${ask.host}`;
  const cancel = () => send({ kind: "cancel" });
  return (
    <Dialog
      asks
      eyebrow={`${serverName} · ${ask.isJump ? t("servers.jumpHost", { address }) : address}`}
      title={title}
      footer={
        isOpen ? (
          <DialogButtons submit={t(ask.kind === "host-key" ? "servers.accept" : "common.continue")} onCancel={cancel} />
        ) : (
          <Button onClick={cancel}>{t("common.close")}</Button>
        )
      }
      onSubmit={() => isOpen && send(answerOf(ask, values))}
      onClose={cancel}
    >
      {alarm ? <ErrorLine text={alarm} /> : text && <p className="prompt-dialog-text dim">{text}</p>}
      {fields.map(({ label, echo }, index) => (
        <Field key={index} label={label}>
          <Input
            type={echo ? "text" : "password"}
            value={values[index]}
            onValue={(value) => setValues(values.with(index, value))}
          />
        </Field>
      ))}
      {ask.kind === "host-key" ? (
        <FieldGroup label={t("servers.fingerprint", { type: ask.keyType })}>
          <span className="mono small">{ask.fingerprint}</span>
        </FieldGroup>
      ) : (
        <p className="help">{t("servers.notKept")}</p>
      )}
    </Dialog>
  );
}
