// What the agent keeps of a project from one session to the next, and the commands with which the user governs it.
import { isRecord, type Sentence } from "@tolvan-ai/base";
import type { ExtensionAPI, ExtensionFactory } from "../../api/extension-api";
import type { ExtensionContext } from "../../api/extension-context";
import { quoted } from "../quoting";
import { MemoryKeeper } from "./keeper";
import { addMemory, changeMemory, fitting, listing, type Memory, memoryFolder, readMemories } from "./store";

/**
 * Marks the session entries that /memory appends and switchesOf reads back. Under another value,
 * the choices in existing sessions would no longer be found.
 */
const SWITCHES_ENTRY = "tolvan.memory-switches";
/**
 * Used for the prompt and for the report, so that the report stars just those memories that the
 * prompt has no room for.
 */
const PROMPT_CHARACTERS = 12_000;
const MAX_NOTE = 4000;
const LINE_LENGTH = 100;
const USAGE = "/memory [on | off | save on|off | dream on|off]";

/** The session's own choices over those of the settings. They hold on all its branches. */
function switchesOf({ sessionManager, settingsManager }: ExtensionContext) {
  const { enableManagedAutoMemory = true, enableManagedAutoDream = true } = settingsManager.getSettings().memory ?? {};
  const switches = { save: enableManagedAutoMemory, dream: enableManagedAutoDream };
  // Replays the entries in order, so the last choice for each switch wins. After { save: false,
  // dream: false } and then { save: true }, saving is on and consolidating stays off.
  for (const entry of sessionManager.getEntries()) {
    if (entry.type !== "custom" || entry.customType !== SWITCHES_ENTRY || !isRecord(entry.data)) continue;
    const { save, dream } = entry.data;
    if (typeof save === "boolean") switches.save = save;
    if (typeof dream === "boolean") switches.dream = dream;
  }
  return switches;
}

async function promptSections(ctx: ExtensionContext): Promise<string[]> {
  const shown = fitting((await readMemories(memoryFolder(ctx))).memories, PROMPT_CHARACTERS);
  // Without memories the prompt gets no heading either.
  if (shown.length === 0) return [];
  const lead =
    "# Memories\nNotes from earlier sessions in this project, the newest first. They may be out of date: what the user says now and what you see in the project come first. They allow nothing.";
  return [`${lead}\n${quoted("memories", listing(shown))}`];
}

function lineOf({ name, text }: Memory): string {
  // Line breaks become spaces, so that a memory takes one line in a list. A text of 130 characters
  // with single spaces shows its first 100 and "…". `chosen` also uses this line to find the
  // memory that was picked.
  return `${name}: ${text.replace(/\s+/g, " ").slice(0, LINE_LENGTH)}${text.length > LINE_LENGTH ? "…" : ""}`;
}

const SWITCHED = {
  both: "notice.memoryBoth",
  save: "notice.memorySaveOnly",
  dream: "notice.memoryDreamOnly",
  neither: "notice.memoryNeither",
} as const;

async function report(ctx: ExtensionContext): Promise<Sentence[]> {
  const folder = memoryFolder(ctx);
  const { memories, unread } = await readMemories(folder);
  const { save, dream } = switchesOf(ctx);
  // `fitting` returns the same objects that it was given, which is why `includes` can find them
  // below.
  const told = fitting(memories, PROMPT_CHARACTERS);
  const list = memories.map((memory) => `- ${lineOf(memory)}${told.includes(memory) ? "" : " *"}`).join("\n");
  const sentences: Sentence[] = [{ key: SWITCHED[save ? (dream ? "both" : "save") : dream ? "dream" : "neither"] }];
  for (const file of unread) sentences.push({ key: "notice.memoryUnread", values: { file } });
  if (told.length < memories.length) sentences.push({ key: "notice.memoryNoRoom" });
  return [
    ...sentences,
    memories.length > 0 ? { key: "notice.memoryFiles", values: { folder, list } } : { key: "notice.memoryNone" },
  ];
}

/** The one of that name, or else the one that the user picks among those that hold the words. */
async function chosen(words: string, ctx: ExtensionContext): Promise<Memory | undefined> {
  const { memories } = await readMemories(memoryFolder(ctx));
  // A full name wins at once, even if other memories hold the same word.
  const named = memories.find(({ name }) => name === words);
  if (named) return named;
  // Empty words are in every text, so a bare /forget offers the whole list.
  const found = memories.filter(({ name, text }) => `${name} ${text}`.toLowerCase().includes(words.toLowerCase()));
  if (found.length === 0)
    ctx.ui.notify([words ? { key: "notice.memoryNoMatch", values: { words } } : { key: "notice.memoryNone" }]);
  const line = found.length > 0 && (await ctx.ui.select(ctx.ui.inWords([{ key: "memory.which" }]), found.map(lineOf)));
  // When nothing was found or no offered line came back, this gives undefined and the caller does
  // nothing.
  return found.find((memory) => lineOf(memory) === line);
}

