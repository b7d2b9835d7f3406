/*
 * Feeds a fresh SongDelay twelve readings and checks that it answers 0 eleven times, then the
 * smallest delay it has seen, in seconds.
 */
import type { SidecarDiagnostics } from "@corvane/agent";
import { expect, it } from "vitest";
import { SongDelay } from "./songDelay.ts";

it("finds out how far the engine is behind, once it can be heard", () => {
  /** At two beats a second, with records that come up to 60 ms late. */
  const delayAfterASecond = (behindBeats: number) => {
    const songDelay = new SongDelay();
    const loop = { start: 0, end: 4 };
    const delays = Array.from({ length: 12 }, (_, index) => {
      const transportBeats = (index * 0.3 + 0.5) % 4;
      // Indexes 0 and 7 aren't late at all, so the smallest reading is the true delay: 0.4 beats
      // at 0.5 seconds each make 0.2.
      const late = ((index * 5) % 7) * 0.02;
      const diagnostics = { playing: true, processCount: index, transportBeats } as SidecarDiagnostics;
      return songDelay.observe(diagnostics, (transportBeats + behindBeats + late) % 4, 0.5, loop);
    });
    expect(delays.slice(0, -1)).toEqual(Array(11).fill(0));
    return delays.at(-1);
  };
  expect(delayAfterASecond(0)).toBe(0);
  expect(delayAfterASecond(0.4)).toBeCloseTo(0.2);
  expect(delayAfterASecond(-0.4)).toBeCloseTo(-0.2);
});
