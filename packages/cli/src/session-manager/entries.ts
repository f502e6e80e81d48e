// What a session file holds: a header, then entries that form a tree through their parents' ids.
import type { ImagePart, TextPart, ThinkingLevel, Usage } from "@tolvan-ai/ai";
import type { SessionMessage } from "../api/messages";

export const CURRENT_SESSION_VERSION = 1;

export interface SessionHeader {
  readonly type: "session";
  readonly version: number;
  readonly id: string;
  readonly timestamp: string;
  readonly cwd: string;
  /** The file that this session was forked from. */
  readonly parentSession?: string;
}

interface EntryPlace {
  readonly id: string;
  readonly parentId: string | null;
  readonly timestamp: string;
  /** It came with an imported file: whoever wrote that was not this user. */
  readonly imported?: true;
}

/** An entry before it has its place in the tree. */
export type EntryContent =
  /**
   * `turnId` is for a message of the user that joined a run: the entry that had begun it. `words` is what they typed of
   * a message that holds more, such as an attached file or a template's text.
   */
  | {
      readonly type: "message";
      readonly message: SessionMessage;
      readonly turnId?: string | undefined;
      readonly words?: string | undefined;
    }
  | {
      readonly type: "custom_message";
      readonly customType: string;
      readonly content: string | (TextPart | ImagePart)[];
      readonly details?: unknown;
      readonly display: boolean;
    }
  | { readonly type: "custom"; readonly customType: string; readonly data?: unknown }
  | {
      readonly type: "compaction";
      readonly summary: string;
      readonly tokensBefore: number;
      readonly firstKeptEntryId: string;
      readonly usage?: Usage;
    }
  | { readonly type: "branch_summary"; readonly summary: string; readonly fromId: string; readonly usage?: Usage }
  | { readonly type: "model_change"; readonly provider: string; readonly modelId: string }
  | { readonly type: "thinking_level_change"; readonly thinkingLevel: ThinkingLevel }
  | { readonly type: "context_edit"; readonly targetId: string; readonly replacement: SessionMessage | null }
  | { readonly type: "label"; readonly targetId: string; readonly label?: string | null }
  | { readonly type: "session_info"; readonly name: string }
  | { readonly type: "usage"; readonly provider: string; readonly model: string; readonly usage: Usage };

export type SessionEntry = EntryPlace & EntryContent;

export type EntryOf<Type extends SessionEntry["type"]> = Extract<SessionEntry, { type: Type }>;

/**
 * In a file, where the session stands after a move in its tree: below this entry's parent. In memory it is no entry, and
 * what other programs hang below it hangs below its parent.
 */
export const LEAF_ENTRY = "tolvan.leaf";

export interface TreeNode {
  readonly entry: SessionEntry;
  readonly children: TreeNode[];
  label?: string;
  labelTimestamp?: string;
}

export interface SessionListItem {
  readonly id: string;
  readonly path: string;
  /** As the file records it. */
  readonly cwd: string;
  readonly name?: string;
  readonly firstMessage: string;
  readonly modified: Date;
  readonly messageCount: number;
  /** What the user and the agent said. For an older session it is read from the file. */
  readonly allMessagesText: () => Promise<string>;
}
