// What the packages tell the user: in English, and by a key under which the interface has it in its other languages.

/** The English texts; a word in braces stands for a value. Texts that are only for a model do not belong here. */
export const SENTENCES = {
  "failure.diskFull": "The disk is full. Free some space, then try again.",
  "failure.noAnswer":
    "The connection to {name} failed: nothing answers at its address. Check that it is running and can be reached, then try again.",
  "failure.notFound":
    "The connection to {name} failed: its address was not found. Check your network and the address, then try again.",
  "failure.cutOff": "The connection to {name} failed: it was closed before the end. Try again.",
  "failure.connection":
    "The connection to {name} failed: {fault}. Check that it is running and can be reached, then try again.",
  "failure.silent": "{name} sent nothing for {seconds} seconds.",
  "failure.redirected": "{name} answered {status}: it redirects to another address, and keys are not sent on.",
  "failure.answered": "{name} answered {status}: {words}",
  "failure.answeredNothing": "{name} answered {status}.",
  "failure.tooManyRequests": "{name} answered {status}: {words}",
  "failure.outOfOrder": "{name} answered {status}: {words}",
  "failure.checkKey": "Check its API key in the settings, or sign in again.",
  "failure.modelGone": "This model may no longer be offered: pick another model.",
  "failure.reported": "{name} reported an error: {words}",
  "failure.reportedNothing": "{name} reported an error: no reason was given.",
  "failure.notUnderstood": "{name} sent a reply that could not be understood.",
  "failure.notEvents": "{name} did not answer with a stream of events: check its address and interface.",
  "failure.brokeOff": "The reply of {name} broke off before its end.",
  "failure.refused": "{name} refused to finish the reply.",
  "failure.refusedFor": "{name} refused to finish the reply: {reason}",
  "failure.retryCancelled": "The retry was cancelled.",
  "failure.noCredentials": "{name} has no credentials: sign in or add an API key.",
  "failure.noModel": "No model is set up yet. Add a provider in the settings, then pick a model.",
  "failure.modelWithoutKey":
    "There are no credentials for {name}. Sign in or add a key in the settings, or pick another model.",
  "failure.signInExpired": "The sign-in to {name} has expired: sign in again.",
  "failure.signInNotRenewed": "The sign-in to {name} could not be renewed: {reason}",
  "failure.notCompacted": "The conversation could not be compacted:",
  "failure.nothingToCompact": "There is nothing to compact yet.",
  "failure.alreadyCompacting": "The conversation is already being summarized.",
  "failure.summaryCutOff": "The summary was cut off at the model's output limit.",
  "failure.summaryEmpty": "The model answered with an empty summary.",
  "failure.stillAnswering": "The agent is still answering; wait for it or stop it first.",
  "failure.treeBusy": "Wait for the agent to finish before moving in the tree.",
  "failure.keyRefused": "The key was refused, so it was not saved. Check that it is whole and still active.",
  "failure.keyEmpty": "The key is empty.",
  "failure.variableUnset": "The variable {name} is not set.",
  "failure.sessionRuns": "Stop the run before deleting the session.",
  "failure.projectRuns": "Stop the runs of this project before removing it.",
  "failure.nothingToFork": "This session has not been saved yet. Send a message before forking it.",
  "failure.fullAccess": "Full access is for trusted projects only.",
  "failure.sideTaskBusy": "The side task is still answering.",
  "failure.noFolder": "{folder} does not exist.",
  "failure.worktreeInUse": "A session runs in {path}; delete it or move it first.",
  "notice.goalBlocked": "The goal is blocked:",
  "notice.goalSpent.tokens": "The goal stopped: its budget of tokens is used up.",
  "notice.goalSpent.turns": "The goal stopped: its budget of turns is used up.",
  "notice.goalSpent.minutes": "The goal stopped: its budget of minutes is used up.",
  "notice.goalStuck": "The goal cannot go on:",
  "notice.goalUnchecked": "The goal could not be checked, so it is paused.",
  "notice.goalMet": "The goal is complete.",
  "notice.goalNotMet": "The goal is not met yet.",
  "notice.reloaded": "Reloaded extensions, skills, prompt templates, context files and settings.",
  "notice.noPlanMode": "Plan mode is not on.",
  "signIn.enterKey": "Enter your {name}",
  "signIn.checkingKey": "Checking the key…",
  "signIn.gettingKey": "Getting the key…",
  "signIn.ownKey": "Tolvan gets a key of its own, which you can limit or delete at any time.",
  "signIn.code": "Code or address",
};

export type SentenceKey = keyof typeof SENTENCES;
export type SentenceValues = Readonly<Record<string, string | number | null | undefined>>;

/** One of those texts, or the words of a program or a provider, which are shown as they came. */
export type Sentence = string | { readonly key: SentenceKey; readonly values?: SentenceValues };
