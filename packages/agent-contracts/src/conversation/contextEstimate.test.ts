/*
 * Pins the token budget of a conversation, the point from which it is condensed, the shaping of
 * chat titles and the telling apart of user messages, mostly with values right at a limit.
 */
import { expect, it } from "vitest";
import { isDefaultChatTitle, normalizeChatTitle } from "./chatTitle.ts";
import {
  availableHistoryTokens,
  contextUsagePercent,
  contextWindowTokens,
  estimateContext,
  percentOfWindow,
  SYSTEM_PROMPT_TOKEN_ESTIMATE,
  shouldCompactBeforeSend,
} from "./contextEstimate.ts";
import { isRealUserMessage } from "./userMessages.ts";

it("measures a conversation against what the reserves leave of the window", () => {
  const empty = estimateContext({ messages: null, systemPromptTokens: SYSTEM_PROMPT_TOKEN_ESTIMATE });
  // The reserves alone: 8,000 + 14,000 + 8,192. Messages that aren't an array count as none.
  expect(empty.totalTokens).toBe(30_192);
  expect(contextUsagePercent(empty, contextWindowTokens("any"))).toBe(0);
  // The reserves exceed this window by 15,192; the floor of 1 keeps the percentage from dividing
  // by zero or less.
  expect(availableHistoryTokens(1000, 0)).toBe(1);
  expect([percentOfWindow(128_000, 256_000), percentOfWindow(300_000, 256_000)]).toEqual([50, 100]);
});

it("condenses from 80 percent on, with what is about to be sent", () => {
  const messages = [{ role: "user", content: "x".repeat(4 * 179_000) }];
  // The history may fill 256,000 - 30,192 = 225,808 tokens. Percentages are rounded, so 80 is
  // reached at 79.5, which is 179,517.36 tokens: 179,517 stay below it and 179,518 don't.
  expect(shouldCompactBeforeSend(messages, "x".repeat(4 * 517), "any")).toBe(false);
  expect(shouldCompactBeforeSend(messages, "x".repeat(4 * 518), "any")).toBe(true);
});

it("makes one short line of a title", () => {
  expect(normalizeChatTitle("  one  \u00a0 \n\u00a0 two ")).toBe("one two");
  expect(normalizeChatTitle("x".repeat(70))).toHaveLength(64);
  expect(normalizeChatTitle("one two", 4)).toBe("one");
  // The emoji takes two UTF-16 code units, so a plain cut at 4 would leave half of it.
  expect(normalizeChatTitle("one🎹", 4)).toBe("one");
  expect([" New Chat ", "", undefined, "Song"].map(isDefaultChatTitle)).toEqual([true, true, true, false]);
});

it("tells the user's own messages from those sent on the way", () => {
  const message = (metadata?: object, role = "user") => isRealUserMessage({ role, metadata });
  expect([message(), message({ isSteerGuidance: true }), message({ isCompactionSummary: true })]).toEqual([
    true,
    false,
    false,
  ]);
  expect(message({}, "assistant")).toBe(false);
});
