// What the user chooses with: check box, radio, switch, segments. All of it is ink, never accent.
import { type ComponentProps, type ReactNode, useId } from "react";
import { classes } from "./classes";
import type { Option } from "./Field";
import "./Choice.css";

/**
 * Leaves out the native props that `Pick` sets itself; all others, such as `name`, `disabled` or
 * `data-` attributes, reach the input.
 */
interface CheckProps extends Omit<ComponentProps<"input">, "type" | "checked" | "onChange" | "ref" | "children"> {
  /**
   * "mixed" is drawn as neither on nor off; a click on such a box reports `true`.
   */
  readonly checked: boolean | "mixed";
  readonly onValue: (checked: boolean) => void;
  /** The words beside it; without them it needs an `aria-label`. */
  readonly label?: ReactNode;
  readonly help?: ReactNode;
}

export function Checkbox(props: CheckProps) {
  return <Pick type="checkbox" {...props} />;
}

export function Radio(props: CheckProps) {
  return <Pick type="radio" {...props} />;
}

/**
 * Without a label the result is the bare input, and `className` goes to it; with one, the class
 * goes to the `label` element around both. `rest` is spread last, so a caller's attributes win
 * over those set here.
 */
function Pick({
  type,
  checked,
  onValue,
  label,
  help,
  className,
  ...rest
}: CheckProps & { type: "checkbox" | "radio" }) {
  // One generated id links the input to its words and, with "-help" added, to its help. The name
  // is then the label alone, and the help is read as a description.
  const id = useId();
  const input = (
    <input
      type={type}
      className={classes("ui-check", label === undefined && className)}
      checked={checked === true}
      ref={(box) => {
        // `indeterminate` exists only as a DOM property, with no HTML attribute, so it has to be
        // set on the element. The function is new at each render, so React calls it again and the
        // property follows `checked`.
        if (box) box.indeterminate = checked === "mixed";
      }}
      onChange={(event) => onValue(event.target.checked)}
      aria-labelledby={label === undefined ? undefined : id}
      aria-describedby={help ? `${id}-help` : undefined}
      {...rest}
    />
  );
  if (label === undefined) return input;
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the control is `input`
    <label className={classes("ui-pick", className)}>
      {input}
      <span id={id}>{label}</span>
      {help && (
        <span id={`${id}-help`} className="help">
          {help}
        </span>
      )}
    </label>
  );
}

interface ChoiceProps<Value, Entry> {
  /** The group's accessible name. */
  readonly label: string;
  /**
   * Null means that nothing is chosen yet, so no option is marked.
   */
  readonly value: Value | null;
  readonly options: readonly Entry[];
  readonly onValue: (value: Value) => void;
  readonly disabled?: boolean | undefined;
  readonly className?: string | undefined;
}

/**
 * A radio's label is drawn as content, so it may be any node; `Segments` also uses its labels as
 * attribute values and keeps them as they are in `Option`.
 */
export interface RadioOption<Value> extends Omit<Option<Value>, "label"> {
  readonly label: ReactNode;
  readonly help?: ReactNode;
}

export function RadioGroup<Value extends string | number>({
  label,
  value,
  options,
  onValue,
  disabled,
  className,
  takesFocus,
}: ChoiceProps<Value, RadioOption<Value>> & { readonly takesFocus?: boolean }) {
  // The shared `name` makes the browser treat the radios as one group, with arrow keys moving
  // between them; a generated one keeps two groups on a page apart. `takesFocus` marks only the
  // chosen option, so with a null `value` none is marked.
  const name = useId();
  return (
    <div className={classes("ui-radios", className)} role="radiogroup" aria-label={label}>
      {options.map((option) => (
        <Radio
          key={option.value}
          name={name}
          data-autofocus={(takesFocus && option.value === value) || undefined}
          label={option.label}
          help={option.help}
          checked={option.value === value}
          disabled={disabled || option.disabled}
          onValue={() => onValue(option.value)}
        />
      ))}
    </div>
  );
}

/** One of two to five words. An option with an icon shows that in place of its word. */
export function Segments<Value extends string | number>({
  label,
  value,
  options,
  onValue,
  disabled,
  className,
}: ChoiceProps<Value, Option<Value> & { readonly tip?: string | undefined; readonly icon?: ReactNode }>) {
  // `disabled` on the fieldset disables all its buttons natively, besides those whose option is
  // disabled. An icon has no words, so its label becomes both accessible name and tooltip, and the
  // option's own `tip` is used only without an icon. Pressing the chosen segment calls `onValue`
  // again.
  return (
    <fieldset className={classes("ui-segments", className)} aria-label={label} disabled={disabled}>
      {options.map((option) => (
        <button
          key={option.value}
          type="button"
          aria-pressed={option.value === value}
          aria-label={option.icon ? option.label : undefined}
          data-tip={option.icon ? option.label : option.tip}
          disabled={option.disabled}
          onClick={() => onValue(option.value)}
        >
          {option.icon ?? option.label}
        </button>
      ))}
    </fieldset>
  );
}

/**
 * `onClick` is left out because the switch uses it to report the new value.
 */
interface SwitchProps extends Omit<ComponentProps<"button">, "onClick" | "children"> {
  readonly label: string;
  readonly checked: boolean;
  readonly onValue: (checked: boolean) => void;
}

/** Turns something on or off at once; a choice that waits for a button is a `Checkbox`. */
export function Switch({ label, checked, onValue, className, ...rest }: SwitchProps) {
  // Keeps no state of its own: a click reports the opposite of `checked`, and the switch moves
  // only once the caller passes the new value back.
  return (
    <button
      type="button"
      className={classes("ui-switch", className)}
      role="switch"
      aria-label={label}
      aria-checked={checked}
      onClick={() => onValue(!checked)}
      {...rest}
    />
  );
}
