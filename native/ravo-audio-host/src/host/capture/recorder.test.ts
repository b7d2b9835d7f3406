import { join } from "node:path";
import { expect, test } from "vitest";
import { loadSampleBuffer } from "../../files/loadSample.ts";
import { testFolder } from "../../files/testing/soundFiles.ts";
import { newSoundRing, writeSound } from "../live/soundRing.ts";
import { Recorder } from "./recorder.ts";

test.each([
  { right: [0.005, -0.001, 0], heard: [0.5, -0.75, 0.25], name: "one microphone at two inputs is heard in the middle" },
  { right: [0.0625, 0, 0], heard: [0.0625, 0, 0], name: "what is played softly at the other input stays there" },
])("$name", async ({ right, heard }) => {
  const ring = newSoundRing();
  const onBreak = () => {};
  const recorder = await Recorder.start(ring, { folder: testFolder(), channels: 2, sampleRate: 48_000, onBreak });
  writeSound(ring, Float32Array.of(0.5, -0.75, 0.25), Float32Array.from(right), 3);
  await recorder.finish();
  const place = join(testFolder(), "take.wav");
  await recorder.moveTo(place);
  const { channels } = await loadSampleBuffer(1, place);
  expect(channels.map((channel) => [...channel])).toEqual([[0.5, -0.75, 0.25], heard]);
});
