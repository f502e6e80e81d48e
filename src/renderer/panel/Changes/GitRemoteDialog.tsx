/*
 * Asks for a remote's name and address and adds it to the session's repository. Both fields are
 * plain local state, tested against the shared patterns on each render, and the submit button
 * stays disabled until both match. `onAdded` runs only after the request has succeeded, so the
 * owner can go on to push.
 */
import { useState } from "react";
import { REMOTE_NAME, REMOTE_URL } from "../../../shared/changes";
import { useT } from "../../i18n";
import { request } from "../../request";
import { Dialog, DialogButtons, ErrorLine, Field, Input, useAction } from "../../ui";

interface GitRemoteDialogProps {
  readonly sessionId: string;
  readonly onClose: () => void;
  readonly onAdded: () => void;
}

export function GitRemoteDialog({ sessionId, onClose, onAdded }: GitRemoteDialogProps) {
  const t = useT();
  const [name, setName] = useState("origin");
  const [address, setAddress] = useState("");
  const { run, error } = useAction();
  // The trimmed address is both tested and sent, so stray spaces around a pasted one do not
  // matter. The name is taken exactly as typed.
  const url = address.trim();
  const valid = REMOTE_NAME.test(name) && REMOTE_URL.test(url);
  return (
    <Dialog
      title={t("remote.title")}
      footer={<DialogButtons submit={t("remote.add")} disabled={!valid} onCancel={onClose} />}
      onSubmit={() => run(() => request("git.addRemote", { sessionId, name, url }).then(onAdded))}
      onClose={onClose}
    >
      <Field label={t("remote.name")}>
        <Input maxLength={64} value={name} onValue={setName} />
      </Field>
      <Field label={t("remote.url")}>
        <Input
          mono
          data-autofocus
          maxLength={2000}
          placeholder={t("remote.placeholder")}
          value={address}
          onValue={setAddress}
        />
      </Field>
      <ErrorLine text={error} />
    </Dialog>
  );
}
