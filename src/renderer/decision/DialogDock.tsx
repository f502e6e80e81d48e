// What an extension asks: a choice, a yes or no, a line, or a text.
import { useT } from "../i18n";
import { isEnter } from "../keys";
import { Button, Input, TextArea } from "../ui";
import { createBegunAnswer } from "./begun-answer";
import { Dock, DockOption, DockOptions, type DockProps } from "./Dock";

/**
 * Once the first two kinds have returned, only "input" and "editor" are left, which is what
 * `TextDock` accepts. A new kind would need its own branch above that line.
 */
export function DialogDock({ decision, ...dock }: DockProps<"select" | "confirm" | "input" | "editor">) {
  if (decision.kind === "select") return <SelectDock {...dock} decision={decision} />;
  if (decision.kind === "confirm") return <ConfirmDock {...dock} decision={decision} />;
  return <TextDock {...dock} decision={decision} />;
}

function SelectDock({ decision: { title, options }, badges, answer }: DockProps<"select">) {
  function choose(index: number): void {
    // `onNumber` may name an index past the end: with two options, the key 9 asks for index 8,
    // finds undefined and answers nothing. The test is against undefined, so an empty label still
    // counts as a choice.
    const value = options[index];
    if (value !== undefined) answer({ kind: "select", value });
  }
  return (
    <Dock title={title} end={badges}>
      <DockOptions label={title} onNumber={choose}>
        {[...options.entries()].map(([index, label]) => (
          <DockOption key={index} sign={index + 1} label={label} data-autofocus onClick={() => choose(index)} />
        ))}
      </DockOptions>
    </Dock>
  );
}

function ConfirmDock({ decision: { title, message }, badges, answer }: DockProps<"confirm">) {
  const t = useT();
  const footer = (
    <>
      <Button onClick={() => answer({ kind: "confirm", confirmed: false })}>{t("decision.no")}</Button>
      <Button variant="primary" onClick={() => answer({ kind: "confirm", confirmed: true })}>
        {t("decision.yes")}
      </Button>
    </>
  );
  return (
    <Dock title={title} end={badges} footer={footer}>
      {message && <p>{message}</p>}
    </Dock>
  );
}

/**
 * Made once for the module, so that a text outlives the dock that it was typed in. Both text kinds
 * share it, told apart by session and by what the decision asks.
 */
const useText = createBegunAnswer<string>();

function TextDock({ sessionId, decision, badges, answer }: DockProps<"input" | "editor">) {
  const t = useT();
  // The third argument counts only until something has been typed: an editor then starts from the
  // text it was sent, a line starts empty.
  const [value, setValue] = useText(sessionId, decision, decision.kind === "editor" ? decision.text : "");
  // Goes out untrimmed and maybe empty: OK on an untouched line answers with "", while Cancel
  // answers "dismiss", which carries no text.
  const submit = () => answer({ kind: "text", value });
  const field = { "aria-label": decision.title, "data-autofocus": true, value, onValue: setValue };
  const footer = (
    <>
      <Button onClick={() => answer({ kind: "dismiss" })}>{t("common.cancel")}</Button>
      <Button variant="primary" onClick={submit}>
        {t(decision.kind === "editor" ? "common.save" : "common.ok")}
      </Button>
    </>
  );
  // Only the single line submits on Enter. The text area gets no key handler here, so its button
  // alone sends it.
  return (
    <Dock title={decision.title} end={badges} footer={footer}>
      {decision.kind === "editor" ? (
        <TextArea {...field} rows={6} />
      ) : (
        <Input
          {...field}
          placeholder={decision.placeholder ?? undefined}
          onKeyDown={(event) => isEnter(event) && submit()}
        />
      )}
    </Dock>
  );
}
