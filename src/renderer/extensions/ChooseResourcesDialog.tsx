// Which files of a package load.
import { useState } from "react";
import { type PackageView, RESOURCE_KINDS, type ResourceToggle } from "../../shared/extensions";
import { useT } from "../i18n";
import { Checkbox, Dialog, DialogButtons, ErrorLine, FieldGroup, useAction } from "../ui";

interface ChooseResourcesDialogProps {
  readonly pkg: PackageView;
  /** When it fails, the dialog stays with its ticks and shows why. */
  readonly onSave: (choices: ResourceToggle[]) => Promise<unknown>;
  readonly onClose: () => void;
}

export function ChooseResourcesDialog({ pkg, onSave, onClose }: ChooseResourcesDialogProps) {
  const t = useT();
  // Keeps the error of a failed save, which the line at the bottom of the dialog shows.
  const saving = useAction();
  // Holds only the boxes that were clicked, by path. It is copied on each change, because React
  // skips the render when it is given the same map again.
  const [ticked, setTicked] = useState<ReadonlyMap<string, boolean>>(new Map());
  const resources = pkg.resources.map((resource) => ({
    ...resource,
    enabled: ticked.get(resource.path) ?? resource.enabled,
  }));
  // Used twice per kind: to leave out kinds without resources, and to list the rest. Saving does
  // not go by kind; it passes on every resource with its current state, changed or not.
  const ofKind = (wanted: string) => resources.filter(({ kind }) => kind === wanted);
  return (
    <Dialog
      title={t("extensions.chooseTitle")}
      subtitle={<span className="mono">{pkg.source}</span>}
      footer={<DialogButtons submit={t("common.save")} onCancel={onClose} />}
      onSubmit={() => saving.run(() => onSave(resources.map(({ kind, path, enabled }) => ({ kind, path, enabled }))))}
      onClose={onClose}
    >
      {RESOURCE_KINDS.filter((kind) => ofKind(kind).length > 0).map((kind) => (
        <FieldGroup key={kind} label={t(`extensions.kind.${kind}`)}>
          {ofKind(kind).map(({ path, name, enabled }) => (
            <Checkbox
              key={path}
              label={<span className="mono small">{name}</span>}
              checked={enabled}
              onValue={(checked) => setTicked(new Map(ticked).set(path, checked))}
            />
          ))}
        </FieldGroup>
      ))}
      <p className="help">{t("extensions.chooseNote")}</p>
      <ErrorLine text={saving.error} />
    </Dialog>
  );
}
