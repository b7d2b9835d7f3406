import { afterEach, expect, it, vi } from "vitest";
import { fetchCuratedSynthSampleBytes } from "./curatedSamples.ts";

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it("gives up a library that never answers, but not one that takes its time for an answer", async () => {
  vi.useFakeTimers();
  vi.stubGlobal("caches", { open: async () => ({ match: async () => undefined }) });
  const signals: AbortSignal[] = [];
  const fetchSample = vi.fn((_: string, { signal }: { signal: AbortSignal }) => {
    signals.push(signal);
    return new Promise<Response>((_, reject) => signal.addEventListener("abort", () => reject(signal.reason)));
  });
  vi.stubGlobal("fetch", fetchSample);
  const source = { asset: { relativePath: "og-multisampled/Lofi/Lofi-C4.flac" } };
  const silent = fetchCuratedSynthSampleBytes(source);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await silent).toBeUndefined();

  fetchSample.mockImplementation(async (_, { signal }) => {
    signals.push(signal);
    return new Response("sound");
  });
  expect(await fetchCuratedSynthSampleBytes(source)).toHaveLength(5);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(signals.at(-1)!.aborted).toBe(false);
});
