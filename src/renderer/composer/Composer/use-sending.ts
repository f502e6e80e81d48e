// Takes a message out of the draft, and puts it back when it does not get through.

import { errorMessage } from "@tolvan-ai/base/portable";
import { useState } from "react";
import { useT } from "../../i18n";
import { useReport, useShown } from "../../ui";
import { MAX_IMAGES, outgoing } from "../attachments";
import { type DraftKey, draftOf, restoreDraft, sendDraft, updateDraft } from "../drafts";
import { keepOnTheWay } from "../kept-text";
import type { Send } from "./controls";

export function useSending(key: DraftKey) {
  const t = useT();
  const report = useReport();
  const [failure, showFailure] = useState("");
  const shown = useShown();

  async function send(text: string, deliver: Send): Promise<void> {
    const { attachments } = draftOf(key);
    const message = outgoing(text, attachments);
    if (!message) return;
    if (message.images.length > MAX_IMAGES) return showFailure(t("composer.tooManyImages", { count: MAX_IMAGES }));
    const arrived = keepOnTheWay(key, message.text);
    sendDraft(key, { text, attachments }, message.text);
    showFailure("");
    try {
      await deliver(message);
    } catch (error) {
      restoreDraft(key, { text, attachments });
      // In a session the box stays where it is; the window's notice tells of the failure.
      if (shown.current && key === null) showFailure(errorMessage(error));
      else report(error);
    } finally {
      arrived();
    }
  }

  /** A command takes only the text: the attachments stay for the next message. */
  async function runCommand(text: string, command: () => Promise<unknown>): Promise<void> {
    updateDraft(key, (draft) => ({ ...draft, text: "" }));
    showFailure("");
    await command().catch((error: unknown) => {
      restoreDraft(key, { text, attachments: [] });
      report(error);
    });
  }

  return { send, runCommand, failure, showFailure };
}
