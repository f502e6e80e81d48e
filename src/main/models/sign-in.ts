// Sign-ins to providers: the runtime's questions and notices become the steps that a window shows.
import { randomUUID } from "node:crypto";
import { CredentialSynchronizationError, type LoginNotice, type LoginQuestion, type ModelRuntime } from "@tolvan-ai/ai";
import { sentencesOf } from "@tolvan-ai/base";
import type { FlowStep, SignInMethod, SignInOutcome, SignInState } from "../../shared/sign-in";
import { inWords, type Translate } from "../../shared/strings";
import { Stream } from "../base/streams";

/**
 * Both the text of every refusal here and the mark by which `endingOf` knows one that comes back
 * through the provider, so the two must stay the same string.
 */
const CANCELLED = "Login cancelled";
/**
 * The step at the start, after an answer, and after a withdrawn field or choice.
 */
const WORKING: FlowStep = { kind: "working", progress: null };

export interface SignInOptions {
  readonly runtime: ModelRuntime;
  readonly t: Translate;
  deviceId(): string;
  openUrl(address: string): void;
  /** Runs when the credentials are stored. */
  finish(providerId: string): Promise<SignInOutcome>;
}

/** The window that a sign-in belongs to. */
interface Owner {
  on(event: "closed", listener: () => void): () => void;
}

/**
 * Keeps the sign-ins by id and passes answers on to their flows. A flow that has finished stays in
 * the map, so its last step can still be read, until `end` is called or its window closes.
 */
export class SignIns {
  private readonly running = new Map<string, { readonly flow: SignInFlow; readonly release: () => void }>();

  constructor(private readonly options: SignInOptions) {}

  start(providerId: string, method: SignInMethod, owner: Owner): string {
    const provider = this.options.runtime.getProvider(providerId);
    const offered = method === "oauth" ? provider?.auth.oauth : provider?.auth.apiKey;
    if (!provider || !offered) throw new Error(`${providerId} has no ${method} sign-in.`);
    // A provider may accept an API key without offering a way to enter one; such a key has to be
    // set up elsewhere, so there is no login to run.
    if (method === "api_key" && !provider.auth.apiKey?.login) {
      throw new Error(`${provider.name} is configured outside Tolvan.`);
    }
    const id = randomUUID();
    const flow = new SignInFlow(id, this.options, {
      provider: { id: provider.id, name: provider.name },
      method,
      methodName: offered.name,
      notes: [],
      step: WORKING,
    });
    // Stored before `run` starts, so the id is already known when the provider asks its first
    // question.
    this.running.set(id, { flow, release: owner.on("closed", () => this.end(id)) });
    // Not awaited: `run` turns failures of the login and of `finish` into a last step, and the
    // caller gets the id at once.
    void flow.run();
    return id;
  }

  stream(id: string): Stream<SignInState> | undefined {
    return this.running.get(id)?.flow.stream;
  }

  answer(id: string, fieldId: string, value: string): void {
    const signIn = this.running.get(id);
    if (!signIn) throw new Error(`No sign-in ${id}.`);
    signIn.flow.answer(fieldId, value);
  }

  /**
   * Taking the entry out first makes a second call, or one with an unknown id, do nothing.
   */
  end(id: string): void {
    const signIn = this.running.get(id);
    this.running.delete(id);
    signIn?.release();
    signIn?.flow.cancel();
  }
}

/**
 * The one open question. Its `fieldId` ties an answer to it, so an answer to an older question
 * cannot land here.
 */
interface Waiting {
  readonly fieldId: string;
  resolve(value: string): void;
  reject(error: Error): void;
}

class SignInFlow {
  readonly stream: Stream<SignInState>;
  private readonly abort = new AbortController();
  private waiting: Waiting | undefined;

  constructor(
    id: string,
    private readonly options: SignInOptions,
    private state: SignInState,
  ) {
    // The stream asks for the state through a function because `update` replaces the object
    // instead of changing it.
    this.stream = new Stream("signIn", id, () => this.state);
  }

  /**
   * `finish` runs inside the same `try` as the login, so its failure also ends the flow as failed,
   * although the credentials are stored by then.
   */
  async run(): Promise<void> {
    const { provider } = this.state;
    try {
      await this.login();
      this.setStep({ kind: "finishing" });
      this.setStep({ kind: "done", outcome: await this.options.finish(provider.id) });
    } catch (error) {
      this.setStep(this.endingOf(error));
    }
  }

  answer(fieldId: string, value: string): void {
    const { waiting } = this;
    if (waiting?.fieldId !== fieldId) throw new Error("The sign-in is not waiting for this answer.");
    // Cleared before the promise is resolved, so a second answer to the same field is refused.
    this.waiting = undefined;
    this.setStep(WORKING);
    waiting.resolve(value);
  }

  /**
   * Aborting comes first: a provider that reacts to the refusal with another question then finds
   * the signal aborted and is refused at once.
   */
  cancel(): void {
    this.abort.abort();
    this.refuseWaiting();
  }

