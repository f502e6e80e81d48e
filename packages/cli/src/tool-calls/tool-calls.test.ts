/*
 * Runs whole sessions against a scripted model server and checks what comes out at the other end:
 * the questions to the user, the results, the files and the requests. Replies are queued before
 * the prompt that uses them up, and each tool call among them goes through the session's real
 * path. The rig belongs to one test, but its results add up over the prompts in it.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { toolCall } from "@tolvan-ai/ai/testing";
import { Jimp } from "jimp";
import { expect, test } from "vitest";
import { textResult } from "../api/tool-definition";
import { resultTexts, testRig } from "../testing/in-tests";

test("a second change of a file is asked about after the first has happened, with its diff", async () => {
  const rig = await testRig();
  // Both paths lead to the same file, so the edit has to wait in a later batch. Started beside the
  // write, it would find no "one" to replace and could show no diff.
  const toolCalls = [
    { name: "write", arguments: { path: "a.txt", content: "one" } },
    { name: "edit", arguments: { path: "./a.txt", edits: [{ oldText: "one", newText: "two" }] } },
  ];
  rig.server.reply({ toolCalls }, "Done.");
  await rig.session.prompt("Go");
  expect(rig.user.approvals).toMatchObject([
    { toolName: "write" },
    { subject: { diff: expect.stringContaining("+two") } },
  ]);
  expect(readFileSync(join(rig.cwd, "a.txt"), "utf8")).toBe("two");
});

test("a run that only repeats a call is warned and then ended; one with news in between is not", async () => {
  const rig = await testRig({ settings: { approvalMode: "yolo" } });
  const [missing, list] = [toolCall("read", { path: "missing" }), toolCall("ls")];
  const write = (content: string) => toolCall("write", { path: "a.txt", content });
  // Twelve failing reads, more than the limit of ten, but each write brings new content. That
  // clears the counts, so every read counts as the first.
  const working = [..."abcdefghijkl"].flatMap((content) => [missing, write(content)]);
  rig.server.reply(
    ...working,
    "Done.",
    ...Array<typeof missing>(12)
      .fill(missing)
      .flatMap((call) => [call, list]),
  );
  await rig.session.prompt("Go");
  expect(resultTexts(rig).join("\n")).not.toContain("same result");

  await rig.session.prompt("Go");
  // The results of the first prompt are still in the list, so they are cut off the front.
  const repeated = resultTexts(rig).slice(working.length);
  expect(repeated).toHaveLength(20);
  // The first listing is new and clears the count of the read before it, so the reads stay one
  // behind: the fifth read, at index 8, counts 4, and the fifth listing, at index 9, counts 5. The
  // tenth listing is result 20 and ends the run, with four replies unused.
  expect(repeated.findIndex((text) => text.includes("same result 5 times"))).toBe(9);
  expect(rig.eventsOf("agent_settled").at(-1)?.outcome).toBe("terminated");
  expect(rig.user.notices).toMatchObject([{ message: expect.stringContaining("10 times") }]);
});

test("a command finds the packaged search program", async () => {
  const rig = await testRig({ settings: { approvalMode: "yolo" } });
  // The greedy sed pattern cuts everything up to the last colon, so rg can only be found in the
  // last directory of PATH.
  rig.server.reply(toolCall("bash", { command: 'PATH=$(echo "$PATH" | sed "s/.*://") rg --version' }), "Done.");
  await rig.session.prompt("Go");
  expect(resultTexts(rig)[0]).toMatch(/^ripgrep/);
});

test("a long screenshot of a tool reaches the model in a size that every provider takes", async () => {
  const data = (await new Jimp({ width: 30, height: 9000 }).getBuffer("image/png")).toString("base64");
  const screenshot = { type: "image", mimeType: "image/png", data } as const;
  const words = { name: "look", label: "Look", description: "Takes a screenshot.", parameters: {} };
  const rig = await testRig({ customTools: [{ ...words, execute: async () => ({ content: [screenshot] }) }] });
  rig.server.reply(toolCall("look"), "Done.");
  await rig.session.prompt("Go");
  const [image] = rig.server.requests.at(-1)?.messages.flatMap(({ images }) => images ?? []) ?? [];
  // A PNG holds its height as a big-endian number at byte 20. Without an image the buffer is empty
  // and the read throws, which fails the test too.
  expect(Buffer.from(image?.data ?? "", "base64").readUInt32BE(20)).toBe(2000);
});

test("a tool is declared in a form that every provider takes", async () => {
  const tool = (name: string, parameters: object) =>
    ({ name, label: name, description: name, parameters, execute: async () => textResult("") }) as const;
  const text = { type: "string" };
  const customTools = [
    tool("bare", {}),
    tool("listing", { type: "object", properties: { all: { type: ["array", "null"] } } }),
    tool("either", {
      oneOf: [
        { properties: { kind: { const: "add" }, at: text } },
        { properties: { kind: { const: "drop" }, at: { type: "number" }, name: text } },
      ],
      required: ["kind"],
    }),
  ];
  const dotted = 'export default (api) => api.registerTool({ name: "my.tool" });';
  const rig = await testRig({ customTools, agentFiles: { "extensions/dotted.js": dotted } });
  expect(rig.session.resourceLoader.getExtensions().errors).toMatchObject([
    { error: expect.stringContaining("my.tool") },
  ]);
  await rig.session.prompt("Go");
  const declared = rig.server.requests[0]?.tools.filter(({ name }) => customTools.some((each) => each.name === name));
  // The either tool's two objects become one: the texts of kind join in an enum, the differing
  // forms of at stay as a choice, and name is taken over as it is.
  expect(declared?.map(({ parameters }) => parameters)).toEqual([
    { type: "object", properties: {} },
    { type: "object", properties: { all: { type: ["array", "null"], items: {} } } },
    {
      type: "object",
      properties: {
        kind: { type: "string", enum: ["add", "drop"] },
        at: { anyOf: [text, { type: "number" }] },
        name: text,
      },
      required: ["kind"],
    },
  ]);
  expect(rig.server.refusals).toEqual([]);
});
