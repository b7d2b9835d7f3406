/*
 * Pins the limits of the plan envelope and of the host's reply, and the order in which the fence
 * admits plans. The fence test is one long sequence on a single tracker, so each expectation
 * depends on the calls before it.
 */
import { expect, it } from "vitest";
import {
  isPlaybackPlanEnvelope,
  isSidecarPlaybackPlanLifecycleResponsePayload,
  playbackPlanEnvelopeOf,
} from "./envelope.ts";
import { PlanFenceTracker } from "./fence.ts";

const envelope = { rendererEpoch: "renderer-1", audioGeneration: 1, sessionId: "session" };

// Ids are limited to 128 bytes of UTF-8, not characters: "音" takes three, so 42 of them make 126
// and 43 make 129.
it.each([
  [{}, true],
  [{ rendererEpoch: "x".repeat(129) }, false],
  [{ rendererEpoch: "音".repeat(42) }, true],
  [{ rendererEpoch: "音".repeat(43) }, false],
  [{ sessionId: "" }, false],
  [{ audioGeneration: 0 }, false],
  [{ audioGeneration: 2 ** 53 }, false],
])("judges an envelope with %j", (fields, valid) => {
  expect(isPlaybackPlanEnvelope({ ...envelope, ...fields })).toBe(valid);
});

it("takes the envelope out of a request", () => {
  expect(playbackPlanEnvelopeOf({ ...envelope, plan: {} } as typeof envelope)).toEqual(envelope);
});

// A reply is looser than a request: its epoch may be empty and its accepted generation 0, but
// revisionId must be present, if only as null.
it.each([
  [{ revisionId: "plan-1" }, true],
  [{ revisionId: null, outcome: "superseded", acceptedAudioGeneration: 0 }, true],
  [{}, false],
  [{ revisionId: null, outcome: "applied" }, false],
  [{ revisionId: null, acceptedAudioGeneration: -1 }, false],
])("judges a reply with %j", (fields, valid) => {
  const reply = { outcome: "prepared", rendererEpoch: "", audioGeneration: 1, ...fields };
  expect(isSidecarPlaybackPlanLifecycleResponsePayload(reply)).toBe(valid);
});

it("lets no older plan replace a newer one", () => {
  const fence = new PlanFenceTracker();
  const admit = (rendererEpoch: string, audioGeneration: number) => fence.admit({ rendererEpoch, audioGeneration });
  expect([admit("A", 3), admit("A", 3), admit("A", 4)]).toEqual(["prepared", "superseded", "prepared"]);
  // A reloaded page counts from 1 again.
  expect([admit("B", 1), admit("A", 5), admit("B", 2)]).toEqual(["prepared", "superseded", "prepared"]);
  expect(fence.accepted).toBe(2);
  // The tracker now remembers A to H, eight epochs. Admitting "I" drops "A", which then counts as
  // a new load, while "B" is still known as an old one.
  for (const epoch of "CDEFGH") admit(epoch, 1);
  expect(admit("A", 6)).toBe("superseded");
  admit("I", 1);
  expect([admit("B", 9), admit("A", 1)]).toEqual(["superseded", "prepared"]);
});