  /** A provider's code may go on asking and telling after its login has ended; the steps are no longer its own then. */
  private async login(): Promise<void> {
    const { runtime, deviceId } = this.options;
    const { signal } = this.abort;
    let open = true;
    const prompt = (question: LoginQuestion) => (open ? this.prompt(question) : Promise.reject(new Error(CANCELLED)));
    const notify = (notice: LoginNotice) => open && this.notify(notice);
    try {
      await runtime.login(
        this.state.provider.id,
        this.state.method,
        { signal, prompt, notify, inWords: (sentences) => inWords(sentences, this.options.t) },
        { getDeviceId: deviceId, checkKey: true },
      );
    } finally {
      open = false;
      // Left unanswered, not refused: nothing may be listening for its failure any more.
      this.waiting = undefined;
    }
  }

  /**
   * The aborted signal counts before the error itself, since a cancelled login may fail with any
   * message. "sync" marks credentials that were accepted but whose follow-up failed, such as the
   * reading of the model list.
   */
  private endingOf(error: unknown): FlowStep {
    const message = inWords(sentencesOf(error), this.options.t);
    if (this.abort.signal.aborted || message === CANCELLED) return { kind: "cancelled" };
    return { kind: "failed", reason: error instanceof CredentialSynchronizationError ? "sync" : "error", message };
  }

  private prompt(question: LoginQuestion): Promise<string> {
    // An abort that has already happened fires no event for a listener added later, so it is
    // checked here.
    if (question.signal?.aborted || this.abort.signal.aborted) return Promise.reject(new Error(CANCELLED));
    // One question is open at a time; a newer one refuses the older.
    this.refuseWaiting();
    const fieldId = randomUUID();
    // The listener knows its own field id, so an abort that comes after the answer, or after a
    // newer question, changes nothing.
    question.signal?.addEventListener("abort", () => this.withdraw(fieldId), { once: true });
    const answer = new Promise<string>((resolve, reject) => {
      this.waiting = { fieldId, resolve, reject };
    });
    // A login that has moved on to a newer question may never look at this one's refusal.
    answer.catch(() => undefined);
    // The promise's callback has already run and set `waiting`, so an answer sent as soon as this
    // step is published finds its question.
    this.setStep(questionStep(fieldId, question, this.state.step));
    return answer;
  }

  private refuseWaiting(): void {
    this.waiting?.reject(new Error(CANCELLED));
    this.waiting = undefined;
  }

  private withdraw(fieldId: string): void {
    if (this.waiting?.fieldId !== fieldId) return;
    this.refuseWaiting();
    const { step } = this.state;
    // A withdrawn paste field leaves the browser step with its address and progress, as the login
    // goes on there. A question with a step of its own gives way to working.
    if (step.kind === "browser" && step.paste) this.setStep({ ...step, paste: null });
    else if (step.kind === "field" || step.kind === "choice") this.setStep(WORKING);
  }

  private notify(notice: LoginNotice): void {
    const { step, notes } = this.state;
    switch (notice.type) {
      case "info": {
        const links = notice.links?.map(({ url, label = null }) => ({ url, label })) ?? [];
        this.update({ notes: [...notes, { message: notice.message, links }] });
        break;
      }
      case "auth_url": {
        const { url, instructions = null } = notice;
        // A new address starts afresh, without the paste field or progress of an earlier browser
        // step.
        this.setStep({ kind: "browser", url, instructions, paste: null, progress: null });
        this.options.openUrl(url);
        break;
      }
      case "device_code": {
        const { userCode: code, verificationUri: url, expiresInSeconds: seconds } = notice;
        // The lifetime becomes a moment in milliseconds: 900 seconds told at 1,000,000 give
        // 1,900,000. Zero seconds expires now; just a missing lifetime gives null.
        this.setStep({
          kind: "device",
          code,
          url,
          expiresAt: seconds === undefined ? null : Date.now() + seconds * 1000,
        });
        break;
      }
      case "progress": {
        const { message: progress } = notice;
        // Progress joins the browser step as long as its paste field is open, which would
        // otherwise vanish from the window. In other cases it becomes a working step.
        this.setStep(step.kind === "browser" && step.paste ? { ...step, progress } : { kind: "working", progress });
        break;
      }
    }
  }

  private setStep(step: FlowStep): void {
    this.update({ step });
  }

  /**
   * Makes a new state object for each change, then publishes it, so states handed out earlier stay
   * as they were.
   */
  private update(change: Partial<SignInState>): void {
    this.state = { ...this.state, ...change };
    this.stream.publish(this.state);
  }
}

/**
 * The current step matters for a pasted code alone: during a browser step the field is added to
 * it, keeping the address in view. Without one, the code is asked for in a field step like other
 * text.
 */
function questionStep(id: string, question: LoginQuestion, current: FlowStep): FlowStep {
  const { message } = question;
  if (question.type === "select") {
    // Inside this callback `id` is the option's, hiding the question's, which the returned step
    // carries.
    const options = question.options.map(({ id, label, description = null }) => ({ id, label, description }));
    return { kind: "choice", id, message, options };
  }
  const field = { id, message, placeholder: question.placeholder ?? null, secret: question.type === "secret" };
  if (question.type === "manual_code" && current.kind === "browser") return { ...current, paste: field };
  return { kind: "field", field };
}
