/*
 * Renders synthetic recordings as short tracks and measures what comes out: exact samples, levels,
 * pitch and clicks. Events pass through `placeAudioRegions` and then, with a new voice for each
 * region, through `RegionVoice`, so placing and playing are tested together. Many tests cut one
 * recording in two, because the fades at a cut depend on both neighbours. The frame numbers
 * written out in the tests count on a `RATE` of 48,000.
 */
import type { PlaybackAudioRegionEvent } from "@corvane/agent/audioEngine";
import { expect, test } from "vitest";
import { clickIn, decibels, rmsOf } from "../dsp/testing/levels.ts";
import type { SampleBuffer } from "../engine/parts.ts";

import { placeAudioRegions } from "./audioRegions.ts";
import { RegionVoice } from "./regionVoice.ts";
import { clickLevel, levelAt, RATE, recording, sine } from "./testing/sound.ts";

function region(fields: Partial<PlaybackAudioRegionEvent> = {}): PlaybackAudioRegionEvent {
  return {
    kind: "audioRegion",
    eventId: "clip-region",
    key: "clip-region",
    bufferId: 1,
    voiceId: 1,
    timelineStartSeconds: 0,
    sourceStartSeconds: 0,
    durationSeconds: 1,
    gain: 1,
    reverse: false,
    fadeInSeconds: 0,
    fadeOutSeconds: 0,
    crossfadeInSeconds: 0,
    crossfadeOutSeconds: 0,
    allowDeclickIn: true,
    allowDeclickOut: true,
    ...fields,
  };
}

/** A track as it sounds when the transport starts at the entry frame. */
function track(events: PlaybackAudioRegionEvent[], buffers: SampleBuffer[], seconds: number, entry = 0) {
  const left = new Float32Array(seconds * RATE);
  const right = new Float32Array(left.length);
  for (const each of placeAudioRegions(events, RATE)) {
    if (each.endFrame <= entry) continue;
    const voice = new RegionVoice(RATE);
    const buffer = buffers[each.event.bufferId - 1];
    // A region that starts exactly at the entry frame is entered too. `enter` then adds no fade of
    // its own, unless the region goes on from the one before.
    if (each.startFrame <= entry) voice.enter(each, buffer, entry);
    else voice.start(each, buffer);
    // Frame 0 of the output is the entry frame. Voices add to what is already there, so
    // overlapping regions are summed. Pieces of 97 frames make position and fades carry over from
    // call to call.
    let frame = Math.max(0, each.startFrame - entry);
    while (frame < left.length && voice.render(left, right, frame, Math.min(left.length, frame + 97))) frame += 97;
  }
  return left;
}

/** The two halves of a recording that was cut where neither beat nor frame falls, as a plan describes them. */
function halves(crossfadeSeconds: number, sampleRate: number) {
  const cut = 1.2345678;
  const half = crossfadeSeconds / 2;
  // With a crossfade, the first half ends on a whole frame of the recording, so the overlap is
  // slightly longer than the crossfade. At 48,000 Hz the cut falls on frame 59,259.25 and is
  // rounded up to 59,260: 16 µs too much, well within `SAME_SOUND_SECONDS`. Without one, the ends
  // must meet within `SAME_SECONDS`, so nothing is rounded.
  const firstEnd = crossfadeSeconds ? Math.ceil(cut * sampleRate) / sampleRate + half : cut;
  return [
    region({ durationSeconds: firstEnd, crossfadeOutSeconds: crossfadeSeconds, allowDeclickOut: false }),
    region({
      timelineStartSeconds: cut - half,
      sourceStartSeconds: Math.floor(cut * sampleRate) / sampleRate - half,
      durationSeconds: 1.5,
      crossfadeInSeconds: crossfadeSeconds,
      allowDeclickIn: false,
    }),
  ];
}

test("a region plays its frames in their places and ends at its frame", () => {
  // Each sample tells its own frame number, so a shift by a single frame shows.
  const ramp = recording(RATE, (frame) => frame / RATE);
  const plain = { allowDeclickIn: false, allowDeclickOut: false };
  const place = { timelineStartSeconds: 0.1, sourceStartSeconds: 0.25, durationSeconds: 0.125, gain: 0.5, ...plain };
  const wanted = (at: (frame: number) => number) =>
    Float32Array.from({ length: RATE / 2 }, (_, frame) =>
      frame >= 4800 && frame < 10_800 ? 0.5 * Math.fround(at(frame - 4800) / RATE) : 0,
    );
  expect(track([region(place)], [ramp], 0.5)).toEqual(wanted((frame) => 12_000 + frame));
  // In reverse the region covers the same frames, 12,000 to 17,999, and begins with the last of
  // them.
  expect(track([region({ ...place, reverse: true })], [ramp], 0.5)).toEqual(wanted((frame) => 17_999 - frame));
});

