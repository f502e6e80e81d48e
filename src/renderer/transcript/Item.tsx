// The items that are words alone: messages, replies, notices and summaries.
import { withoutFiles } from "@tolvan-ai/cli/attached-files";
import { FoldVertical, GitBranch } from "lucide-react";
import { type ComponentProps, memo, type ReactNode } from "react";
import { lastSegment } from "../../shared/last-segment";
import type { Translate } from "../../shared/strings";
import type { CustomItem, NoticeItem, SummaryItem, TextItem, UserItem } from "../../shared/transcript";
import { unreachable } from "../../shared/unreachable";
import { SUMMARY_FOLD, useFold } from "../content/folds";
import { Thumbnails } from "../content/Images";
import { longText } from "../content/long-text";
import { Markdown } from "../content/Markdown";
import { useT } from "../i18n";
import { contextText } from "../models/model-text";
import { Badge, Busy, Button, classes, Dot, Fold, Mark } from "../ui";
import { UserActions } from "./MessageActions";
import "./Item.css";

/**
 * Tone and mark of a notice by its level. The undefined tone of a success makes SystemLine fall
 * back to `dim`, so its dot is what sets it apart.
 */
const NOTICES = {
  info: { tone: "faint", dot: null },
  success: { tone: undefined, dot: <Dot tone="ok" /> },
  warning: { tone: "warn", dot: <Dot tone="yours" /> },
  error: { tone: "err", dot: <Dot tone="err" /> },
};

interface ItemProps {
  readonly item: UserItem | TextItem | NoticeItem | SummaryItem | CustomItem;
  /** The item's run goes on. */
  readonly growing: boolean;
  /** A reply's text may still get longer. */
  readonly streaming: boolean;
}

/**
 * The props are compared by identity, so an item that changes has to come as a new object; one
 * changed in place would not be drawn again.
 */
export const Item = memo(function Item({ item, growing, streaming }: ItemProps) {
  switch (item.kind) {
    case "user":
      return <UserMessage item={item} />;
    case "text":
      return <Reply text={item.text} growing={growing} streaming={streaming} />;
    case "notice":
      // Only an error gets the role of an alert, which screen readers announce at once.
      return (
        <SystemLine mark={NOTICES[item.level].dot} className={NOTICES[item.level].tone} alert={item.level === "error"}>
          {item.text}
        </SystemLine>
      );
    case "summary":
      return <Summary item={item} />;
    case "custom":
      // The text goes to Reply without `growing` and `streaming`. If it is blank, the line with
      // the badge stands alone.
      return (
        <>
          <SystemLine mark={<Dot tone="hollow" />}>
            <Badge>{item.customType}</Badge>
          </SystemLine>
          <Reply text={item.text} />
        </>
      );
    default:
      return unreachable(item);
  }
});

export function Reply(props: ComponentProps<typeof Markdown>) {
  // Text of nothing but white space draws no element at all, so no empty wrapper is left among the
  // rows.
  if (!/\S/.test(props.text)) return null;
  return (
    <div className="item-reply" data-prose>
      <Markdown {...props} />
    </div>
  );
}

interface SystemLineProps {
  readonly mark: ReactNode;
  readonly alert?: boolean;
  readonly className?: string | undefined;
  readonly children: ReactNode;
}

export function SystemLine({ mark, alert, className, children }: SystemLineProps) {
  return (
    <p className={classes("item-line", className ?? "dim")} role={alert ? "alert" : undefined}>
      <Mark>{mark}</Mark>
      <span>{children}</span>
    </p>
  );
}

/** The user's words alone, on the user's ground. */
export function Said({ text }: { text: string }) {
  return (
    <article className="item-said">
      <p>{longText(text)}</p>
    </article>
  );
}

