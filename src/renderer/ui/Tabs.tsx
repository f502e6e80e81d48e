import type { ComponentProps, KeyboardEvent, ReactNode } from "react";
import { classes } from "./classes";
import { stepFocus } from "./focus";
import "./Tabs.css";

const STEPS: Readonly<Record<string, 1 | -1>> = { ArrowRight: 1, ArrowLeft: -1 };

interface TabListProps extends ComponentProps<"div"> {
  readonly label: string;
  /** The tabs' ids, where other controls stand among them: a list of tabs may hold nothing else. */
  readonly tabIds?: readonly string[];
}

/** A list of elements with the role "tab": the arrow keys move between them, Enter and Space choose. */
export function TabList({ label, tabIds, className, children, ...rest }: TabListProps) {
  function onKeyDown(event: KeyboardEvent<HTMLElement>): void {
    const step = STEPS[event.key];
    if (!step || event.altKey) return;
    event.preventDefault();
    stepFocus(event.currentTarget, '[role="tab"]', step);
  }
  const list = { role: "tablist", "aria-label": label };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it hears the keys of its tabs
    <div className={classes("ui-tab-list", className)} onKeyDown={onKeyDown} {...(!tabIds && list)} {...rest}>
      {tabIds && <div aria-owns={tabIds.join(" ")} {...list} />}
      {children}
    </div>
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
