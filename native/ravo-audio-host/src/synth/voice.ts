import type { VoiceScope } from "@corvane/agent/audioEngine";
import { SYNTH_MOD_SOURCE_IDS } from "@corvane/sound-catalog";
import { core, isInCore } from "../dsp/core.ts";
import type { Voice } from "../engine/parts.ts";
import { Envelope } from "./envelope.ts";
import { Filter } from "./filter.ts";
import { Glide } from "./glide.ts";
import { Lfo } from "./lfo.ts";
import { Modulation } from "./modulation.ts";
import { Noise } from "./noise.ts";
import { type FindSample, Oscillator } from "./oscillator.ts";
import { AT, GLIDES, PARAMETER_COUNT } from "./parameters.ts";
import type { SynthSettings } from "./settings.ts";
import * as stretch from "./stretch.ts";
import { WaveformOscillator } from "./waveformOscillator.ts";

export interface SynthNote {
  /** Unique among the track's live voices of its scope. */
  voiceId: number;
  voiceScope?: VoiceScope;
  frequencyHz: number;
  pitchMidi: number;
  /** From 0 to 1. */
  velocity: number;
  pan: number;
}

const middle = stretch.middle;
const side = stretch.side;

const MIDDLE_C = 60;
const USUAL_SAMPLE_RATE = 48_000;
/** How far the filter closes for the softest note when it follows the velocity in full. */
const VELOCITY_OCTAVES = 4;
const LOWEST_CUTOFF = Math.log2(20);
const HIGHEST_CUTOFF = Math.log2(18000);

const [LFO1, LFO2, ENV2, ENV3, AMP_ENV, VELOCITY, KEYTRACK, MOD_WHEEL, PITCH_BEND] = SYNTH_MOD_SOURCE_IDS.keys();

const AMP_PLACES = {
  delay: AT.ampDelay,
  attack: AT.ampAttack,
  decay: AT.ampDecay,
  sustain: AT.ampSustain,
  release: AT.ampRelease,
};
const ENV2_PLACES = { attack: AT.env2Attack, decay: AT.env2Decay, sustain: AT.env2Sustain, release: AT.env2Release };
const ENV3_PLACES = { attack: AT.env3Attack, decay: AT.env3Decay, sustain: AT.env3Sustain, release: AT.env3Release };

const { bendCents, filterBand, filterCutoff, filterInput, filterKeytrack, filterLow, filterQ, filterVelocity } = AT;
const { ampLevel, gain, masterLevel, modWheel, noiseLevel, noiseOn, pan: panning, pitchBend, velocityToAmp } = AT;
const { subLevel, subOctave, subOn, subShape } = AT;

/** Plays one note of the synthesizer. A voice is reused for note after note. */
export class SynthVoice implements Voice {
  note: SynthNote = { voiceId: 0, frequencyHz: 440, pitchMidi: 69, velocity: 0, pan: 0 };
  isOver = true;
  isReleased = false;
  isCut = false;
  /** False until a part of it has been rendered. */
  hasSounded = false;
  /** The track that plays it, which has to give it up when it is stolen for another note. */
  owner: { readonly isUnheard: boolean; drop(voice: SynthVoice): void } | null = null;
  /** Counts the notes in the order of their start. */
  order = 0;

  /** The patch's own values. `settings` are these with the modulation applied; everything else plays from those. */
  readonly #patch = new Glide(PARAMETER_COUNT);
  readonly settings = new Float64Array(PARAMETER_COUNT);
  readonly modulation = new Modulation();

  readonly amp: Envelope;
  readonly env2: Envelope;
  readonly env3: Envelope;
  readonly lfo1: Lfo;
  readonly lfo2: Lfo;
  readonly oscA: Oscillator;
  readonly oscB: Oscillator;
  readonly #sub = new WaveformOscillator();
  readonly #noise = new Noise();
  readonly filter: Filter;
  readonly #sampleRate: number;
  /** Makes up for the sample rate: at a higher one, more of the noise lies above what can be heard. */
  readonly #noiseShare: number;

  // The gain of each side in the latest frame.
  #left = 0;
  #right = 0;
  #position = 0;
  #leftShare = 1;
  #rightShare = 1;

