// What a host hands the composer, which sends no request itself.
import type { ReactNode } from "react";
import type { McpView } from "../../../shared/extensions";
import type { ApprovalControls } from "../../approval/ApprovalControl";
import type { PopoverAnchor } from "../../ui";
import type { OutgoingMessage } from "../attachments";
import type { CompletionSource } from "../commands";
import type { DraftKey } from "../drafts";

export interface ModelControl {
  readonly text: string;
  readonly open: (anchor: PopoverAnchor) => void;
  readonly id: string | null;
  /** Whether the model reads images. */
  readonly image: boolean;
}

/** When it fails, the message returns to the box and the failure shows. */
export type Send = (message: OutgoingMessage) => Promise<unknown>;

interface RunControls {
  readonly onQueue: Send;
  readonly onStop: () => void;
}

export interface McpSource {
  readonly read: () => Promise<McpView>;
  /** Opens the MCP servers' page, at one of them when it is named. */
  readonly manage: (server?: string) => void;
}

export interface BoxProps {
  /** Whose draft shows; null on the new-session page. */
  readonly sessionId: DraftKey;
  readonly disabled?: boolean | undefined;
  readonly starting?: boolean | undefined;
  readonly model?: ModelControl | null | undefined;
  readonly approval?: ApprovalControls | null | undefined;
  /** Stands in the bar, after the approval control. */
  readonly where?: ReactNode;
  /** Given while a run goes on. */
  readonly run?: RunControls | null | undefined;
  /** Keep its identity: another source is asked anew. */
  readonly completion?: CompletionSource | null | undefined;
  readonly mcp?: McpSource | undefined;
  readonly placeholder?: string | undefined;
  readonly onGoal?: (() => void) | undefined;
  readonly onDoubleEscape?: (() => void) | undefined;
  /** For a text that is a command of the host: what runs in place of sending it. */
  readonly commandOf?: ((typed: string) => (() => Promise<unknown>) | null) | undefined;
  readonly onSend: Send;
}

export interface ComposerProps extends BoxProps {
  readonly status?: ReactNode;
  /** While a decision stands here, the box waits. */
  readonly dock?: ReactNode;
  /** The dock takes the place of the goal, and of the box where that is empty. */
  readonly replaced?: boolean | undefined;
  readonly goal?: ReactNode;
}
