/*
 * Pins the arithmetic behind the instrument editors with worked numbers, without rendering a
 * component. The cases cover the window of drum pads, how long a pad stays lit, the envelope and
 * filter edits, the reduction of sounds to peaks, the sampler's knob texts and the samples of an
 * oscillator. Some subjects keep state between calls, such as the row wheel and the map of
 * deadlines, so there the order of the inputs is part of the test.
 */
import { DEFAULT_SYNTH_PATCH, DEFAULT_TRACK_INSTRUMENT_SOURCE, normalizeSynthPatch } from "@corvane/sound-catalog";
import { expect, it } from "vitest";
import { holdSoundingNotes } from "./drums/useSoundingPads.ts";
import {
  adsrAfterKey,
  adsrGraphGeometry,
  adsrLivePoint,
  assetPreview,
  createRowWheel,
  filterPointAfterKey,
  loadSampleIntoOscillator,
  projectAssetSampleSource,
  reducePeaks,
  SYNTHETIC_PREVIEW_PEAKS,
  sampleChoiceOptions,
  samplerKnobDescriptors,
  samplerKnobEdit,
  samplerKnobText,
  sampleSourceLabel,
  skippedPadFilesMessage,
  snapWindowStart,
  startAdsrDrag,
  windowRows,
  windowStartShowing,
} from "./index.ts";

it("shows the pads around a note in whole rows", () => {
  // Starts snap to multiples of 4, and 38, halfway between two, goes up to 40. The last start is
  // 112, because 16 pads from there end at note 127.
  expect([38, 37, 112, 400, -2].map(snapWindowStart)).toEqual([40, 36, 112, 112, 0]);
  // The window moves no further than it must: 40 is already inside the one from 36, while 52 lies
  // just above it and brings the start to 40, which puts 52 in the top row.
  expect([60, 30, 40, 52, 127].map((note) => windowStartShowing(note, 36))).toEqual([48, 28, 36, 40, 112]);
  // The highest row comes first, as it is drawn, but the notes within a row ascend.
  expect(windowRows(36).slice(0, 5)).toEqual([48, 49, 50, 51, 44]);
  expect(skippedPadFilesMessage(["a", "b"])).toBe("2 files were skipped. Pads take audio files, up to note 127.");
});

it("scrolls a row with each turn of a mouse wheel, and not with each report of a touchpad", () => {
  // One wheel takes all the reports, since each answer depends on those before it.
  const turnWheel = createRowWheel();
  const turns = [
    [0, -100],
    [50, -100],
    [60, -4],
    [70, -4],
    [400, 4],
    [410, 20],
    [420, 30],
  ] as const;
  // Two full turns count even 50 ms apart, and the small reports right behind them don't. After a
  // pause of 330 ms a report of only 4 counts at once; the next 20 isn't enough for another row,
  // but the 30 after it is.
  expect(turns.map(([timeStamp, deltaY]) => turnWheel({ timeStamp, deltaY }))).toEqual([1, 1, 0, 0, -1, 0, -1]);
});

it("lights a pad long enough to be seen", () => {
  // Shared by all the calls below, which therefore have to run in order of time.
  const deadlines = new Map<number, number>();
  const at = (now: number, ...notes: number[]) => holdSoundingNotes(deadlines, notes, now);
  // Note 42 was last heard at 0 and is kept until 100, so it is there at 99 and gone at 101. Note
  // 36 was heard again at 20, which moves its end to 120.
  expect([at(0, 42, 36), at(20, 36), at(99), at(101), at(121)]).toEqual([[36, 42], [36, 42], [36, 42], [36], []]);
});

/**
 * Times of zero put each stage at its smallest width, which keeps the expected numbers simple.
 */
const silent = { attackMs: 0, decayMs: 0, sustain: 0.5, releaseMs: 0 };
/**
 * Half as wide as the graph's 1000 units and exactly as high as its 220, so one pixel across is
 * two units and one pixel down is one.
 */
const box = { left: 0, top: 0, width: 500, height: 220 };

it("draws and drags an envelope by its corners", () => {
  const geometry = adsrGraphGeometry(silent);
  // Attack, decay and release weigh 0.04 each and the plateau 0.1, together 0.22, spread over the
  // 960 units between the two sides.
  const attackWidth = (0.04 / 0.22) * 960;
  expect(geometry.attackEnd.x).toBeCloseTo(20 + attackWidth);
  // Halfway between the top at 16 and the base at 204.
  expect(geometry.sustainEnd.y).toBeCloseTo(110);
  // The mean of the two x values, as a percentage of 1000 units: divided by 2 and then by 10. The
  // progress of 0.9 must not matter during sustain.
  const middle = (geometry.decayEnd.x + geometry.sustainEnd.x) / 20;
  expect(adsrLivePoint(geometry, { stage: "sustain", progress: 0.9 })?.left).toBeCloseTo(middle);
  expect(adsrLivePoint(geometry, { stage: "idle", progress: 0 })).toBeNull();

  // Takes the travel in graph units and halves it into pixels. The pointer's height of 16 is the
  // top of the graph, hence the sustain of 1 in the results.
  const dragged = (handle: "attack" | "sustain", units: number, shiftKey = false) =>
    startAdsrDrag(handle, silent, false, 100)({ clientX: 100 + units / 2, clientY: 16, shiftKey }, box);
  expect(dragged("attack", attackWidth)).toEqual({ attack: 1 });
  // With shift a quarter of the travel counts, so the drag ends at position 0.25, and the expected
  // value is the share of the longest attack at that position.
  expect(dragged("attack", attackWidth, true).attack).toBeCloseTo(7.93 / 5000, 5);
  expect(dragged("sustain", 50)).toEqual({ release: 0, sustain: 1 });
  // The release is as wide as the attack here, so a drag to the left by that width takes it from
  // nothing to its longest.
  expect(dragged("sustain", -attackWidth)).toEqual({ release: 1, sustain: 1 });

  const pressed = (handle: "attack" | "sustain", key: string) => adsrAfterKey(handle, silent, { key, shiftKey: false });
  // The attack handle has no level to move. The release is already at 0, and a shorter one stays
  // there.
  expect([pressed("attack", "ArrowUp"), pressed("sustain", "ArrowRight")]).toEqual([undefined, { release: 0 }]);
  expect(pressed("sustain", "ArrowUp")).toEqual({ sustain: 0.54 });
  // A whole step would pass the upper end of the cutoff, so it stops at 18,000.
  expect(filterPointAfterKey({ cutoffHz: 17_900, q: 12 }, { key: "ArrowRight", shiftKey: false })).toEqual({
    cutoffHz: 18_000,
    q: 12,
  });
});

