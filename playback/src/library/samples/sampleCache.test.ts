import { expect, it, vi } from "vitest";
import { deleteCachedInstrumentSamples } from "./sampleCache.ts";

it("removes an instrument's samples also where the audio host has copies of them", async () => {
  const removed = vi.fn(async () => true);
  const forgetInstrumentSampleCache = vi.fn(async () => ({ ok: true, data: { forgotten: 2 } }));
  vi.stubGlobal("caches", { open: async () => ({ delete: removed }) });
  vi.stubGlobal("corvaneDesktop", { audioSidecar: { forgetInstrumentSampleCache } });
  await deleteCachedInstrumentSamples("Grand", ["grand/C#4.wav", "grand/d4.wav"]);
  expect(removed).toHaveBeenCalledTimes(2);
  const copies = ["grand/C#4.wav", "grand/C%234.wav", "grand/d4.wav"];
  expect(forgetInstrumentSampleCache).toHaveBeenCalledExactlyOnceWith(copies);
});