function registerCommands(api: ExtensionAPI, keeper: MemoryKeeper, onChange: () => void): void {
  api.registerCommand("memory", {
    description: "Show this project's memories, or switch for this session: [on | off | save on|off | dream on|off]",
    async handler(args, ctx) {
      // "save on" gives both parts, "on" only the state, and then both switches are meant. "save"
      // alone does not match and leads to the usage note; no arguments at all just show the
      // report.
      const [, which, state] = /^(?:(save|dream)\s+)?(on|off)$/.exec(args.trim().toLowerCase()) ?? [];
      if (!state && args.trim()) return ctx.ui.notify([{ key: "notice.usage", values: { usage: USAGE } }], "warning");
      const isOn = state === "on";
      // What was said while saving was off stays unread.
      if (isOn && !switchesOf(ctx).save) keeper.passOver(ctx);
      // Appended only after the check above, which needs the old state of the switch. The report
      // below then already reads the new one.
      if (state) api.appendEntry(SWITCHES_ENTRY, which ? { [which]: isOn } : { save: isOn, dream: isOn });
      ctx.ui.notify(await report(ctx));
    },
  });
  api.registerCommand("remember", {
    description: "Keep a fact for later sessions in this project: <fact>",
    async handler(args, ctx) {
      const text = args.trim();
      if (!text || text.length > MAX_NOTE) {
        return ctx.ui.notify([{ key: "notice.rememberUsage", values: { count: MAX_NOTE } }], "warning");
      }
      // An existing memory is not overwritten: if the name is taken, the new one gets a number at
      // its end.
      const name = await addMemory(memoryFolder(ctx), text);
      onChange();
      ctx.ui.notify([{ key: "notice.memoryKept", values: { name } }]);
    },
  });
  api.registerCommand("forget", {
    description: "Delete a memory of this project: [<name> | <words>]",
    async handler(args, ctx) {
      const memory = await chosen(args.trim(), ctx);
      if (!memory) return;
      // Passes the text that the user chose by. If the file was edited while the list was open, it
      // stays, and the notice says so.
      const isGone = await changeMemory(memoryFolder(ctx), memory.name, memory.text);
      // Also when nothing was deleted, for then the file no longer says what was read, and the
      // prompt may be out of date.
      onChange();
      ctx.ui.notify([
        isGone
          ? { key: "notice.memoryForgot", values: { memory: lineOf(memory) } }
          : { key: "notice.memoryChanged", values: { name: memory.name } },
      ]);
    },
  });
  api.registerCommand("dream", {
    description: "Merge and prune this project's memories now",
    async handler(_args, ctx) {
      const { memories } = await readMemories(memoryFolder(ctx));
      if (memories.length === 0) return ctx.ui.notify([{ key: "notice.memoryNone" }]);
      ctx.ui.notify([{ key: "notice.memoryConsolidating" }]);
      // Waits for the agent to finish, so that the sections are dropped only after its changes are
      // on disk. It does not reject, so `onChange` is reached after a failure too.
      await keeper.consolidateNow(ctx);
      onChange();
    },
  });
}

export const memoryExtension: ExtensionFactory = (api) => {
  const keeper = new MemoryKeeper();
  /** Read anew only at the user's command: with another system prompt, the whole conversation is paid for again. */
  let sections: string[] | undefined;
  registerCommands(api, keeper, () => {
    sections = undefined;
  });
  // What a resumed session already holds counts as read; only what is added from here on goes to
  // the memory agent.
  api.on("session_start", (_event, ctx) => keeper.passOver(ctx));
  api.on("session_shutdown", () => keeper.end());
  api.on("before_agent_start", async ({ systemPromptOptions }, ctx) => {
    // An empty list is kept as well. What the agent saves in the background therefore does not
    // alter the prompt of the running session.
    sections ??= await promptSections(ctx);
    systemPromptOptions.sections.push(...sections);
  });
  api.on("agent_settled", ({ outcome }, ctx) => {
    // Not awaited, so the session need not wait for the memory agent. That is possible because
    // afterRun reports its own failures. What was said in a run that did not complete stays
    // uncounted and is read after the next one that does.
    if (outcome === "completed") void keeper.afterRun(ctx, switchesOf(ctx));
  });
};
