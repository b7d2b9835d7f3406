/*
 * Mixes a steady oscillator tone into a stereo block, gliding its level at each start, change and
 * stop. `set` tunes the oscillator and aims the level; `add` renders stretch by stretch through
 * the shared `stretch.middle` buffer, and stops early once the level rests at zero.
 */
import { clampToneFrequency, clampToneGain, type ToneWaveform } from "@corvane/agent/audioEngine";
import { Ramps } from "../../dsp/ramps.ts";
import * as stretch from "../../synth/stretch.ts";
import { WaveformOscillator } from "../../synth/waveformOscillator.ts";
import type { StereoBlock } from "../stereoBlock.ts";

interface ToneSettings {
  enabled: boolean;
  frequencyHz?: number;
  gain?: number;
  waveform?: ToneWaveform;
}

/**
 * A waveform's place here is the shape number given to the oscillator, so the order matters: "saw"
 * is 2.
 */
const SHAPES: readonly unknown[] = ["sine", "triangle", "saw", "square"] satisfies ToneWaveform[];

/** Long enough that its ends aren't heard as clicks of their own. */
const EDGE_SECONDS = 0.004;

/** A steady tone, such as a metronome's click is cut from. */
export class Tone {
  readonly #sampleRate: number;
  readonly #oscillator = new WaveformOscillator();
  readonly #level = new Ramps(1);

  constructor(sampleRate: number) {
    this.#sampleRate = sampleRate;
    this.#oscillator.level = 1;
  }

  get isSounding(): boolean {
    return this.#level.now[0] > 0 || this.#level.isMoving;
  }

  set({ enabled, frequencyHz, gain, waveform }: ToneSettings): void {
    // A glide from silence to silence would count as sound.
    if (!enabled && !this.isSounding) return;
    if (enabled) {
      const oscillator = this.#oscillator;
      oscillator.cyclesPerFrame = clampToneFrequency(frequencyHz) / this.#sampleRate;
      // A missing waveform is found at -1, which becomes 0, the sine.
      oscillator.shape = Math.max(0, SHAPES.indexOf(waveform));
      // A tone still fading out isn't started afresh; it carries on with the new settings.
      if (!this.isSounding) oscillator.start();
    }
    this.#level.aim(0, enabled ? clampToneGain(gain) : 0);
    // At 48000 Hz the glide takes 192 frames.
    this.#level.start(EDGE_SECONDS * this.#sampleRate);
  }

  add({ left, right }: StereoBlock, from: number, to: number): void {
    const { middle, STRETCH_FRAMES } = stretch;
    const level = this.#level;
    for (let start = from; start < to && this.isSounding; ) {
      // The inner loop uses one step throughout, so a stretch must end where the slope changes.
      const end = level.corner(start, Math.min(to, start + STRETCH_FRAMES));
      this.#oscillator.add(end - start);
      let gain = level.now[0];
      for (let frame = start; frame < end; frame++) {
        gain += level.step[0];
        const sample = gain * middle[frame - start];
        // The oscillator adds to this buffer, so leftovers would sound again in the next stretch.
        middle[frame - start] = 0;
        left[frame] += sample;
        right[frame] += sample;
      }
      level.advance(end - start);
      start = end;
    }
  }
}
