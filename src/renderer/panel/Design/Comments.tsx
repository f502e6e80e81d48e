// The column beside the canvas: the comment that is being written, and those on the session's designs.
import { Image, X } from "lucide-react";
import { type ClipboardEvent, type DragEvent, memo, useEffect, useRef, useState } from "react";
import { COMMENT_IMAGE_LIMIT } from "../../../shared/design";
import type { PickedElement } from "../../../shared/frame-messages";
import type { ReviewComment } from "../../../shared/session";
import { type Attachment, IMAGE_TYPES, readFiles } from "../../composer/attachments";
import { ConversationImages, Thumbnails } from "../../content/Images";
import { CommentField } from "../../git/CommentField";
import { SendComments } from "../../git/SendComments";
import { useT } from "../../i18n";
import { request } from "../../request";
import { createSessionStore } from "../../session-store";
import { Badge, Button, ErrorLine, IconButton, useReport } from "../../ui";
import { PaneFoot } from "../PaneBar";
import { boardParams, type PlacedBoard } from "./layout";
import "./Comments.css";

export interface Pick {
  readonly board: PlacedBoard;
  readonly element: PickedElement;
}

/** The element that is being commented on. */
export interface Picked extends Pick {
  readonly draft: Draft;
}

interface DesignCommentsProps {
  readonly sessionId: string;
  readonly comments: readonly ReviewComment[];
  readonly picked: Picked | null;
  readonly onDone: (pick: Pick) => void;
  /** What has the keyboard is about to go. */
  readonly onLeave: () => void;
}

export const DesignComments = memo(function DesignComments({
  comments,
  picked,
  onLeave,
  ...props
}: DesignCommentsProps) {
  const t = useT();
  const report = useReport();
  const { sessionId } = props;
  const own = comments.filter((comment) => comment.kind === "design");
  if (!picked && own.length === 0) return null;

  function remove(commentId: string): void {
    onLeave();
    request("session.removeComment", { sessionId, commentId }).catch(report);
  }

  return (
    <aside className="comments" aria-label={t("design.comments")}>
      <div className="scrolls">
        {picked && <CommentDraft key={`${picked.board.key} ${picked.element.selector}`} picked={picked} {...props} />}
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
  readonly picked: Picked;
}

function CommentDraft({ sessionId, picked, onDone }: CommentDraftProps) {
  const t = useT();
  const report = useReport();
  const { board, element, draft } = picked;
  const { text, images, problem } = draft;
  const [adding, setAdding] = useState(false);
  const box = useRef<HTMLTextAreaElement>(null);
  const chooser = useRef<HTMLInputElement>(null);
  const heading = t("design.commentOn", { design: board.design.title });
  const ready = text.trim() !== "" && !adding;

  // Each pick takes the keyboard into the artboard. A draft that only comes back leaves it alone.
  useEffect(() => {
    if (!begun.has(element)) box.current?.focus();
    begun.add(element);
  }, [element]);

  function change(next: (draft: Draft) => Partial<Draft>): void {
    picks.update(sessionId, (now) => now && { ...now, draft: { ...now.draft, ...next(now.draft) } });
  }

  const close = () => onDone(picked);

  function add(): void {
    if (!ready) return;
    const { selector, html } = element;
    const comment = {
      ...boardParams(board),
      selector,
      html,
      text: text.trim(),
      images: images.map(({ image }) => image),
    };
    setAdding(true);
    request("design.comment", { sessionId, comment })
      .then(close, report)
      .finally(() => setAdding(false));
  }

  function take(files: Iterable<File>): void {
    readFiles(files).then((read) => change((draft) => withFiles(draft, read)), report);
  }

  function removeImage(gone: DraftImage): void {
    change((draft) => ({ images: draft.images.filter((image) => image !== gone) }));
    box.current?.focus();
  }

  function takeCarried(event: ClipboardEvent | DragEvent, { files }: DataTransfer): void {
    if (files.length === 0) return;
    event.preventDefault();
    take(files);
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
        onValue={(typed) => change(() => ({ text: typed }))}
        onAdd={add}
        onCancel={close}
        onPaste={(event) => takeCarried(event, event.clipboardData)}
      />
      {images.map((image) => (
        <div key={image.id} className="comments-chip">
          <span className="cut">{image.name || t("design.pastedImage")}</span>
          <IconButton small label={t("design.removeImage")} icon={<X />} onClick={() => removeImage(image)} />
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
            take(target.files ?? []);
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

type DraftImage = Extract<Attachment, { kind: "image" }>;

interface Taken {
  readonly images: readonly DraftImage[];
  readonly problem: "design.tooManyImages" | "design.notImage" | null;
}

function withFiles(before: Taken, { attached, failed }: Awaited<ReturnType<typeof readFiles>>): Taken {
  const added = attached.filter((attachment) => attachment.kind === "image");
  const images = [...before.images, ...added];
  if (images.length > COMMENT_IMAGE_LIMIT)
    return { images: images.slice(0, COMMENT_IMAGE_LIMIT), problem: "design.tooManyImages" };
  return { images, problem: failed.length > 0 || added.length < attached.length ? "design.notImage" : null };
}

interface Draft extends Taken {
  readonly text: string;
}

const NO_DRAFT: Draft = { text: "", images: [], problem: null };

/** A half-written comment outlasts a look at another tab. */
export const picks = createSessionStore<Picked | null>(null);

export function isSamePick(a: Pick, b: Pick): boolean {
  return a.board.key === b.board.key && a.element.selector === b.element.selector;
}

/** What was written about another element goes. */
export function withPick(before: Picked | null, pick: Pick): Picked {
  return { ...pick, draft: before && isSamePick(before, pick) ? before.draft : NO_DRAFT };
}

const begun = new WeakSet<PickedElement>();
