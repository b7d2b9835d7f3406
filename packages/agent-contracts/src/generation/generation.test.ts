/*
 * Tests the three generation schemas: the agent's request, the target of the sound and the
 * telemetry event. Refusals start from a valid input with one thing changed and compare the full
 * list of issues, so a second, unexpected issue fails the test too.
 */
import { describe, expect, it } from "vitest";
import type { z } from "zod";
import { generateAudioInputSchema } from "./generateAudioInput.ts";
import { generatedAudioLifecycleEventSchema } from "./generatedAudioLifecycle.ts";
import { generatedAudioTargetSchema } from "./generatedAudioTarget.ts";

/**
 * Gives one line per issue, with the message for custom issues and the code for the others. An
 * issue of the whole input has an empty path, so its line begins with the colon.
 */
function issuesOf(schema: z.ZodType, input: unknown): string[] {
  const issues = schema.safeParse(input).error?.issues ?? [];
  return issues.map(({ code, path, message }) => `${path.join(".")}: ${code === "custom" ? message : code}`);
}

describe("generate_audio", () => {
  const sample = { kind: "sample", prompt: "rain", durationSeconds: 12.5 };
  const loop = { kind: "loop", prompt: "shaker", bars: 8 };

  it("takes a sample or a loop, and trims its texts", () => {
    // The track name has 258 characters as sent and 256 once trimmed, so it passes only if
    // trimming comes first. The startBeat of 0 is the lowest allowed.
    const input = { trackName: ` ${"x".repeat(256)} `, startBeat: 0, clipName: " Rain ", request: sample };
    expect(generateAudioInputSchema.parse(input)).toEqual({ ...input, trackName: "x".repeat(256), clipName: "Rain" });
    expect(generateAudioInputSchema.parse({ trackName: "FX", request: loop })).toEqual({
      trackName: "FX",
      request: loop,
    });
  });

  // Bars of 3 are a whole number outside the allowed set and meet the custom rule, while 2.5
  // already fails as a type and gets no second issue. A one_shot matches no member of the union,
  // so the fault is put at `request.kind`.
  it.each([
    [{ trackName: "  " }, "trackName: too_small"],
    [{ trackName: "x".repeat(257) }, "trackName: too_big"],
    [{ startBeat: -0.5 }, "startBeat: too_small"],
    [{ request: { ...sample, durationSeconds: 0.5 } }, "request.durationSeconds: too_small"],
    [{ request: { ...sample, durationSeconds: 30.5 } }, "request.durationSeconds: too_big"],
    [{ request: { ...sample, prompt: "  " } }, "request.prompt: too_small"],
    [{ request: { ...loop, bars: 3 } }, "request.bars: bars must be 1, 2, 4, or 8"],
    [{ request: { ...loop, bars: 2.5 } }, "request.bars: invalid_type"],
    [{ request: { ...loop, version: 1 } }, "request: unrecognized_keys"],
    [{ request: { ...sample, generationContext: {} } }, "request: unrecognized_keys"],
    [{ request: { ...sample, kind: "one_shot" } }, "request.kind: invalid_union"],
  ])("refuses %j", (fields, issue) => {
    // The row's fields are spread last and replace those of the valid input; a `request` is
    // replaced whole, which is why rows spread `sample` or `loop` again.
    expect(issuesOf(generateAudioInputSchema, { trackName: "FX", request: sample, ...fields })).toEqual([issue]);
  });
});

it("binds a sound to an oscillator or to a new clip", () => {
  const clip = { kind: "audioClip", trackId: "t1", clipId: crypto.randomUUID(), clipName: "Rain", startBeat: 0 };
  expect(issuesOf(generatedAudioTargetSchema, clip)).toEqual([]);
  // A stable id may not begin with a hyphen, whereas a UUID and a short "t1" both pass.
  expect(issuesOf(generatedAudioTargetSchema, { ...clip, clipId: "-a" })).toEqual(["clipId: invalid_format"]);
  const oscillator = { kind: "synthOscillator", trackId: "t1", oscillator: "oscB" };
  expect(issuesOf(generatedAudioTargetSchema, oscillator)).toEqual([]);
  expect(issuesOf(generatedAudioTargetSchema, { ...oscillator, startBeat: 0 })).toEqual([": unrecognized_keys"]);
});

describe("the lifecycle event", () => {
  const eventType = "generated_audio_lifecycle";
  // These two pairs are the valid base; rows override generationKind after the spread to cross a
  // kind with the wrong workflow.
  const synth = { workflow: "synth", generationKind: "one_shot" };
  const track = { workflow: "audio_track", generationKind: "loop" };
  const stage = "promotion";

  it.each([
    { action: "requested", ...synth },
    { action: "committed", ...track },
    { action: "canceled", ...track, generationKind: "sample", stage },
    { action: "failed", ...synth, stage, errorCode: "REVISION_CONFLICT" },
  ])("accepts %j", (metadata) => {
    expect(issuesOf(generatedAudioLifecycleEventSchema, { eventType, metadata })).toEqual([]);
  });

  // The first two rows swap the kinds of the workflows. The next two show a stage where none
  // belongs and a missing one where it is required. The last shows that a cancellation can't be
  // sent as an error code.
  it.each([
    [{ action: "requested", ...synth, generationKind: "sample" }, "metadata.generationKind: invalid_value"],
    [{ action: "requested", ...track, generationKind: "one_shot" }, "metadata.generationKind: invalid_value"],
    [{ action: "requested", ...synth, stage }, "metadata: unrecognized_keys"],
    [{ action: "canceled", ...synth }, "metadata.stage: invalid_value"],
    [{ action: "failed", ...synth, stage, errorCode: "CANCELLED" }, "metadata.errorCode: invalid_value"],
  ])("refuses %j", (metadata, issue) => {
    expect(issuesOf(generatedAudioLifecycleEventSchema, { eventType, metadata })).toEqual([issue]);
  });

  it("may say which project and when", () => {
    const event = { eventType, metadata: { action: "requested", ...synth } };
    // A null project passes just like an omitted one, but "p1" below is refused because a given id
    // has to be a GUID.
    const ids = { projectId: null, sessionId: crypto.randomUUID(), timestamp: new Date().toISOString() };
    expect(issuesOf(generatedAudioLifecycleEventSchema, { ...event, ...ids })).toEqual([]);
    expect(issuesOf(generatedAudioLifecycleEventSchema, { ...event, projectId: "p1" })).toHaveLength(1);
    // Two issues are expected, one for the timestamp and one for the unknown chatId, which is
    // refused even though it is null.
    expect(issuesOf(generatedAudioLifecycleEventSchema, { ...event, timestamp: "today", chatId: null })).toHaveLength(
      2,
    );
  });
});
