import type { ComponentProps, KeyboardEvent, ReactNode } from "react";
import { classes } from "./classes";
import { stepFocus } from "./focus";
import "./Tabs.css";

const STEPS: Readonly<Record<string, 1 | -1>> = { ArrowRight: 1, ArrowLeft: -1 };

/** A list of elements with the role "tab": the arrow keys move between them, Enter and Space choose. */
export function TabList({ label, className, ...rest }: ComponentProps<"div"> & { label: string }) {
  function onKeyDown(event: KeyboardEvent<HTMLElement>): void {
    const step = STEPS[event.key];
    if (!step || event.altKey) return;
    event.preventDefault();
    stepFocus(event.currentTarget, '[role="tab"]', step);
  }
  return (
    <div
      className={classes("ui-tab-list", className)}
      role="tablist"
      aria-label={label}
      onKeyDown={onKeyDown}
      {...rest}
    />
  );
}

interface TabsProps<Value> {
  readonly label: string;
  readonly value: Value;
  readonly tabs: readonly { readonly value: Value; readonly label: ReactNode }[];
  readonly onValue: (value: Value) => void;
  readonly className?: string | undefined;
}

export function Tabs<Value extends string>({ label, value, tabs, onValue, className }: TabsProps<Value>) {
  return (
    <div className={classes("ui-tabs", className)}>
      <TabList label={label}>
        {tabs.map((tab) => (
          <button
            key={tab.value}
            type="button"
            className="ui-tab"
            role="tab"
            aria-selected={tab.value === value}
            tabIndex={tab.value === value ? 0 : -1}
            onClick={() => onValue(tab.value)}
          >
            {tab.label}
          </button>
        ))}
      </TabList>
    </div>
  );
}
