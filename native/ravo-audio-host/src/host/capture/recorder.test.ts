/*
 * Records three stereo frames with a real `Recorder` and reads the moved file back, to check when
 * `finish` puts the louder channel on both sides.
 */
import { join } from "node:path";
import { expect, test } from "vitest";
import { loadSampleBuffer } from "../../files/loadSample.ts";
import { testFolder } from "../../files/testing/soundFiles.ts";
import { newSoundRing, writeSound } from "../live/soundRing.ts";
import { Recorder } from "./recorder.ts";

// At a peak of 0.5 the other side must stay below 0.005: 2 ** -8 does, 2 ** -6 doesn't. At 2 ** -5
// the limit is 0.001, and at 2 ** -10 a tenth of the peak.
test.each([
  { name: "one microphone at two inputs is heard in the middle", left: 0.5, right: 2 ** -8, isCentred: true },
  { name: "so is one that is sung into softly", left: 2 ** -5, right: 2 ** -11, isCentred: true },
  { name: "what is played softly at the other input stays there", left: 0.5, right: 2 ** -6, isCentred: false },
  { name: "a very soft take stays in stereo", left: 2 ** -10, right: 2 ** -11, isCentred: false },
])("$name", async ({ left, right, isCentred }) => {
  const ring = newSoundRing();
  const onBreak = () => {};
  const recorder = await Recorder.start(ring, { folder: testFolder(), channels: 2, sampleRate: 48_000, onBreak });
  writeSound(ring, Float32Array.of(0, -left, left), Float32Array.of(right, 0, -right), 3);
  // Empties the ring without waiting for the timer, and only then compares the peaks.
  await recorder.finish();
  const place = join(testFolder(), "take.wav");
  await recorder.moveTo(place);
  const { channels } = await loadSampleBuffer(1, place);
  const heardRight = isCentred ? [0, -left, left] : [right, 0, -right];
  expect(channels.map((channel) => [...channel])).toEqual([[0, -left, left], heardRight]);
});
