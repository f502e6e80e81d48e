// The switches of the extensions that come with the app.
import { BUILTIN, type ExtensionsView, type ResourceScope, type ResourceToggle } from "../../../shared/extensions";
import type { StringKey } from "../../../shared/strings";
import { useT } from "../../i18n";
import { FootNote, SettingsSection, Toggle } from "../../settings/controls";
import { Badge } from "../../ui";

/** In the order shown. Any other follows under its own name. */
const BUILTIN_LABELS = new Map<string, StringKey>([
  ["mcp", "builtin.mcp"],
  ["approval", "builtin.approval"],
  ["agents", "builtin.agents"],
  ["memory", "builtin.memory"],
  ["goals", "builtin.goals"],
  ["cron", "builtin.cron"],
  ["worktree", "builtin.worktree"],
  ["web-fetch", "builtin.webFetch"],
  ["web-search", "builtin.webSearch"],
  ["hooks", "builtin.hooks"],
  ["skills", "builtin.skills"],
  ["todo", "builtin.todo"],
  ["codemode", "builtin.codemode"],
  ["tool-search", "builtin.toolSearch"],
  ["lsp", "builtin.lsp"],
  ["questions", "builtin.questions"],
  ["llama.cpp", "builtin.llama"],
]);

interface BuiltinsProps {
  readonly view: ExtensionsView;
  /**
   * The scope handed over here is "user" on every switch, and the path is the name with BUILTIN in
   * front.
   */
  readonly onToggle: (change: ResourceToggle, scope: ResourceScope) => void;
}

export function Builtins({ view: { builtins, userFile }, onToggle }: BuiltinsProps) {
  const t = useT();
  // Walks the labels rather than the extensions, which gives the order of the map and drops labels
  // without an extension. The Set below then appends the rest: lsp, x, mcp come out as mcp, lsp,
  // x. It can tell duplicates because filter returns the same objects, not copies.
  const known = [...BUILTIN_LABELS.keys()].flatMap((name) => builtins.filter((builtin) => builtin.name === name));
  return (
    <SettingsSection id="builtin" title={t("extensions.builtin")}>
      <div className="extensions-page-builtins">
        {[...new Set([...known, ...builtins])].map(({ name, enabled }) => {
          // An extension missing from the map has no key and shows its raw name, so a new one
          // works before it gets a label.
          const key = BUILTIN_LABELS.get(name);
          const label = key ? t(key) : name;
          return (
            <div key={name} id={`setting-builtin-${name}`}>
              <Toggle
                label={label}
                checked={enabled}
                onChange={(on) => onToggle({ kind: "extensions", path: BUILTIN + name, enabled: on }, "user")}
              />
              {label}
              {name === "lsp" && <Badge>{t("builtin.experimental")}</Badge>}
            </div>
          );
        })}
      </div>
      <FootNote>{t("extensions.builtinUser", { file: userFile })}</FootNote>
    </SettingsSection>
  );
}
