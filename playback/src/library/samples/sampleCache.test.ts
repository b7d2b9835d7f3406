/*
 * Runs the deletion against a stubbed browser cache and a stubbed desktop bridge, first with a
 * host that agrees and then with one that refuses.
 */
import { expect, it, vi } from "vitest";
import { deleteCachedInstrumentSamples } from "./sampleCache.ts";

it("removes an instrument's samples also where the audio host has copies of them", async () => {
  const removed = vi.fn(async () => true);
  const forgetInstrumentSampleCache = vi.fn(async (): Promise<object> => ({ ok: true, data: { forgotten: 2 } }));
  vi.stubGlobal("caches", { open: async () => ({ delete: removed }) });
  vi.stubGlobal("corvaneDesktop", { audioSidecar: { forgetInstrumentSampleCache } });
  await deleteCachedInstrumentSamples("Grand", ["grand/C#4.wav", "grand/d4.wav"]);
  expect(removed).toHaveBeenCalledTimes(2);
  // A # is written as %23 in an address, so the first file goes by two names and the second by
  // one.
  const copies = ["grand/C#4.wav", "grand/C%234.wav", "grand/d4.wav"];
  expect(forgetInstrumentSampleCache).toHaveBeenCalledExactlyOnceWith(copies);

  forgetInstrumentSampleCache.mockResolvedValue({ ok: false, error: { message: "disk" } });
  await expect(deleteCachedInstrumentSamples("Grand", ["grand/d4.wav"])).rejects.toThrow("disk");
  // Still two: the host's refusal throws before the cache is touched.
  expect(removed).toHaveBeenCalledTimes(2);
});
