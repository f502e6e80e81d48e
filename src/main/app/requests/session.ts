// The requests about one open session: its messages, decisions, turns, images, comments, goal and loops.
import { writeFile } from "node:fs/promises";
import { UserError } from "@tolvan-ai/base";
import type { AppWindow } from "desktop-shell";
import type { RequestParams } from "../../../shared/ipc";
import type { WrittenMessage } from "../../../shared/session";
import type { RequestHandlers } from "../../frame/requests";
import { imageExtension } from "../system";
import type { Services } from "../wiring";

/**
 * Carries out requests on one session, found by its id in the host. What the user writes goes into
 * the session's queue, while decisions, turns, comments, goals and images go to the part of the
 * session that owns them. Handlers that open or save a file get its path or data from the session
 * and leave the dialog or the opening to `system`. Where a result signals failure by being false,
 * the handler turns it into an error so that the window hears of it.
 */
export function sessionHandlers(services: Services) {
  const { system, windows, t } = services;
  const { host, events } = services.sessions;
  // A short way to the session for handlers that need it. Two requests, for older messages and for
  // loops, use `host.find` instead and accept that it finds none: the first then does nothing, the
  // second answers null.
  const session = (id: string) => host.session(id);

  /** The answer does not wait for the agent, so a refusal (no model, no key) reaches the window as a command. */
  function sending(way: "prompt" | "followUp") {
    // The returned handler serves both ways of sending. They differ only in the queue method that
    // `way` selects.
    return ({ sessionId, text, words, images }: RequestParams<"session.prompt">, window: AppWindow) => {
      // The session is kept in a variable because the refusal callback below may run after the
      // request has been answered.
      const hosted = session(sessionId);
      // The callback gets the message as written, but only the event passes it on whole. The
      // command to the window carries just the text of the request.
      const onRefused = (message: WrittenMessage) => {
        // The window may have closed by the time the refusal comes. The message is then handed
        // back through an event under the session's id, since a command would have no window to
        // reach.
        if (window.isDestroyed()) events.emit("given-back", hosted.id, message);
        else windows.sendCommand({ kind: "unsent", sessionId: hosted.id, text }, window);
      };
      // The callback goes in together with the message, so a refusal can be tied to this text and
      // this window.
      hosted.queue[way](text, images, onRefused, words);
      // The request is answered with the result of `secure`, which is called only after the
      // message was handed to the queue.
      return hosted.queue.secure();
    };
  }

  // Some requests become slash commands in the same queue as typed prompts: for `mcp.command`,
  // action `login` and name `docs` give the text `/mcp login docs`. These pass neither images nor
  // a refusal callback. The handler's second argument is the requesting window, and handlers that
  // need to tell pages apart take `page` from it.
  return {
    "session.prompt": sending("prompt"),
    "session.followUp": sending("followUp"),
    "session.queue": ({ sessionId, action }) => session(sessionId).queue.take(action),
    "session.abort": ({ sessionId }) => session(sessionId).agent.abort(),
    "session.sendOlder": ({ sessionId, end }, { page }) => host.find(sessionId)?.sendOlder(page.id, end),
    "session.compact": ({ sessionId, instructions }) => session(sessionId).compact(instructions),
    "session.cancelActivity": ({ sessionId }) => session(sessionId).cancelActivity(),
    "session.commands": ({ sessionId }) => session(sessionId).extensions.commands(),
    "session.stopCommand": async ({ sessionId, commandId }) => {
      // The result tells whether a running command was stopped. Without the check below, a request
      // for one that had already ended would look like a success.
      const stopped = await session(sessionId).agent.stopBackgroundCommand(commandId);
      if (!stopped) throw new Error("The command is not running.");
    },
    "session.stopAgent": ({ sessionId, agentId }) => session(sessionId).conversation.stopAgent(agentId),

    "session.setModel": ({ sessionId, model }) => session(sessionId).model.set(model),
    "session.setApprovalMode": ({ sessionId, mode }) => session(sessionId).approval.setMode(mode),
    "session.leavePlanMode": ({ sessionId }) => session(sessionId).approval.leavePlanMode(),

    "session.answerDecision": ({ sessionId, decisionId, answer }) =>
      session(sessionId).decisions.answer(decisionId, answer),
    "session.takeTime": ({ sessionId, decisionId }) => session(sessionId).decisions.takeTime(decisionId),
    "session.setBegun": ({ sessionId, decisionId, begun }, { page }) =>
      session(sessionId).decisions.setBegun(decisionId, page, begun),
    "session.explainDecision": ({ sessionId, decisionId }) =>
      session(sessionId).decisions.explain(decisionId, t("decision.explainLanguage")),
    "session.openPlanFile": ({ sessionId, planId }) =>
      system.openPath(session(sessionId).conversation.planFile(planId)),

    "session.undoTurn": ({ sessionId, turnId }) => session(sessionId).turns.undo(turnId),
    "session.undoPreview": ({ sessionId, turnId }) => session(sessionId).turns.undoPreview(turnId),
    "session.openTurnFile": async ({ sessionId, turnId, path }) =>
      system.openPath(await session(sessionId).turns.outputFile(turnId, path)),
    "session.openStepOutput": ({ sessionId, stepId }) =>
      system.openPath(session(sessionId).conversation.stepOutput(stepId)),

    "session.image": ({ sessionId, imageId }) => session(sessionId).conversation.image(imageId),
    "session.copyImage": async ({ sessionId, imageId }) => {
      // Copying can fail without throwing, so the result has to be checked. The error carries a
      // text key rather than a finished sentence.
      const copied = await system.copyImage(session(sessionId).conversation.image(imageId));
      if (!copied) throw new UserError({ key: "image.copyUnsupported" });
    },
    "session.saveImage": async ({ sessionId, imageId }, window) => {
      // The image is fetched before the dialog opens, so an image that cannot be found fails
      // before the user has chosen a place.
      const { mimeType, data } = session(sessionId).conversation.image(imageId);
      const file = await system.dialogs.saveFile(window, `image.${imageExtension(mimeType)}`);
      // The data is base64 text, and the encoding makes `writeFile` store the decoded bytes. If
      // the user cancels, nothing is written and the request still succeeds.
      if (file !== null) await writeFile(file, data, "base64");
    },

    "session.addComment": ({ sessionId, comment }) => session(sessionId).comments.add(comment),
    "design.comment": ({ sessionId, comment }) => session(sessionId).comments.addDesignComment(comment),
    "session.removeComment": ({ sessionId, commentId }) => session(sessionId).comments.remove(commentId),
    "session.sendComments": ({ sessionId }) => session(sessionId).comments.send(),

    "session.setLabel": ({ sessionId, entryId, label }) => {
      // The label is appended through the session manager directly. The braces keep the return
      // value of that call out of the answer.
      session(sessionId).agent.sessionManager.appendLabelChange(entryId, label);
    },
    "session.navigateTree": ({ sessionId, entryId, summary }) =>
      session(sessionId).navigateTree(entryId, summary.kind === "none" ? null : summary),
    "session.doubleEscape": ({ sessionId }) => session(sessionId).agent.settingsManager.getDoubleEscapeAction(),

    "session.goal": ({ sessionId, command, words }) => session(sessionId).queue.goal(command, words),
    "session.dismissGoal": ({ sessionId }) => session(sessionId).goals.dismiss(),
    "session.goalBudgets": ({ sessionId }) => session(sessionId).goals.budgets(),
    "session.loop": ({ sessionId, prompt, schedule, words }) => session(sessionId).queue.loop(prompt, schedule, words),
    "session.loopCommand": ({ sessionId, command }) => session(sessionId).queue.prompt(`/loop ${command}`),
    "session.loops": ({ sessionId }) => host.find(sessionId)?.goals.loopsState() ?? null,

    "mcp.command": ({ sessionId, action, name }) => session(sessionId).queue.prompt(`/mcp ${action} ${name}`),
    "extensions.reloadSessions": ({ folder }) => {
      // Only a named folder is checked, and the check must come before the reload. Null skips it
      // and is passed on to the host as it is.
      if (folder !== null) services.places.requireLocation(folder);
      return host.reloadResources(folder);
    },
  } satisfies RequestHandlers;
}
