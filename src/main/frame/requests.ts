// The dispatcher: every message from a page is checked, handled and answered exactly once.

import type { TSchema } from "@sinclair/typebox";
import { type TypeCheck, TypeCompiler } from "@sinclair/typebox/compiler";
import { sentencesOf } from "@tolvan-ai/base";
import type { AppWindow } from "desktop-shell";
import type { RequestErrorCode, Response } from "../../shared/channels";
import { type RequestAnswer, type RequestName, type RequestParams, requestSchemas } from "../../shared/ipc";
import { inWords, type Translate } from "../../shared/strings";

/** A request that answers only null may give nothing; whatever it gives is sent. */
// biome-ignore lint/suspicious/noConfusingVoidType: handlers end in calls of functions that give void
type Given<Answer> = [Answer] extends [null] ? void | null : Answer;

type RequestHandler<Name extends RequestName, Window = AppWindow> = (
  params: RequestParams<Name>,
  window: Window,
) => Given<RequestAnswer<Name>> | Promise<Given<RequestAnswer<Name>>>;

export type RequestHandlers<Window = AppWindow> = { readonly [Name in RequestName]?: RequestHandler<Name, Window> };

const checkers = new Map<RequestName, TypeCheck<TSchema>>();

/**
 * Whether these are valid parameters of the request. Each schema is compiled once, at its first use: a window's start
 * needs only a handful.
 */
export function fitsSchema<Name extends RequestName>(name: Name, params: unknown): params is RequestParams<Name> {
  const checker = checkers.get(name) ?? TypeCompiler.Compile<TSchema>(requestSchemas[name].params);
  checkers.set(name, checker);
  return checker.Check(params);
}

export function refusal(code: RequestErrorCode, message: string): Response {
  return { kind: "error", code, message };
}

function isRequestName(name: unknown): name is RequestName {
  return typeof name === "string" && Object.hasOwn(requestSchemas, name);
}

/** `t` tells a failed handler's error in the interface language. */
export function createDispatcher<Window = AppWindow>(handlers: RequestHandlers<Window>, t: Translate) {
  async function run<Name extends RequestName>(name: Name, params: unknown, window: Window): Promise<Response> {
    if (!fitsSchema(name, params)) return refusal("bad_request", `Invalid params for ${name}.`);
    const handler: RequestHandler<Name, Window> | undefined = handlers[name];
    if (!handler) return refusal("unknown_request", `Unknown request: ${name}`);
    try {
      return { kind: "ok", value: (await handler(params, window)) ?? null };
    } catch (error) {
      console.error(`Request ${name} failed`, error);
      return refusal("failed", inWords(sentencesOf(error), t));
    }
  }

  return async (message: unknown, window: Window): Promise<Response> => {
    if (typeof message !== "object" || message === null || !("name" in message) || !("params" in message)) {
      return refusal("bad_request", "A request needs a name and params.");
    }
    const { name, params } = message;
    if (isRequestName(name)) return run(name, params, window);
    return refusal("unknown_request", `Unknown request: ${typeof name === "string" ? name : JSON.stringify(name)}`);
  };
}
