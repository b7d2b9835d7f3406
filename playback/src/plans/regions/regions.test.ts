/*
 * Checks how the clips of one track become audio regions: joins after a split, crossfades,
 * overlaps and omitted recordings. Short clip descriptions go through regionsOf, which builds the
 * lanes, validates them inside a whole plan and hands back the bare events. Each expectation thus
 * also needs a plan that passes validation. At the fixed tempo of 120, two beats last one second,
 * which turns the start beats below into seconds.
 */
import { type PlaybackPlan, validatePlaybackPlan } from "@corvane/agent";
import type { AudioClipStateV1, ClipRecord } from "@corvane/project-ops";
import { crossfadeTo, testAsset, testAudioClip } from "@corvane/project-ops/testing/audioClips.ts";
import * as fc from "fast-check";
import { expect, it } from "vitest";
import { playbackClipRecord } from "../project/playbackClipRecord.ts";
import { buildAudioRegionLanes } from "./audioRegionLanes.ts";

const asset = { ...testAsset, sampleRate: 48_000 };
type ClipParts = Partial<AudioClipStateV1> & Pick<Partial<ClipRecord>, "startBeat" | "asset">;

/** The regions of clips that are two seconds long and begin at second 4 of their source, unless they say otherwise. */
function regionsOf(parts: readonly ClipParts[], omittedAssetIds: readonly string[] = []) {
  // Clips are numbered from 1 in the order given, so crossfadeTo(2, …) points at the second
  // description.
  const clips = parts.map(({ startBeat = 0, asset: own = asset, ...state }, index) =>
    playbackClipRecord(testAudioClip(index + 1, state, { startBeat, asset: own }), 120),
  );
  // Raised before it is handed out, so the first region gets 8193.
  let voiceId = 8192;
  const nextVoiceId = () => ++voiceId;
  const lanes = buildAudioRegionLanes({
    clips,
    tempoBpm: 120,
    nextVoiceId,
    bufferIdOf: () => 200_001,
    omittedAssetIds,
  });
  const plan: PlaybackPlan = {
    schemaVersion: 3,
    engineAbiVersion: 4,
    revisionId: "plan-song-v1",
    tempoMap: [{ startBeat: 0, bpm: 120, timeSignatureNumerator: 4, timeSignatureDenominator: 4 }],
    tracks: [
      {
        trackId: "track",
        engineTrackId: 1,
        gain: 1,
        pan: 0,
        mute: false,
        solo: false,
        effects: [],
        instrument: { kind: "audio" },
        eventLanes: lanes,
      },
    ],
  };
  // Its result is not used: a plan that is refused has to throw here to fail the test.
  validatePlaybackPlan(plan);
  return lanes.map(({ events: [event] }) => event);
}

/**
 * Beat 4 is second 2, where a default clip ends, and source second 6 is where its recording stops
 * (4 + 2). Timeline and source both go on without a gap.
 */
const next = { startBeat: 4, sourceStartSeconds: 6 };

it("plays a clip that was split as one", () => {
  const outer = [
    { allowDeclickIn: true, allowDeclickOut: false },
    { allowDeclickIn: false, allowDeclickOut: true },
  ];
  expect(regionsOf([{}, next])).toMatchObject(outer);
  // Backwards, the first clip runs from source second 8 to 6 and the second from 6 to 4, so the
  // earlier clip needs the later part of the source.
  const reversed = [
    { reversed: true, sourceStartSeconds: 6 },
    { reversed: true, startBeat: 4 },
  ];
  expect(regionsOf(reversed)).toMatchObject(outer);
  // Each pair breaks the join in one way: another gain, a jump of 0.1 s in the source, another
  // content hash, or a gap of 0.05 s on the timeline (beat 4.1 is second 2.05).
  const seams: ClipParts[][] = [
    [{}, { ...next, gainDb: -1 }],
    [{}, { ...next, sourceStartSeconds: 6.1 }],
    [{}, { ...next, asset: { ...asset, contentHash: "1".repeat(64) } }],
    [{}, { ...next, startBeat: 4.1 }],
  ];
  for (const seam of seams) {
    expect(regionsOf(seam)).toMatchObject([{ allowDeclickOut: true }, { allowDeclickIn: true }]);
  }
  // The fade already shapes the left end, so it needs no declick; it also ends the seamless join,
  // so the right clip gets one.
  expect(regionsOf([{ fadeOutSeconds: 1 }, next])).toMatchObject([
    { allowDeclickOut: false },
    { allowDeclickIn: true },
  ]);
});