it("reduces a sound to what can be drawn", () => {
  const sound = (length: number, ...values: number[]) =>
    reducePeaks({
      length,
      numberOfChannels: values.length,
      getChannelData: (channel) => new Float32Array(length).fill(values[channel]!),
    });
  // For 44,100 samples, 512 peaks would need 86.1 samples each; rounded up to 87, that makes 507.
  // A short sound keeps one peak a sample, and an empty one still has one.
  expect([44_100, 300, 51_200, 0].map((length) => sound(length, 1).max.length)).toEqual([507, 300, 512, 1]);
  // The channels are averaged, (1 - 0.5) / 2 = 0.25, and the range of a peak reaches to zero.
  expect(sound(2, 1, -0.5)).toEqual({ min: [0, 0], max: [0.25, 0.25] });
  expect(SYNTHETIC_PREVIEW_PEAKS.max[0]).toBeCloseTo(0.03);

  // Four peaks over 2 seconds are half a second each, so the cut from 500 to 1000 ms is the second
  // peak alone.
  const entry = { durationSeconds: 2, min: [-1, -2, -3, -4], max: [1, 2, 3, 4] } as never;
  const cut = (startMs?: number, endMs?: number) =>
    assetPreview({ entry, status: "ready", error: null }, { startMs, endMs });
  expect([cut(500, 1000).peaks?.max, cut(1000, 500).status, cut().peaks?.max]).toEqual([
    [2],
    "unavailable",
    [1, 2, 3, 4],
  ]);
});

it("says what the sampler's knobs mean", () => {
  const texts = (key: "attack" | "release") => [0, 0.25, 0.5, 0.75, 1].map((value) => samplerKnobText(key, value));
  expect(texts("attack")).toEqual(["1.0 ms", "4.5 ms", "20 ms", "316 ms", "5.0 s"]);
  expect(texts("release")).toEqual(["1.0 ms", "20 ms", "400 ms", "2.0 s", "10 s"]);
  // The level is the fifth descriptor, so a change in the order of the knobs fails here too.
  const level = (levelDb: number) => samplerKnobDescriptors({ ...DEFAULT_TRACK_INSTRUMENT_SOURCE, levelDb })[4]!.text;
  expect([3, 0, -6, -3.5].map(level)).toEqual(["+3 dB", "0 dB", "-6 dB", "-3.5 dB"]);
  // The level's position is turned into decibels, while the tone keeps its position as the value.
  expect([samplerKnobEdit("level", 0.6), samplerKnobEdit("tone", 0.25)]).toEqual([{ levelDb: 5 }, { tone: 0.25 }]);
});

it("names an oscillator's sample and loads a file in its place", () => {
  const asset = { assetId: "00000000-0000-4000-8000-000000000001", contentHash: "a".repeat(64), byteLength: 4 };
  const file = (name: string) => ({ asset, name }) as never;
  const named = (name: string) => projectAssetSampleSource(file(name)).sampleRef;
  expect(named("x".repeat(100))).toMatchObject({ displayName: "x".repeat(64) });
  // A blank name leaves the display name out, so that a label can fall back to something else.
  expect(named("   ")).toEqual({ kind: "projectAsset", asset });
  expect([
    sampleSourceLabel(named("")),
    sampleSourceLabel(named(""), "Warm pad"),
    sampleSourceLabel(named("Mine")),
  ]).toEqual(["Generated sample", "Warm pad", "Mine"]);
  expect(sampleSourceLabel({ kind: "curated", sourceId: "gone" })).toBe("gone");
  expect(sampleChoiceOptions(named(""), "Kick")[0]).toEqual({ value: asset.assetId, label: "Kick" });

  // Switched off and silent at first, to show that loading a sample makes the oscillator audible.
  const oscillator = { ...DEFAULT_SYNTH_PATCH.oscB, enabled: false, level: 0 };
  const before = normalizeSynthPatch({ ...DEFAULT_SYNTH_PATCH, oscB: oscillator });
  const loaded = loadSampleIntoOscillator(before, "oscB", file("Mine")).oscB;
  expect(loaded).toMatchObject({ enabled: true, level: 0.5, source: { mode: "sample", sampleRef: named("Mine") } });
  // The position of the waveform that the sample replaces is kept beside the new source.
  expect(loaded.lastSynthWaveformPosition).toBe((before.oscB.source as { waveformPosition: number }).waveformPosition);
});
