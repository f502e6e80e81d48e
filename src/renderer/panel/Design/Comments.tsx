// The column beside the canvas: the comment that is being written, and those on the session's designs.
import { Image, X } from "lucide-react";
import { type ClipboardEvent, type DragEvent, memo, useEffect, useRef, useState } from "react";
import { COMMENT_IMAGE_LIMIT } from "../../../shared/design";
import type { ReviewComment } from "../../../shared/session";
import { IMAGE_TYPES, readFiles } from "../../composer/attachments";
import { ConversationImages, Thumbnails } from "../../content/Images";
import { CommentField } from "../../git/CommentField";
import { SendComments } from "../../git/SendComments";
import { useT } from "../../i18n";
import { type DesignDraft, designComment, designImages } from "../../panel-drafts";
import { request } from "../../request";
import { Badge, Button, ErrorLine, IconButton, useReport } from "../../ui";
import { PaneFoot } from "../PaneBar";
import { draftKey, isJustPicked } from "./draft";
import "./Comments.css";

/**
 * Lists the session's design comments below the draft that is being written, if there is one. The
 * draft's text and images live in stores under the session, so they outlast the column; the
 * component itself keeps only what concerns the moment, such as an error or a request on its way.
 * Adding sends the draft as a comment and then calls onDone, while removing a comment first calls
 * onLeave to put the keyboard elsewhere.
 */
interface DesignCommentsProps {
  readonly sessionId: string;
  readonly comments: readonly ReviewComment[];
  readonly draft: DesignDraft | null;
  readonly onDone: (draft: DesignDraft) => void;
  /** What has the keyboard is about to go. */
  readonly onLeave: () => void;
}

/**
 * The remaining props go to the draft as they are. With neither a draft nor a design comment the
 * column is not drawn and leaves its room to the canvas.
 */
export const DesignComments = memo(function DesignComments({
  comments,
  draft,
  onLeave,
  ...props
}: DesignCommentsProps) {
  const t = useT();
  const report = useReport();
  const { sessionId } = props;
  // Only the list is narrowed to designs. The send button gets the unsent state of comments of
  // every kind.
  const own = comments.filter((comment) => comment.kind === "design");
  if (!draft && own.length === 0) return null;

  function remove(commentId: string): void {
    // Called before the request, since the pressed button goes with its comment and the focus
    // would be lost with it.
    onLeave();
    request("session.removeComment", { sessionId, commentId }).catch(report);
  }

  return (
    <aside className="comments" aria-label={t("design.comments")}>
      <div className="scrolls">
        {draft && <CommentDraft key={draftKey(draft)} draft={draft} {...props} />}
        <ConversationImages value={sessionId}>
          {own.map(({ id, design, selector, text, images, sent }) => (
            <article key={id} className="comments-remark">
              <header>
                <b className="cut">{design}</b>
                <code className="mono faint cut gap" data-tip={selector}>
                  {selector}
                </code>
                {sent && <Badge>{t("review.sent")}</Badge>}
                <IconButton small label={t("review.remove")} icon={<X />} onClick={() => remove(id)} />
              </header>
              <p>{text}</p>
              <Thumbnails images={images} label={t("design.commentImages")} />
            </article>
          ))}
        </ConversationImages>
      </div>
      <PaneFoot>
        <SendComments sessionId={sessionId} unsent={comments.some(({ sent }) => !sent)} />
      </PaneFoot>
    </aside>
  );
});

interface CommentDraftProps extends Omit<DesignCommentsProps, "comments" | "onLeave"> {
  readonly draft: DesignDraft;
}

/**
 * Keyed by its draft, so picking another element mounts it anew and clears its error. The images
 * are stored for the session and not for the element, so they carry over to the next pick as long
 * as nothing clears them.
 */
