/*
 * A button that has a session's comments sent. It is disabled without unsent ones, and a failed
 * request is reported.
 */
import { useT } from "../i18n";
import { request } from "../request";
import { Button, useReport } from "../ui";

export function SendComments({ sessionId, unsent }: { sessionId: string; unsent: boolean }) {
  const t = useT();
  const report = useReport();
  return (
    <Button disabled={!unsent} onClick={() => request("session.sendComments", { sessionId }).catch(report)}>
      {t("review.send")}
    </Button>
  );
}
