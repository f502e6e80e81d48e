// The plain controls of a setting. Without its callback each only shows the value.
import { useEffect, useEffectEvent, useState } from "react";
import { isEnter } from "../../keys";
import { Input, Segments, Switch } from "../../ui";

interface ChoiceOption<Value> {
  readonly value: Value;
  readonly label: string;
}

export interface ChoiceProps<Value> {
  readonly label: string;
  readonly value: Value | null;
  readonly options: readonly ChoiceOption<Value>[];
  readonly onChange?: ((value: Value) => void) | undefined;
}

export function Choice<Value extends string | number | boolean>({
  label,
  value,
  options,
  onChange,
}: ChoiceProps<Value>) {
  // By place, since the values may be true and false.
  return (
    <Segments
      label={label}
      value={options.findIndex((option) => option.value === value)}
      options={options.map((option, place) => ({ value: place, label: option.label }))}
      disabled={!onChange}
      onValue={(place) => options[place] && onChange?.(options[place].value)}
    />
  );
}

export interface ToggleProps {
  readonly label: string;
  readonly checked: boolean;
  readonly onChange?: ((checked: boolean) => void) | undefined;
}

export function Toggle({ label, checked, onChange }: ToggleProps) {
  return <Switch label={label} checked={checked} disabled={!onChange} onValue={(next) => onChange?.(next)} />;
}

export interface TextFieldProps {
  readonly label: string;
  readonly value: string;
  readonly placeholder?: string | undefined;
  readonly mono?: boolean | undefined;
  /** Gets a changed text on Enter, or when the field is left. */
  readonly onSave?: ((text: string) => void) | undefined;
}

export function TextField({ label, value, placeholder, mono, onSave }: TextFieldProps) {
  const [copy, setCopy] = useState({ of: value, text: value, saved: value });
  // Whoever types on after Enter, or while the setting changes elsewhere, keeps what they type.
  if (copy.of !== value) setCopy({ of: value, text: copy.text === copy.saved ? value : copy.text, saved: value });
  const save = () => {
    if (copy.text === value) return;
    setCopy({ ...copy, saved: copy.text });
    onSave?.(copy.text);
  };
  // A key that leads to another page takes the field away before it is left.
  const saveLast = useEffectEvent(save);
  useEffect(() => () => void saveLast(), []);
  return (
    <Input
      className="settings-text-field"
      aria-label={label}
      value={copy.text}
      placeholder={placeholder}
      mono={mono}
      readOnly={!onSave}
      onValue={(text) => setCopy({ ...copy, text })}
      onBlur={save}
      onKeyDown={(event) => isEnter(event) && save()}
    />
  );
}
