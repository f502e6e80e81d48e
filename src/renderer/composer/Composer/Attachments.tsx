/*
 * Draws a chip for each thing attached to a draft and lets it be taken off again. The list comes
 * from the caller and no copy is kept: a chip's button rewrites the draft stored under the
 * session's key, and the row changes once the caller passes the shorter list. The memo helps only
 * while that list keeps its identity between draws.
 */
import { Clipboard, FileText, X } from "lucide-react";
import { memo } from "react";
import { useT } from "../../i18n";
import { classes, IconButton } from "../../ui";
import type { Attachment } from "../attachments";
import { type DraftKey, updateDraft } from "../drafts";
import "./Attachments.css";

interface AttachmentsProps {
  readonly sessionId: DraftKey;
  readonly attachments: readonly Attachment[];
}

/** Not drawn again by a keystroke: an image's address is megabytes long. */
export const Attachments = memo(function Attachments({ sessionId, attachments }: AttachmentsProps) {
  const t = useT();
  if (attachments.length === 0) return null;
  // Filters the draft the updater is given, not the list that was drawn, and matches by id, so two
  // attachments with the same name stay apart.
  const remove = (gone: Attachment) =>
    updateDraft(sessionId, (draft) => ({
      ...draft,
      attachments: draft.attachments.filter(({ id }) => id !== gone.id),
    }));
  return (
    <ul className="attachments" aria-label={t("composer.attachments")}>
      {attachments.map((attachment) => (
        <AttachmentChip key={attachment.id} attachment={attachment} onRemove={() => remove(attachment)} />
      ))}
    </ul>
  );
});

function AttachmentChip({ attachment, onRemove }: { attachment: Attachment; onRemove: () => void }) {
  const t = useT();
  // A paste has no name, so its line count stands in: 1 takes the singular text, any other number
  // the counted one. The remove button's label uses the same name.
  const name =
    attachment.kind === "paste"
      ? t(attachment.lines === 1 ? "composer.pastedOne" : "composer.pasted", { count: attachment.lines })
      : attachment.name;
  return (
    <li data-kind={attachment.kind}>
      {attachment.kind === "image" && (
        <img src={`data:${attachment.image.mimeType};base64,${attachment.image.data}`} alt="" draggable={false} />
      )}
      {attachment.kind === "file" && <FileText />}
      {attachment.kind === "paste" && <Clipboard />}
      <span className={classes("cut", attachment.kind === "file" && "mono")}>{name}</span>
      <IconButton small label={t("composer.removeAttachment", { name })} icon={<X size={12} />} onClick={onRemove} />
    </li>
  );
}
