/*
 * Checks how assets are collected from clips and instruments, compared, validated and drawn from
 * operations. One instrument holds assets 1 to 4 in its pads, sampler and oscillators, with some
 * used twice, so that grouping and order both show. Expected values come from the same small
 * builders, so they equal the input by content.
 */
import {
  DEFAULT_SYNTH_PATCH,
  type ProjectAssetReference,
  type SynthOscillatorSampleSource,
} from "@corvane/sound-catalog";
import { describe, expect, it } from "vitest";
import {
  discoverProjectAssets,
  extractProjectAssetIdsFromOperations,
  parseProjectAssetReferences,
} from "./projectAssetTraversal.ts";
import type { TrackInstrumentSettings } from "./records.ts";
import { testClip, testSnapshot, testTrack, uuid } from "./testing/project.ts";

/**
 * Each call gives a new object, so assets with the same number are alike but not identical. The
 * hash has 64 characters as long as the number is a single digit.
 */
const asset = (number: number, fields: Partial<ProjectAssetReference> = {}): ProjectAssetReference => ({
  assetId: uuid("e", number),
  contentHash: String(number).repeat(64),
  byteLength: 100,
  ...fields,
});

const sample = (number: number): SynthOscillatorSampleSource => ({
  mode: "sample",
  sampleRef: { kind: "projectAsset", asset: asset(number) },
  rootMidiNote: 60,
  pitchTracking: true,
});

const { oscA, oscB } = DEFAULT_SYNTH_PATCH;
/**
 * Asset 1 is on pad 10 and in the sampler, and asset 2 on pad 9 and later in a clip, so both have
 * two uses to be grouped. As text, "10" would sort before "9".
 */
const instrumentSource: TrackInstrumentSettings = {
  // The first oscillator plays a waveform and only remembers its sample.
  synthPatch: {
    ...DEFAULT_SYNTH_PATCH,
    oscA: { ...oscA, lastSampleSource: sample(4) },
    oscB: { ...oscB, source: sample(3) },
  },
  drumPads: { "9": { asset: asset(2), label: "Kick" }, "10": { asset: asset(1), label: "Snare" } },
  samplerSample: { asset: asset(1), label: "Snare", rootMidiNote: 60 },
};

describe("the assets of a project", () => {
  it("are found wherever they are played or remembered", () => {
    const trackId = uuid("a", 1);
    const snapshot = testSnapshot({
      tracks: [testTrack(1, { instrumentSource })],
      clips: [testClip(1, { asset: asset(2) })],
    });
    // The assets are in the order of their ids, but the references in the order they are found:
    // clips first, then each track's oscillators, pads and sampler.
    expect(discoverProjectAssets(snapshot)).toEqual([
      {
        asset: asset(1),
        references: [
          { kind: "drumPad", trackId, midiNote: 10 },
          { kind: "samplerSample", trackId },
        ],
      },
      {
        asset: asset(2),
        references: [
          { kind: "clip", trackId, clipId: uuid("c", 1) },
          { kind: "drumPad", trackId, midiNote: 9 },
        ],
      },
      { asset: asset(3), references: [{ kind: "synthOscillator", trackId, oscillator: "oscB" }] },
      { asset: asset(4), references: [{ kind: "synthOscillator", trackId, oscillator: "oscA" }] },
    ]);
  });

  it("must be described alike everywhere", () => {
    // Same id and hash, but 100 bytes against 101: one differing field is enough for a conflict.
    const clips = [testClip(1, { asset: asset(1) }), testClip(2, { asset: asset(1, { byteLength: 101 }) })];
    expect(() => discoverProjectAssets(testSnapshot({ clips }))).toThrow(
      `Project asset metadata conflict for "${uuid("e", 1)}"`,
    );
  });

  it("are checked one by one", () => {
    const valid = testSnapshot({ clips: [testClip(1, { asset: asset(1) })] });
    // `toBe` asks for the very same object, not a parsed copy.
    expect(parseProjectAssetReferences(valid)).toBe(valid);
    // An asset of no bytes is invalid, though nothing else about it is wrong.
    const samplerSample = { asset: asset(1, { byteLength: 0 }), label: "Kick", rootMidiNote: 60 };
    const broken = testSnapshot({ tracks: [testTrack(1, { instrumentSource: { samplerSample } })] });
    expect(() => parseProjectAssetReferences(broken)).toThrow(/byteLength/);
  });
});

it("names the assets that operations bring in, once and sorted", () => {
  const [trackId, clipId] = [uuid("a", 1), uuid("c", 1)];
  // Asset 1 comes in through the update and again through the created track, which has no id.
  // Setting an asset to null and deleting a clip bring in none.
  const ids = extractProjectAssetIdsFromOperations([
    { type: "track.update", trackId, updates: { instrumentSource } },
    { type: "clip.update", clipId, patch: { asset: asset(5) } },
    { type: "clip.update", clipId, patch: { asset: null } },
    {
      type: "track.create",
      track: { name: "Drums", instrumentSource: { samplerSample: instrumentSource.samplerSample } },
    },
    { type: "clip.create", clip: { id: clipId, trackId, asset: asset(6) } },
    { type: "clip.delete", clipId },
  ]);
  expect(ids).toEqual([1, 2, 3, 4, 5, 6].map((number) => uuid("e", number)));
});
