import { ChevronDown } from "lucide-react";
import type { ComponentProps, MouseEvent, ReactNode } from "react";
import { classes } from "./classes";
import { Spinner } from "./Marks";
import { WebLink } from "./WebLink";
import "./Button.css";

export interface ButtonProps extends ComponentProps<"button"> {
  /** "primary" is the one answer somebody waits for; "strong" a place's main action. */
  readonly variant?: "plain" | "primary" | "strong" | "quiet" | "danger" | undefined;
  readonly small?: boolean | undefined;
  readonly icon?: ReactNode;
  /** Shows the arrow, and announces that it opens a menu. */
  readonly menu?: boolean | undefined;
  /** Disabled, with a spinner in the icon's place. */
  readonly busy?: boolean | undefined;
}

export function Button({
  variant = "plain",
  small,
  icon,
  menu,
  busy,
  disabled,
  className,
  children,
  onClick,
  ...rest
}: ButtonProps) {
  /** The second half of a double click would act again, or press what the first has brought under the pointer. */
  function press(event: MouseEvent<HTMLButtonElement>): void {
    if (event.detail > 1) event.preventDefault();
    else onClick?.(event);
  }
  return (
    <button
      type="button"
      className={classes("ui-button", className)}
      data-variant={variant}
      data-small={small || undefined}
      aria-haspopup={menu ? "menu" : undefined}
      disabled={disabled || busy}
      onClick={press}
      {...rest}
    >
      {busy ? <Spinner /> : icon}
      {children}
      {menu && <ChevronDown className="ui-button-arrow" size={12} />}
    </button>
  );
}

/** A web address that stands among buttons; it opens in the system's browser. */
export function LinkButton({ href, quiet, children }: { href: string; quiet?: boolean; children: ReactNode }) {
  return (
    <WebLink className="ui-button" data-variant={quiet ? "quiet" : "plain"} address={href}>
      {children}
    </WebLink>
  );
}

export interface IconButtonProps extends Omit<ComponentProps<"button">, "children"> {
  /** The accessible name and the tooltip; `data-tip` gives it another tooltip. */
  readonly label: string;
  readonly icon: ReactNode;
  /** A chord that the tooltip shows. */
  readonly keys?: string | undefined;
  readonly pressed?: boolean | undefined;
  readonly small?: boolean | undefined;
}

export function IconButton({ label, icon, keys, pressed, small, className, ...rest }: IconButtonProps) {
  return (
    <button
      type="button"
      className={classes("ui-icon-button", className)}
      aria-label={label}
      aria-pressed={pressed}
      data-tip={label}
      data-tip-keys={keys}
      data-small={small || undefined}
      {...rest}
    >
      {icon}
    </button>
  );
}

/** Two buttons that share an edge: the action, and a `menu` button without words. */
export function SplitButton({ children }: { children: ReactNode }) {
  return <span className="ui-split">{children}</span>;
}
