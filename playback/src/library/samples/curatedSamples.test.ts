/*
 * Tests how long the loader of curated samples waits for the library and what it does when a
 * source fails. It is a single test because the steps share the module's memory of a recent
 * silence: each has to run after that pause has passed, except the one that checks the pause
 * itself. Fake timers move the clock, and a stubbed cache finds nothing until the last step.
 */
import { afterEach, expect, it, vi } from "vitest";
import { fetchCuratedSynthSampleBytes } from "./curatedSamples.ts";

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it("gives up a library that falls silent, but not one that takes its time", async () => {
  vi.useFakeTimers();
  const match = vi.fn(async (): Promise<Response | undefined> => undefined);
  vi.stubGlobal("caches", { open: async () => ({ match }) });
  const fetchSample = vi.fn();
  vi.stubGlobal("fetch", fetchSample);
  const ask = () => fetchCuratedSynthSampleBytes({ asset: { relativePath: "og-multisampled/Lofi/Lofi-C4.flac" } });
  // A minute outlasts both the waits of one download and the pause that a silent one leaves
  // behind, so the next step starts clear.
  const load = async () => {
    const bytes = ask();
    await vi.advanceTimersByTimeAsync(60_000);
    return bytes;
  };
  // This fetch settles only when aborted, which happens after 4 seconds without a sign of life.
  fetchSample.mockImplementation(
    (_, { signal }: { signal: AbortSignal }) =>
      new Promise((_, reject) => signal.addEventListener("abort", () => reject(signal.reason))),
  );
  const first = ask();
  await vi.advanceTimersByTimeAsync(5000);
  expect(await first).toBeUndefined();
  // The song's other samples don't wait as well.
  expect(await ask()).toBeUndefined();
  await vi.advanceTimersByTimeAsync(60_000);

  const sendAfter = (waits: readonly number[], end: (out: ReadableStreamDefaultController) => void) =>
    fetchSample.mockImplementation(async (_, { signal }: { signal: AbortSignal }) => {
      const start = async (out: ReadableStreamDefaultController) => {
        // A hand-made response isn't tied to the signal, so the stream has to fail by itself on
        // abort.
        signal.addEventListener("abort", () => out.error(signal.reason));
        for (const wait of waits) {
          await new Promise((resolve) => setTimeout(resolve, wait));
          out.enqueue(new Uint8Array(2));
        }
        end(out);
      };
      return new Response(new ReadableStream({ start: (out) => void start(out) }));
    });
  // The download takes 9 seconds in all, but no gap reaches 4, so its three chunks of 2 bytes
  // arrive.
  sendAfter([3000, 3000, 3000], (out) => out.close());
  expect(await load()).toHaveLength(6);
  // One chunk comes and the stream then stays open, so the silence has to be noticed in the middle
  // of the body too.
  sendAfter([100], () => {});
  expect(await load()).toBeUndefined();
  sendAfter([100], (out) => out.error(new TypeError("Failed to fetch")));
  expect(await load()).toBeUndefined();

  // The library stands in for a copy on this computer that can't be read any more.
  const damaged = new ReadableStream({ start: (out) => out.error(new TypeError("Failed to fetch")) });
  // The cached response counts as found, and fails only when its body is read.
  match.mockResolvedValueOnce(new Response(damaged));
  sendAfter([100], (out) => out.close());
  expect(await load()).toHaveLength(2);
});
