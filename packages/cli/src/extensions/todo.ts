// The agent's task list. The calls themselves are the record: the page shows the latest list that it finds in them.
import { Type } from "@sinclair/typebox";
import type { ExtensionFactory } from "../api/extension-api";
import { defineTool, textResult } from "../api/tool-definition";

/**
 * That one step at a time is in_progress is only asked for in the guideline; the schema takes any
 * mix of states.
 */
const Todo = Type.Object({
  content: Type.String({ minLength: 1, description: "The step, short and in the imperative" }),
  status: Type.Union([Type.Literal("pending"), Type.Literal("in_progress"), Type.Literal("completed")]),
});

const todoWrite = defineTool({
  name: "todo_write",
  label: "Tasks",
  description:
    "Sets the task list that the user watches. Send the whole list each time; it replaces the last one, and an empty list removes it.",
  promptGuidelines: [
    "Keep a todo_write list for work of three or more real steps, not for small tasks. Have one step in_progress at a time, and mark it completed as soon as it is truly done.",
  ],
  parameters: Type.Object({ todos: Type.Array(Todo) }),
  annotations: { readOnlyHint: true },
  reservedFor: "session",
  // Nothing is stored here. The list goes back unchanged in the details of the result, so each
  // result holds a complete state and none has to be merged with an earlier one.
  async execute(_callId, { todos }) {
    // One completed, one in_progress and one pending step read as "1 of 3 completed"; an empty
    // list reads as "0 of 0".
    const completed = todos.filter((todo) => todo.status === "completed").length;
    return textResult(`The task list is updated: ${completed} of ${todos.length} completed.`, { todos });
  },
});

export const todoExtension: ExtensionFactory = (api) => api.registerTool(todoWrite);
