// Installing a package: its source, what that would do, and how the task goes.
import { type FormEvent, useRef, useState } from "react";
import type { InstallPlan, PackageTask } from "../../../shared/extensions";
import { useT } from "../../i18n";
import { request } from "../../request";
import { Beside, Button, ErrorLine, Input, Note, useAction } from "../../ui";

/**
 * Leads a package from a typed source to an installation in two steps: submitting the field asks
 * for a plan, and only confirming that plan sends the install request. How the work goes is read
 * from the task prop, which brings up the busy note or the closing note. A plan is kept with the
 * text it was asked for, and shows only while the field still holds that text and no task runs.
 */
interface InstallBoxProps {
  readonly task: PackageTask;
  readonly offline: boolean;
  readonly onFail: (failure: unknown) => void;
}

export function InstallBox({ task, offline, onFail }: InstallBoxProps) {
  const t = useT();
  const input = useRef<HTMLInputElement>(null);
  const [text, setText] = useState("");
  // With the text that it answers: a plan that comes after more typing is not the plan of what the field shows.
  const [planned, setPlanned] = useState<{ text: string; plan: InstallPlan } | null>(null);
  // Shared by both requests, so a failed plan and a failed install request show in the same line
  // under the field.
  const asking = useAction();
  const running = task.kind === "running";

  function askPlan(event: FormEvent): void {
    // The browser's own submit would load the page anew and drop the state held here.
    event.preventDefault();
    asking.run(async () => {
      // The text comes from the render in which the form was submitted. It is stored untrimmed, to
      // compare with the field, and sent trimmed. Submit "npm:a" and type "b" before the answer:
      // the plan is stored under "npm:a", the field holds "npm:ab", and no plan shows.
      setPlanned({
        text,
        plan: await request("extensions.plan", { source: text.trim(), scope: "user", folder: null }),
      });
    });
  }

  function change(next: string): void {
    setText(next);
    // Cancel passes the text unchanged, so it is this line that takes the plan away.
    setPlanned(null);
    // The plan's buttons vanish with it, and keyboard focus would be lost with the pressed one.
    input.current?.focus();
  }

  // Takes source and scope from the confirmed plan, not from the field. Emptying the field first
  // removes the plan at once, so it cannot be confirmed a second time.
  function install({ source, scope }: InstallPlan): void {
    change("");
    asking.run(() => request("extensions.install", { source, scope, folder: null }));
  }

  function stop(): void {
    // The pressed button goes away once the task no longer runs, so focus moves to the field
    // beforehand.
    input.current?.focus();
    request("extensions.stopTask", {}).catch(onFail);
  }

  return (
    <div id="setting-packages" className="extensions-page-install">
      <form onSubmit={askPlan}>
        <Beside>
          <Input
            ref={input}
            className="gap"
            mono
            aria-label={t("extensions.source")}
            placeholder={t("extensions.sourcePlaceholder")}
            value={text}
            onValue={change}
          />
          <Button type="submit" variant="strong" disabled={running || text.trim() === ""}>
            {t("extensions.install")}
          </Button>
        </Beside>
        <ErrorLine text={asking.error} />
      </form>
      {planned?.text === text && !running && (
        <Plan plan={planned.plan} onInstall={install} onCancel={() => change(text)} />
      )}
      {running && (
        <Note
          kind="busy"
          className="extensions-page-running"
          actions={
            task.action !== "remove" && (
              <Button variant="quiet" onClick={stop}>
                {t("common.cancel")}
              </Button>
            )
          }
        >
          {t(`extensions.running.${task.action}`, { source: task.source })}
          {task.message && ` · ${task.message}`}
        </Note>
      )}
      {task.kind === "done" && (
        <Note kind="ok" onDismiss={() => void request("extensions.dismissTask", {}).catch(onFail)}>
          <TaskOutcome task={task} offline={offline} />
        </Note>
      )}
    </div>
  );
}

interface PlanProps {
  readonly plan: InstallPlan;
  readonly onInstall: (plan: InstallPlan) => void;
  readonly onCancel: () => void;
}

/**
 * Spells out the consequences before anything is installed. A local package is described by its
 * folder alone; for the other kinds the kind is named too, and a further line about scripts is
 * added.
 */
function Plan({ plan, onInstall, onCancel }: PlanProps) {
  const t = useT();
  const { source, scope, kind, folder, settingsFile: file } = plan;
  return (
    <Note kind="asks">
      <div role="alert">
        <p>
          <b>{t("extensions.runsCode")}</b>
        </p>
        <p>
          {kind === "local" ? t("extensions.whereLocal", { folder }) : t("extensions.whereInstalled", { kind, folder })}
        </p>
        <p>{t(scope === "user" ? "extensions.declaredUser" : "extensions.declaredProject", { file })}</p>
        {kind !== "local" && <p>{t("extensions.scriptsRun")}</p>}
      </div>
      <Beside>
        <Button variant="primary" className="extensions-page-confirm" onClick={() => onInstall(plan)}>
          <span className="cut">{t("extensions.installNow", { source })}</span>
        </Button>
        <Button variant="quiet" onClick={onCancel}>
          {t("common.cancel")}
        </Button>
      </Beside>
    </Note>
  );
}

function TaskOutcome({ task, offline }: { task: Extract<PackageTask, { kind: "done" }>; offline: boolean }) {
  const t = useT();
  const { action, source, results } = task;
  if (action === "install") return t("extensions.installed", { source });
  if (action === "remove") return t("extensions.removed", { source });
  // Only an action other than install and remove gets this far. Being offline is checked before
  // the empty results, which would otherwise read as "up to date" although nothing could be looked
  // up.
  if (offline) return t("extensions.updateOffline");
  if (results.length === 0) return t("extensions.upToDate", { source });
  return <span className="mono">{results.join(" · ")}</span>;
}
