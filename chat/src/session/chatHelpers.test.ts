/*
 * Checks the helpers around a chat's session: the observable state, whose turn it is, the estimate
 * of context use, and the preparation of audio for a turn. Each test stands alone and shares just
 * the small message factory below.
 */
import { expect, it, vi } from "vitest";
import { type ChatMessage, continuationMessages, latestUserMessageId } from "./chatMessage.ts";
import { estimateChatContextUsage, estimateMessagesTokens } from "./contextUsage.ts";
import { HeadlessChatState } from "./headlessAgentChat.ts";
import { EMPTY_TURN_LISTENING, type PrepareListening, prepareTurnAudioListening } from "./turnAudio.ts";

const message = (id: string, role: ChatMessage["role"], fields: Partial<ChatMessage> = {}): ChatMessage => ({
  id,
  role,
  parts: [{ type: "text", text: "la" }],
  ...fields,
});

it("tells each change of the chat's state once, and keeps copies", () => {
  const state = new HeadlessChatState([message("a", "user")]);
  // One listener serves both subscriptions, so its count adds up changes of status and of
  // messages.
  const heard = vi.fn();
  state.subscribeStatus(heard);
  const stop = state.subscribeMessages(heard);
  state.status = "streaming";
  // Setting the same status again must stay silent. The three calls expected below are one for the
  // status, one for the push and one for the replacement.
  state.status = "streaming";
  const reply = message("b", "assistant");
  state.pushMessage(reply);
  state.replaceMessage(1, reply);
  // Changes the object after it was handed over; the state must still hold the old text.
  (reply.parts[0] as { text: string }).text = "changed";
  expect(state.messages[1]!.parts).toEqual([{ type: "text", text: "la" }]);
  expect(heard).toHaveBeenCalledTimes(3);
  stop();
  state.popMessage();
  expect(heard).toHaveBeenCalledTimes(3);
});

it("knows whose turn it is", () => {
  const failed = message("e", "assistant", { metadata: { isEphemeralError: true } });
  const asked = message("u", "user");
  const steering = message("s", "user", { metadata: { isSteerGuidance: true } });
  // Once the ephemeral error is dropped, the user's message is last, so there is no reply to go on
  // with.
  expect(continuationMessages([asked, failed])).toBeNull();
  expect(continuationMessages([asked, message("a", "assistant"), failed])).toHaveLength(2);
  // Guidance written while the agent works has the user's role but doesn't begin a turn.
  expect(latestUserMessageId([asked, steering])).toBe("u");
});

it("estimates how full the model's context is", () => {
  // An empty chat already counts 30,192 tokens, so the history has the rest of the 256,000 to
  // fill.
  expect(estimateChatContextUsage(0, 0)).toMatchObject({ percent: 0, estimatedTokens: 30_192, isWarning: false });
  // Fills 80% of that rest, rounded up to 180,647. At this level the number of messages decides: 8
  // are too few to condense, 9 are enough.
  const history = Math.ceil((256_000 - 30_192) * 0.8);
  expect([8, 9].map((count) => estimateChatContextUsage(history, count).canAutoCompact)).toEqual([false, true]);
  expect(estimateChatContextUsage(256_000, 1)).toMatchObject({ percent: 100, isFull: true, canAutoCompact: false });
  // A few long readings of the agent fill it as well.
  expect(estimateChatContextUsage(256_000, 2).canAutoCompact).toBe(true);
  const long = message("a", "user", { parts: [{ type: "text", text: "la".repeat(1000) }] });
  const reply = message("b", "assistant", { metadata: { condensedTokens: 30 } });
  expect(estimateMessagesTokens([message("a", "user"), message("b", "user")])).toBe(2);
  // The reply's 30 condensed tokens stand in for the long message before it. With one token each
  // for the reply and the message after it, that makes 32.
  expect(estimateMessagesTokens([long, reply, message("c", "user")])).toBe(32);
});

it("lets the model hear what fits, and waits for nothing for ever", async () => {
  const id = (number: number) => `aaaaaaaa-0000-4000-8000-00000000000${number}`;
  const copy = { bytes: new Uint8Array(6), sentSeconds: 100, totalSeconds: 100 };
  const prepare = vi.fn<PrepareListening>(async ({ attachmentId }) => {
    // A promise that never settles, so the timeout of 20 ms has to end the wait.
    if (attachmentId === id(1)) return new Promise(() => {});
    if (attachmentId === id(2)) return { ok: false };
    // Success with no bytes must be reported as invalid, apart from a plain refusal.
    return { ok: true, listening: attachmentId === id(3) ? { ...copy, bytes: new Uint8Array() } : copy };
  });
  const request = { projectId: "p", chatId: "c", prepare, timeoutMs: 20 };
  const sources = [1, 2, 3, 4, 5, 6].map((number) => ({ attachmentId: id(number), seconds: 100 }));
  const first = await prepareTurnAudioListening(EMPTY_TURN_LISTENING, sources, request);
  expect(first.failures).toEqual([
    { attachmentId: id(1), reason: "timeout" },
    { attachmentId: id(2), reason: "unavailable" },
    { attachmentId: id(3), reason: "invalid" },
  ]);
  // Two recordings of 100 seconds fill what may be heard. The sixth source is not even asked for,
  // hence five calls for six sources.
  expect(first.listening.entries.map(({ attachmentId }) => attachmentId)).toEqual([id(4), id(5)]);
  expect(prepare).toHaveBeenCalledTimes(5);
  // Going on from the first result asks for nothing again: neither the failed sources nor the one
  // left out cause a new call or a new failure.
  expect((await prepareTurnAudioListening(first.listening, sources, request)).failures).toEqual([]);
  expect(prepare).toHaveBeenCalledTimes(5);
});
