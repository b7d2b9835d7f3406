/*
 * Renders notes through a studio and judges the sound itself, by its peaks, its pitch and how
 * abruptly it turns. One studio is opened before the tests, with a changed list of instruments,
 * and closed after them. Each test asks it for a number of seconds of sound, cuts out spans given
 * in seconds and measures those.
 */
import { afterAll, beforeAll, expect, it } from "vitest";
import { openSamplerStudio, RATE } from "./testing/samplerStudio.ts";

let studio: Awaited<ReturnType<typeof openSamplerStudio>>;
beforeAll(async () => {
  // None of the service's instruments has a sound for keys that go up.
  studio = await openSamplerStudio(({ instruments }: { instruments: { id: string; samples: object[] }[] }) => {
    const { samples } = instruments.find(({ id }) => id === "BassGuitar")!;
    // The copy borrows the first sample's sound but fits only key 60, at every velocity. The test
    // that lets a key go up plays that key.
    samples.push({
      ...samples[0],
      articulation: "release",
      keyLow: 60,
      keyHigh: 60,
      velocityLow: 0,
      velocityHigh: 127,
    });
  });
});
afterAll(() => studio.close());

/**
 * A view into the same memory, not a copy, so writing to it would change the whole sound.
 */
const between = (sound: Float32Array, from: number, to: number) => sound.subarray(from * RATE, to * RATE);

const peak = (sound: Float32Array, from: number, to: number): number =>
  between(sound, from, to).reduce((loudest, sample) => Math.max(loudest, Math.abs(sample)), 0);

/** How suddenly the sound turns; a click does so more than any note. */
const sharpness = (sound: Float32Array, from: number, to: number): number =>
  between(sound, from, to).reduce((most, sample, index, part) => {
    // A straight line gives 0: after 0.1 and 0.2, 0.3 counts for nothing, while 0, 0, 0.5 gives
    // 0.5. The first two samples lack the two neighbours that this needs.
    const turn = index < 2 ? 0 : Math.abs(sample - 2 * part[index - 1] + part[index - 2]);
    return Math.max(most, turn);
  }, 0);

/**
 * Compares the sound with a cosine and a sine of the pitch, so that its phase doesn't matter. The
 * sum grows with the length, so only levels of equally long sounds compare.
 */
function levelAt(sound: Float32Array, hz: number): number {
  const [cosine, sine] = [Math.cos, Math.sin].map((wave) =>
    sound.reduce((sum, sample, index) => {
      // Fades both ends of the span towards 0. Hard edges would spread each pitch over its
      // neighbours and blur the comparison.
      const window = 1 - Math.cos((2 * Math.PI * index) / sound.length);
      return sum + window * sample * wave((2 * Math.PI * hz * index) / RATE);
    }, 0),
  );
  return Math.hypot(cosine, sine);
}

/** The loudest pitch near a key, in cents from it. */
function centsFrom(key: number, sound: Float32Array): number {
  // From -60 to 60 cents in steps of 4. A pitch further off still yields some value within that
  // range.
  const cents = Array.from({ length: 31 }, (_, index) => 4 * (index - 15));
  const levels = cents.map((cent) => levelAt(sound, 440 * 2 ** ((key - 69 + cent / 100) / 12)));
  return cents[levels.indexOf(Math.max(...levels))];
}

it("plays a piano in time, in tune, as hard as it is struck, and for as long as a key is held", async () => {
  const notes = [30, 80, 127].map((velocity, index) => ({ pitch: 60, velocity, start: 0.5 + 3 * index, length: 1.5 }));
  const held = { pitch: 72, start: 10, length: 15 };
  const [left] = await studio.listen("ElectricPiano", [...notes, held], { seconds: 27 });
  // The first sample that isn't 0 has to lie within one frame of half a second. Silence gives -1
  // and fails too.
  expect(Math.abs(left.findIndex(Boolean) - RATE / 2)).toBeLessThanOrEqual(1);
  const loudness = notes.map(({ start }) => peak(left, start, start + 1));
  expect(loudness[1] / loudness[0]).toBeGreaterThan(3);
  expect(loudness[2] / loudness[1]).toBeGreaterThan(1.5);
  for (const { start, length } of notes) {
    expect(Math.abs(centsFrom(60, between(left, start + 0.2, start + 1.2)))).toBeLessThanOrEqual(8);
    const end = start + length;
    // The end of the note is measured against its own steady part, since louder notes turn more
    // sharply anyway.
    expect(sharpness(left, end - 0.01, end + 1)).toBeLessThan(1.5 * sharpness(left, start + 0.5, end - 0.01));
  }
  expect(Math.abs(centsFrom(72, between(left, 15, 16)))).toBeLessThanOrEqual(8);
  // The held note ends at 25, so this span takes in both the long hold and the key going up.
  expect(sharpness(left, 14, 26)).toBeLessThan(sharpness(left, 11, 13));
});

it("plays samples of a few milliseconds, and holds them in tune", async () => {
  for (const [id, pitch] of [
    ["SynthBass1", 48],
    ["Tuba", 60],
  ] as const) {
    // Only the second half is measured, when samples this short have long run out and must be
    // repeating.
    const [left] = await studio.listen(id, [{ pitch, start: 0, length: 2 }], { seconds: 2 });
    expect(Math.abs(centsFrom(pitch, between(left, 1, 2)))).toBeLessThanOrEqual(8);
  }
});

it("lets drums sound to their end, and a closed hi-hat end the open one", async () => {
  const open = (start: number) => ({ pitch: 46, start, length: 0.05 });
  const closed = (start: number) => ({ pitch: 42, start, length: 0.05 });
  const [left] = await studio.listen("StandardKit1", [open(0), open(4), closed(4.5), closed(8.5)], { seconds: 10 });
  expect(peak(left, 1, 1.1)).toBeGreaterThan(0.01);
  // What is left of the open one beside the closed one.
  const alone = between(left, 8, 10);
  // The closed one comes half a second into both spans, so subtracting cancels it and leaves the
  // open one that began at 4.
  const rest = between(left, 4, 6).map((sample, index) => sample - alone[index]);
  expect(peak(rest, 0.4, 0.5)).toBeGreaterThan(0.02);
  // The closed one is struck at 0.5; 30 ms later nothing of the open one may be left.
  expect(peak(rest, 0.53, 2)).toBeLessThan(1e-4);
});

it("lets a key be heard as it goes up, and automation turn the track's dynamics once", async () => {
  const note = { pitch: 60, velocity: 40, start: 0, length: 1 };
  const options = { seconds: 2, source: { dynamics: 1 } };
  const [byHand] = await studio.listen("BassGuitar", [note], options);
  // The note ends at 1, so what sounds from 1.1 on comes after the key is up.
  expect(peak(byHand, 1.1, 1.12) / peak(byHand, 0, 1)).toBeGreaterThan(0.1);

  const target = { kind: "instrument", trackId: "track", param: "dynamics" } as const;
  const lane = { laneId: "dynamics", trackId: "track", target, points: [{ timeBeats: 0, value: 1 }] };
  const automated = await studio.listen("BassGuitar", [{ ...note, dynamics: "automated" }], {
    ...options,
    automationLanes: [lane],
  });
  // The options still set the dynamics to 1 while the lane gives 1 as well. The peaks have to
  // agree within 0.0005, which tells whether the value is applied twice.
  expect(peak(automated[0], 0, 1) / peak(byHand, 0, 1)).toBeCloseTo(1, 3);
});
