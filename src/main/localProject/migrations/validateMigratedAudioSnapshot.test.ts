/*
 * Runs the validator on small snapshots with one audio and one MIDI track. The refused clips are
 * variants of clips that pass, mostly with a single field changed, so that a failure points to one
 * rule. Passing means that nothing is thrown.
 */
import type { ClipRecord } from "@corvane/project-ops";
import { expect, it } from "vitest";
import { testAudioClip } from "../testing/audioClips.ts";
import { testAsset, testClip, testId, testSnapshot, testTrack } from "../testing/projects.ts";
import { validateMigratedAudioSnapshot } from "./validateMigratedAudioSnapshot.ts";

const MIDI_TRACK_ID = testId(50);
const tracks = [testTrack({ trackKind: "audio" }), testTrack({ id: MIDI_TRACK_ID })];
const midiClip = testClip({ id: testId(51), trackId: MIDI_TRACK_ID, asset: null, audioState: null });
const clip = testAudioClip(90);
const long = testAsset(90, { durationSeconds: 10 });
/**
 * Fades for one second into the clip with id 4, so it is valid only together with `next`.
 */
const fading = {
  ...clip,
  asset: long,
  audioState: { ...clip.audioState!, crossfadeToNext: { nextClipId: testId(4), durationSeconds: 1 } },
};
const next = testAudioClip(91, {
  id: testId(4),
  startBeat: 8,
  asset: long,
  audioState: { ...clip.audioState!, sourceStartSeconds: 1 },
});
const validate = (...clips: ClipRecord[]) => validateMigratedAudioSnapshot(testSnapshot({ tracks, clips }));

it("lets pass what the engine makes", () => {
  validate(clip, midiClip);
  // The later clip is given first, so this passes only if the validator sorts by start itself.
  validate(next, fading);
  // Of a recording that couldn't be measured, nothing is known.
  validate({ ...clip, asset: testAsset(90, { durationSeconds: 0 }) });
});

// The star stands for the quoted clip id. The crossfade is refused twice: once with no clip after
// it, once with the next one a beat late, at 9 instead of 8.
it.each<[string, ClipRecord[]]>([
  ["Clip * references a missing track", [{ ...clip, trackId: testId(99) }]],
  ["Audio clip * requires an asset and audioState", [{ ...clip, audioState: null }]],
  ["MIDI clip * cannot carry an asset or audioState", [{ ...clip, trackId: MIDI_TRACK_ID }]],
  ["Audio clip * must have zero contentOffsetBeats", [{ ...clip, contentOffsetBeats: 1 }]],
  ["Audio clip * has a stale lengthBeats projection", [{ ...clip, lengthBeats: 7 }]],
  ["Audio clip * exceeds its asset duration", [{ ...clip, asset: testAsset(90, { durationSeconds: 3 }) }]],
  ["Audio clip * has an invalid neighboring crossfade", [fading]],
  ["Audio clip * has an invalid neighboring crossfade", [fading, { ...next, startBeat: 9 }]],
])("refuses: %s", (message, clips) => {
  expect(() => validate(midiClip, ...clips)).toThrow(message.replace("*", `"${clip.id}"`));
});

// This error comes from the schema, so only the name of the field is matched.
it("refuses an audio state that isn't valid", () => {
  expect(() => validate({ ...clip, audioState: { ...clip.audioState!, gainDb: 30 } })).toThrow(/gainDb/);
});
