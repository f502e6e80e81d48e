/*
 * Hands `draw` to `answerCalls`, so calls to this worker reach it.
 */
import { answerCalls } from "../worker-calls";
import { draw } from "./draw";

answerCalls(draw);
