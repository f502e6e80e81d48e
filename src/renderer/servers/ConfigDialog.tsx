/*
 * Submitting asks the main process to open the configuration file with `create` set, and closes
 * the dialog only when that succeeds; a failure shows as an error line and leaves the dialog open.
 * Copying the path changes nothing else.
 */
import { useT } from "../i18n";
import { request } from "../request";
import { Button, Dialog, ErrorLine, useAction, useCopy } from "../ui";

/** Offers to create the SSH configuration file, which is missing. */
export function ConfigDialog({ file, onClose }: { file: string; onClose: () => void }) {
  const t = useT();
  // `busy` disables the submit button while the request runs.
  const { run, busy, error } = useAction();
  const { copy, copied } = useCopy();
  return (
    <Dialog
      title={t("servers.configMissingTitle")}
      subtitle={t("servers.configMissing")}
      footer={
        <>
          <Button onClick={() => copy(file)}>{t(copied ? "actions.copied" : "servers.copyPath")}</Button>
          <Button type="submit" variant="primary" data-autofocus disabled={busy}>
            {t("servers.createConfig")}
          </Button>
        </>
      }
      onSubmit={() => run(() => request("servers.openConfig", { create: true }).then(onClose))}
      onClose={onClose}
    >
      <p className="mono small">{file}</p>
      <ErrorLine text={error} />
    </Dialog>
  );
}
