/*
 * Holds the equalizer against a curve computed straight from the band formulas. Each pair of rate
 * and gains gets an effect of its own, whose answer to a click is read at 31 frequencies and
 * compared in decibels.
 */
import { expect, test } from "vitest";
import { createEffect } from "../createEffect.ts";
import { descriptorOf } from "../testing/descriptorOf.ts";
import { responseDb } from "../testing/sound.ts";

/** The response that the studio draws, always for 48 kHz. */
function drawnDb(hz: number, lowDb: number, midDb: number, highDb: number) {
  // This is 1 at the band's own frequency. The 48000 stays fixed whatever rate the effect runs at.
  const at = (band: number) => Math.tan((Math.PI * hz) / 48000) / Math.tan((Math.PI * band) / 48000);
  const level = (w: number, top: number[], bottom: number[]) => {
    // With s = jw the square term is real and negative and the first-order term imaginary, hence a
    // sum of two squares.
    const power = ([second, first, none]: number[]) => (none! - second! * w ** 2) ** 2 + (first! * w) ** 2;
    return 10 * Math.log10(power(top) / power(bottom));
  };
  const [low, mid, high] = [lowDb, midDb, highDb].map((db) => 10 ** (db / 40)) as [number, number, number];
  return (
    level(at(200), [low, 2 * low, low ** 2], [low, 2, 1]) +
    level(at(1000), [1, mid / 0.7, 1], [1, 1 / (0.7 * mid), 1]) +
    level(at(4000), [high ** 2, 2 * high, high], [1, 2, high])
  );
}

test("sounds as drawn at every rate, up to 20 kHz", () => {
  const gains = [
    [24, 0, 0],
    [-24, 0, 0],
    [0, 24, 0],
    [0, -24, 0],
    [0, 0, 24],
    [0, 0, -24],
    [4, -4, 3],
  ] as const;
  for (const sampleRate of [44100, 48000, 88200, 96000]) {
    for (const [lowDb, midDb, highDb] of gains) {
      const eq = createEffect(descriptorOf("eq", { lowDb, midDb, highDb }), sampleRate);
      for (const { hz, db } of responseDb(eq, sampleRate)) {
        const off = Math.abs(db - drawnDb(hz, lowDb, midDb, highDb));
        expect(off, `${hz} Hz at ${sampleRate} Hz with ${lowDb}, ${midDb}, ${highDb} dB`).toBeLessThan(0.5);
      }
    }
  }
});
