/*
 * Checks how a turn's seconds are shared out among its audio attachments, and which finished audio
 * entries the turn's schema refuses. The cases sit close to the limits: 600 seconds, 6 MiB, five
 * clips, and 5 seconds for a clip that was cut.
 */
import { describe, expect, it } from "vitest";
import { ASSET_ID, ATTACHMENT_ID } from "./testing/attachments.ts";
import { base64DecodedByteLength, chatTurnAudioSchema, planChatTurnAudio } from "./turnAudio.ts";

describe("the plan of a turn's audio", () => {
  // After 300 and 250 seconds, 50 are left, so the 100 are cut to 50. After 598, the 2 left are
  // too few for a cut of the 10, yet a whole clip of 2 seconds still fits. A cut to 4 seconds is
  // dropped and one to 6 is kept.
  it.each([
    [
      [300, 250, 100],
      [300, 250, 50],
    ],
    [[598, 10], [598]],
    [
      [598, 10, 2],
      [598, 2],
    ],
    [[596, 10], [596]],
    [
      [594, 10],
      [594, 6],
    ],
    [Array(7).fill(10), Array(5).fill(10)],
    [[Number.NaN, Number.POSITIVE_INFINITY, 0, -1, 3], [3]],
  ])("shares %j out as %j", (seconds, planned) => {
    const plan = planChatTurnAudio(seconds.map((value, index) => ({ attachmentId: String(index), seconds: value })));
    expect(plan.map(({ maxSeconds }) => maxSeconds)).toEqual(planned);
  });

  it("takes an attachment once, and not again after it was unusable", () => {
    const sources = [0, 10, 20].map((seconds) => ({ attachmentId: "a", seconds }));
    // The first source has 0 seconds and gives no clip, but its id is used up, so the later ones
    // with the same id are passed over. Without it, the 10 seconds come first and win over the 20.
    expect(planChatTurnAudio(sources)).toEqual([]);
    expect(planChatTurnAudio(sources.slice(1))).toEqual([{ attachmentId: "a", maxSeconds: 10 }]);
  });
});

describe("a turn's audio", () => {
  const entry = { attachmentId: ATTACHMENT_ID, mediaType: "audio/mpeg", data: "AAA=", sentSeconds: 1, totalSeconds: 2 };
  const other = { ...entry, attachmentId: ASSET_ID };
  const messages = (...entries: unknown[]) =>
    chatTurnAudioSchema.safeParse(entries).error?.issues.map(({ message }) => message);
  const bytes = (count: number) => btoa("a".repeat(count));

  it("keeps within the turn's limits", () => {
    // Two halves of 3 MiB make exactly the 6 MiB allowed, so one byte more in the second is enough
    // for a refusal.
    const half = 3 * 1024 * 1024;
    expect(messages({ ...entry, data: bytes(half) }, { ...other, data: bytes(half) })).toBeUndefined();
    expect(messages({ ...entry, data: bytes(half) }, { ...other, data: bytes(half + 1) })).toEqual([
      "Turn audio is larger than the per-turn limit",
    ]);
    // Each entry is within 600 seconds by itself; only the sum of 700 is too long.
    expect(messages({ ...entry, sentSeconds: 350 }, { ...other, sentSeconds: 350 })).toEqual([
      "Turn audio is longer than the per-turn limit",
    ]);
    // Each repeat is reported once: the second and the fourth entry, not the first.
    expect(messages(entry, entry, other, entry)).toEqual(Array(2).fill(`Duplicate attachment ${ATTACHMENT_ID}`));
    expect(messages(...Array(6).fill(entry))?.[0]).toContain("<=5 items");
  });

  // The first text has only allowed characters but a length of 5. The others have a length of 4
  // and fail on the hyphen and on a third padding sign.
  it.each([
    ["AAAAA", "Base64 length must be a multiple of 4"],
    ["AA-A", /pattern/],
    ["A===", /pattern/],
  ])("refuses %s", (data, message) => {
    expect(messages({ ...entry, data })).toEqual([expect.stringMatching(message)]);
  });

  it("knows the size of the decoded bytes", () => {
    expect([0, 1, 2, 3, 4].map((count) => base64DecodedByteLength(bytes(count)))).toEqual([0, 1, 2, 3, 4]);
  });
});
