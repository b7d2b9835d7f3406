/*
 * Follows untilItIsHere past its own end: it resolves on arrival although boot has failed, and the
 * retries continue.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import { untilItIsHere } from "./untilItWorks.ts";

it("lets a project be worked on that has come over a network without live connections, and goes on asking for one", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let attempts = 0;
  const boot = async () => {
    attempts += 1;
    throw new Error(attempts === 1 ? "Nothing has come." : "The live connection was refused.");
  };
  const closing = new AbortController();
  const arrived = untilItIsHere(boot, () => attempts > 1, closing.signal);
  // The tries at 0 and 1000 ms both fail, but after the second the project counts as here.
  await vi.advanceTimersByTimeAsync(1000);
  await arrived;
  expect(attempts).toBe(2);
  // The second pause lasts 2000 ms, so the third try falls at 3000.
  await vi.advanceTimersByTimeAsync(2000);
  expect(attempts).toBe(3);
  // Nothing else would end the retries, as this boot never succeeds.
  closing.abort();
});
