/*
 * Draws the settings for how the user and the agent take turns: transcript detail, sending,
 * queueing, questions, the double escape and the editor. Two sources are mixed here. Values from
 * `desktop` belong to the user and appear only in that scope, while those from `shared` lie in a
 * settings file and are shown in both, locked for a project. Changes leave through `setDesktop` or
 * `setShared` to match, except the transcript detail, which has a request of its own.
 */
import { DOUBLE_ESCAPE_ACTIONS, QUESTION_TIMEOUTS, TRANSCRIPT_DETAILS } from "../../../shared/settings";
import { useT } from "../../i18n";
import { isMac } from "../../keys";
import { request } from "../../request";
import { Choice, SettingRow, SettingsSection, SharedChoice } from "../controls";
import { EditorChoice } from "./EditorChoice";
import type { Rows } from "./rows";

/**
 * `as const` keeps the string keys literal, so `t` can check them. A new level of detail needs an
 * entry here as well as its place in `TRANSCRIPT_DETAILS`.
 */
const DETAIL_KEYS = {
  normal: "general.detailNormal",
  thinking: "general.detailThinking",
  verbose: "general.detailVerbose",
} as const;
/**
 * Mixes a word with numbers, as the setting does. Looking up the number 60 finds the entry `60`,
 * since object keys are compared as strings; the options still pass the number itself on to
 * `setDesktop`.
 */
const QUESTION_TIMEOUT_KEYS = {
  off: "general.questionsOff",
  30: "general.questions30",
  60: "general.questions60",
  300: "general.questions300",
} as const;
/**
 * Gives the words only; the order of the options follows `DOUBLE_ESCAPE_ACTIONS`.
 */
const ESCAPE_KEYS = { tree: "general.escapeTree", fork: "general.escapeFork", none: "general.escapeNone" } as const;

export function InteractionRows({ scope, shared, desktop, setShared, setDesktop, fail }: Rows) {
  const t = useT();
  // Decides two things: whether the desktop rows exist, and whether the shared rows can be
  // changed.
  const user = scope === "user";
  // The user's rows come in separate blocks so that the shared ones keep their place between them.
  // In a project's scope only the queue and the escape row remain, one after the other. The editor
  // row needs no `fail` here, since its choice leaves through `setDesktop`.
  return (
    <SettingsSection title={t("general.interaction")}>
      {user && (
        <>
          <SettingRow id="detail" label={t("general.detail")} help={t("general.detailHelp")}>
            <Choice
              label={t("general.detail")}
              value={desktop.transcriptDetail}
              options={TRANSCRIPT_DETAILS.map((value) => ({ value, label: t(DETAIL_KEYS[value]) }))}
              onChange={(detail) => request("settings.setTranscriptDetail", { detail }).catch(fail)}
            />
          </SettingRow>
          <SettingRow id="send" label={t("general.sendWhileRunning")} help={t("general.sendWhileRunningHelp")}>
            <Choice
              label={t("general.sendWhileRunning")}
              value={desktop.sendWhileRunning}
              options={[
                { value: "steer", label: t("general.steer") },
                { value: "follow-up", label: t("general.followUp") },
              ]}
              onChange={(value) => setDesktop({ kind: "sendWhileRunning", value })}
            />
          </SettingRow>
        </>
      )}
      <SettingRow id="queue" label={t("general.queue")} help={t("general.queueHelp")} readOnly={!user}>
        <SharedChoice
          label={t("general.queue")}
          setting={shared.steeringMode}
          scope={scope}
          options={[
            { value: "one-at-a-time", label: t("general.queueOne") },
            { value: "all", label: t("general.queueAll") },
          ]}
          onChange={(value) => setShared({ key: "steeringMode", value })}
        />
      </SettingRow>
      {user && (
        <>
          <SettingRow id="enter" label={t("general.enter")}>
            <Choice
              label={t("general.enter")}
              value={desktop.enterKey}
              options={[
                { value: "enter", label: t("general.enterSends") },
                { value: "mod-enter", label: t("general.modEnterSends", { key: isMac() ? "⌘" : "Ctrl" }) },
              ]}
              onChange={(value) => setDesktop({ kind: "enterKey", value })}
            />
          </SettingRow>
          <SettingRow id="questions" label={t("general.questions")} help={t("general.questionsHelp")}>
            <Choice
              label={t("general.questions")}
              value={desktop.questionTimeout}
              options={QUESTION_TIMEOUTS.map((value) => ({ value, label: t(QUESTION_TIMEOUT_KEYS[value]) }))}
              onChange={(value) => setDesktop({ kind: "questionTimeout", value })}
            />
          </SettingRow>
        </>
      )}
      <SettingRow id="escape" label={t("general.escape")} help={t("general.escapeHelp")} readOnly={!user}>
        <SharedChoice
          label={t("general.escape")}
          setting={shared.doubleEscapeAction}
          scope={scope}
          options={DOUBLE_ESCAPE_ACTIONS.map((value) => ({ value, label: t(ESCAPE_KEYS[value]) }))}
          onChange={(value) => setShared({ key: "doubleEscapeAction", value })}
        />
      </SettingRow>
      {user && (
        <SettingRow id="editor" label={t("general.editor")} help={t("general.editorHelp")} top>
          <EditorChoice current={desktop.editor} onChange={(value) => setDesktop({ kind: "editor", value })} />
        </SettingRow>
      )}
    </SettingsSection>
  );
}
