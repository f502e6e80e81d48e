import { type KeyboardEvent, useState } from "react";
import { useT } from "../../i18n";

interface AddressProps {
  readonly url: string | null;
  readonly onEnter: (typed: string) => void;
  /** Takes the keyboard away from the field. */
  readonly onLeave: () => void;
}

/** The tab's address, which gives way to what the user types for as long as the field has the keyboard. */
export function Address({ url, onEnter, onLeave }: AddressProps) {
  const t = useT();
  const [typed, setTyped] = useState<string | null>(null);

  function onKeyDown(event: KeyboardEvent): void {
    if (event.nativeEvent.isComposing) return;
    if (event.key === "Enter" && typed?.trim()) onEnter(typed);
    else if (event.key !== "Escape") return;
    event.preventDefault();
    setTyped(null);
    onLeave();
  }

  return (
    <input
      className="browser-address"
      data-pane-keyboard={url === null || undefined}
      aria-label={t("browser.address")}
      placeholder={t("browser.addressPlaceholder")}
      spellCheck={false}
      autoComplete="off"
      maxLength={8192}
      value={typed ?? url ?? ""}
      onChange={(event) => setTyped(event.target.value)}
      // While the user looks something up in another window, the field stays the active element.
      onFocus={({ target }) => typed === null && target.select()}
      onBlur={({ target }) => document.activeElement !== target && setTyped(null)}
      onKeyDown={onKeyDown}
    />
  );
}