/** A message that is still on its way to the agent, at the place where it will stand. */
export function Arriving({ message }: { message: string }) {
  const t = useT();
  // The names of the files go on lines of their own under the words. A message of files alone
  // shows just the names, because the filter drops the empty text.
  const { text, files } = withoutFiles(message);
  return (
    <>
      <Said text={[text.trim(), ...files.map(({ name }) => name)].filter(Boolean).join("\n")} />
      <Busy className="item-arriving small faint">{t("transcript.arriving")}</Busy>
    </>
  );
}

function UserMessage({ item: { text, images, files, skill, at } }: { item: UserItem }) {
  const t = useT();
  // The comparison is needed: a bare sum of 0 would be printed by React as a "0", whereas false
  // draws nothing.
  const attached = images.length + files.length > 0 && (
    <div className="item-attached">
      <Thumbnails images={images} label={t("image.attached")} />
      {files.map((name, index) => (
        <span key={index} className="small faint cut">
          {name}
        </span>
      ))}
    </div>
  );
  // Null alone means that no skill was called. A skill's message has its text in the same
  // paragraph, after the name, and gets no row of actions.
  if (skill !== null) {
    return (
      <article className="item-said" data-skill>
        {attached}
        <p>
          <Badge>{t("transcript.skill")}</Badge> <b>{skill}</b> <span className="dim">{longText(text)}</span>
        </p>
      </article>
    );
  }
  // A message of images or files alone has no paragraph, but still gets the row below it, which
  // then holds only the time.
  return (
    <>
      <article className="item-said">
        {attached}
        {text && <p data-prose>{longText(text)}</p>}
      </article>
      <UserActions text={text} at={at} />
    </>
  );
}

/**
 * The search uses this line too, so it finds the very words that are drawn. A branch is named
 * without a token count, even if there is one. For a compaction only null means that the count is
 * unknown; a 0 would be shown.
 */
export function summaryLine({ source, tokensBefore }: SummaryItem, t: Translate): string {
  if (source === "branch") return t("transcript.branchSummary");
  if (tokensBefore === null) return t("transcript.compactedShort");
  return t("transcript.compacted", { tokens: contextText(tokensBefore) });
}

function Summary({ item }: { item: SummaryItem }) {
  const t = useT();
  // linesOf looks the fold up under the same name. If the two differed, the search would find text
  // that is folded away, or miss text that is open.
  const [open, toggle] = useFold(SUMMARY_FOLD);
  // Each source other than a compaction gets the mark and the badge of a branch.
  const compaction = item.source === "compaction";
  return (
    <section>
      <div className="item-summary">
        <Mark>{compaction ? <FoldVertical /> : <GitBranch />}</Mark>
        <Badge>{t(compaction ? "transcript.compactionBadge" : "transcript.branchBadge")}</Badge>
        <span className="gap cut">{summaryLine(item, t)}</span>
        <Button small variant="quiet" aria-expanded={open} onClick={toggle}>
          {t(open ? "transcript.hideSummary" : "transcript.showSummary")}
        </Button>
      </div>
      <Fold open={open}>
        <div className="item-summary-body">
          <Reply text={item.text} />
          <SummaryFiles label={t("transcript.filesRead")} paths={item.read} />
          <SummaryFiles label={t("transcript.filesModified")} paths={item.modified} />
        </div>
      </Fold>
    </section>
  );
}

/**
 * Just the last segment of a path is drawn, so files of the same name in different folders look
 * alike until the tip shows the whole path. The path is also the key, and the count in the label
 * is that of the list.
 */
function SummaryFiles({ label, paths }: { label: string; paths: readonly string[] }) {
  // Without paths the label goes too, so a summary that read or modified nothing has no heading
  // with a 0.
  if (paths.length === 0) return null;
  return (
    <div className="item-files">
      <p className="label">{`${label} · ${paths.length}`}</p>
      {paths.map((path) => (
        <span key={path} className="mono small cut" data-tip={path}>
          {lastSegment(path)}
        </span>
      ))}
    </div>
  );
}
