// The answers and events of the DevTools protocol that the shell reads, with the fields that it reads.

export interface TargetInfo {
  /**
   * Names the target itself, as `Target.attachToTarget` and `Target.closeTarget` want it. A
   * session attached to it has a `sessionId` of its own, and neither can stand in for the other.
   */
  targetId: string;
  type: string;
  url: string;
  /**
   * The `targetId` of the page that opened this one; missing when no page did.
   */
  openerId?: string;
  browserContextId?: string;
}

export type WindowState = "normal" | "minimized" | "maximized" | "fullscreen";

export interface WindowBounds {
  left: number;
  top: number;
  width: number;
  height: number;
  windowState: WindowState;
}

/**
 * The `avail` fields describe the part that panels and taskbars leave free. `left` and `top` can
 * be negative, for a screen to the left of the primary one or above it.
 */
export interface ScreenInfo {
  left: number;
  top: number;
  width: number;
  height: number;
  availLeft: number;
  availTop: number;
  availWidth: number;
  availHeight: number;
  devicePixelRatio: number;
  isPrimary: boolean;
}

/**
 * A primitive, or a result asked for by value, comes in `value`. Otherwise `objectId` is a handle
 * to an object that stays in the page, and `description` is its text form.
 */
interface RemoteObject {
  value?: unknown;
  objectId?: string;
  description?: string;
}

/**
 * `text` is often no more than "Uncaught"; the message and the stack are then in the `description`
 * of `exception`. A script can throw anything, so that may be missing too.
 */
export interface ExceptionDetails {
  text: string;
  exception?: RemoteObject;
}

/**
 * A script that throws does not make the command fail: the answer still arrives, with
 * `exceptionDetails` set. Look at that before `result`, which may then hold the thrown value.
 */
interface Evaluation {
  result: RemoteObject;
  exceptionDetails?: ExceptionDetails;
}

/**
 * `id` is a small number that another renderer process can use as well, so after a change of
 * process it may mean a different context; `uniqueId` does not repeat. `auxData.frameId` ties the
 * context to its frame.
 */
export interface ExecutionContext {
  id: number;
  uniqueId: string;
  name: string;
  auxData?: { frameId?: string };
}

export interface PausedRequest {
  requestId: string;
  request: { url: string; urlFragment?: string };
  frameId: string;
  resourceType: string;
  /**
   * Set when the request follows a redirect: the `requestId` of the one that was redirected.
   */
  redirectedRequestId?: string;
}

/** A server, or a proxy before it, lets nobody in without a name and a password. */
export interface PasswordRequest {
  requestId: string;
  frameId: string;
  authChallenge: { origin: string };
}

export interface FrameTree {
  frame: { id: string };
  /**
   * Missing for a frame without children, so a walk down the tree must allow for that.
   */
  childFrames?: FrameTree[];
}

/**
 * `currentIndex` counts from zero into `entries`. With three entries and an index of 1, there is
 * one to go back to and one to go forward to. An entry's `id` is not its place in the list.
 */
export interface History {
  currentIndex: number;
  entries: { id: number; url: string }[];
}

/**
 * The page's scripts stand still until the dialog is answered, so one left unanswered hangs the
 * page.
 */
export interface PageDialog {
  url: string;
  type: "alert" | "confirm" | "prompt" | "beforeunload";
  message: string;
  defaultPrompt?: string;
}

interface Results {
  "Browser.getVersion": { product: string; userAgent: string };
  "Browser.getWindowBounds": { bounds: WindowBounds };
  "Browser.getWindowForTarget": { windowId: number };
  "Emulation.getScreenInfos": { screenInfos: ScreenInfo[] };
  "Page.captureScreenshot": { data: string };
  "Page.createIsolatedWorld": { executionContextId: number };
  "Page.getFrameTree": { frameTree: FrameTree };
  "Page.getNavigationHistory": History;
  "Page.navigate": { loaderId?: string; errorText?: string };
  "Page.printToPDF": { data: string };
  "Runtime.callFunctionOn": Evaluation;
  "Runtime.evaluate": Evaluation;
  "Storage.getCookies": { cookies: { domain: string }[] };
  "Target.attachToTarget": { sessionId: string };
  "Target.createBrowserContext": { browserContextId: string };
}

/**
 * Looks a command's answer up by its name: "Target.attachToTarget" gives `{ sessionId: string }`,
 * while one not listed, such as "Page.enable", gives `unknown`, which has to be narrowed before
 * use. These are types alone; nothing checks an answer at run time.
 */
export type ResultOf<Method> = Method extends keyof Results ? Results[Method] : unknown;

export interface ProtocolEvents {
  "Browser.downloadProgress": { guid: string; state: "inProgress" | "completed" | "canceled" };
  "Browser.downloadWillBegin": { guid: string; frameId: string; suggestedFilename: string };
  "Fetch.authRequired": PasswordRequest;
  "Fetch.requestPaused": PausedRequest;
  "Input.dragIntercepted": { data: object };
  "Inspector.targetCrashed": object;
  "Inspector.targetReloadedAfterCrash": object;
  "Log.entryAdded": { entry: { level: string; text: string; url?: string } };
  "Network.loadingFailed": { requestId: string; errorText: string };
  "Network.loadingFinished": { requestId: string };
  "Network.requestWillBeSent": {
    /**
     * A redirect keeps this id and sends the event again, so one id can begin several times before
     * it finishes or fails.
     */
    requestId: string;
    request: PausedRequest["request"];
    type?: string;
    /**
     * Present when this request results from a redirect: the response that ended the step before.
     */
    redirectResponse?: object;
  };
  "Page.fileChooserOpened": { backendNodeId?: number; mode: "selectSingle" | "selectMultiple" };
  "Page.frameNavigated": {
    /**
     * When a load fails, the frame shows an error page, and `unreachableUrl` holds the address
     * that was wanted.
     */
    frame: { id: string; loaderId: string; url: string; urlFragment?: string; unreachableUrl?: string };
  };
  "Page.frameAttached": { frameId: string };
  "Page.frameDetached": { frameId: string; reason: "remove" | "swap" };
  "Page.frameRequestedNavigation": { url: string; disposition: "currentTab" | "newTab" | "newWindow" | "download" };
  "Page.frameStartedLoading": { frameId: string };
  "Page.frameStartedNavigating": { frameId: string; url: string; loaderId: string; navigationType: string };
  "Page.frameStoppedLoading": { frameId: string };
  "Page.javascriptDialogClosed": object;
  "Page.javascriptDialogOpening": PageDialog;
  "Page.loadEventFired": object;
  "Page.screencastFrame": { data: string; metadata: { timestamp?: number }; sessionId: number };
  "Page.windowOpen": { url: string; userGesture: boolean };
  "Page.navigatedWithinDocument": { frameId: string; url: string };
  "Runtime.bindingCalled": { name: string; payload: string; executionContextId: number };
  "Runtime.consoleAPICalled": { type: string; args: RemoteObject[] };
  "Runtime.exceptionThrown": { exceptionDetails: ExceptionDetails };
  "Runtime.executionContextCreated": { context: ExecutionContext };
  "Runtime.executionContextDestroyed": { executionContextId: number };
  "Runtime.executionContextsCleared": object;
  "Target.attachedToTarget": { sessionId: string; targetInfo: TargetInfo };
  "Target.detachedFromTarget": { sessionId: string };
  "Target.receivedMessageFromTarget": { sessionId: string; message: string };
}
