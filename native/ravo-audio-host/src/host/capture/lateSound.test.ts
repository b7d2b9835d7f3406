/*
 * Feeds `LateSound` made-up runs of sound and silence, and checks by length and content which
 * silences it takes out, which it keeps, and which it counts as lost.
 */
import { expect, test } from "vitest";
import { joined } from "../../files/soundSource.ts";
import { LateSound } from "./lateSound.ts";

/** Frames of sound, or of silence where below 0. */
function soundOf(...parts: number[]): Float32Array {
  return joined(parts.map((frames) => new Float32Array(Math.abs(frames)).fill(frames > 0 ? 0.5 : 0)));
}

// The room is 384 frames: 128 + 256 just fit, but after 384 another 128 don't. In the third case
// 520,000 frames at 1/4000 add 130 of drift, so 384 + 128 fit.
test.each([
  { name: "late sound joins what came before", parts: [500, -128, 500, -256, 500], joins: [1500], lost: 0 },
  { name: "lost sound leaves its time", parts: [500, -384, 500, -128, 500], joins: [1000, -128, 500], lost: 128 },
  { name: "a slower clock loses nothing", parts: [500, -384, 520_000, -128, 500], joins: [521_000], lost: 0 },
  { name: "a rest stays", parts: [-256, 500, -100, 500, -12_800, 500, -256], lost: 0 },
])("$name", ({ parts, joins = parts, lost }) => {
  const [sound, expected] = [soundOf(...parts), soundOf(...joins)];
  // As it comes, a part of a gap at a time.
  const late = new LateSound();
  const pieces: Float32Array[] = [];
  for (let start = 0; start < sound.length; start += 240) {
    pieces.push(late.join([sound.subarray(start, start + 240)])[0]);
  }
  // Silence at the end is still held back, since sound might have followed it.
  pieces.push(new Float32Array(late.takeSilence()));
  expect(joined(pieces)).toEqual(expected);
  expect(late.lostFrames).toBe(lost);
});

test("late sound joins again once a new stream has taken over, however much was late before", () => {
  const late = new LateSound();
  expect(late.join([soundOf(500, -384, 500)])[0]).toHaveLength(1000);
  // The renewal count rises to 1, which frees the room. The next call repeats it, so 256 + 256
  // exceed 384 and the silence stays.
  expect(late.join([soundOf(500, -256, 500)], 0, 1)[0]).toHaveLength(1000);
  expect(late.join([soundOf(500, -256, 500)], 0, 1)[0]).toHaveLength(1256);
});

test("a rest into which the sound has faded stays, however long it is, but not a gap where a wave passes through nothing", () => {
  const sound = soundOf(500, -256, 500);
  sound[499] = 1e-4;
  expect(new LateSound().join([sound])[0]).toHaveLength(1000);
  // One soft frame leaves the level at 0.45, but a hundred let it fade below 0.001.
  sound.fill(1e-4, 400, 500);
  expect(new LateSound().join([sound])[0]).toEqual(sound);
});
