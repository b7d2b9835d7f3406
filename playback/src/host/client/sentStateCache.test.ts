/*
 * Runs lists of commands through SentStateCache and checks which of them it would still send. The
 * table of cases gives each list a fresh cache and looks only at the answer for the last command.
 * The second test keeps one cache and lets plans come between two runs of the same commands, so
 * what comes back shows what each plan made the cache forget.
 */
import {
  type AudioEngineCommand,
  type EffectDescriptor,
  type PlaybackPlanTrack,
  playbackPlanSimpleSynthClip,
} from "@corvane/agent";
import { expect, test } from "vitest";
import { buildTrackEffectDescriptors } from "../effects/effectDescriptors.ts";
import { SentStateCache } from "./sentStateCache.ts";

const mixerOf = (gain: number): AudioEngineCommand => ({
  type: "upsert_track",
  track: { id: 1, gain, pan: 0, mute: false, solo: false },
});
const effectIn = (slot: number, effect: EffectDescriptor | null): AudioEngineCommand => ({
  type: "set_effect",
  trackId: 1,
  slot,
  effect,
});
const tone = (fields: object = {}): AudioEngineCommand => ({
  type: "set_synthetic_source",
  trackId: 1,
  enabled: false,
  ...fields,
});
const reverbOf = (wet: number) =>
  buildTrackEffectDescriptors({ insertOrder: ["reverb"], reverb: { enabled: true, wet } })[0];
const reverb = reverbOf(0.5);
/**
 * Equal entries in reverse key order: the cache's key must not depend on the order of properties.
 */
const reversed = (effect: EffectDescriptor) => Object.fromEntries(Object.entries(effect).reverse()) as never;

/** Whether the last command still has to be sent after the others. */
function isSent(...commands: AudioEngineCommand[]): boolean {
  const cache = new SentStateCache();
  // Preparing a command also records it, so all of them have to run in order although only the
  // last answer counts.
  return commands.map((command) => cache.prepare([command], true).length > 0).at(-1)!;
}

test("sends what the host doesn't have", () => {
  const cases: [string, boolean, AudioEngineCommand[]][] = [
    ["the same mixer", false, [mixerOf(0.8), mixerOf(0.8)]],
    [
      "a mixer that was moved there",
      false,
      [mixerOf(0.8), { type: "set_track_params", trackId: 1, gain: 0.5 }, mixerOf(0.5)],
    ],
    [
      "a mixer that was moved away",
      true,
      [mixerOf(0.8), { type: "set_track_params", trackId: 1, gain: 0.5 }, mixerOf(0.8)],
    ],
    ["a track that was removed", true, [mixerOf(0.8), { type: "remove_track", trackId: 1 }, mixerOf(0.8)]],
    ["an engine that was reset", true, [mixerOf(0.8), { type: "reset" }, mixerOf(0.8)]],
    ["the same effect in another order", false, [effectIn(1, reverb), effectIn(1, reversed(reverb))]],
    ["an effect that moved on and back", true, [effectIn(1, reverb), effectIn(3, reverb), effectIn(1, reverb)]],
    ["an empty slot twice", false, [effectIn(1, null), effectIn(1, null)]],
    ["silence twice", false, [tone(), tone({ gain: 0 })]],
    ["silence after a scheduled tone", true, [tone(), tone({ timeSeconds: 4 }), tone()]],
  ];
  for (const [name, expected, commands] of cases) expect(isSent(...commands), name).toBe(expected);
});

test("a plan's first state of a track counts, and later only another effect", () => {
  const cache = new SentStateCache();
  const planWith = (gain: number, effect: EffectDescriptor | null) => {
    const track: PlaybackPlanTrack = { ...playbackPlanSimpleSynthClip.tracks[0], gain, effects: [effect] };
    return { ...playbackPlanSimpleSynthClip, tracks: [track] };
  };
  const state = [mixerOf(0.8), effectIn(0, reverb)];
  cache.prepare(state, true);
  // The track's first plan is compared in full: gain 0.5 against 0.8 and wet 0.1 against 0.5
  // differ, so both commands are due again.
  cache.recordPlaybackPlan(planWith(0.5, reverbOf(0.1)));
  expect(cache.prepare(state, true)).toEqual(state);
  // From the second plan on, gain and wet no longer matter: the effect's kind, route and bus are
  // the same, so nothing is due.
  cache.recordPlaybackPlan(planWith(0.4, reverbOf(0.2)));
  expect(cache.prepare(state, true)).toEqual([]);
  // The route goes from insert to send, which changes the effect's identity. Only the effect is
  // forgotten, not the mixer.
  cache.recordPlaybackPlan(planWith(0.4, { ...reverb, route: "send" } as EffectDescriptor));
  expect(cache.prepare(state, true)).toEqual([state[1]]);
});
