import { utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { SampleAssetRegistration } from "@corvane/agent/audioEngine";
import { expect, test, vi } from "vitest";
import type { InstrumentSample } from "../sampler/samplerVoice.ts";
import type { FileThreads } from "./jobs/fileThreads.ts";
import type { EngineLink } from "./live/engineLink.ts";
import { Samples } from "./samples.ts";
import { until } from "./testing/client.ts";
import { makeFolders } from "./testing/program.ts";

test("each file is decoded and held once, while there is room", async () => {
  vi.spyOn(process.stderr, "write").mockReturnValue(true);
  const { samples: folder } = makeFolders();
  const [tone, noise] = ["tone.wav", "noise.wav"].map((name) => join(folder, name));
  for (const path of [tone, noise]) writeFileSync(path, "");
  const loaded: string[] = [];
  const files = {
    async ask(_task: string, { bufferId, absolutePath }: SampleAssetRegistration): Promise<InstrumentSample> {
      loaded.push(absolutePath);
      return { id: bufferId, channels: [new Float32Array(25)], sampleRate: 48_000, frameCount: 25 };
    },
  } as unknown as FileThreads;
  const engine = { ask: async () => {} } as unknown as EngineLink;
  // Each file takes 25 frames of 4 bytes, 100 bytes in all. One fits into 150, two need 200 and
  // don't.
  const samples = new Samples(engine, files, [folder], 150);
  const register = (assetId: string, bufferId: number, fields: Partial<SampleAssetRegistration> = {}) =>
    samples.register({ assetId, bufferId, absolutePath: tone, format: "wav", usage: "clip", ...fields });

  // The song plays it, and is exported and measured.
  await Promise.all([register("song", 1), register("export", 2)]);
  await register("measurement", 3, { sampleRate: 96_000, loopStartFrame: 20, loopEndFrame: 40 });
  // The same file, played the same way, has the same fingerprint: buffer 1 keeps its sample and
  // only its asset id changes, from "song" to "other name".
  await register("other name", 1);
  expect(loaded).toEqual([tone]);
  const [first, , last] = await samples.all();
  // The loop was given in frames at 96 000 Hz, but the sound is held at 48 000 Hz, so 20 and 40
  // become 10 and 20.
  expect(last).toMatchObject({ id: 3, layerSampleRate: 96_000, loopStartFrame: 10, loopEndFrame: 20 });
  expect(last.channels).toBe(first.channels);
  // The studio tries again with every edit.
  for (let edit = 0; edit < 2; edit++) {
    await expect(register("noise", 4, { absolutePath: noise })).rejects.toMatchObject({
      code: "sample_buffer_capacity",
    });
  }
  // The first try had to decode the noise to learn its size; the second was refused by the
  // remembered 100 bytes.
  expect(loaded).toEqual([tone, noise]);

  for (const assetId of ["export", "measurement"]) samples.unregister(assetId);
  expect((await samples.all()).map(({ id }) => id)).toEqual([1]);
  // A new modification time makes it another file to `Samples`, so buffer 1 is decoded again. Its
  // old sound isn't counted against the new one.
  utimesSync(tone, 1, 1);
  await register("other name", 1);
  expect(loaded).toEqual([tone, noise, tone]);

  samples.unregister("other name");
  await register("noise", 4, { absolutePath: noise });
  expect(() => samples.unregister("other name")).toThrow(expect.objectContaining({ code: "unknown_asset" }));
});

test("the memory of a song's recordings is given back after another one was opened", async () => {
  const { samples: folder } = makeFolders();
  const absolutePath = join(folder, "stem.wav");
  writeFileSync(absolutePath, "");
  const frameCount = 20_000_000;
  let recording: WeakRef<Float32Array> | undefined;
  const files = {
    async ask(_task: string, { bufferId }: SampleAssetRegistration): Promise<InstrumentSample> {
      const channel = new Float32Array(new SharedArrayBuffer(4 * frameCount));
      // Held weakly, since a plain reference from the test would itself keep the 80 million bytes
      // alive.
      recording = new WeakRef(channel);
      return { id: bufferId, channels: [channel], sampleRate: 48_000, frameCount };
    },
  } as unknown as FileThreads;
  const samples = new Samples({ ask: async () => {} } as unknown as EngineLink, files, [folder]);
  await samples.register({ assetId: "stem", bufferId: 1, absolutePath, format: "wav", usage: "clip" });
  samples.unregister("stem");
  await until(() => recording?.deref() === undefined, 5000);
});
