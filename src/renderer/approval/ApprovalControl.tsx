// The button that shows how the agent's actions are approved, and its menu of tiers.
import { Hand, type LucideIcon, ShieldAlert, ShieldCheck } from "lucide-react";
import { useRef } from "react";
import { APPROVAL_TIERS, type ApprovalMode, type ApprovalTier } from "../../shared/decisions";
import type { ApprovalState } from "../../shared/session";
import type { Translate } from "../../shared/strings";
import { useActions } from "../actions";
import { useT } from "../i18n";
import { Button, classes, Item, Popover, useAnchor, useMenuKeys } from "../ui";
import { MODE_KEYS, TIER_HELP_KEYS } from "./approval-text";
import "./ApprovalControl.css";

export interface ApprovalControls {
  readonly state: ApprovalState;
  /**
   * Takes a tier or plan, so "auto-edit" can be shown by this control but not chosen in it.
   */
  readonly setMode: (mode: ApprovalTier | "plan") => void;
  readonly leavePlan: () => void;
}

/**
 * Keyed by the tier type, so a new tier does not compile until it has an icon.
 */
export const TIER_ICONS: Readonly<Record<ApprovalTier, LucideIcon>> = {
  default: Hand,
  auto: ShieldCheck,
  yolo: ShieldAlert,
};

/**
 * Folds the modes into tiers: "auto" and "yolo" stand for themselves, while "default", "auto-edit"
 * and "plan" all give "default".
 */
export function tierOf(mode: ApprovalMode): ApprovalTier {
  return mode === "auto" || mode === "yolo" ? mode : "default";
}

/** The approval mode, or in plan mode the one that leaving it returns to. */
export function modeOutsidePlan({ mode, prePlanMode }: ApprovalState): ApprovalMode {
  // In plan mode with "auto" before it this gives "auto"; where no earlier mode is recorded it
  // gives "default".
  return mode === "plan" ? (prePlanMode ?? "default") : mode;
}

/**
 * MODE_KEYS words "auto-edit" and "default" alike, so the added part is what tells the two apart.
 */
export function approvalLabel(mode: ApprovalMode, t: Translate): string {
  return mode === "auto-edit" ? `${t(MODE_KEYS[mode])} · ${t("mode.editsAllowed")}` : t(MODE_KEYS[mode]);
}

export function ApprovalControl({ controls }: { controls: ApprovalControls }) {
  const t = useT();
  const menu = useAnchor("above");
  // Plan mode has a chip of its own.
  const mode = modeOutsidePlan(controls.state);
  // The tier picks the icon and the marked row, but the label comes from the full mode. In
  // "auto-edit" the button therefore shows the icon of "default" with the longer label.
  const tier = tierOf(mode);
  const Icon = TIER_ICONS[tier];
  const label = approvalLabel(mode, t);
  return (
    <>
      <Button
        variant="quiet"
        menu
        className={classes(tier === "yolo" && "warn")}
        icon={<Icon />}
        aria-label={t("composer.approval", { mode: label })}
        aria-expanded={menu.anchor !== null}
        onClick={menu.open}
      >
        <span className="cut">{label}</span>
      </Button>
      {menu.anchor && (
        <Popover
          anchor={menu.anchor}
          label={t("composer.approvalMenu")}
          className="approval-control-menu"
          onClose={menu.close}
        >
          <TierMenu controls={controls} shown={tier} onClose={menu.close} />
        </Popover>
      )}
    </>
  );
}

/**
 * The tier to mark is handed in because the state alone may say "plan". In plan mode the row of
 * the tier outside it is still selected and takes the focus, but no row counts as checked. Needs
 * the window's actions around it, since useActions throws without them.
 */
function TierMenu({
  controls,
  shown,
  onClose,
}: {
  controls: ApprovalControls;
  shown: ApprovalTier;
  onClose: () => void;
}) {
  const t = useT();
  const { navigate } = useActions();
  const list = useRef<HTMLDivElement>(null);
  useMenuKeys(list);
  // Wraps a choice so that the menu is told to close before the choice acts. The link to the
  // settings and the rows share it, so neither can leave the menu open.
  function closing(act: () => void): () => void {
    return () => {
      onClose();
      act();
    };
  }
  return (
    <>
      <div className="approval-control-head">
        {t("composer.approvalQuestion")}
        <button
          type="button"
          className="link"
          onClick={closing(() => navigate({ kind: "settings", page: "permissions" }))}
        >
          {t("composer.saveDefault")}
        </button>
      </div>
      <div ref={list} role="menu" aria-label={t("composer.approvalMenu")}>
        {APPROVAL_TIERS.map((tier) => {
          const Icon = TIER_ICONS[tier];
          // In an untrusted state the "yolo" row stays in the list but is disabled, loses its
          // warning colour and explains the lock in place of its usual help.
          const locked = tier === "yolo" && !controls.state.trusted;
          return (
            <Item
              key={tier}
              role="menuitemradio"
              aria-checked={tier === shown && controls.state.mode !== "plan"}
              className={classes(tier === "yolo" && !locked && "warn")}
              icon={<Icon size={15} />}
              description={t(locked ? "mode.fullLocked" : TIER_HELP_KEYS[tier])}
              selected={tier === shown}
              disabled={locked}
              data-autofocus={tier === shown || undefined}
              onClick={closing(() => controls.setMode(tier))}
            >
              {t(MODE_KEYS[tier])}
            </Item>
          );
        })}
      </div>
    </>
  );
}
