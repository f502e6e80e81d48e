import { useT } from "../i18n";
import { request } from "../request";
import type { Report } from "../ui";
import { Button } from "../ui";

export function SendComments({ sessionId, unsent, report }: { sessionId: string; unsent: boolean; report: Report }) {
  const t = useT();
  return (
    <Button disabled={!unsent} onClick={() => request("session.sendComments", { sessionId }).catch(report)}>
      {t("review.send")}
    </Button>
  );
}
