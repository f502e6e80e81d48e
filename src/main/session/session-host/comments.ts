// A session's review comments with their images. They live in memory until they are removed.

import { randomBytes, randomUUID } from "node:crypto";
import type { Base64Image, DesignComment, DiffComment, ReviewComment } from "../../../shared/session";
import type { ImageRef } from "../../../shared/transcript";
import { imageRef } from "../../conversation/image-store";
import { boardOf } from "../../design/designs";
import type { KeptComment } from "../../frame/draft-store";
import { reviewMessage } from "../review";
import type { SessionDesigns } from "./designs";
import type { SessionHub } from "./options";
import type { SessionQueue } from "./queue";

/**
 * Nine random bytes make 18 hex digits, so with its "c:" prefix an image id has 20 characters.
 */
const IMAGE_ID_BYTES = 9;

type NewDesignComment = Extract<KeptComment, { design: string }>;
type CommentImage = NewDesignComment["images"][number];

export class SessionComments {
  /**
   * Holds the image data that the published comments leave out: they carry only references made by
   * `keep`. An entry goes only when `remove` takes its comment; sending a comment keeps it.
   */
  private readonly images = new Map<string, CommentImage>();

  constructor(
    private readonly session: SessionHub,
    private readonly queue: SessionQueue,
    private readonly designs: SessionDesigns,
  ) {}

  image(id: string): Base64Image | undefined {
    return this.images.get(id);
  }

  add({ path, side, start, end, text, code }: Omit<DiffComment, "kind">): void {
    this.append({ kind: "diff", path, side, start, end, text, code });
  }

  /**
   * Throws through `require` when the design does not exist, before any image is kept. `restore`
   * goes round this check, as its designs may be gone.
   */
  addDesignComment(comment: NewDesignComment): void {
    boardOf(this.designs.require(comment.design), comment.board);
    this.appendOnDesign(comment);
  }

  /** One that the app's last run left unsent. Its design may have been undone since it was written. */
  restore(comment: KeptComment): void {
    if ("design" in comment) this.appendOnDesign(comment);
    else this.add(comment);
  }

  remove(commentId: string): void {
    const { comments } = this.session.snapshot;
    // The ids are read while the comment is still in the list; after `set` nothing would lead to
    // its images.
    for (const { id } of imagesOf(comments.filter(({ id }) => id === commentId))) this.images.delete(id);
    this.set(comments.filter(({ id }) => id !== commentId));
  }

  /** Those not sent yet, as one message after the run that goes on. */
  send(): void {
    const { comments } = this.session.snapshot;
    const unsent = comments.filter(({ sent }) => !sent);
    if (unsent.length === 0) throw new Error("There are no comments to send.");
    // Reads the snapshot anew at each call, since a refusal can come after other comments were
    // added or removed. Only ids from `unsent` change, so a comment removed meanwhile does not
    // return.
    const mark = (sent: boolean) =>
      this.set(
        this.session.snapshot.comments.map((comment) =>
          unsent.some(({ id }) => id === comment.id) ? { ...comment, sent } : comment,
        ),
      );
    const text = reviewMessage(unsent, this.session.options.t);
    // A message that the runtime refuses is written down nowhere else.
    const onRefused = () => mark(false);
    // The user did not write the lines that the comments are on.
    const words = unsent.map((comment) => comment.text).join("\n\n");
    // Queued before the comments are marked: if this throws, they stay unsent and can be sent
    // again.
    this.queue.followUp(text, this.imageData(unsent), onRefused, words);
    mark(true);
  }

  private keep(image: CommentImage): ImageRef {
    const id = `c:${randomBytes(IMAGE_ID_BYTES).toString("hex")}`;
    this.images.set(id, image);
    return imageRef(id, image);
  }

  private appendOnDesign({ design, board, selector, html, text, images }: NewDesignComment): void {
    const kept = images.map((image) => this.keep(image));
    this.append({ kind: "design", design, board, selector, html, text, images: kept });
  }

  private imageData(comments: readonly ReviewComment[]): CommentImage[] {
    // An id without kept data yields an empty list, so that image is left out instead of leaving a
    // gap.
    return imagesOf(comments).flatMap(({ id }) => this.images.get(id) ?? []);
  }

  private append(comment: DiffComment | DesignComment): void {
    this.set([...this.session.snapshot.comments, { ...comment, id: randomUUID(), sent: false }]);
  }

  /**
   * Each change of the list passes through here, so the window and the listener for unsent
   * comments get the same state. With two comments of which one is sent, the listener gets one;
   * with none unsent, it gets an empty list and an empty text.
   */
  private set(comments: readonly ReviewComment[]): void {
    const { id, options } = this.session;
    this.session.publish({ kind: "comments", comments });
    const unsent = comments.filter(({ sent }) => !sent);
    // The listener gets the image data itself, because a reference means nothing once this map is
    // gone.
    const whole = unsent.map((one) => (one.kind === "design" ? { ...one, images: this.imageData([one]) } : one));
    options.onUnsentComments?.(id, whole, unsent.length > 0 ? reviewMessage(unsent, options.t) : "");
  }
}

function imagesOf(comments: readonly ReviewComment[]): ImageRef[] {
  return comments.flatMap((comment) => (comment.kind === "design" ? comment.images : []));
}
