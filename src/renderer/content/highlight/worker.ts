/*
 * Answers each message to the worker with what `tokenize` returns.
 */
import { answerCalls } from "../worker-calls";
import { tokenize } from "./tokenize";

answerCalls(tokenize);
