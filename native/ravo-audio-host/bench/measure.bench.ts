// How much faster than real time one core measures sound.

import { BLOCK_FRAMES } from "../src/engine/parts.ts";
import { createLevelMeter } from "../src/measure/level/levelMeter.ts";
import type { Meter } from "../src/measure/meter.ts";
import { createMixTrackMeter } from "../src/measure/mixTrackMeter.ts";
import { createSignalMeter } from "../src/measure/signalMeter.ts";

const SAMPLE_RATE = 48000;
const SECONDS = 60;
const ROUNDS = 3;

// A chord, a hit on each half second and some noise, so that there is something to find.
const sound = Float32Array.from({ length: SECONDS * SAMPLE_RATE }, (_, frame) => {
  const chord = [110, 277.2, 659.3].reduce((sum, hz) => sum + Math.sin((2 * Math.PI * hz * frame) / SAMPLE_RATE), 0);
  const hit = Math.exp(-(frame % (SAMPLE_RATE / 2)) / 2000);
  return 0.1 * chord + (0.01 + 0.4 * hit) * (Math.random() - 0.5);
});

function createBareLoop(): Meter<number> {
  let sum = 0;
  return {
    write(left, right, from, to) {
      for (let frame = from; frame < to; frame++) sum += left[frame] * right[frame];
    },
    read: () => sum,
  };
}

const reference = secondsFor(createBareLoop);
report(
  "the level of a bus",
  secondsFor(() => createLevelMeter(SAMPLE_RATE)),
);
report(
  "a track of a mix",
  secondsFor(() => createMixTrackMeter(SAMPLE_RATE)),
);
report(
  "all evidence of a signal",
  secondsFor(() => createSignalMeter(SAMPLE_RATE)),
);

function report(name: string, seconds: number) {
  const speed = Math.round(SECONDS / seconds);
  const ratio = (seconds / reference).toFixed(1);
  console.log(`${name}: ${speed} times faster than real time, ${ratio} times a bare loop over the same samples`);
}

/** The best of several rounds, since other programs disturb some of them. */
function secondsFor(createMeter: () => Meter<unknown>): number {
  let best = Number.POSITIVE_INFINITY;
  for (let round = 0; round < ROUNDS; round++) {
    const meter = createMeter();
    const start = performance.now();
    for (let frame = 0; frame < sound.length; frame += BLOCK_FRAMES) {
      meter.write(sound, sound, frame, frame + BLOCK_FRAMES);
    }
    meter.read();
    best = Math.min(best, performance.now() - start);
  }
  return best / 1000;
}