test.each([44_100, 48_000, 96_000])(
  "recorded at %i Hz, the halves of a cut recording are heard as one",
  (sampleRate) => {
    const tone = recording(5 * sampleRate, sine(997, sampleRate), { sampleRate });
    const whole = track([region({ durationSeconds: 3 })], [tone], 2.5);
    const joined = track(halves(0, sampleRate), [tone], 2.5);
    // The second half has to take over the first one's place in the recording. At 44,100 Hz its
    // own start is rounded down by 0.44 of a frame, which would shift this sine by up to 0.03, far
    // beyond the tolerance.
    expect(joined.findIndex((sample, frame) => Math.abs(sample - whole[frame]) > 1e-4)).toBe(-1);

    const crossfaded = track(halves(0.2, sampleRate), [tone], 2.5);
    // The windows run from before the crossfade to after it. Two halves of the same sound need
    // straight fades, which add up to 1; at constant power the middle would be 3 dB too loud.
    for (let start = RATE; start < 1.5 * RATE; start += 480) {
      const level = decibels(rmsOf(crossfaded.subarray(start, start + 4800)));
      expect(Math.abs(level - decibels(0.5 * Math.SQRT1_2))).toBeLessThan(0.05);
    }
  },
);

test("a crossfade of two recordings keeps their power", () => {
  const tones = [recording(3 * RATE, sine(700)), { ...recording(3 * RATE, sine(1100)), id: 2 }];
  const [first, second] = halves(0.5, RATE);
  // Another buffer makes these different sounds, so the crossfade keeps constant power: in its
  // middle both gains are 0.707, and their squares add up to 1. Straight fades would lose 3 dB
  // there.
  const sound = track([first, { ...second, bufferId: 2 }], tones, 2.5);
  for (let start = 0.5 * RATE; start < 2 * RATE; start += 4800) {
    const level = decibels(rmsOf(sound.subarray(start, start + 4800)));
    expect(Math.abs(level - decibels(0.5 * Math.SQRT1_2))).toBeLessThan(0.2);
  }
});

test("where the halves differ in gain, it slides from one to the other without a hole or a click", () => {
  const [first, second] = halves(0, RATE);
  const events = [
    { ...first, allowDeclickOut: true },
    { ...second, gain: 0.5, allowDeclickIn: true },
  ];
  const sound = track(events, [recording(5 * RATE, sine(997))], 2);
  // The first ten frames are left out because the sine sets in there without a fade.
  expect(clickLevel(sound.subarray(10))).toBeLessThan(-75);
  const seam = Math.round(1.2345678 * RATE);
  // A direct step from gain 1 to 0.5 at the seam would measure about -11 dB here, so a fade
  // through silence would fall below the limit.
  expect(decibels(rmsOf(sound.subarray(seam - 100, seam + 100)))).toBeGreaterThan(-12);
});

test("playing may start anywhere, and edges are softened only where that is allowed and something is cut", () => {
  const tone = recording(5 * RATE, sine(500));
  // The first entry lies inside the first half. The second is the very frame where the second half
  // begins: it goes on from a half that isn't heard, so it needs the entry fade.
  for (const entry of [777 * 48 + 5, Math.round(1.2345678 * RATE)]) {
    expect(clickLevel(track(halves(0, RATE), [tone], 1, entry))).toBeLessThan(-75);
  }
  // At 500 Hz, 0.1005 seconds are 50.25 turns, so the cut falls on the wave's crest.
  const cut = { timelineStartSeconds: 0.1, sourceStartSeconds: 0.1005, durationSeconds: 0.5 };
  expect(clickLevel(track([region(cut)], [tone], 1))).toBeLessThan(-75);
  // Where a wave passes through zero, it is cut as well.
  const cutAtZero = track([region({ ...cut, sourceStartSeconds: 0.1 })], [tone], 1);
  expect(clickIn(cutAtZero, 0, cutAtZero.length)).toBeLessThan(-60);
  expect(clickLevel(track([region({ ...cut, allowDeclickIn: false })], [tone], 1))).toBeGreaterThan(-40);

  // The drum starts at full level on its first frame. Nothing comes before it in the recording, so
  // its attack must stay unfaded although declicking is allowed.
  const drum = recording(RATE, (frame) => (1 - frame / RATE) * Math.cos(frame / 10));
  expect(track([region()], [drum], 0.1)).toEqual(drum.channels[0].slice(0, 0.1 * RATE));
});

test("fades are straight lines, and a crossfade takes the place of the fade beside it", () => {
  const steady = recording(3 * RATE, () => 1);
  const sound = track([region({ fadeInSeconds: 0.4, fadeOutSeconds: 0.2 })], [steady], 1);
  expect([0.1, 0.2, 0.5, 0.9, 0.95].map((second) => sound[second * RATE])).toEqual(
    [0.25, 0.5, 1, 0.5, 0.25].map((level) => expect.closeTo(level, 3)),
  );
  // If the first half's own fade counted, it would begin at about 0.33 seconds and the sum would
  // already be too low at 0.5.
  const [first, second] = halves(0.2, RATE);
  const crossfaded = track(
    [
      { ...first, fadeOutSeconds: 1 },
      { ...second, fadeInSeconds: 1 },
    ],
    [steady],
    2,
  );
  expect(crossfaded.subarray(0.5 * RATE).findIndex((sample) => Math.abs(sample - 1) > 1e-3)).toBe(-1);
});

test("a recording at another rate keeps its pitch in both directions", () => {
  const tone = recording(2 * 44_100, sine(997, 44_100), { sampleRate: 44_100 });
  for (const reverse of [false, true]) {
    // Both ends are left out, since they may be faded. Played frame for frame, the tone would come
    // out at 1085 Hz.
    const sound = track([region({ reverse })], [tone], 1).subarray(1000, 47_000);
    expect(levelAt(997, sound)).toBeCloseTo(decibels(0.5), 2);
  }
});
