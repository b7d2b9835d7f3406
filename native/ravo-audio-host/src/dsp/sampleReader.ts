import { BLOCK_FRAMES, type SampleBuffer } from "../engine/parts.ts";
import { interpolate, type Kernel, kernelFor, MAX_REACH } from "./interpolation.ts";

/** Longest stretch before a loop's end that is blended into what lies before its start: then no seam can be heard. */
const SEAM_FRAMES = 480;

/** Frames around an edge or a seam as they are heard; filled anew for each use, so all readers share them. */
const WINDOW_FRAMES = 2 * BLOCK_FRAMES + 2 * MAX_REACH;
const windowLeft = new Float32Array(WINDOW_FRAMES);
const windowRight = new Float32Array(WINDOW_FRAMES);

const SILENCE = new Float32Array(0);

/** Reads a recording at any speed, with silence around it or going round in a loop. A mono one is read twice. */
export class SampleReader {
  /** Of the next frame of the output, in frames of the recording. */
  position = 0;
  #left: Float32Array = SILENCE;
  #right: Float32Array = SILENCE;
  #step = 1;
  #kernel: Kernel = kernelFor(1);
  #reach = this.#kernel.taps / 2;
  #loopStart = 0;
  /** 0 when there is no loop. */
  #loopEnd = 0;
  #seam = 0;
  /** From here on a frame isn't heard as it was recorded. */
  #changedFrom = 0;

  /**
   * `step` frames of the recording pass for each frame of the output. The loop's end is the first frame that is no
   * longer played; 0 stands for no loop.
   */
  open(buffer: SampleBuffer, position: number, step: number, loopStart = 0, loopEnd = 0): void {
    this.position = position;
    this.#left = buffer.channels[0];
    this.#right = buffer.channels[1] ?? buffer.channels[0];
    this.setStep(step);
    this.#openLoop(loopStart, Math.min(loopEnd, this.#left.length));
  }

  setStep(step: number): void {
    if (step === this.#step) return;
    this.#step = step;
    this.#kernel = kernelFor(step);
    this.#reach = this.#kernel.taps / 2;
  }

  /** False once the recording has ended. */
  read(left: Float32Array, right: Float32Array, from: number, to: number): boolean {
    for (let start = from; start < to; ) {
      this.#goRound();
      const recorded = this.#framesAsRecorded();
      const end = Math.min(to, start + (recorded > 0 ? recorded : this.#framesInWindow()));
      if (recorded > 0) this.#fill(left, right, start, end, this.#left, this.#right, 0);
      else this.#fill(left, right, start, end, windowLeft, windowRight, this.#openWindow(end - start));
      start = end;
    }
    return this.#loopEnd > 0 || this.position < this.#left.length + this.#reach;
  }

  #openLoop(start: number, end: number) {
    const isLoop = start >= 0 && start < end && this.position < end;
    this.#loopStart = start;
    this.#loopEnd = isLoop ? end : 0;
    this.#seam = isLoop ? Math.min(SEAM_FRAMES, start, Math.floor((end - start) / 4)) : 0;
    this.#changedFrom = (isLoop ? end : this.#left.length) - this.#seam;
  }

  /** Goes back by whole turns as soon as no tap looks at what lies before the loop's end. */
  #goRound() {
    if (this.#loopEnd === 0) return;
    const beyond = this.position - this.#reach - this.#loopEnd;
    if (beyond < 0) return;
    const length = this.#loopEnd - this.#loopStart;
    this.position -= length * (Math.floor(beyond / length) + 1);
  }

  #framesAsRecorded(): number {
    if (this.position < this.#reach) return 0;
    return Math.floor((this.#changedFrom - this.#reach - this.position) / this.#step);
  }

  #framesInWindow(): number {
    return Math.max(1, Math.floor((WINDOW_FRAMES - 2 * this.#reach - 2) / this.#step));
  }

  /** Puts into the window what the next frames of the output look at; the answer is its place in the recording. */
  #openWindow(frames: number): number {
    const first = Math.floor(this.position) - this.#reach;
    const length = Math.ceil((frames - 1) * this.#step) + 2 * this.#reach + 2;
    for (let index = 0; index < length; index++) {
      windowLeft[index] = this.#heard(this.#left, first + index);
      windowRight[index] = this.#heard(this.#right, first + index);
    }
    return first;
  }

  #heard(channel: Float32Array, frame: number): number {
    if (this.#loopEnd === 0) return frame >= 0 && frame < channel.length ? channel[frame] : 0;
    const length = this.#loopEnd - this.#loopStart;
    const turned = frame < this.#loopEnd ? frame : this.#loopStart + ((frame - this.#loopStart) % length);
    if (turned < this.#changedFrom) return turned >= 0 ? channel[turned] : 0;
    const share = (turned - this.#changedFrom + 1) / (this.#seam + 1);
    return channel[turned] * (1 - share) + channel[turned - length] * share;
  }

  #fill(
    left: Float32Array,
    right: Float32Array,
    from: number,
    to: number,
    sourceLeft: Float32Array,
    sourceRight: Float32Array,
    sourceStart: number,
  ) {
    const position = this.position - sourceStart;
    this.position += (to - from) * this.#step;
    if (this.#step !== 1 || !Number.isInteger(position)) {
      interpolate(this.#kernel, sourceLeft, sourceRight, position, this.#step, left, right, from, to);
      return;
    }
    for (let frame = from; frame < to; frame++) {
      left[frame] = sourceLeft[position + frame - from];
      right[frame] = sourceRight[position + frame - from];
    }
  }
}
