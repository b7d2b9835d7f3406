import type { SampleBuffer } from "../engine/parts.ts";
import { AT, WAVEFORM_SOURCE } from "./parameters.ts";
import { SampleOscillator } from "./sampleOscillator.ts";
import { WaveformOscillator } from "./waveformOscillator.ts";

export type FindSample = (bufferId: number) => SampleBuffer | undefined;

/**
 * When the patch changes the source under a sounding note, the old source fades out in this time, and the new one fades
 * in as fast.
 */
const SOURCE_CHANGE_SECONDS = 0.005;

/** One of the patch's two oscillators: a waveform or a recording, whichever its settings name. */
export class Oscillator {
  /** How far its pitch lies above that of the note. */
  cents = 0;
  #ratio = 1;
  #frequencyHz = 440;
  #source = WAVEFORM_SOURCE;
  #presence = 1;
  #isSilent = false;
  readonly #waveform = new WaveformOscillator();
  readonly #sample: SampleOscillator;
  readonly #settings: Float64Array;
  readonly #amounts: Float64Array;
  readonly #places: ReturnType<typeof placesOf>;
  readonly #sampleRate: number;
  readonly #findSample: FindSample;

  /**
   * The oscillator reads `settings`, and their modulation in `amounts`, while it plays, so a change takes effect at
   * once.
   */
  constructor(
    id: "oscA" | "oscB",
    settings: Float64Array,
    amounts: Float64Array,
    sampleRate: number,
    findSample: FindSample,
  ) {
    this.#settings = settings;
    this.#amounts = amounts;
    this.#places = placesOf(id);
    this.#sampleRate = sampleRate;
    this.#findSample = findSample;
    this.#sample = new SampleOscillator(settings, this.#places, sampleRate);
  }

  start(frequencyHz: number) {
    this.#frequencyHz = frequencyHz;
    this.#presence = 1;
    this.#isSilent = this.isOff;
    this.#takeSource();
  }

  release() {
    this.#sample.release();
  }

  get isOff(): boolean {
    return this.#settings[this.#places.on] === 0;
  }

  /** True once its recording has been played to the end. A waveform never ends. */
  get isDone(): boolean {
    return this.#source !== WAVEFORM_SOURCE && this.#sample.isDone;
  }

  /** Adds its sound to the stretch that is being rendered. */
  add(frames: number) {
    // While the oscillator is switched off, its recording doesn't play on unheard.
    if (this.isOff && this.#isSilent) return;
    this.#isSilent = this.isOff;
    this.#followSource(frames);
    this.#aim();
    if (this.#source === WAVEFORM_SOURCE) this.#waveform.add(frames);
    else this.#sample.add(frames);
  }

  #followSource(frames: number) {
    const isWanted = this.#settings[this.#places.source] === this.#source;
    if (isWanted && this.#presence === 1) return;
    if (!isWanted && this.#presence === 0) return this.#takeSource();
    const change = frames / (SOURCE_CHANGE_SECONDS * this.#sampleRate);
    this.#presence = Math.min(Math.max(this.#presence + (isWanted ? change : -change), 0), 1);
  }

  #takeSource() {
    this.#source = this.#settings[this.#places.source];
    this.#aim();
    if (this.#source === WAVEFORM_SOURCE) return this.#waveform.start();
    const buffer = this.#findSample(this.#source);
    const lengthMs = buffer ? (1000 * buffer.frameCount) / buffer.sampleRate : 0;
    const startMs = this.#settings[this.#places.start] + this.#amounts[this.#places.start] * lengthMs;
    this.#sample.start(buffer, Math.max(0, startMs));
  }

  /** Sets the source's pitch and level for the end of the stretch. */
  #aim() {
    const settings = this.#settings;
    const places = this.#places;
    const isWaveform = this.#source === WAVEFORM_SOURCE;
    const followsNote = isWaveform || settings[places.tracksPitch] === 1;
    this.#tune(
      1200 * settings[places.octave] +
        100 * settings[places.semitones] +
        settings[places.fine] +
        settings[places.pitch] +
        (followsNote ? settings[places.bend] * settings[places.bendCents] : 0),
    );
    const level = settings[places.on] * settings[places.level] * this.#presence;
    if (isWaveform) {
      const waveform = this.#waveform;
      waveform.unison.voices = settings[places.voices];
      waveform.unison.detuneCents = settings[places.detune];
      waveform.unison.spread = settings[places.spread];
      waveform.cyclesPerFrame = (this.#frequencyHz * this.#ratio) / this.#sampleRate;
      waveform.shape = settings[places.shape];
      waveform.level = level;
    } else {
      const rootHertz = 440 * 2 ** ((settings[places.rootNote] - 69) / 12);
      this.#sample.speed = followsNote ? (this.#frequencyHz / rootHertz) * this.#ratio : this.#ratio;
      this.#sample.level = level;
    }
  }

  #tune(cents: number) {
    if (cents === this.cents) return;
    this.cents = cents;
    this.#ratio = 2 ** (cents / 1200);
  }
}

function placesOf(id: "oscA" | "oscB") {
  return {
    on: AT[`${id}On`],
    level: AT[`${id}Level`],
    shape: AT[`${id}WaveformPosition`],
    octave: AT[`${id}Octave`],
    semitones: AT[`${id}Semitones`],
    fine: AT[`${id}Fine`],
    pitch: AT[`${id}Pitch`],
    bend: AT.pitchBend,
    bendCents: AT.bendCents,
    voices: AT[`${id}Voices`],
    detune: AT[`${id}UnisonDetune`],
    spread: AT[`${id}UnisonSpread`],
    source: AT[`${id}Source`],
    start: AT[`${id}SampleStart`],
    rootNote: AT[`${id}RootNote`],
    tracksPitch: AT[`${id}TracksPitch`],
    end: AT[`${id}End`],
    fadeIn: AT[`${id}FadeIn`],
    fadeOut: AT[`${id}FadeOut`],
    endsWithNote: AT[`${id}EndsWithNote`],
  };
}