  constructor(sampleRate: number, findSample: FindSample) {
    const { settings } = this;
    const { amounts } = this.modulation;
    this.#sampleRate = sampleRate;
    this.#noiseShare = Math.sqrt(sampleRate / USUAL_SAMPLE_RATE);
    this.amp = new Envelope(settings, AMP_PLACES, sampleRate);
    this.env2 = new Envelope(settings, ENV2_PLACES, sampleRate);
    this.env3 = new Envelope(settings, ENV3_PLACES, sampleRate);
    this.lfo1 = new Lfo("lfo1", settings, sampleRate);
    this.lfo2 = new Lfo("lfo2", settings, sampleRate);
    this.oscA = new Oscillator("oscA", settings, amounts, sampleRate, findSample);
    this.oscB = new Oscillator("oscB", settings, amounts, sampleRate, findSample);
    this.filter = new Filter(sampleRate);
  }

  /** `lfo1` and `lfo2` are those of the track, with which the note's own LFOs go on unless they retrigger. */
  start(note: SynthNote, { parameters, routes }: SynthSettings, lfo1: Lfo, lfo2: Lfo) {
    this.note = note;
    this.isOver = false;
    this.isReleased = false;
    this.isCut = false;
    this.hasSounded = false;
    this.#left = 0;
    this.#right = 0;
    this.#patch.jumpTo(parameters);
    this.settings.set(parameters);

    const { sources } = this.modulation;
    sources.fill(0);
    sources[VELOCITY] = note.velocity;
    // In octaves from middle C.
    sources[KEYTRACK] = (note.pitchMidi - MIDDLE_C) / 12;
    sources[MOD_WHEEL] = parameters[modWheel];
    sources[PITCH_BEND] = parameters[pitchBend];
    const seed = 128 * note.voiceId + note.pitchMidi;
    // Done twice, since the LFOs may themselves be modulated, by each other too.
    for (let pass = 0; pass < 2; pass++) {
      this.lfo1.start(lfo1, seed);
      this.lfo2.start(lfo2, seed + 1);
      sources[LFO1] = this.lfo1.value;
      sources[LFO2] = this.lfo2.value;
      this.settings.set(parameters);
      this.modulation.start(routes);
      this.modulation.apply(this.settings, 0);
    }

    // These start from settings that are modulated already.
    this.amp.start();
    this.env2.start();
    this.env3.start();
    this.oscA.start(note.frequencyHz);
    this.oscB.start(note.frequencyHz);
    this.#aim();
    this.#sub.start();
    this.#noise.start(seed);
    this.filter.start();
  }

  release() {
    this.isReleased = true;
    this.amp.release();
    this.env2.release();
    this.env3.release();
    this.oscA.release();
    this.oscB.release();
  }

  cut() {
    this.isReleased = true;
    this.isCut = true;
    this.amp.cut();
  }

  glideTo({ parameters, routes }: SynthSettings, frames: number) {
    for (let place = 0; place < PARAMETER_COUNT; place++) this.glide(place, parameters[place], frames);
    this.modulation.glideTo(routes, frames);
  }

  /** Glides to a new value of one parameter, in the unit that it is played in. */
  glide(place: number, value: number, frames: number) {
    this.#patch.glideTo(place, value, frames * GLIDES[place]);
  }

  render(left: Float32Array, right: Float32Array, from: number, to: number): boolean {
    let frame = from;
    this.hasSounded = true;
    while (frame < to && !this.isOver) {
      const corner = Math.min(this.amp.framesToCorner(), this.env2.framesToCorner(), this.env3.framesToCorner());
      const frames = Math.min(stretch.STRETCH_FRAMES, to - frame, corner);
      const isWaiting = this.amp.stage === "delay";
      this.#moveOn(frames);
      if (!isWaiting) {
        this.#sound(frames);
        this.#mix(left, right, frame, frames);
        this.isOver = this.#hasEnded();
      }
      frame += frames;
    }
    return !this.isOver;
  }

