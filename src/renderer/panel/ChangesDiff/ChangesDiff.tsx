// One file's diff, with git's actions on each hunk and the user's review comments between the lines.
import {
  Fragment,
  type KeyboardEvent,
  memo,
  type ReactNode,
  type RefObject,
  useCallback,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import type { ChangedFile, ChangeScope, FileDiff, Hunk, HunkLine } from "../../../shared/changes";
import { RecentlyUsed } from "../../../shared/recently-used";
import { longText } from "../../content/long-text";
import { useT } from "../../i18n";
import { leavesKeyboard } from "../../pane-keyboard";
import { type LineDraft, lineComments } from "../../panel-drafts";
import { request } from "../../request";
import { Button, Empty, Note, stepByArrows, useAction, useReport } from "../../ui";
import { CommentDraft, SavedComment } from "./Comments";
import {
  type Anchor,
  anchorOf,
  endsAt,
  type HunkAction,
  holds,
  hunkActions,
  type LineComment,
  mixesStages,
  picked,
  quotedCode,
  type Span,
} from "./lines";
import { longLines, shownPart } from "./long-lines";
import "./ChangesDiff.css";

export type { HunkAction, LineComment };

const ACTION_LABELS = {
  stage: "changes.stageHunk",
  unstage: "changes.unstageHunk",
  revert: "changes.revertHunk",
} as const;
/**
 * Covers each kind of diff that has no lines, except `large`, whose text needs the two counts.
 */
const WITHOUT_LINES = {
  binary: "changes.binary",
  conflicted: "changes.conflictedFile",
  unavailable: "changes.historyUnavailable",
  none: "changes.noLongerChanged",
} as const;
/**
 * The removed sign is the typographic minus, not the hyphen that patches use.
 */
const SIGNS = { add: "+", del: "−", ctx: " " };
/** Lines are drawn in blocks: one off screen is not laid out, and typing a comment redraws only its own. */
const BLOCK_LINES = 50;

interface ChangesDiffProps {
  readonly sessionId: string;
  readonly scope: ChangeScope;
  /** Tells this comparison of the file from its others, each of which has its own place. */
  readonly compared: string;
  readonly file: ChangedFile;
  readonly diff: FileDiff;
  readonly comments: readonly LineComment[];
  readonly busy: boolean;
  /**
   * Only announces the choice; the owner carries it out and sets `busy` meanwhile.
   */
  readonly onHunk: (action: HunkAction, hunk: Hunk) => void;
}

/**
 * Cuts each hunk into memoized blocks and puts comments and the draft's editor below the line
 * where their span ends. What has no such line in this diff goes into a section at the bottom.
 */
export function ChangesDiff(props: ChangesDiffProps) {
  const t = useT();
  const report = useReport();
  const { sessionId, scope, compared, file, diff, comments, busy, onHunk } = props;
  // Kept for as long as the diff is the same. New arrays on each render would defeat the memo on
  // Block, and each key typed into a comment would redraw the whole diff.
  const hunks = useMemo(
    () =>
      (diff.kind === "text" ? diff.hunks : []).map((hunk) => ({
        hunk,
        blocks: blocksOf(hunk),
        long: longLines(hunk.lines),
      })),
    [diff],
  );
  const { root, span, pick, editor } = useDraft(props);
  // A span has a place here if its last line is in some hunk; the rest of it may be missing.
  const shows = useCallback(
    (place: Span) => hunks.some(({ hunk }) => hunk.lines.some((line) => endsAt(place, line))),
    [hunks],
  );
  // Comments whose last line is not in this diff, for instance because the code has changed since,
  // are still shown and can be removed.
  const elsewhere = useMemo(() => comments.filter((comment) => !shows(comment)), [comments, shows]);
  // The draft gets the same care: without this its editor would be drawn nowhere and the typed
  // text would be out of reach.
  const isStray = useMemo(() => span !== undefined && !shows(span), [span, shows]);
  useKeptPlace(root, `${sessionId}\n${file.path}\n${compared}`);
  const remove = useCallback(
    (commentId: string) => void request("session.removeComment", { sessionId, commentId }).catch(report),
    [sessionId, report],
  );

  // Passes the draft only to the blocks it touches, because `editor` is a new element on each
  // render. With a draft over rows 49 to 52 of a hunk, the first two blocks both get the span to
  // mark, but only the second, where it ends, gets the editor.
  function drawBlock(lines: readonly HunkLine[], index: number, long: LongLines): ReactNode {
    const own = span && lines.some((line) => holds(span, line)) ? span : null;
    const ends = own !== null && lines.some((line) => endsAt(own, line));
    return (
      <Block
        key={index}
        lines={lines}
        long={long}
        first={index === 0}
        comments={comments}
        span={own}
        editor={ends ? editor : null}
        onPick={pick}
        onRemove={remove}
      />
    );
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it hears the arrow keys of the line numbers inside
    <div ref={root} className="changes-diff" onKeyDown={moveBetweenLines}>
      {diff.kind !== "text" && (
        <Empty className="changes-diff-words">
          {diff.kind === "large"
            ? t("changes.large", { added: diff.additions, removed: diff.deletions })
            : t(WITHOUT_LINES[diff.kind])}
        </Empty>
      )}
      {diff.kind === "text" && hunks.length === 0 && (
        <Empty className="changes-diff-words">{t("changes.noLines")}</Empty>
      )}
      {diff.kind === "text" && mixesStages(scope, file) && (
        <Note className="changes-diff-note">{t("changes.partly")}</Note>
      )}
      {hunks.map(({ hunk, blocks, long }) => (
        <section key={hunk.id}>
          <header className="changes-diff-hunk">
            <code className="gap cut">{hunk.header}</code>
            {hunkActions(scope, file).map((action) => (
              <Button key={action} small variant="quiet" disabled={busy} onClick={() => onHunk(action, hunk)}>
                {t(ACTION_LABELS[action])}
              </Button>
            ))}
          </header>
          {blocks.map((lines, index) => drawBlock(lines, index, long))}
        </section>
      ))}
      {diff.kind === "text" && diff.hidden > 0 && (
        <div className="changes-diff-line mono faint">
          <i>⋯</i>
          <b />
          <span>{t(diff.hidden === 1 ? "approval.moreLinesOne" : "approval.moreLines", { count: diff.hidden })}</span>
        </div>
      )}
      {(elsewhere.length > 0 || isStray) && (
        <section>
          <h3 className="changes-diff-hunk">{t("review.elsewhere")}</h3>
          {elsewhere.map((comment) => (
            <SavedComment key={comment.id} comment={comment} onRemove={remove} />
          ))}
          {isStray && editor}
        </section>
      )}
    </div>
  );
}

/** The first row in sight as each comparison's tab left the screen: how tall the rows above are is only guessed at first. */
const places = new RecentlyUsed<{ readonly row: number; readonly top: number }>(30);

/**
 * Restores the scroll position by row rather than by pixels, since blocks that have not been laid
 * out have only estimated heights.
 */
function useKeptPlace(scroller: RefObject<HTMLElement | null>, key: string): void {
  // A layout effect scrolls before the browser paints, and its cleanup runs while the rows are
  // still in the document and can be measured.
  useLayoutEffect(() => {
    const element = scroller.current;
    if (!element) return;
    // A live collection, so the cleanup sees the rows of that moment and not those from the start.
    const rows = element.getElementsByClassName("changes-diff-line");
    const topOf = (row: Element) => row.getBoundingClientRect().top - element.getBoundingClientRect().top;
    const place = places.get(key);
    const left = place && rows[place.row];
    if (left) {
      // Brings the row into sight first, then corrects by the difference. If it was 40 pixels
      // below the top edge and now lies at 300, the scroller moves on by 260 and the row is back
      // at 40.
      left.scrollIntoView({ block: "nearest" });
      element.scrollTop += topOf(left) - place.top;
    }
    return () => {
      // The first row that is really rendered and not cut off at the top. If there is none the
      // index is -1, `first` is undefined and the earlier place stays.
      const row = [...rows].findIndex((one) => one.checkVisibility({ contentVisibilityAuto: true }) && topOf(one) >= 0);
      const first = rows[row];
      if (first) places.set(key, { row, top: topOf(first) });
    };
  }, [scroller, key]);
}

/**
 * The last block takes the remainder: 120 lines make blocks of 50, 50 and 20, and a hunk without
 * lines makes none.
 */
function blocksOf({ lines }: Hunk): HunkLine[][] {
  return Array.from({ length: Math.ceil(lines.length / BLOCK_LINES) }, (_, index) =>
    lines.slice(index * BLOCK_LINES, (index + 1) * BLOCK_LINES),
  );
}

/**
 * The child selector leaves out the button inside a long line, which sits deeper, in the text.
 */
const LINE_NUMBER = ".changes-diff-line > button";

/** Tab stops at the first line of each hunk; the arrows reach the others. */
function moveBetweenLines(event: KeyboardEvent<HTMLElement>): void {
  // Keys pressed elsewhere, such as in the comment editor, keep their usual meaning.
  if (event.target instanceof Element && event.target.matches(LINE_NUMBER))
    stepByArrows(event, LINE_NUMBER, event.currentTarget);
}

/**
 * `extend` is true for a click with Shift held.
 */
type PickLine = (anchor: Anchor, extend: boolean) => void;

/**
 * Keeps at most one draft per file and session. It lives in the shared store, not in this
 * component, so it is still there when the diff is closed and opened again or compared
 * differently.
 */
function useDraft({ sessionId, file: { path }, diff }: ChangesDiffProps) {
  const report = useReport();
  const draft = lineComments.useValue(sessionId).find((one) => one.path === path);
  const root = useRef<HTMLDivElement>(null);
  const { run } = useAction();
  // Works on the draft the store holds at that moment instead of one captured at render. That
  // keeps `change` and `pick` stable while the user types, which the memo on Block relies on.
  // Returning null removes the draft, and drafts of other files pass through untouched.
  const change = useCallback(
    (next: (present: LineDraft | undefined) => LineDraft | null) =>
      lineComments.update(sessionId, (all) => {
        const own = next(all.find((one) => one.path === path));
        return [...all.filter((one) => one.path !== path), ...(own ? [own] : [])];
      }),
    [sessionId, path],
  );

  const pick = useCallback<PickLine>(
    (anchor, extend) => {
      change((present) => {
        const span = picked(present?.span ?? null, anchor, extend);
        // The code is quoted anew for the new span, while text already typed is kept.
        const code = diff.kind === "text" ? quotedCode(diff.hunks, span) : [];
        return { path, span, text: present?.text ?? "", code };
      });
    },
    [change, path, diff],
  );

  function close(): void {
    // Looked up before the draft is dropped, since the marks on the picked lines vanish with it.
    // Focus goes to the last of them; a stray draft has none and nothing is focused.
    const numbers = root.current?.querySelectorAll<HTMLElement>("[data-picked] > button") ?? [];
    [...numbers].at(-1)?.focus({ preventScroll: true });
    change(() => null);
  }

  function add({ span, text, code }: LineDraft): void {
    // Spaces and line breaks alone do not make a comment, and the draft stays open.
    if (text.trim() === "") return;
    const comment = { path, ...span, text: text.trim(), code };
    // The draft closes only after the comment has been stored. If that fails the error is reported
    // and the text remains.
    run(() => request("session.addComment", { sessionId, comment }).then(close, report));
  }

  const editor = draft && (
    <CommentDraft
      span={draft.span}
      text={draft.text}
      onText={(text) => change(() => ({ ...draft, text }))}
      onAdd={() => add(draft)}
      onCancel={close}
    />
  );
  return { root, span: draft?.span, pick, editor };
}

type LongLines = ReturnType<typeof longLines>;

interface BlockProps {
  readonly lines: readonly HunkLine[];
  readonly long: LongLines;
  readonly first: boolean;
  readonly comments: readonly LineComment[];
  /** The draft's lines, when some of them are here. */
  readonly span: Span | null;
  readonly editor: ReactNode;
  readonly onPick: PickLine;
  readonly onRemove: (commentId: string) => void;
}

/**
 * Redraws only when one of its props changes, so the callbacks and arrays passed in have to keep
 * their identity. Until it has been laid out it reserves one row for each line, so a block of 50
 * takes 50 row heights; `auto` lets the browser use the last real height after that.
 */
const Block = memo(function Block({ lines, long, first, comments, span, editor, onPick, onRemove }: BlockProps) {
  return (
    <div
      className="changes-diff-block"
      style={{ containIntrinsicBlockSize: `auto calc(${lines.length} * var(--l-small))` }}
    >
      {lines.map((line, index) => (
        <Fragment key={`${line.old} ${line.new}`}>
          <Line
            line={line}
            start={long.get(line)}
            tabStop={first && index === 0}
            marked={span !== null && holds(span, line)}
            onPick={onPick}
          />
          {comments.map(
            (comment) =>
              endsAt(comment, line) && <SavedComment key={comment.id} comment={comment} onRemove={onRemove} />,
          )}
          {span && endsAt(span, line) && editor}
        </Fragment>
      ))}
    </div>
  );
});

function Line({
  line,
  start,
  tabStop,
  marked,
  onPick,
}: {
  line: HunkLine;
  /** Where the shown part of a long line begins. */
  start: number | undefined;
  tabStop: boolean;
  marked: boolean;
  onPick: PickLine;
}) {
  const t = useT();
  // A line without an anchor cannot be commented on and gets an empty cell in place of the button,
  // which keeps the columns aligned.
  const anchor = anchorOf(line);
  const label = anchor ? t("review.commentOn", { line: anchor.number }) : undefined;
  return (
    <div className="changes-diff-line mono" data-kind={line.kind} data-picked={marked || undefined}>
      {anchor ? (
        <button
          type="button"
          tabIndex={tabStop ? 0 : -1}
          aria-label={label}
          data-tip={label}
          onClick={(event) => onPick(anchor, event.shiftKey)}
        >
          {anchor.number}
        </button>
      ) : (
        <i />
      )}
      <b>{SIGNS[line.kind]}</b>
      <span>{start === undefined ? line.text : <LongLine text={line.text} start={start} />}</span>
    </div>
  );
}

function LongLine({ text, start: first }: { text: string; start: number }) {
  const t = useT();
  // Counts the presses of the link; `shownPart` works out from it how much to show.
  const [times, setTimes] = useState(0);
  const { start, end } = shownPart(text, first, times);
  // Counts what is hidden on both sides: of 10000 characters with 400 to 800 shown, 9600 are left.
  // At 0 the link goes away and the text is drawn whole.
  const left = text.length - (end - start);
  if (left === 0) return longText(text);
  return (
    <>
      {start > 0 && "…"}
      {longText(text.slice(start, end))}
      {end < text.length && "…"}{" "}
      <button ref={leavesKeyboard} type="button" className="link" onClick={() => setTimes(times + 1)}>
        {t("changes.moreCharacters", { count: left })}
      </button>
    </>
  );
}
