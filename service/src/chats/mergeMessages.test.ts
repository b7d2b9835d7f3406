/*
 * Checks how a studio's list of messages is merged with the stored one. Chats are written as short
 * strings, which `chat` turns into messages and `written` turns back, so that a case reads as
 * stored, sent and merged. A second table checks which state of a tool call wins.
 */
import type { UIMessage } from "ai";
import { expect, it } from "vitest";
import { mergeMessages } from "./mergeMessages.ts";

/** What the summaries stand for. */
const CONDENSED: Readonly<Record<string, readonly string[]>> = {
  s: ["qB1", "rB1"],
  t: ["s", "qB1", "rB1", "qB2", "rB2"],
};

/** "qA1" is a question from device A, "rB1" an answer to B; "+" is another part of it. */
const chat = (text: string): UIMessage[] =>
  text.split(" ").map((word) => ({
    id: word.replace(/\++$/, ""),
    role: word.startsWith("r") ? "assistant" : "user",
    parts: Array.from(word.matchAll(/^.|\+/g), () => ({ type: "text", text: "" })),
    ...(word in CONDENSED && { metadata: { isCompactionSummary: true, condensedMessageIds: CONDENSED[word] } }),
  }));
/**
 * The first part goes without a sign: "rB1++" becomes three parts, and three parts are written as
 * "++" again.
 */
const written = (messages: readonly UIMessage[]) =>
  messages.map(({ id, parts }) => id + "+".repeat(parts.length - 1)).join(" ");

// The sender is device A throughout. In "an answer that has grown since stays whole", rB1 isn't
// the last message sent, so the stored three parts win over the one sent; in the case after it,
// rB1 is the last, and the sent one wins.
it.each([
  [
    "a question that the sender doesn't know stays before its own",
    "qB1 rB1 qB2 rB2",
    "qB1 rB1 qA1",
    "qB1 rB1 qB2 rB2 qA1",
  ],
  ["nothing was known yet", "qB1 rB1", "qA1", "qB1 rB1 qA1"],
  ["an answer follows its question, though another one was asked since", "qA1 qB1", "qA1 rA1", "qA1 rA1 qB1"],
  ["the other answer stays, too", "qB1 rB1 qA1", "qB1 qA1 rA1", "qB1 rB1 qA1 rA1"],
  ["what the sender took back is gone", "qB1 rB1 qA1", "qB1 rB1", "qB1 rB1"],
  ["an answer that has grown since stays whole", "qB1 rB1++", "qB1 rB1 qA1", "qB1 rB1++ qA1"],
  ["one that the sender goes on with is taken over", "qB1 rB1++", "qB1 rB1", "qB1 rB1"],
  ["a summary replaces what came before", "qB1 rB1 qA1 qB2", "s qA1 rA1", "s qA1 rA1 qB2"],
  ["and stays when somebody still has that", "s qB2 rB2 qB3", "qB1 rB1 qB2 rB2 qA1", "s qB2 rB2 qB3 qA1"],
  ["what was written behind it stays for who knows none of that", "t qB3 rB3", "qB1 rB1 qA1", "t qB3 rB3 qA1"],
  ["also for who has an earlier summary", "t qB3 rB3", "s qB2 rB2 qA1", "t qB3 rB3 qA1"],
  ["a later summary replaces an earlier one", "s qB2 rB2 qB3", "t qB3 rB3", "t qB3 rB3"],
  ["but gives way when a question is asked anew that it stands for", "t qA3 rA3", "qB1 rB1 qB2", "qB1 rB1 qB2"],
  ["a turn goes on that was condensed for somebody else", "t qB3", "qB1 rB1 qB2 rB2+", "t qB3 qB2 rB2+"],
])("%s", (_, stored, sent, merged) => {
  // The second letter names the device. The summaries "s" and "t" have none, so they never count
  // as the sender's.
  expect(written(mergeMessages(chat(stored), chat(sent), (id) => id[1] === "A"))).toBe(merged);
});

// Progress ranks as -1 for input-available, 0 for output-error and 1 for output-available; the
// stored call wins only with a higher rank.
it.each([
  ["input-available", "output-error", "output-error"],
  ["input-available", "output-available", "output-available"],
  ["output-error", "output-available", "output-available"],
  ["output-available", "input-available", "output-available"],
])("of a call sent as %s and stored as %s, the further one counts", (sent, stored, merged) => {
  const [question, answer, next] = chat("qB1 rB1 qA1") as [UIMessage, UIMessage, UIMessage];
  const withCall = (state: string) =>
    ({ ...answer, parts: [{ type: "tool-edit_project", state }] }) as unknown as UIMessage;
  // `next` keeps the answer from being the last message sent, and the callback makes nothing the
  // sender's own. Either would let the sent call win whatever its state.
  const kept = mergeMessages([question, withCall(stored)], [question, withCall(sent), next], () => false);
  expect(kept[1]).toEqual(withCall(merged));
});