  /** Moves envelopes, LFOs and settings on to the end of the stretch. */
  #moveOn(frames: number) {
    this.amp.advance(frames);
    this.env2.advance(frames);
    this.env3.advance(frames);
    this.lfo1.advance(frames);
    this.lfo2.advance(frames);
    if (!this.#patch.isMoving && !this.modulation.isActive) return;
    this.#patch.advance(frames);
    this.settings.set(this.#patch.values);
    this.hearSources();
    this.modulation.apply(this.settings, frames);
  }

  hearSources() {
    const { sources } = this.modulation;
    sources[LFO1] = this.lfo1.value;
    sources[LFO2] = this.lfo2.value;
    sources[ENV2] = this.env2.level;
    sources[ENV3] = this.env3.level;
    sources[AMP_ENV] = this.amp.level;
    sources[MOD_WHEEL] = this.settings[modWheel];
    sources[PITCH_BEND] = this.settings[pitchBend];
  }

  /** Sets sub oscillator, noise and filter for the end of the stretch. */
  #aim() {
    const { settings, filter } = this;
    if (settings[subOn] > 0) {
      const octaves = settings[subOctave] + (settings[pitchBend] * settings[bendCents]) / 1200;
      this.#sub.cyclesPerFrame = (this.note.frequencyHz * 2 ** octaves) / this.#sampleRate;
    }
    this.#sub.shape = settings[subShape];
    this.#sub.level = settings[subOn] * settings[subLevel];
    this.#noise.level = settings[noiseOn] * settings[noiseLevel] * this.#noiseShare;
    filter.cutoff = this.cutoff;
    filter.resonance = settings[filterQ];
    filter.input = settings[filterInput];
    filter.band = settings[filterBand];
    filter.low = settings[filterLow];
  }

  /** Renders the sound before it gets its amplitude. */
  #sound(frames: number) {
    this.#aim();
    this.oscA.add(frames);
    this.oscB.add(frames);
    this.#sub.add(frames);
    this.#noise.add(frames);
    this.filter.process(frames);
  }

  #mix(left: Float32Array, right: Float32Array, from: number, frames: number) {
    const loudness = this.amp.level * this.level * this.settings[gain];
    this.#place(this.pan);
    const leftGoal = loudness * this.#leftShare;
    const rightGoal = loudness * this.#rightShare;
    let leftGain = this.#left;
    let rightGain = this.#right;
    const leftChange = (leftGoal - leftGain) / frames;
    const rightChange = (rightGoal - rightGain) / frames;
    if (core && isInCore(left, right)) {
      core.releaseVoice(
        middle.byteOffset,
        side.byteOffset,
        left.byteOffset + 4 * from,
        right.byteOffset + 4 * from,
        frames,
        leftGain,
        leftChange,
        rightGain,
        rightChange,
      );
      this.#left = leftGoal;
      this.#right = rightGoal;
      return;
    }
    const start = from | 0;
    const end = frames | 0;
    for (let frame = 0; frame < end; frame++) {
      const inMiddle = middle[frame];
      const onSide = side[frame];
      middle[frame] = 0;
      side[frame] = 0;
      leftGain += leftChange;
      rightGain += rightChange;
      left[start + frame] += leftGain * (inMiddle + onSide);
      right[start + frame] += rightGain * (inMiddle - onSide);
    }
    this.#left = leftGoal;
    this.#right = rightGoal;
  }

  /** Pans at constant power. In the middle, both sides keep their level. */
  #place(position: number) {
    if (position === this.#position) return;
    this.#position = position;
    const angle = (position + 1) * (Math.PI / 4);
    this.#leftShare = Math.SQRT2 * Math.cos(angle);
    this.#rightShare = Math.SQRT2 * Math.sin(angle);
  }

  /** The filter's cutoff, with key tracking and velocity, in octaves above 1 Hz. */
  get cutoff(): number {
    const { settings, note } = this;
    const followed = (settings[filterKeytrack] * (note.pitchMidi - MIDDLE_C)) / 12;
    const softened = settings[filterVelocity] * VELOCITY_OCTAVES * (1 - note.velocity);
    return Math.min(Math.max(settings[filterCutoff] + followed - softened, LOWEST_CUTOFF), HIGHEST_CUTOFF);
  }

  get pan(): number {
    return Math.min(Math.max(this.note.pan + this.settings[panning], -1), 1);
  }

  /** The note's level at the peak of its envelope, from 0 to 1. */
  get level(): number {
    const { settings, note } = this;
    const softened = 1 - settings[velocityToAmp] * (1 - note.velocity);
    return Math.min(settings[masterLevel] * softened * settings[ampLevel], 1);
  }

  #hasEnded(): boolean {
    if (this.amp.stage === "idle") return true;
    if (this.amp.stage === "sustain" && this.amp.level === 0) return true;
    const { oscA, oscB, settings } = this;
    const isPlayed = (oscA.isDone || oscB.isDone) && (oscA.isDone || oscA.isOff) && (oscB.isDone || oscB.isOff);
    return isPlayed && settings[subOn] === 0 && settings[noiseOn] === 0 && !this.filter.isRinging;
  }
}