function CommentDraft({ sessionId, draft, onDone }: CommentDraftProps) {
  const t = useT();
  const report = useReport();
  const { element, text } = draft;
  const images = designImages.useValue(sessionId);
  const [problem, setProblem] = useState<"design.tooManyImages" | "design.notImage" | null>(null);
  const [adding, setAdding] = useState(false);
  const box = useRef<HTMLTextAreaElement>(null);
  const chooser = useRef<HTMLInputElement>(null);
  const heading = t("design.commentOn", { design: draft.title });
  // Blank text cannot be added, nor can anything while a request is out, which keeps a second
  // press from adding the comment twice.
  const ready = text.trim() !== "" && !adding;

  // A draft that only comes back leaves the keyboard alone.
  useEffect(() => {
    // An effect, because the text area exists only after the first render.
    if (isJustPicked(element)) box.current?.focus();
  }, [element]);

  // Passes the draft of this render, so that the receiver can tell whether it is still the current
  // one.
  const close = () => onDone(draft);

  function add(): void {
    // The field can call this without the button, so the button's disabled state is not enough.
    if (!ready) return;
    const { design, board } = draft;
    const { selector, html } = element;
    // Only the image data is sent; the id and name of each attachment serve the list below.
    const comment = { design, board, selector, html, text: text.trim(), images: images.map(({ image }) => image) };
    setAdding(true);
    // The draft closes only on success. After a failure its text and images stay for another try,
    // and the button comes back in either case.
    request("design.comment", { sessionId, comment })
      .then(close, report)
      .finally(() => setAdding(false));
  }

  // The one way in for pasted, dropped and chosen files. Images are kept up to the limit, and one
  // message at most tells what was left out.
  async function take(files: Iterable<File>): Promise<void> {
    const { attached, failed } = await readFiles(files);
    const added = attached.filter((attachment) => attachment.kind === "image");
    // Read from the store after the wait, not from the render, so that images added or removed
    // while the files were read are respected.
    const all = [...designImages.read(sessionId), ...added];
    // Earlier images come first and so survive the cut: were the limit 4, three held and two new
    // would keep the three and the first new one.
    designImages.update(sessionId, () => all.slice(0, COMMENT_IMAGE_LIMIT));
    // True when a file could not be read in, or was attached as something other than an image.
    const refused = failed.length > 0 || added.length < attached.length;
    // Too many images outranks a refused file when both apply, and a clean round clears the
    // earlier message.
    setProblem(all.length > COMMENT_IMAGE_LIMIT ? "design.tooManyImages" : refused ? "design.notImage" : null);
  }

  function removeImage(id: number): void {
    designImages.update(sessionId, (all) => all.filter((image) => image.id !== id));
    // The pressed button goes with its image, so the keyboard returns to the text.
    box.current?.focus();
  }

  function takeCarried(event: ClipboardEvent | DragEvent, { files }: DataTransfer): void {
    // Pasted text carries no files and is left to the text area.
    if (files.length === 0) return;
    // Without this the browser would handle a dropped file itself, for instance by opening it.
    event.preventDefault();
    take(files).catch(report);
  }

  return (
    <section
      className="comments-remark"
      aria-label={heading}
      onDragOver={(event) => event.dataTransfer.types.includes("Files") && event.preventDefault()}
      onDrop={(event) => takeCarried(event, event.dataTransfer)}
    >
      <header>
        <b className="cut">{heading}</b>
      </header>
      <code className="mono faint cut" data-tip={element.html}>
        {element.selector}
      </code>
      <CommentField
        ref={box}
        rows={3}
        aria-label={heading}
        value={text}
        onValue={(typed) => designComment.update(sessionId, (now) => now && { ...now, text: typed })}
        onAdd={add}
        onCancel={close}
        onPaste={(event) => takeCarried(event, event.clipboardData)}
      />
      {images.map((image) => (
        <div key={image.id} className="comments-chip">
          <span className="cut">{image.name || t("design.pastedImage")}</span>
          <IconButton small label={t("design.removeImage")} icon={<X />} onClick={() => removeImage(image.id)} />
        </div>
      ))}
      <ErrorLine text={problem && t(problem, { count: COMMENT_IMAGE_LIMIT })} />
      <footer>
        <IconButton
          small
          label={t("design.addImage")}
          icon={<Image />}
          disabled={images.length >= COMMENT_IMAGE_LIMIT}
          onClick={() => chooser.current?.click()}
        />
        <input
          ref={chooser}
          type="file"
          hidden
          multiple
          accept={IMAGE_TYPES.join()}
          onChange={({ target }) => {
            take(target.files ?? []).catch(report);
            // Else choosing the same file again would be no change.
            target.value = "";
          }}
        />
        <span className="gap" />
        <Button variant="quiet" onClick={close}>
          {t("common.cancel")}
        </Button>
        <Button variant="strong" disabled={!ready} onClick={add}>
          {t("review.add")}
        </Button>
      </footer>
    </section>
  );
}
