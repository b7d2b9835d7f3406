/*
 * Times the synth against two limits and reports through the exit code. A full chord is rendered
 * block by block and must take no longer than the block sounds. A single voice is timed in turns
 * with a hand-written loop of equally many table oscillators, and the ratio of both may not exceed
 * MAX_COST. All of them write into one shared pair of channel arrays, which are cleared before
 * each timing.
 */
import { BLOCK_FRAMES } from "../src/engine/parts.ts";
import { newStereoBlock } from "../src/engine/stereoBlock.ts";
import { SynthTrack } from "../src/synth/synthTrack.ts";
import { patchWith } from "../src/synth/testing/patches.ts";
import { noteAt } from "../src/synth/testing/sound.ts";
import { SynthVoicePool } from "../src/synth/voicePool.ts";

const SAMPLE_RATE = 48000;
const VOICES = 128;
/**
 * Must match the patch below: two oscillators of three unison voices make six. The bare loop draws
 * this many waves, so the ratio is fair only while both agree.
 */
const OSCILLATORS = 6;
const MAX_COST = 2;

const { left, right } = newStereoBlock();

/** Two saws of three voices each, as wide as they get, through a filter that an envelope moves. */
const unison = { voices: 3, detuneCents: 12, spread: 1 };
const source = { mode: "synth", waveformPosition: 2 } as const;
const patch = patchWith({
  oscA: { source, unison },
  oscB: { enabled: true, level: 0.5, fineCents: 7, source, unison },
  filter: { enabled: true, cutoffHz: 2000 },
  env2: { envelope: { attackMs: 5000 } },
  modMatrix: [{ source: "env2", target: "filterCutoff", depth: 0.2 }],
});

function play(voices: number): () => void {
  const track = new SynthTrack(new SynthVoicePool(voices, SAMPLE_RATE, () => undefined));
  track.setPatch(patch, 0);
  // Keys run from 36 to 83 and then start over: voice 48 plays key 36 again, as voice 0 does, but
  // under a voiceId of its own.
  for (let voiceId = 0; voiceId < voices; voiceId++) track.noteOn({ ...noteAt(36 + (voiceId % 48)), voiceId });
  return () => track.render(left, right, 0, BLOCK_FRAMES);
}

/** The least that such a voice has to do: read as many waveforms and add each to both sides. */
function addBareOscillators(): () => void {
  const size = 2048;
  // One entry more than a period, since place 2047 also reads its right neighbour at 2048.
  const table = Float64Array.from({ length: size + 1 }, (_, index) => Math.sin((2 * Math.PI * index) / size));
  const phases = new Int32Array(OSCILLATORS);
  // A whole period is 2 ** 32, so 220 Hz gives about 19,685,267 per frame, of which the integer
  // array keeps the whole part.
  const steps = Int32Array.from(phases, (_, index) => ((220 + index) / SAMPLE_RATE) * 2 ** 32);
  const levels = Float64Array.from({ length: OSCILLATORS + 1 }, (_, index) => 0.01 * (index + 1));
  return () => {
    for (let oscillator = 0; oscillator < OSCILLATORS; oscillator++) {
      let phase = phases[oscillator];
      const step = steps[oscillator];
      const leftLevel = levels[oscillator];
      const rightLevel = levels[oscillator + 1];
      for (let frame = 0; frame < BLOCK_FRAMES; frame++) {
        // The upper 11 bits choose one of 2048 entries, the lower 21 bits how far to go towards
        // the next. The unsigned shift keeps the place positive although the phase is a signed
        // number.
        const place = phase >>> 21;
        const sample = table[place] + ((phase & 0x1fffff) / 0x200000) * (table[place + 1] - table[place]);
        left[frame] += leftLevel * sample;
        right[frame] += rightLevel * sample;
        phase = (phase + step) | 0;
      }
      phases[oscillator] = phase;
    }
  };
}

/** The shortest time of a block in milliseconds. Others use the machine too, so all are measured in turns. */
function measure(...blocks: readonly (() => void)[]): number[] {
  const best = blocks.map(() => Number.POSITIVE_INFINITY);
  for (let round = 0; round < 400; round++) {
    for (const [index, block] of blocks.entries()) {
      // The bare loop adds to what is there, so its sums would grow from round to round without
      // this.
      left.fill(0);
      right.fill(0);
      const start = performance.now();
      for (let count = 0; count < 20; count++) block();
      best[index] = Math.min(best[index], (performance.now() - start) / 20);
    }
  }
  return best;
}

const blockMs = (1000 * BLOCK_FRAMES) / SAMPLE_RATE;
const [chord] = measure(play(VOICES));
const [voice, bare] = measure(play(1), addBareOscillators());
const cost = voice / bare;

console.log(
  `${VOICES} voices of ${OSCILLATORS} oscillators: ${(blockMs / chord).toFixed(1)} times faster than they sound`,
);
console.log(
  `One voice: ${(1000 * voice).toFixed(2)} µs a block, ${cost.toFixed(2)} times the bare loop (at most ${MAX_COST})`,
);
// Either limit fails the run: a voice above MAX_COST, or a chord that takes longer than the block
// lasts.
process.exit(cost > MAX_COST || chord > blockMs ? 1 : 0);
