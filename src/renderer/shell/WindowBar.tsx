/*
 * Draws a window's frame bar: the sidebar toggle, back and forward, and on Windows the application
 * menus. Whether a handler is given decides how its button looks: without one the toggle is left
 * out, while back and forward keep their place and are disabled. The menus' contents are not drawn
 * here, as a press only requests the menu by name.
 */
import { ArrowLeft, ArrowRight, PanelLeft } from "lucide-react";
import { useT } from "../i18n";
import { request } from "../request";
import { Button, IconButton } from "../ui";

/**
 * Each name serves twice, as the end of a label's key ("menu.file") and as what "app.menu" is
 * asked for.
 */
const MENUS = ["file", "edit", "view", "help"] as const;

interface WindowBarProps {
  readonly platform: string;
  /** Absent in a window without a sidebar. */
  readonly onToggleSidebar: (() => void) | undefined;
  /** Each absent while there is nowhere to go. */
  readonly onBack: (() => void) | undefined;
  readonly onForward: (() => void) | undefined;
}

export function WindowBar({ platform, onToggleSidebar, onBack, onForward }: WindowBarProps) {
  const t = useT();
  return (
    <header className="frame-bar">
      {onToggleSidebar && <IconButton label={t("bar.toggleSidebar")} icon={<PanelLeft />} onClick={onToggleSidebar} />}
      <IconButton label={t("bar.back")} icon={<ArrowLeft />} disabled={!onBack} onClick={onBack} />
      <IconButton label={t("bar.forward")} icon={<ArrowRight />} disabled={!onForward} onClick={onForward} />
      {platform === "win32" && (
        <nav className="frame-menus" aria-label={t("bar.menu")}>
          {MENUS.map((menu) => (
            <Button
              key={menu}
              variant="quiet"
              aria-haspopup="menu"
              onClick={(event) => popUp(menu, event.currentTarget)}
            >
              {t(`menu.${menu}`)}
            </Button>
          ))}
        </nav>
      )}
    </header>
  );
}

function popUp(menu: (typeof MENUS)[number], button: HTMLElement): void {
  // The menu hangs from the button's lower left corner: with left 80 and bottom 32 it is asked for
  // at x 80, y 32.
  const { left, bottom } = button.getBoundingClientRect();
  request("app.menu", { menu, x: left, y: bottom }).catch(console.error);
}
