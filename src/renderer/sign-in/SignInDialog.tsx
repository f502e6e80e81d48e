// From picking a provider to a finished sign-in, one question a dialog.
import { useEffect, useEffectEvent, useState } from "react";
import type { ProviderView } from "../../shared/models";
import type { SignInMethod } from "../../shared/sign-in";
import { inWords } from "../../shared/strings";
import { type SignInStart, useActions } from "../actions";
import { useT } from "../i18n";
import { request } from "../request";
import { useModels } from "../streams";
import { Button, Dialog, DialogButtons, RadioGroup, useAction, useShown } from "../ui";
import { AccountBadge, KeyBadge, ProviderPicker } from "./ProviderPicker";
import { wayIn } from "./providers";
import { BackAndSubmit, SignInFlow } from "./SignInFlow";

/**
 * The method and ambient stages keep the provider as it stood when it was picked. A flow keeps
 * only its id, because SignInFlow reads the rest from the stream of that id.
 */
type Stage =
  | { readonly kind: "pick" }
  | { readonly kind: "method" | "ambient"; readonly provider: ProviderView }
  | { readonly kind: "flow"; readonly signInId: string };

/**
 * The pick is seeded from start at the first render and outlives each stage, so going back shows
 * the picker with the last choice still marked.
 */
export function SignInDialog({ start, onClose }: { start: SignInStart | null; onClose: () => void }) {
  const t = useT();
  const { navigate } = useActions();
  const providers = useModels()?.providers;
  const [pick, setPick] = useState(start);
  const { stage, setStage, starting, begin, leave } = useStages();

  // Takes a pick to its next stage. With a null method, a provider that has both an account and a
  // login key makes wayIn give "method" and so asks; with "oauth" already chosen, the same
  // provider starts at once. A provider that isn't in the list leaves the pick set and the stage
  // as it is.
  function proceed(next: SignInStart): void {
    setPick(next);
    const provider = providers?.find(({ id }) => id === next.providerId);
    if (!provider) return;
    const way = wayIn(provider, next.method);
    if (way === "method" || way === "ambient") setStage({ kind: way, provider });
    else begin(provider.id, way);
  }

  const arrived = providers !== undefined;
  // An effect event sees the current start and providers, so neither has to be a dependency of the
  // effect below.
  const proceedWithStart = useEffectEvent(() => start && proceed(start));
  // A start given from outside can go on only once the catalog is there to look it up in. Later
  // catalog updates leave arrived true, so they don't start the sign-in a second time.
  useEffect(() => {
    if (arrived) proceedWithStart();
  }, [arrived]);

  function leaveAndClose(): void {
    leave();
    onClose();
  }

  function addCustomProvider(): void {
    onClose();
    navigate({ kind: "settings", page: "models", field: "custom-provider" });
  }

  // Both ways out of a flow go through leave, so the main process is told to end the sign-in even
  // after its last step.
  if (stage.kind === "flow") return <SignInFlow signInId={stage.signInId} onBack={leave} onDone={leaveAndClose} />;
  if (stage.kind === "method")
    return (
      <MethodStep provider={stage.provider} onBack={leave} onStart={(method) => begin(stage.provider.id, method)} />
    );
  if (stage.kind === "ambient") return <AmbientStep provider={stage.provider} onBack={leave} />;
  return (
    <Dialog
      title={t("signIn.title")}
      onSubmit={() => pick && proceed(pick)}
      onClose={onClose}
      footer={
        <>
          <button type="button" className="link small" onClick={addCustomProvider}>
            {t("custom.addTitle")}
          </button>
          <span className="gap" />
          <DialogButtons submit={t("common.continue")} disabled={!pick || starting} onCancel={onClose} />
        </>
      }
    >
      <ProviderPicker providers={providers ?? []} picked={pick} onPick={setPick} onSubmit={proceed} />
    </Dialog>
  );
}

/** A sign-in that waits in the browser goes on when another overlay takes the dialog's place. */
function useStages() {
  const { report } = useActions();
  const [stage, setStage] = useState<Stage>({ kind: "pick" });
  const { busy, run } = useAction();
  const shown = useShown();

  // Only a flow has something running to end. The request isn't awaited: the picker returns at
  // once, and a failure is just reported.
  function leave(): void {
    if (stage.kind === "flow") request("auth.end", { signInId: stage.signInId }).catch(report);
    setStage({ kind: "pick" });
  }

  async function signIn(providerId: string, method: SignInMethod): Promise<void> {
    const { signInId } = await request("auth.signIn", { providerId, method });
    // The dialog may have gone while the request ran. Nobody would then hold the new id, so the
    // sign-in is ended here.
    if (shown.current) setStage({ kind: "flow", signInId });
    else await request("auth.end", { signInId });
  }

  // The catch sits inside run, so a failed request is reported and the stage stays where it was.
  const begin = (providerId: string, method: SignInMethod) => run(() => signIn(providerId, method).catch(report));
  return { stage, setStage, starting: busy, begin, leave };
}

interface StepProps {
  readonly provider: ProviderView;
  readonly onBack: () => void;
}

/**
 * Reached only when wayIn finds both an account and a login key, so both options can be started.
 */
function MethodStep({ provider, onBack, onStart }: StepProps & { onStart: (method: SignInMethod) => void }) {
  const t = useT();
  const [method, setMethod] = useState<SignInMethod>("oauth");
  const title = t("signIn.howTitle", { name: provider.name });
  return (
    <Dialog
      title={title}
      onSubmit={() => onStart(method)}
      onClose={onBack}
      footer={<BackAndSubmit submit={t("common.continue")} onBack={onBack} />}
    >
      <RadioGroup<SignInMethod>
        label={title}
        value={method}
        options={[
          {
            value: "oauth",
            label: (
              <>
                {inWords([provider.account?.name ?? provider.name], t)} <AccountBadge provider={provider} />
              </>
            ),
          },
          {
            value: "api_key",
            label: (
              <>
                {inWords([provider.apiKey?.name ?? provider.name], t)} <KeyBadge provider={provider} />
              </>
            ),
          },
        ]}
        onValue={setMethod}
      />
    </Dialog>
  );
}

function AmbientStep({ provider, onBack }: StepProps) {
  const t = useT();
  return (
    <Dialog title={provider.name} onClose={onBack} footer={<Button onClick={onBack}>{t("common.back")}</Button>}>
      <p className="dim">{t("signIn.outside", { method: inWords([provider.apiKey?.name ?? provider.name], t) })}</p>
    </Dialog>
  );
}
