/*
 * Feeds message and part shapes, some of them malformed, to the text helpers and pins the exact
 * lines, token counts and fallbacks. estimateMessageTokens turns parts into lines with
 * messagePartToTextLines and adds up their tokens, so a change to the lines of a part also moves
 * the estimate.
 */
import { describe, expect, it } from "vitest";
import { chatAttachmentPart } from "../attachments/messageAttachments.ts";
import { audioAttachment } from "../attachments/testing/attachments.ts";
import {
  estimateMessageTokens,
  firstUserMessageText,
  isCompactionSummaryMessage,
  messagePartToTextLines,
  safeStringify,
} from "./messageText.ts";

const text = (value: string) => ({ type: "text", text: value });
const said = (...parts: unknown[]) => ({ role: "user", parts });

describe("the first user text of a chat", () => {
  // Runs of white space, the no-break space included, shrink to one space. A user message with
  // only blank text is passed over, but one with an attachment answers with the file name before
  // the next message is looked at.
  it.each([
    [[{ role: "assistant", parts: [text("Hello")] }, said(text(" A\u00a0 bass\n"), {}, text("line"))], "A bass line"],
    [[said(text("  ")), said(text("Next"))], "Next"],
    [[said(text(" "), chatAttachmentPart(audioAttachment())), said(text("Next"))], "Loop.wav"],
    [[null, said()], ""],
  ])("of %j", (messages, expected) => expect(firstUserMessageText(messages)).toBe(expected));
});

describe("the text lines of a part", () => {
  // The output is present but undefined, which gives an empty line and not a missing one, because
  // fields are picked by Object.hasOwn. The error is one character over its limit of 200 and shows
  // only in the bounded form.
  const tool = { type: "tool-edit_tracks", input: { a: 1 }, output: undefined, errorText: "e".repeat(201) };
  const reasoning = { type: "reasoning", text: " because ", state: "streaming" };

  // The ellipsis comes on top of the maximum: at 3, the input keeps three characters and then gets
  // the mark. An empty toolName gives way to name, which comes before the name in the type.
  it.each([
    [text("  "), {}, []],
    [reasoning, {}, []],
    [reasoning, { includeStreamingReasoning: true }, ["because"]],
    [{ ...reasoning, state: "done" }, { maxReasoningChars: 2 }, ["be…"]],
    [tool, {}, ["edit_tracks", '{"a":1}', ""]],
    [tool, { maxToolFieldChars: 3 }, [`Tool(edit_tracks) input={"a… output= error=${"e".repeat(200)}…`]],
    [{ ...tool, toolName: "", name: "named" }, { maxToolFieldChars: 9 }, [expect.stringMatching(/^Tool\(named\) /)]],
    [{ type: "dynamic-tool", args: [1] }, {}, ["tool", "[1]"]],
    [{ type: "step-start", input: "x" }, {}, ['"x"']],
    [{ type: "data-attachment" }, {}, []],
    [null, {}, []],
  ])("%j with %j", (part, options, lines) => expect(messagePartToTextLines(part, options)).toEqual(lines));
});

describe("the token estimate", () => {
  // Lines are rounded up one by one: 9 and 4 characters take 3 + 1 tokens, and two parts of one
  // character take 2, where joined they would take 1.
  it.each([
    [said(text("123456789"), text("1234")), 4],
    [{ parts: [], content: "12345678" }, 2],
    [{ content: [text("1"), text("2")] }, 2],
    [{ content: 5 }, 0],
    ["text", 0],
  ])("of %j is %d", (message, tokens) => expect(estimateMessageTokens(message)).toBe(tokens));

  it("copes with values that JSON can't hold", () => {
    const circular: Record<string, unknown> = {};
    circular.self = circular;
    expect([safeStringify(undefined), safeStringify(5n), safeStringify(circular)]).toEqual([
      "",
      "5",
      "[object Object]",
    ]);
    // Without a prototype there is no toString, so String() throws too, after JSON.stringify has
    // failed on the bigint.
    expect(safeStringify(Object.assign(Object.create(null), { self: 5n }))).toBe("");
  });
});

it("recognises a compaction summary by its flag alone", () => {
  expect(isCompactionSummaryMessage({ metadata: { isCompactionSummary: true } })).toBe(true);
  expect(isCompactionSummaryMessage({ metadata: { isCompactionSummary: "true" } })).toBe(false);
  expect(isCompactionSummaryMessage({ metadata: null })).toBe(false);
});
