// 128 notes of a sampler at once, each pitched, filtered and in a loop. The references are real time, and the bare sums
// that such notes are made of: for each frame 16 frames of the recording, for both channels.

import { interpolate, kernelFor } from "../src/dsp/interpolation.ts";
import { BLOCK_FRAMES, type SampleBuffer } from "../src/engine/parts.ts";
import { newStereoBlock } from "../src/engine/stereoBlock.ts";
import { SamplerMacros } from "../src/sampler/samplerMacros.ts";
import { SamplerVoice } from "../src/sampler/samplerVoice.ts";

/**
 * Both limits count: going beyond either one makes the process end with code 1.
 */
const MAX_REAL_TIME = 1;
const MAX_RATIO = 2;
const RATE = 48_000;
const VOICES = 128;
const SECONDS = 2;

const channel = () =>
  new Float32Array(new SharedArrayBuffer(4 * 4 * RATE)).map(
    (_, frame) => Math.sin(frame / 20) * Math.exp(-frame / RATE),
  );
const sample: SampleBuffer = { id: 1, channels: [channel(), channel()], sampleRate: 44_100, frameCount: 4 * RATE };
/**
 * The loop is the second of the four stretches of `RATE` frames that the recording has.
 */
const layer = {
  loopStartFrame: RATE,
  loopEndFrame: 2 * RATE,
  envelope: { delayMs: 0, attackMs: 2, holdMs: 0, decayMs: 500, sustain: 0.5, releaseMs: 300 },
  filter: { enabled: true, frequencyHz: 6_000, q: 1 },
};

const macros = new SamplerMacros(RATE);
const voices = Array.from({ length: VOICES }, () => new SamplerVoice(RATE));
const { left, right } = newStereoBlock();
/**
 * Frames of the recording for each frame of output. Voices spread over twelve semitones and then
 * repeat: voice 0 has 2^-0.5 * 44100 / 48000, about 0.65, voice 6 about 0.92 and voice 11 about
 * 1.23.
 */
const stepOf = (voice: number) => (2 ** ((voice % 12) / 12 - 0.5) * sample.sampleRate) / RATE;

function renderVoices() {
  voices.forEach((voice, index) => {
    // This takes the ratio of the sample rates out of the step again, so only the pitch is left:
    // exactly 1 for voice 6. The same voices are started anew in each run.
    voice.start(sample, { ...layer, playbackRate: (stepOf(index) * RATE) / sample.sampleRate }, macros);
  });
  for (let frame = 0; frame < SECONDS * RATE; frame += BLOCK_FRAMES) {
    left.fill(0);
    right.fill(0);
    for (const voice of voices) voice.render(left, right, 0, BLOCK_FRAMES);
  }
}

function sumBare() {
  for (let frame = 0; frame < SECONDS * RATE; frame += BLOCK_FRAMES) {
    for (let voice = 0; voice < VOICES; voice++) {
      const step = stepOf(voice);
      const [first, second] = sample.channels;
      // Nothing loops here, so the position must stay inside the recording by itself: the fastest
      // voice gets to about 100 + 96000 * 1.23, or 118000 of 192000 frames.
      interpolate(kernelFor(step), first, second, 100 + frame * step, step, left, right, 0, BLOCK_FRAMES);
    }
  }
}

// In turns, so that whatever else the machine does slows down both alike.
const times = Array.from({ length: 9 }, () => [milliseconds(sumBare), milliseconds(renderVoices)]);
/**
 * Each column has its own minimum, so the two may come from different turns.
 */
const [bare, whole] = [0, 1].map((column) => Math.min(...times.map((row) => row[column])));
/**
 * Two seconds of sound are 2000 ms, so a run of 1500 ms gives 0.75.
 */
const ofRealTime = whole / (1000 * SECONDS);
console.log(
  `${VOICES} sampler voices for ${SECONDS} s: ${whole.toFixed(0)} ms, ${ofRealTime.toFixed(2)} of real time (at most ${MAX_REAL_TIME})`,
);
console.log(
  `their bare sums: ${bare.toFixed(0)} ms, so a voice costs ${(whole / bare).toFixed(2)} times as much (at most ${MAX_RATIO})`,
);
process.exit(ofRealTime > MAX_REAL_TIME || whole / bare > MAX_RATIO ? 1 : 0);

function milliseconds(run: () => void): number {
  const start = performance.now();
  run();
  return performance.now() - start;
}
