import {
  clampLayerGain,
  PLAYBACK_PLAN_MAX_PLAYBACK_RATE,
  PLAYBACK_PLAN_MIN_PLAYBACK_RATE,
  type PlaybackSamplerEvent,
  type SamplerEnvelope,
} from "@corvane/agent/audioEngine";
import { clampNumber } from "@corvane/sound-catalog";
import { core, isInCore, newCoreFloats } from "../dsp/core.ts";
import { SampleReader } from "../dsp/sampleReader.ts";
import { StateVariableFilter, warpedFrequency } from "../dsp/stateVariableFilter.ts";
import { BLOCK_FRAMES, type SampleBuffer, type Voice } from "../engine/parts.ts";
import { NoteEnvelope } from "./noteEnvelope.ts";
import { SampleModulation } from "./sampleModulation.ts";
import type { SamplerMacros } from "./samplerMacros.ts";
import { SoftCut } from "./softCut.ts";

type OptionalFields =
  "gain" | "velocityShare" | "startFrame" | "pan" | "leftPan" | "rightPan" | "envelope" | "filter" | "modulation";

/** What a layer that is played live and a planned event have in common. */
export type SamplerLayer = Pick<
  PlaybackSamplerEvent,
  "playbackRate" | "loopStartFrame" | "loopEndFrame" | OptionalFields
> & {
  /** From 0 to 127. */
  velocity?: number;
  holdDurationMs?: number;
  /** Playback begins in the middle of the note, where a fast attack would click. */
  isJoined?: boolean;
};

export interface InstrumentSample extends SampleBuffer {
  /** The sample rate in which layers give their frame numbers, when it isn't the sample's own. */
  readonly layerSampleRate?: number;
}

/** The envelope of layers that bring none. */
const PLAIN_ENVELOPE: SamplerEnvelope = {
  delayMs: 0,
  attackMs: 2,
  holdMs: 0,
  decayMs: 0,
  sustain: 1,
  releaseMs: 1000,
};

const SHORTEST_JOINED_ATTACK_MS = 5;

/**
 * As a part of the sample rate. A low-pass filter that opens this wide has nothing to take away and is switched off.
 */
const OPEN_FILTER = 0.45;
const MIN_FILTER_HZ = 20;
const MAX_RESONANCE_DB = 40;
/** Under modulation, the pitch changes in steps of this many frames, and the filter glides for as long. */
const MOVING_FRAMES = 32;
/**
 * The filter follows its modulation only once that has moved by this much, since gliding costs more time than standing
 * still.
 */
const HEARD_FILTER_CENTS = 10;

// One voice renders at a time, so all of them work on the same few arrays.
const left = newCoreFloats(BLOCK_FRAMES);
const right = newCoreFloats(BLOCK_FRAMES);
const levels = newCoreFloats(BLOCK_FRAMES);

/** Plays one sample of one note. A voice is reused for note after note. */
export class SamplerVoice implements Voice {
  readonly #sampleRate: number;
  readonly #reader = new SampleReader();
  readonly #filter = new StateVariableFilter();
  readonly #envelope: NoteEnvelope;
  readonly #cut: SoftCut;
  readonly #modulation = new SampleModulation();
  #isMoving = false;
  /** How many frames the recording moves on by with each frame of the output, without modulation. */
  #step = 1;
  #cutoffHz = Number.NaN;
  #damping = Math.SQRT2;
  #filterCents = 0;
  #isSounding = false;
  #delayFrames = 0;
  #framesToRelease = Number.POSITIVE_INFINITY;
  // How much of each of the sample's channels goes to each side.
  #leftToLeft = 0;
  #leftToRight = 0;
  #rightToLeft = 0;
  #rightToRight = 0;

  constructor(sampleRate: number) {
    this.#sampleRate = sampleRate;
    this.#envelope = new NoteEnvelope(sampleRate);
    this.#cut = new SoftCut(sampleRate);
  }

