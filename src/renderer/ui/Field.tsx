// What is typed into or picked from, and the label and help around it.
import { ChevronDown, Search } from "lucide-react";
import { type ComponentProps, createContext, type ReactNode, use, useId } from "react";
import { classes } from "./classes";
import "./Field.css";

/** What a field tells the control inside it, so that label, help and error belong to it. */
const ControlContext = createContext<Pick<ComponentProps<"input">, "id" | "aria-describedby" | "aria-invalid">>({});

interface FieldProps {
  readonly label: ReactNode;
  readonly help?: ReactNode;
  /** Takes the help's place and the control's edge. */
  readonly error?: string | null | undefined;
  readonly className?: string | undefined;
  readonly children: ReactNode;
}

/** Label above, help below one `Input`, `TextArea` or `Select`. */
export function Field({ label, help, error, className, children }: FieldProps) {
  const id = useId();
  const helpId = error || help ? `${id}-help` : undefined;
  return (
    <div className={classes("ui-field", className)}>
      <label className="label" htmlFor={id}>
        {label}
      </label>
      <ControlContext value={{ id, "aria-describedby": helpId, "aria-invalid": error ? true : undefined }}>
        {children}
      </ControlContext>
      {helpId && (
        <span id={helpId} className={classes("help", error && "err")} role={error ? "alert" : undefined}>
          {error || help}
        </span>
      )}
    </div>
  );
}

/** A label over several controls. */
export function FieldGroup({ label, help, className, children }: Omit<FieldProps, "error">) {
  return (
    <fieldset className={classes("ui-field", className)}>
      <legend className="label">{label}</legend>
      {children}
      {help && <span className="help">{help}</span>}
    </fieldset>
  );
}

interface TextProps {
  readonly mono?: boolean | undefined;
  /** Told the new text on every change. */
  readonly onValue?: ((value: string) => void) | undefined;
}

export function Input({ mono, onValue, className, ...rest }: ComponentProps<"input"> & TextProps) {
  return (
    <input
      className={classes("ui-input", mono && "mono small", className)}
      spellCheck={false}
      autoComplete="off"
      onChange={(event) => onValue?.(event.target.value)}
      {...use(ControlContext)}
      {...rest}
    />
  );
}

export function TextArea({ mono, onValue, className, ...rest }: ComponentProps<"textarea"> & TextProps) {
  return (
    <textarea
      className={classes("ui-input", mono && "mono small", className)}
      spellCheck={false}
      onChange={(event) => onValue?.(event.target.value)}
      {...use(ControlContext)}
      {...rest}
    />
  );
}

/** An input with a magnifier; `className` goes to the box around both. */
export function SearchInput({ className, ...rest }: ComponentProps<typeof Input>) {
  return (
    <div className={classes("ui-search", className)}>
      <Search />
      <Input aria-label={rest.placeholder} {...rest} />
    </div>
  );
}

export interface Option<Value> {
  readonly value: Value;
  readonly label: string;
  readonly disabled?: boolean | undefined;
}

interface SelectProps<Value> extends Omit<ComponentProps<"select">, "value" | "onChange" | "children"> {
  readonly value: Value;
  readonly options: readonly Option<Value>[];
  readonly onValue: (value: Value) => void;
}

/** Outside a `Field` it needs an `aria-label`. */
export function Select<Value extends string | number>({
  value,
  options,
  onValue,
  className,
  ...rest
}: SelectProps<Value>) {
  return (
    <span className={classes("ui-select", className)}>
      <select
        value={value}
        onChange={(event) => {
          const option = options[event.target.selectedIndex];
          if (option) onValue(option.value);
        }}
        // The Escape that closes the list must not also close the dialog around it.
        onKeyDown={(event) => event.key === "Escape" && event.target !== event.currentTarget && event.stopPropagation()}
        {...use(ControlContext)}
        {...rest}
      >
        {options.map((option) => (
          <option key={option.value} value={option.value} disabled={option.disabled}>
            {option.label}
          </option>
        ))}
      </select>
      <ChevronDown size={12} />
    </span>
  );
}

/** Controls side by side: an input with its button, a row of buttons. */
export function Beside({ className, ...rest }: ComponentProps<"div">) {
  return <div className={classes("ui-beside", className)} {...rest} />;
}
