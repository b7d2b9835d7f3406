/*
 * Takes the page's one shared clock through a missing audio context, one that stays suspended and
 * one that has closed.
 */
import { afterEach, expect, test, vi } from "vitest";
import { getPageAudioClock, resumePageAudioClock, tryGetPageAudioClock } from "./pageAudioClock.ts";

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test("gives up on a clock that the browser doesn't let run, and replaces one that it has closed", async () => {
  // This has to come before the stub: once a context is made, the module keeps it and the call
  // would succeed.
  expect(tryGetPageAudioClock()).toBeNull();
  expect(await resumePageAudioClock()).toBe(false);

  vi.useFakeTimers();
  // Until the user has touched the page, browsers leave the promise open.
  const resume = vi.fn(() => new Promise<void>(() => {}));
  vi.stubGlobal(
    "AudioContext",
    class {
      state = "suspended";
      resume = resume;
    },
  );
  const resuming = resumePageAudioClock();
  // The state stays suspended, so the wait ends by the default limit of 4000 ms.
  await vi.advanceTimersByTimeAsync(4000);
  expect(await resuming).toBe(false);

  const context = getPageAudioClock();
  expect(getPageAudioClock()).toBe(context);
  Object.assign(context, { state: "closed" });
  expect(getPageAudioClock()).not.toBe(context);
});
