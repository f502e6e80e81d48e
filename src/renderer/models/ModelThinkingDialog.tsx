// Each model's own thinking level.
import { type ModelRef, modelKey, type ThinkingLevel } from "../../shared/models";
import { useT } from "../i18n";
import { request } from "../request";
import { useModels } from "../streams";
import { Button, Dialog, Lines, Select, useReport } from "../ui";
import { levelOptions, thinks } from "./model-text";
import "./ModelThinkingDialog.css";

/**
 * "default" is not a level but the absence of one: choosing it clears the model's own entry, so
 * that the general level applies again. The session is null because the setting is made outside
 * any session. Callers pass a whole model view, so the reference is built anew with only its two
 * identifying fields.
 */
function setLevel({ provider, id }: ModelRef, level: ThinkingLevel | "default"): Promise<null> {
  const model = { provider, id };
  return level === "default"
    ? request("models.clearThinking", { model })
    : request("models.setThinking", { model, level, sessionId: null });
}

/**
 * Keeps no copy of the levels. Each select reads its value from the catalog, and a change is sent
 * as a request, so the new level shows once `useModels` delivers a catalog that holds it. Failures
 * go to `report`. Models without a choice of levels are listed too, with a note in place of the
 * select.
 */
export function ModelThinkingDialog({ onClose }: { onClose: () => void }) {
  const t = useT();
  const report = useReport();
  // Until the catalog arrives, neither the note about having no models nor any row is shown: the
  // length is then undefined, not 0.
  const catalog = useModels();
  return (
    <Dialog
      wide
      title={t("perModel.title")}
      subtitle={t("perModel.help")}
      onClose={onClose}
      footer={
        <Button variant="primary" onClick={onClose}>
          {t("common.close")}
        </Button>
      }
    >
      {catalog?.models.length === 0 && <p className="dim">{t("models.noneBody")}</p>}
      <Lines className="model-thinking-dialog-list">
        {catalog?.models.map((model) => (
          <div key={modelKey(model)}>
            <span className="gap cut">
              {model.id} <span className="small faint">{model.provider}</span>
            </span>
            {thinks(model) ? (
              <Select<ThinkingLevel | "default">
                aria-label={t("perModel.for", { model: model.id })}
                value={catalog.defaults.modelThinking[modelKey(model)] ?? "default"}
                options={[{ value: "default", label: t("perModel.default") }, ...levelOptions(model.thinkingLevels, t)]}
                onValue={(level) => setLevel(model, level).catch(report)}
              />
            ) : (
              <span className="help">{t("perModel.none")}</span>
            )}
          </div>
        ))}
      </Lines>
    </Dialog>
  );
}
