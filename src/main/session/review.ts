// The message that carries the user's review comments to the agent, in the interface's language.
import type { DesignComment, DiffComment } from "../../shared/session";
import type { Translate } from "../../shared/strings";

/**
 * A heading comes first, then one block for each comment in the given order, with an empty line
 * between blocks.
 */
export function reviewMessage(comments: readonly (DiffComment | DesignComment)[], t: Translate): string {
  // Only the file name is kept, so src/a.ts and lib/a.ts are named once, as a.ts; the count is
  // still of comments.
  const places = comments.map((comment) =>
    comment.kind === "design" ? comment.design : comment.path.split("/").at(-1),
  );
  const files = [...new Set(places)].join(", ");
  const count = String(comments.length);
  const blocks = [comments.length === 1 ? t("review.messageOne", { files }) : t("review.message", { count, files })];
  let imagesBefore = 0;
  for (const comment of comments) {
    const lines = comment.kind === "diff" ? diffLines(comment, t) : designLines(comment, imagesBefore, t);
    // Added after the comment's own lines are made: with two images in the first design, the next
    // one starts at Image 3.
    if (comment.kind === "design") imagesBefore += comment.images.length;
    blocks.push([...lines, comment.text].join("\n"));
  }
  return blocks.join("\n\n");
}

function diffLines({ path, side, start, end, code }: DiffComment, t: Translate): string[] {
  const place = `${path}:${start === end ? start : `${start}-${end}`}`;
  return [side === "old" ? `${place} ${t("review.removedLines")}` : place, ...code.map(quote)];
}

/**
 * The html is quoted line by line, so that a line break in it cannot end the quote.
 */
function designLines(comment: DesignComment, imagesBefore: number, t: Translate): string[] {
  const board = comment.board.kind === "slide" ? `slide ${comment.board.slide}` : comment.board.viewport;
  return [
    `${t("review.designPlace", { design: comment.design, board })} \`${comment.selector}\``,
    ...comment.html.split("\n").map(quote),
    ...comment.images.map((_, index) => t("review.designImage", { number: String(imagesBefore + index + 1) })),
  ];
}

function quote(line: string): string {
  return `> ${line}`;
}
