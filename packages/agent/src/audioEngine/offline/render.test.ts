/*
 * Covers three connected parts of an offline render: which requests are accepted, how long a tail
 * policy lets the sound run on, and how many bytes the output is estimated to take. The request
 * cases lean on the other two, since the size limit counts the tail. The base request has the
 * longest duration, so a higher sample rate or more channels soon breaks that limit.
 */
import { describe, expect, it } from "vitest";
import { playbackPlanSimpleSynthClip } from "../plan/fixtures.ts";
import {
  estimateSidecarOfflineOutputBytes,
  type SidecarRenderOfflineRequest,
  validateSidecarRenderOfflineRequest,
} from "./render.ts";
import { resolveSidecarOfflineTailDurationSeconds, type SidecarOfflineTailPolicy } from "./tail.ts";

/**
 * With the default two channels and tail of 1.75 seconds this comes to 601.75 * 48000 * 8 =
 * 231072000 bytes, under the limit of 268435456.
 */
const request: SidecarRenderOfflineRequest = {
  config: {
    version: 4,
    sampleRate: 48000,
    blockSize: 128,
    maxTracks: 0,
    maxBuses: 4,
    maxEffectsPerTrack: 8,
    maxVoices: 256,
  },
  durationSeconds: 600,
};

describe("a render", () => {
  // The mono case at 96000 fits because halving the channels makes up for the doubled rate. A
  // fixed tail of 61 is accepted since it is clamped to 60, giving 660 * 48000 * 8 = 253440000
  // bytes.
  it.each<[Partial<SidecarRenderOfflineRequest>]>([
    [{}],
    [{ playbackPlan: playbackPlanSimpleSynthClip, outputFormat: "wav_f32", workspacePolicy: "require_idle" }],
    [{ sampleRate: 96000, channels: 1, tailPolicy: { mode: "hard_cut" } }],
    [{ tailPolicy: { mode: "effect_tail" } }],
    [{ tailPolicy: { fixedTailSeconds: 61 } }],
  ])("may ask for %j", (fields) => {
    const value = { ...request, ...fields };
    expect(validateSidecarRenderOfflineRequest(value)).toBe(value);
  });

  // The size is checked before the channel count, so the case with three channels lasts 1 second:
  // at 600 seconds it would exceed the byte limit and throw that message instead.
  it.each<[object, string]>([
    [{ durationSeconds: 0 }, "render_offline requires durationSeconds > 0"],
    [{ durationSeconds: Number.POSITIVE_INFINITY }, "render_offline requires durationSeconds > 0"],
    [{ durationSeconds: 600.001 }, "durationSeconds must be <= 600"],
    [{ sampleRate: 96000 }, "offline output estimate 462144000 bytes exceeds limit 268435456"],
    [{ sampleRate: 88200 }, "exceeds limit 268435456"],
    [{ sampleRate: 192000, channels: 1, tailPolicy: { mode: "hard_cut" } }, "exceeds limit 268435456"],
    [{ sampleRate: 7999 }, "sampleRate must be between 8000 and 192000"],
    [{ durationSeconds: 1, channels: 3 }, "channels must be 1 or 2"],
    [{ tailPolicy: null }, "tailPolicy is malformed"],
    [{ tailPolicy: { mode: "long" } }, "tailPolicy is malformed"],
    [{ playbackPlan: {} }, "schemaVersion undefined does not match playback plan schema 3"],
    [{ outputFormat: "mp3" }, "outputFormat must be pcm_f32le or wav_f32"],
    [{ workspacePolicy: "any" }, "workspacePolicy must be require_idle or allow_configured_workspace"],
  ])("may not ask for %j", (fields, message) => {
    expect(() => validateSidecarRenderOfflineRequest({ ...request, ...fields })).toThrow(message);
  });

  it("of the longest range is accepted, whatever its start", () => {
    // Floating-point rounding leaves this slightly above 600, as the next line confirms, and the
    // validator must trim it, not refuse it.
    const durationSeconds = 424.4 + 600 - 424.4;
    expect(durationSeconds).toBeGreaterThan(600);
    expect(validateSidecarRenderOfflineRequest({ ...request, durationSeconds }).durationSeconds).toBe(600);
  });
});

// The maximum wins over the fixed length: 90 is cut to the default maximum of 60, and 5 to a given
// maximum of 3. A hard cut ignores the seconds beside it.
it.each<[SidecarOfflineTailPolicy | undefined, number]>([
  [undefined, 1.75],
  [{ mode: "hard_cut", fixedTailSeconds: 5 }, 0],
  [{ mode: "effect_tail" }, 60],
  [{ mode: "effect_tail", maxTailSeconds: 30 }, 30],
  [{ mode: "fixed_tail", fixedTailSeconds: 90 }, 60],
  [{ fixedTailSeconds: 5, maxTailSeconds: 3 }, 3],
  [{ fixedTailSeconds: -2 }, 0],
  // A tail below 0 would cut into the music.
  [{ fixedTailSeconds: 2, maxTailSeconds: -5 }, 0],
  [{ mode: "effect_tail", maxTailSeconds: -5 }, 0],
])("the tail of %j lasts %d s", (policy, seconds) => {
  expect(resolveSidecarOfflineTailDurationSeconds(policy)).toBe(seconds);
});

it("estimates an effect tail as short", () => {
  // The policy allows 30 seconds, but the estimate counts 1.75, so 1 second of sound becomes 2.75.
  // The const assertion keeps the mode a literal that fits the policy type.
  const tailPolicy = { mode: "effect_tail", maxTailSeconds: 30 } as const;
  expect(estimateSidecarOfflineOutputBytes({ durationSeconds: 1, sampleRate: 48000, tailPolicy })).toBe(
    2.75 * 48000 * 2 * 4,
  );
});
