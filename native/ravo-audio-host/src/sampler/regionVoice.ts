import { core, isInCore, newCoreFloats } from "../dsp/core.ts";
import { SampleReader } from "../dsp/sampleReader.ts";
import { softEdge, softEdgeFrames } from "../dsp/softEdge.ts";
import { BLOCK_FRAMES, type SampleBuffer, type Voice } from "../engine/parts.ts";
import type { AudioRegion, RegionEdge } from "./audioRegions.ts";
import { SoftCut } from "./softCut.ts";

/** Sound below -60 dBFS counts as silence at a region's edges. */
const QUIET = 0.001;

// One voice renders at a time, so all of them work on the same few arrays.
const left = newCoreFloats(BLOCK_FRAMES);
const right = newCoreFloats(BLOCK_FRAMES);
const levels = newCoreFloats(BLOCK_FRAMES);

/** Plays one region of an audio track. A voice is reused for region after region. */
export class RegionVoice implements Voice {
  readonly #sampleRate: number;
  readonly #reader = new SampleReader();
  readonly #cut: SoftCut;
  #region: AudioRegion | undefined;
  /** The frame of the timeline that is rendered next. */
  #frame = 0;
  /** How many frames the recording moves on by with each frame of the timeline; less than 0 in reverse. */
  #step = 1;
  /** The frame of the recording that falls on the start of the timeline. */
  #origin = 0;
  #fadeInFrames = 0;
  #fadeOutFrames = 0;
  /** The frame of the timeline up to which the sound fades in because playback began in the middle of the region. */
  #entryEnd = 0;

  constructor(sampleRate: number) {
    this.#sampleRate = sampleRate;
    this.#cut = new SoftCut(sampleRate);
  }

  /** Plays a region that the transport has just come to. */
  start(region: AudioRegion, buffer: SampleBuffer): void {
    const { event, startFrame, endFrame, fadeIn, fadeOut } = region;
    const step = buffer.sampleRate / this.#sampleRate;
    const origin = region.sourceSeconds * buffer.sampleRate;
    this.#region = region;
    this.#frame = this.#entryEnd = startFrame;
    this.#step = event.reverse ? -step : step;
    // At equal sample rates a recording is played frame for frame. In reverse, the first frame is the one before the
    // region's end.
    this.#origin = (step === 1 ? Math.round(origin) : origin) - (event.reverse ? 1 : 0);
    this.#reader.open(buffer, 0, step);
    this.#cut.reset();
    // Where the recording is silent just outside the region, nothing is cut off: that end needs no fade against a
    // click, and an attack there stays whole.
    const isWholeAtStart = region.gainBefore === 0 && this.#isQuiet(buffer, startFrame - fadeIn.frames, startFrame);
    const isWholeAtEnd = this.#isQuiet(buffer, endFrame, endFrame + fadeOut.frames);
    this.#fadeInFrames = fadeIn.shape === "soft" && isWholeAtStart ? 0 : fadeIn.frames;
    this.#fadeOutFrames = fadeOut.shape === "soft" && isWholeAtEnd ? 0 : fadeOut.frames;
  }

  /** Plays a region from the frame of the timeline at which the transport starts, or to which it has jumped. */
  enter(region: AudioRegion, buffer: SampleBuffer, frame: number): void {
    this.start(region, buffer);
    if (frame === region.startFrame && !region.goesOn) return;
    this.#frame = frame;
    this.#entryEnd = frame + softEdgeFrames(this.#sampleRate);
  }

  render(outputLeft: Float32Array, outputRight: Float32Array, from: number, to: number): boolean {
    const region = this.#region;
    if (!region) return false;
    for (let start = from; start < to && this.#frame < region.endFrame && !this.#cut.isOver; ) {
      const frames = Math.min(to - start, BLOCK_FRAMES, region.endFrame - this.#frame);
      this.#fillLevels(region, frames);
      this.#cut.apply(levels, frames);
      // In reverse, the stretch is read from its other end and then turned round.
      const isReversed = this.#step < 0;
      this.#reader.position = this.#placeAt(isReversed ? this.#frame + frames - 1 : this.#frame);
      this.#reader.read(left, right, 0, frames);
      if (isReversed) {
        left.subarray(0, frames).reverse();
        right.subarray(0, frames).reverse();
      }
      addAtLevels(outputLeft, outputRight, start, frames);
      this.#frame += frames;
      start += frames;
    }
    return this.#frame < region.endFrame && !this.#cut.isOver;
  }

  release(): void {
    this.cut();
  }

  cut(): void {
    this.#cut.begin();
  }

  #placeAt(frame: number): number {
    return this.#origin + frame * this.#step;
  }

  /** Whether the recording is silent between two frames of the timeline. Beyond its ends it is. */
  #isQuiet({ channels, frameCount }: SampleBuffer, from: number, to: number): boolean {
    for (let frame = from; frame < to; frame++) {
      const place = Math.round(this.#placeAt(frame));
      if (place < 0 || place >= frameCount) continue;
      for (let channel = 0; channel < channels.length; channel++) {
        if (Math.abs(channels[channel][place]) > QUIET) return false;
      }
    }
    return true;
  }

  #fillLevels(region: AudioRegion, frames: number) {
    const { event, startFrame, endFrame } = region;
    const first = this.#frame;
    const isPlain =
      first >= startFrame + this.#fadeInFrames &&
      first + frames <= endFrame - this.#fadeOutFrames &&
      first >= this.#entryEnd;
    if (isPlain) {
      levels.fill(event.gain, 0, frames);
      return;
    }
    for (let index = 0; index < frames; index++) {
      const frame = first + index;
      // With the levels taken in the middle of each frame, both sides of a crossfade add up to 1.
      const rise = edgeLevel(region.fadeIn, (frame + 0.5 - startFrame) / this.#fadeInFrames);
      const fall = edgeLevel(region.fadeOut, (endFrame - frame - 0.5) / this.#fadeOutFrames);
      const entry =
        frame < this.#entryEnd ? 1 - softEdge((this.#entryEnd - frame) / softEdgeFrames(this.#sampleRate)) : 1;
      levels[index] = (region.gainBefore + (event.gain - region.gainBefore) * rise) * fall * entry;
    }
  }
}

/** Adds the sound that the reader has put into `left` and `right` to the output, at the levels in `levels`. */
function addAtLevels(outputLeft: Float32Array, outputRight: Float32Array, start: number, frames: number) {
  if (core && isInCore(outputLeft, outputRight)) {
    const leftAt = outputLeft.byteOffset + 4 * start;
    const rightAt = outputRight.byteOffset + 4 * start;
    core.place(left.byteOffset, right.byteOffset, levels.byteOffset, leftAt, rightAt, frames, 1, 0, 0, 1);
    return;
  }
  for (let frame = 0; frame < frames; frame++) {
    outputLeft[start + frame] += left[frame] * levels[frame];
    outputRight[start + frame] += right[frame] * levels[frame];
  }
}

/** The level of a fade, from silence at 0 to full level from 1 on. */
function edgeLevel({ shape }: RegionEdge, progress: number): number {
  if (progress >= 1) return 1;
  if (shape === "soft") return softEdge(progress);
  return shape === "power" ? Math.sin((Math.PI / 2) * progress) : progress;
}
