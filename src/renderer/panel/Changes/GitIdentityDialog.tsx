/*
 * Asks for a name and an email and hands them to git.setIdentity for the session. The fields keep
 * the text as typed, while trimmed copies are checked and sent. A failed request shows its error
 * in the dialog, and onSaved is called only after a success; closing is left to the parent.
 */
import { useState } from "react";
import { IDENTITY_EMAIL, IDENTITY_NAME } from "../../../shared/changes";
import { useT } from "../../i18n";
import { request } from "../../request";
import { Dialog, DialogButtons, ErrorLine, Field, Input, useAction } from "../../ui";
import "./GitIdentityDialog.css";

interface GitIdentityDialogProps {
  readonly sessionId: string;
  readonly onClose: () => void;
  readonly onSaved: () => void;
}

export function GitIdentityDialog({ sessionId, onClose, onSaved }: GitIdentityDialogProps) {
  const t = useT();
  const [name, setName] = useState("");
  const [email, setEmail] = useState("");
  const { run, error } = useAction();
  // Both the check and the request use these, so blanks around a pasted address do no harm.
  const identity = { name: name.trim(), email: email.trim() };
  // The patterns are shared code, and both must match before Save is enabled.
  const valid = IDENTITY_NAME.test(identity.name) && IDENTITY_EMAIL.test(identity.email);
  return (
    <Dialog
      title={t("identity.title")}
      subtitle={t("identity.where")}
      footer={<DialogButtons submit={t("common.save")} disabled={!valid} onCancel={onClose} />}
      onSubmit={() => run(() => request("git.setIdentity", { sessionId, ...identity }).then(onSaved))}
      onClose={onClose}
    >
      <div className="git-identity-dialog-pair">
        <Field label={t("identity.name")}>
          <Input data-autofocus maxLength={200} value={name} onValue={setName} />
        </Field>
        <Field label={t("identity.email")}>
          <Input inputMode="email" maxLength={320} value={email} onValue={setEmail} />
        </Field>
      </div>
      <ErrorLine text={error} />
    </Dialog>
  );
}
