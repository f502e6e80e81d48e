// The skills and the prompt templates, each with its switch.
import type {
  NamedResource,
  PromptView,
  ResourceOrigin,
  ResourceScope,
  ResourceToggle,
  SkillView,
} from "../../../shared/extensions";
import type { Translate } from "../../../shared/strings";
import { useT } from "../../i18n";
import { FootNote, SettingsSection, SettingsTable, Toggle } from "../../settings/controls";
import { Badge, Button, classes, Empty } from "../../ui";

/**
 * Renders two similar tables whose rows show a resource, where it comes from, a switch and a
 * button that opens its file. Neither table keeps state: a switch reports the wanted change
 * through onToggle, and its position follows the enabled field of the props. Both share About and
 * OriginCell for the common cells, and these share originLabel, so an origin reads the same
 * wherever it is named.
 */
interface ResourceActions {
  /**
   * The scope travels beside the change because the change itself holds only kind, path and the
   * new state. Both tables take it from the origin of the resource.
   */
  readonly onToggle: (change: ResourceToggle, scope: ResourceScope) => void;
  /**
   * Gets the path of the resource itself, which for a skill is not the path that its switch
   * reports.
   */
  readonly onOpen: (path: string) => void;
}

/**
 * The name is dimmed while the skill is switched off, but the row stays, so that it can be
 * switched on again. A skill without model invocation gets an extra line that names it as
 * available by command only.
 */
export function SkillsTable({ skills, onToggle, onOpen }: ResourceActions & { skills: readonly SkillView[] }) {
  const t = useT();
  return (
    <SettingsSection id="skills" title={t("extensions.skills")}>
      {skills.length === 0 ? (
        <Empty>{t("extensions.noSkills")}</Empty>
      ) : (
        <SettingsTable
          label={t("extensions.skills")}
          columns={[t("extensions.skill"), t("extensions.from"), t("extensions.loaded")]}
        >
          {skills.map((skill) => {
            // Two paths with different uses: path identifies the row and is what the button opens,
            // while resource is what the switch sends as the path of the change. Swapping them
            // would address the toggle to something else.
            const { name, path, resource, origin, enabled } = skill;
            return (
              <tr key={path}>
                <td className="extensions-page-resource" data-wraps>
                  <b className={classes(!enabled && "faint")}>{name}</b>
                  <About resource={skill} />
                  {!skill.modelInvocation && <p className="help">{t("extensions.commandOnly", { name })}</p>}
                </td>
                <OriginCell origin={origin} />
                <td>
                  <Toggle
                    label={t("extensions.loadSkill", { name })}
                    checked={enabled}
                    onChange={(on) => onToggle({ kind: "skills", path: resource, enabled: on }, origin.scope)}
                  />
                </td>
                <td>
                  <span className="extensions-page-command mono small faint cut">/skill:{name}</span>
                  <Button variant="quiet" aria-label={t("extensions.openSkill", { name })} onClick={() => onOpen(path)}>
                    {t("settings.openInEditor")}
                  </Button>
                </td>
              </tr>
            );
          })}
        </SettingsTable>
      )}
    </SettingsSection>
  );
}

/**
 * Unlike a skill, a prompt has one path for everything: the row key, the switch and the button
 * that opens it.
 */
export function PromptsTable({ prompts, onToggle, onOpen }: ResourceActions & { prompts: readonly PromptView[] }) {
  const t = useT();
  // Four headings for five cells: the last cell holds only the open button and has no heading.
  const columns = [t("extensions.template"), t("extensions.from"), t("extensions.arguments"), t("extensions.loaded")];
  return (
    <SettingsSection id="prompts" title={t("extensions.prompts")}>
      {prompts.length === 0 ? (
        <Empty>{t("extensions.noPrompts")}</Empty>
      ) : (
        <SettingsTable label={t("extensions.prompts")} columns={columns}>
          {prompts.map((prompt) => {
            // The argument hint may be absent; its cell then shows a faint dash in place of the
            // monospaced hint.
            const { name, path, origin, enabled, argumentHint } = prompt;
            return (
              <tr key={path}>
                <td className="extensions-page-resource" data-wraps>
                  <b className={classes("mono small", !enabled && "faint")}>/{name}</b>
                  <About resource={prompt} />
                </td>
                <OriginCell origin={origin} />
                <td className={argumentHint ? "mono small dim" : "faint"}>{argumentHint ?? "—"}</td>
                <td>
                  <Toggle
                    label={t("extensions.loadPrompt", { name })}
                    checked={enabled}
                    onChange={(on) => onToggle({ kind: "prompts", path, enabled: on }, origin.scope)}
                  />
                </td>
                <td>
                  <Button
                    variant="quiet"
                    aria-label={t("extensions.openPrompt", { name })}
                    onClick={() => onOpen(path)}
                  >
                    {t("settings.openInEditor")}
                  </Button>
                </td>
              </tr>
            );
          })}
        </SettingsTable>
      )}
      <FootNote>{t("extensions.resourcesNote")}</FootNote>
    </SettingsSection>
  );
}

/**
 * Takes only what skills and prompts have in common, so either can be passed whole. The warning
 * appears when another resource takes this one's place, and names the origin of that other one,
 * not of this one. It returns a fragment, to sit inside the name cell of the caller.
 */
function About({ resource: { description, shadowedBy } }: { resource: NamedResource }) {
  const t = useT();
  return (
    <>
      <p className="help">{description}</p>
      {shadowedBy && <p className="small warn">{t("extensions.shadowed", { source: originLabel(shadowedBy, t) })}</p>}
    </>
  );
}

/**
 * Returns the table cell itself, so it has to stand directly in a row. The inner span carries the
 * class for cutting, since a package source can be long.
 */
function OriginCell({ origin }: { origin: ResourceOrigin }) {
  const t = useT();
  return (
    <td>
      <Badge className="extensions-page-origin">
        <span className="cut">{originLabel(origin, t)}</span>
      </Badge>
    </td>
  );
}

/**
 * A package is named by its source, untranslated, because the scope would not tell which package
 * it was. Anything else is named by its scope: the scope "user" looks up "extensions.user".
 */
function originLabel(origin: ResourceOrigin, t: Translate): string {
  return origin.kind === "package" ? origin.source : t(`extensions.${origin.scope}`);
}
