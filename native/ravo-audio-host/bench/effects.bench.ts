// How much faster than real time all eight audible effects together run on one core.

import { createEffect } from "../src/effects/createEffect.ts";
import { descriptorOf } from "../src/effects/testing/descriptorOf.ts";
import { BLOCK_FRAMES } from "../src/engine/parts.ts";
import { newStereoBlock } from "../src/engine/stereoBlock.ts";

const SAMPLE_RATE = 48000;
const SECONDS = 5;
const ROUNDS = 5;

/**
 * Each effect is made once and keeps running through all the measurements, first alone and then in
 * this order as one chain, so whatever state it holds is carried from one round to the next.
 */
const rack = [
  createEffect(descriptorOf("filter", { cutoffHz: 3400, q: 1.3 }), SAMPLE_RATE),
  createEffect(descriptorOf("eq", { lowDb: 3, midDb: -2, highDb: 4 }), SAMPLE_RATE),
  createEffect(descriptorOf("compressor", { thresholdDb: -24 }), SAMPLE_RATE),
  createEffect(descriptorOf("distortion", { wet: 0.34 }), SAMPLE_RATE),
  createEffect(descriptorOf("limiter", { thresholdDb: -12, ceilingDb: -6 }), SAMPLE_RATE),
  createEffect(descriptorOf("chorus", { wet: 0.28 }), SAMPLE_RATE),
  createEffect(descriptorOf("delay", { wet: 0.35 }), SAMPLE_RATE),
  createEffect(descriptorOf("reverb", { wet: 0.35 }), SAMPLE_RATE),
];

// Two chords and some noise, so that no effect comes to rest.
const source = Float32Array.from({ length: SAMPLE_RATE }, (_, frame) => {
  const chord = [110, 277.2, 659.3].reduce((sum, hz) => sum + Math.sin((2 * Math.PI * hz * frame) / SAMPLE_RATE), 0);
  // Three sines add up to at most 3, so the chord stays within 0.45 and the noise within 0.05: no
  // sample goes beyond 0.5.
  return 0.15 * chord + 0.1 * (Math.random() - 0.5);
});
const { left, right } = newStereoBlock();

/**
 * It has the same `process` as an effect, so `secondsFor` can time it in the same way.
 */
const bareLoop = {
  process(left: Float32Array, right: Float32Array, from: number, to: number) {
    for (let frame = from; frame < to; frame++) {
      left[frame]! *= 0.999;
      right[frame]! *= 0.999;
    }
  },
};

/**
 * This has to come before the first `report`, which divides by it.
 */
const reference = secondsFor([bareLoop]);
for (const effect of rack) report(effect.kind, secondsFor([effect]));
const oversampled = createEffect(descriptorOf("distortion", { wet: 0.34, quality: 1 }), SAMPLE_RATE);
report("distortion, quality 1", secondsFor([oversampled]));
const lookahead = createEffect(descriptorOf("limiter", { thresholdDb: -12, ceilingDb: -6, mode: 1 }), SAMPLE_RATE);
report("limiter, mode 1", secondsFor([lookahead]));
report("all eight together", secondsFor(rack));

function report(name: string, seconds: number) {
  // If 5 seconds of sound take 0.01 seconds, the speed is 500.
  const speed = Math.round(SECONDS / seconds);
  const ratio = (seconds / reference).toFixed(1);
  console.log(`${name}: ${speed} times faster than real time, ${ratio} times a bare loop over the same samples`);
}

/** The best of several rounds, since other programs disturb some of them. */
function secondsFor(chain: { process: (typeof bareLoop)["process"] }[]): number {
  let best = Number.POSITIVE_INFINITY;
  for (let round = 0; round < ROUNDS; round++) {
    const start = performance.now();
    for (let frame = 0; frame < SECONDS * SAMPLE_RATE; frame += BLOCK_FRAMES) {
      // The source lasts one second and is read over and over. The remainder stays below
      // `SAMPLE_RATE - BLOCK_FRAMES`, so `at + index` never runs past its end.
      const at = frame % (SAMPLE_RATE - BLOCK_FRAMES);
      // The chain works in place, so each block is filled afresh. This copying is part of the time
      // taken, for the reference too.
      for (let index = 0; index < BLOCK_FRAMES; index++) left[index] = right[index] = source[at + index]!;
      for (const effect of chain) effect.process(left, right, 0, BLOCK_FRAMES);
    }
    best = Math.min(best, performance.now() - start);
  }
  return best / 1000;
}
