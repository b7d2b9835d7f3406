import { utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { SampleAssetRegistration } from "@corvane/agent/audioEngine";
import { expect, test, vi } from "vitest";
import type { InstrumentSample } from "../sampler/samplerVoice.ts";
import type { FileThreads } from "./jobs/fileThreads.ts";
import type { EngineLink } from "./live/engineLink.ts";
import { Samples } from "./samples.ts";
import { makeFolders } from "./testing/program.ts";

test("each file is decoded once, while there is room", async () => {
  vi.spyOn(process.stderr, "write").mockReturnValue(true);
  const { samples: folder } = makeFolders();
  const absolutePath = join(folder, "tone.wav");
  writeFileSync(absolutePath, "");
  const loaded: number[] = [];
  const files = {
    async ask(_task: string, { bufferId }: SampleAssetRegistration): Promise<InstrumentSample> {
      loaded.push(bufferId);
      return { id: bufferId, channels: [new Float32Array(25)], sampleRate: 48_000, frameCount: 25 };
    },
  } as unknown as FileThreads;
  const engine = { ask: async () => {} } as unknown as EngineLink;
  const samples = new Samples(engine, files, [folder], 200);
  const register = (assetId: string, bufferId: number, sampleRate = 48_000) =>
    samples.register({ assetId, bufferId, absolutePath, sampleRate, format: "wav", usage: "clip" });

  await register("one", 1);
  await register("one", 2);
  await register("other name", 1);
  expect(loaded).toEqual([1, 2]);
  // The studio tries again with every edit.
  for (let edit = 0; edit < 2; edit++) {
    await expect(register("three", 3, 44_100)).rejects.toMatchObject({ code: "sample_buffer_capacity" });
  }

  utimesSync(absolutePath, 1, 1);
  await register("other name", 1);
  expect(loaded).toEqual([1, 2, 3, 1]);

  samples.unregister("one");
  expect((await samples.all()).map(({ id }) => id)).toEqual([1]);
  await register("three", 3, 44_100);
  expect(() => samples.unregister("one")).toThrow(expect.objectContaining({ code: "unknown_asset" }));
});
