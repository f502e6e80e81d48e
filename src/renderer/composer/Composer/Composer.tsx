// The foot of a session and of the new-session page: the message box, and what stands on top of it.
import type { ComposerProps } from "./controls";
import { MessageBox } from "./MessageBox";
import "./Composer.css";

export function Composer({ status, dock, replaced = false, goal, ...box }: ComposerProps) {
  const waiting = Boolean(dock);
  return (
    <div className="composer" data-waiting={waiting || undefined}>
      {status}
      {dock}
      {!replaced && goal}
      <MessageBox key={box.sessionId} {...box} waiting={waiting} replaced={replaced} />
    </div>
  );
}