  /** Layers that are played live come unchecked: a value that isn't a number in its range counts as missing. */
  start(sample: InstrumentSample, layer: SamplerLayer, macros: SamplerMacros): void {
    const { envelope = PLAIN_ENVELOPE } = layer;
    this.#isMoving = layer.modulation !== undefined;
    this.#modulation.start(layer.modulation);
    this.#openSample(sample, layer);
    this.#openFilter(layer);
    const attackMs = macros.attackMs(envelope.attackMs);
    this.#envelope.start(
      layer.isJoined ? Math.max(attackMs, SHORTEST_JOINED_ATTACK_MS) : attackMs,
      envelope.holdMs,
      envelope.decayMs,
      envelope.sustain,
      macros.releaseMs(envelope.releaseMs),
    );
    this.#cut.reset();
    this.#delayFrames = this.#framesOf(envelope.delayMs, 0);
    this.#framesToRelease = this.#framesOf(layer.holdDurationMs, Number.POSITIVE_INFINITY);
    const velocity = clampNumber(layer.velocity, 0, 127, 127) / 127;
    const dynamics = macros.velocityGain(velocity ** clampNumber(layer.velocityShare, 0, 1, 1));
    this.#placeSound(sample, layer, clampLayerGain(layer.gain ?? velocity ** 2) * dynamics);
    this.#isSounding = true;
  }

  render(outputLeft: Float32Array, outputRight: Float32Array, from: number, to: number): boolean {
    for (let start = from; start < to && this.#isSounding; ) {
      const frames = Math.min(to - start, this.#isMoving ? MOVING_FRAMES : BLOCK_FRAMES, this.#framesToRelease);
      const waiting = Math.min(frames, this.#delayFrames);
      this.#delayFrames -= waiting;
      if (this.#isMoving) this.#modulation.advance((1000 * frames) / this.#sampleRate);
      if (frames > waiting) this.#add(outputLeft, outputRight, start + waiting, frames - waiting);
      start += frames;
      this.#framesToRelease -= frames;
      if (this.#framesToRelease === 0) this.release();
    }
    return this.#isSounding;
  }

  release(): void {
    this.#framesToRelease = Number.POSITIVE_INFINITY;
    if (this.#delayFrames > 0) this.#isSounding = false;
    this.#envelope.release();
    this.#modulation.release();
  }

  cut(): void {
    if (this.#delayFrames > 0) this.#isSounding = false;
    this.#cut.begin();
  }

  #add(outputLeft: Float32Array, outputRight: Float32Array, start: number, frames: number) {
    if (this.#isMoving) this.#move(frames);
    const isRecorded = this.#reader.read(left, right, 0, frames);
    this.#filter.process(left, right, 0, frames);
    this.#envelope.fill(levels, frames);
    this.#cut.apply(levels, frames);
    this.#place(outputLeft, outputRight, start, frames);
    this.#isSounding = isRecorded && !this.#envelope.isOver && !this.#cut.isOver;
  }

  #move(frames: number) {
    this.#reader.setStep(this.#step * 2 ** (this.#modulation.pitchCents / 1200));
    const way = this.#modulation.filterCents - this.#filterCents;
    if (Math.abs(way) >= HEARD_FILTER_CENTS) this.#turnFilter(frames);
  }

  #place(outputLeft: Float32Array, outputRight: Float32Array, start: number, frames: number) {
    const leftToLeft = this.#leftToLeft;
    const leftToRight = this.#leftToRight;
    const rightToLeft = this.#rightToLeft;
    const rightToRight = this.#rightToRight;
    if (core && isInCore(outputLeft, outputRight)) {
      core.place(
        left.byteOffset,
        right.byteOffset,
        levels.byteOffset,
        outputLeft.byteOffset + 4 * start,
        outputRight.byteOffset + 4 * start,
        frames,
        leftToLeft,
        leftToRight,
        rightToLeft,
        rightToRight,
      );
      return;
    }
    for (let frame = 0; frame < frames; frame++) {
      const leftSample = left[frame] * levels[frame];
      const rightSample = right[frame] * levels[frame];
      outputLeft[start + frame] += leftSample * leftToLeft + rightSample * rightToLeft;
      outputRight[start + frame] += leftSample * leftToRight + rightSample * rightToRight;
    }
  }

  #framesOf(ms: number | undefined, fallback: number): number {
    return Math.round((clampNumber(ms, 0, Number.MAX_SAFE_INTEGER, fallback) / 1000) * this.#sampleRate);
  }

  #openSample(sample: InstrumentSample, { playbackRate, startFrame = 0, loopStartFrame, loopEndFrame }: SamplerLayer) {
    const scale = sample.sampleRate / (sample.layerSampleRate ?? sample.sampleRate);
    const rate = clampNumber(playbackRate, PLAYBACK_PLAN_MIN_PLAYBACK_RATE, PLAYBACK_PLAN_MAX_PLAYBACK_RATE, 1);
    // A layer that doesn't mention a loop has the sample's own; with null it has none.
    const loopStart = loopStartFrame === undefined ? sample.loopStartFrame : Math.round((loopStartFrame ?? 0) * scale);
    const loopEnd = loopEndFrame === undefined ? sample.loopEndFrame : Math.round((loopEndFrame ?? 0) * scale);
    this.#step = (rate * sample.sampleRate) / this.#sampleRate;
    this.#reader.open(sample, Math.round(startFrame * scale), this.#step, loopStart, loopEnd);
  }

  #openFilter({ filter }: SamplerLayer) {
    this.#filter.clear();
    this.#cutoffHz = filter?.enabled ? filter.frequencyHz : Number.NaN;
    // The resonance is given in decibels above the response of a filter without resonance.
    this.#damping = Math.SQRT2 * 10 ** (-clampNumber(filter?.q, 0, MAX_RESONANCE_DB, 0) / 20);
    this.#turnFilter(0);
  }

  #turnFilter(frames: number) {
    this.#filterCents = this.#modulation.filterCents;
    const widest = OPEN_FILTER * this.#sampleRate;
    const hz = clampNumber(this.#cutoffHz * 2 ** (this.#filterCents / 1200), MIN_FILTER_HZ, widest, widest);
    if (hz === widest) this.#filter.aimNeutral(frames);
    else this.#filter.aim(warpedFrequency(hz, this.#sampleRate), this.#damping, 0, 0, 1, frames);
  }

  /** Pans at constant power: a stereo sample in the middle, or a channel all on one side, keeps its level. */
  #placeSound({ channels }: InstrumentSample, { pan = 0, leftPan, rightPan }: SamplerLayer, gain: number) {
    const isStereo = channels.length > 1;
    const placesEach = isStereo && leftPan !== undefined && rightPan !== undefined;
    const scale = isStereo && !placesEach ? gain * Math.SQRT2 : gain;
    const leftAngle = panAngle(placesEach ? leftPan : pan);
    const rightAngle = panAngle(placesEach ? rightPan : pan);
    this.#leftToLeft = scale * Math.cos(leftAngle);
    this.#rightToRight = scale * Math.sin(rightAngle);
    this.#leftToRight = placesEach ? scale * Math.sin(leftAngle) : 0;
    this.#rightToLeft = placesEach ? scale * Math.cos(rightAngle) : 0;
  }
}

function panAngle(pan: number): number {
  return ((clampNumber(pan, -1, 1, 0) + 1) * Math.PI) / 4;
}
