import {
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useRef,
} from "react";
import { createPortal } from "react-dom";
import { useT } from "../i18n";
import { Button } from "./Button";
import { classes } from "./classes";
import { giveFocus, markedForFocus, tabStops } from "./focus";
import { useOverlay } from "./overlays";
import { showModal } from "./top-layer";
import { guardPress, useFirstLook } from "./use-first-look";
import "./Dialog.css";

interface ModalProps {
  readonly label: string;
  readonly className?: string | undefined;
  /** It has just come up by itself. */
  readonly fresh?: boolean | undefined;
  readonly onClose: () => void;
  readonly children: ReactNode;
}

/** A box without a look of its own over a scrim, holding the keyboard: what dialogs, the palette and viewers stand in. */
export function Modal({ label, className, fresh = false, onClose, children }: ModalProps) {
  const ref = useRef<HTMLDialogElement>(null);
  useOverlay();
  useLayoutEffect(() => {
    const dialog = ref.current;
    if (!dialog) return;
    const close = showModal(dialog);
    giveFocus(markedForFocus(dialog) ?? tabStops(dialog)[0]);
    return close;
  }, []);
  useKeptFocus(ref);

  function onKeyDown(event: KeyboardEvent<HTMLElement>): void {
    if (event.key === "Tab") wrapTab(event);
    if (event.key !== "Escape" || event.nativeEvent.isComposing) return;
    event.preventDefault();
    event.stopPropagation();
    onClose();
  }

  function onScrimPress(event: MouseEvent): void {
    if (event.target !== event.currentTarget) return;
    // The press would otherwise take away the focus that closing gives back.
    event.preventDefault();
    // The second half of a double click on what opened the dialog lands here, too.
    if (event.detail < 2) onClose();
  }

  return createPortal(
    <dialog
      ref={ref}
      className="ui-scrim"
      aria-label={label}
      data-fresh={fresh || undefined}
      // Only the caller closes it. Browsers that do not know `closedby` ask with `cancel` first.
      closedby="none"
      onCancel={(event) => event.preventDefault()}
      onKeyDownCapture={(event) => guardPress(event, fresh)}
      onKeyDown={onKeyDown}
      onMouseDown={onScrimPress}
    >
      <div className={classes("ui-modal", className)} tabIndex={-1}>
        {children}
      </div>
    </dialog>,
    document.body,
  );
}

/** Leads Tab from a dialog's last stop to its first: the browser would hand the keyboard to its own frame in between. */
function wrapTab(event: KeyboardEvent<HTMLElement>): void {
  const stops = tabStops(event.currentTarget);
  if (event.shiftKey) stops.reverse();
  const atEnd = event.target === stops.at(-1) || document.activeElement?.matches("dialog, .ui-modal");
  if (event.defaultPrevented || !atEnd) return;
  event.preventDefault();
  stops[0]?.focus();
}

/** A control that is disabled or removed drops the focus to the page, where Escape would miss the dialog. */
function useKeptFocus(ref: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const box = ref.current;
    if (!box) return;
    const observer = new MutationObserver(() => {
      if (document.activeElement?.matches("body, :disabled")) (markedForFocus(box) ?? box).focus();
    });
    observer.observe(box, { subtree: true, childList: true, attributeFilter: ["disabled"] });
    return () => observer.disconnect();
  }, [ref]);
}

export interface DialogProps {
  readonly title: string;
  readonly eyebrow?: ReactNode;
  readonly subtitle?: ReactNode;
  /** The buttons, the main one last. */
  readonly footer?: ReactNode;
  readonly wide?: boolean | undefined;
  /** As wide as its content. */
  readonly large?: boolean | undefined;
  /** The user did not open it: it gets the amber edge, and takes no answer before it can have been read. */
  readonly asks?: boolean | undefined;
  readonly className?: string | undefined;
  /** Runs on the button of `type="submit"` and, unless that is disabled, on Enter in a field. */
  readonly onSubmit?: (() => void) | undefined;
  readonly onClose: () => void;
  readonly children?: ReactNode;
}

export function Dialog({
  title,
  eyebrow,
  subtitle,
  footer,
  wide,
  large,
  asks,
  className,
  onSubmit,
  onClose,
  children,
}: DialogProps) {
  const fresh = useFirstLook();
  return (
    <Modal
      label={title}
      fresh={asks && fresh}
      className={classes("ui-dialog", wide && "ui-dialog-wide", large && "ui-dialog-large", className)}
      onClose={onClose}
    >
      <form
        className="ui-dialog-form"
        data-asks={asks || undefined}
        noValidate
        onSubmit={(event) => {
          event.preventDefault();
          // A dialog opened from inside another is its child in the component tree.
          event.stopPropagation();
          onSubmit?.();
        }}
      >
        {/* biome-ignore lint/a11y/noInteractiveElementToNoninteractiveRole: it would be a second banner of the page */}
        <header role="none">
          {eyebrow && <p className="ui-dialog-eyebrow">{eyebrow}</p>}
          <h2>{title}</h2>
          {subtitle && <p className="ui-dialog-subtitle">{subtitle}</p>}
        </header>
        {children && <div className="ui-dialog-body">{children}</div>}
        {footer && <footer role="none">{footer}</footer>}
      </form>
    </Modal>
  );
}

/** The usual footer: Cancel, and the primary button that submits the dialog. */
export function DialogButtons({
  submit,
  disabled,
  onCancel,
}: {
  submit: string;
  disabled?: boolean;
  onCancel: () => void;
}) {
  const t = useT();
  return (
    <>
      <Button onClick={onCancel}>{t("common.cancel")}</Button>
      <Button type="submit" variant="primary" disabled={disabled}>
        {submit}
      </Button>
    </>
  );
}
