// What the user is told about models, providers and sign-ins.
import { addSentences } from "@tolvan-ai/base/portable";

export const AI_SENTENCES = addSentences({
  "failure.noAnswer":
    "The connection to {name} failed: nothing answers at its address. Check that it is running and can be reached, then try again.",
  "failure.notFound":
    "The connection to {name} failed: its address was not found. Check your network and the address, then try again.",
  "failure.noProxy":
    "The connection to {name} failed: your HTTP proxy {proxy} cannot be reached. Start it, or change it in the settings or your environment, then try again.",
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
  "failure.endless": "The reply did not end, so it was given up.",
  "failure.notEvents": "{name} did not answer with a stream of events: check its base URL and API.",
  "failure.brokeOff": "The reply of {name} broke off before its end.",
  "failure.refused": "{name} refused to finish the reply.",
  "failure.refusedFor": "{name} refused to finish the reply: {reason}",
  "failure.noCredentials": "{name} has no credentials: sign in or add an API key.",
  "failure.noModel": "No model is set up yet. Add a provider in the settings, then pick a model.",
  "failure.modelAway":
    "This session's provider {name} is not available. Start it and pick its model again, or pick another model.",
  "failure.modelWithoutKey":
    "There are no credentials for {name}. Sign in or add a key in the settings, or pick another model.",
  "failure.signInExpired": "The sign-in to {name} has expired: sign in again.",
  "failure.signInNotRenewed": "The sign-in to {name} could not be renewed:",
  "failure.keyRefused": "The key was refused, so it was not saved. Check that it is whole and still active.",
  "failure.keyEmpty": "The key is empty.",
  "failure.variableUnset": "The variable {name} is not set.",
  "signIn.accountOf": "{name} account",
  "signIn.keyOf": "{name} API key",
  "signIn.enterKey": "Enter your {name}",
  "signIn.checkingKey": "Checking the key…",
  "signIn.gettingKey": "Getting the key…",
  "signIn.ownKey": "Tolvan gets a key of its own, which you can limit or delete at any time.",
  "signIn.code": "Code or address",
  "signIn.ownKeys": "Your keys",
  "signIn.pasteCode": "Sign in to OpenRouter, then paste the code that it shows.",
  "signIn.pasteAddress":
    "Sign in to OpenRouter. If the browser then ends on a page that does not load, paste its address.",
  "signIn.codeRefused": "OpenRouter did not accept the code",
  "signIn.tryAgain": "Try again",
  "signIn.tryAgainHelp": "A code works once, and for ten minutes.",
  "signIn.showCode": "Have the code shown",
  "signIn.showCodeHelp": "For a browser that cannot return to this computer.",
  "signIn.closeTab": "You can close this tab and return to Tolvan.",
  "signIn.noCode": "The browser came back without a code.",
  "signIn.noKey": "OpenRouter gave no key ({status}).",
  "signIn.expired": "The code has expired. Start again.",
  "signIn.declined": "The sign-in was declined.",
  "signIn.ended": "It has been ended; sign in again.",
  "signIn.unreachable": "{host} could not be reached:",
  "signIn.late": "It did not answer in time.",
});

type Table = typeof AI_SENTENCES;
declare module "@tolvan-ai/base/portable" {
  interface Sentences extends Table {}
}
