import { useT } from "../../i18n";
import { Note } from "../../ui";

/** What is wrong with the files of providers and keys. `lead` takes the place of the usual first line. */
export function Trouble({ lead, error }: { lead?: string | undefined; error: string | null }) {
  const t = useT();
  if (!lead && !error) return null;
  return (
    <Note kind="err">
      {lead ?? t("custom.sdkError")}
      {error && <pre className="mono">{error}</pre>}
    </Note>
  );
}