it("lets each side of a crossfade sound beyond the cut", () => {
  // Half of 0.2 s goes to each side of the cut at second 2. The left region grows from 2 to 2.1 s,
  // and the right one starts at 2 - 0.1 = 1.9, from source second 6 - 0.1 = 5.9.
  const [left, right] = regionsOf([crossfadeTo(2, 0.2), next]);
  expect(left).toMatchObject({ sourceStartSeconds: 4, crossfadeInSeconds: 0, crossfadeOutSeconds: 0.2 });
  expect(left).toMatchObject({ allowDeclickIn: true, allowDeclickOut: false });
  expect(left!.kind === "audioRegion" && left.durationSeconds).toBeCloseTo(2.1);
  expect(right).toMatchObject({ timelineStartSeconds: 1.9, sourceStartSeconds: 5.9, crossfadeInSeconds: 0.2 });

  // Backwards, the source after the clip is what sounds before it.
  const backwards = [
    { ...crossfadeTo(2, 0.2), reversed: true },
    { ...next, reversed: true },
  ];
  // The left clip's extra 0.1 s comes from before its source start, 4 - 0.1 = 3.9. The right clip
  // takes its extra from beyond its source end, so its start stays at 6.
  expect(regionsOf(backwards)).toMatchObject([{ sourceStartSeconds: 3.9 }, { sourceStartSeconds: 6 }]);

  // The first pair gets twice the 0.05 s that is left, 0.1. In the third, beat 4.002 leaves a gap
  // of 0.001 s, which is too much to count as touching. The last asks for clip 3, but clip 2
  // follows.
  const crossfades: [left: ClipParts, right: ClipParts, seconds: number][] = [
    // Only 0.05 s are left after the first clip.
    [{ ...crossfadeTo(2, 0.2), sourceStartSeconds: 7.95 }, next, 0.1],
    // What is played is whole frames, which this cut isn't.
    [{ ...crossfadeTo(2, 0.2), sourceDurationSeconds: 1.234567 }, { ...next, startBeat: 2 * 1.234567 }, 0.2],
    [crossfadeTo(2, 0.2), { ...next, startBeat: 4.002 }, 0],
    [crossfadeTo(3, 0.2), next, 0],
  ];
  for (const [first, second, seconds] of crossfades) {
    const [before, after] = regionsOf([first, second]);
    expect(before!.kind === "audioRegion" && before.crossfadeOutSeconds).toBeCloseTo(seconds, 9);
    expect(after!.kind === "audioRegion" && after.crossfadeInSeconds).toBeCloseTo(seconds, 9);
  }
});

it("gives way to the next clip", () => {
  // In timeline order this is clip 2 at second 0, then clips 1 and 3, both at 0.5 and sorted by
  // id. Clip 2 is cut to 0.5 s. Clip 1 has no room before clip 3 and drops out before voice ids
  // are given, so clip 3 gets 8194.
  const covered = [{ startBeat: 1 }, { startBeat: 0, gainDb: 24 }, { startBeat: 1 }];
  expect(regionsOf(covered)).toMatchObject([
    { timelineStartSeconds: 0, durationSeconds: 0.5, gain: 10 ** (24 / 20), voiceId: 8193 },
    { timelineStartSeconds: 0.5, durationSeconds: 2, voiceId: 8194, eventId: expect.stringMatching(/3-region$/) },
  ]);
  // Of a clip that plays backwards, the end of its source comes first.
  expect(regionsOf([{ reversed: true }, { startBeat: 1 }])).toMatchObject([{ sourceStartSeconds: 5.5 }, {}]);
  // Both clips use the same recording, so leaving it out leaves no lanes, and the plan must still
  // pass with an empty track.
  expect(regionsOf([{}, next], [asset.assetId])).toEqual([]);
});

it("gives a plan that the host takes, however long the crossfade", () => {
  // Steps of 0.01 s from 0.01 to 3, which seldom have an exact binary value and so bring out
  // rounding.
  const hundredths = fc.integer({ min: 1, max: 300 }).map((count) => count / 100);
  fc.assert(
    fc.property(hundredths, hundredths, fc.boolean(), (start, length, reversed) => {
      // Starting at start + length leaves more than a clip's length of source before the clip,
      // enough for half of the longest crossfade.
      const clip = { sourceStartSeconds: start + length, sourceDurationSeconds: length, reversed };
      // Asks for the longest crossfade two such clips can have. With start 1 and length 1, both
      // regions last 2 s and lie wholly over each other from second 0, so a rounding error could
      // make a crossfade longer than its region or a start negative.
      const left = { ...clip, ...crossfadeTo(2, 2 * length) };
      expect(regionsOf([left, { ...clip, startBeat: 2 * length }])).toHaveLength(2);
    }),
    { numRuns: 300 },
  );
});
