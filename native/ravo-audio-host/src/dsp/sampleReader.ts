import { BLOCK_FRAMES, type SampleBuffer } from "../engine/parts.ts";
import { type CoreFloats, core, newCoreFloats } from "./core.ts";
import { type CoreKernel, interpolate, KERNEL_OCTAVES, type Kernel, kernelFor, MAX_REACH } from "./interpolation.ts";

/**
 * The longest crossfade at the seam of a loop: the sound before the loop's end is blended into that before its start,
 * so that the seam can't be heard.
 */
const SEAM_FRAMES = 480;

/** Highest speed, in frames of the recording for each frame of the output, at which the core reads. */
const MAX_CORE_STEP = 2 ** KERNEL_OCTAVES;
/**
 * The window holds the frames that a block needs at the highest speed, as they are heard with the loop. It is filled
 * anew for each use, so all readers share it.
 */
const WINDOW_FRAMES = MAX_CORE_STEP * BLOCK_FRAMES + 2 * MAX_REACH;
/** The core's loops read a little beyond the window. What they find there has no effect, but it has to be numbers. */
const SPARE_FRAMES = 4 * MAX_CORE_STEP;
const windowLeft = newCoreFloats(WINDOW_FRAMES + SPARE_FRAMES);
const windowRight = newCoreFloats(WINDOW_FRAMES + SPARE_FRAMES);

const SILENCE = new Float32Array(0);

/**
 * Reads a recording at any speed, in a loop or once with silence around it. Of a mono recording, both sides get the
 * same.
 */
export class SampleReader {
  /** The place of the next output frame, in frames of the recording. */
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
  /** From this frame on, the loop or the recording's end changes what is heard. */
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
  read(left: CoreFloats, right: CoreFloats, from: number, to: number): boolean {
    for (let start = from; start < to; ) {
      this.#goRound();
      const recorded = this.#framesAsRecorded();
      const inWindow = this.#framesInWindow();
      const isAligned = this.#step === 1 && Number.isInteger(this.position);
      const kernel = isAligned || this.#step > MAX_CORE_STEP ? null : this.#kernel.core;
      const end = Math.min(to, start + (recorded > 0 ? (kernel ? Math.min(recorded, inWindow) : recorded) : inWindow));
      if (recorded > 0 && !kernel) this.#fill(left, right, start, end, this.#left, this.#right, 0);
      else {
        const first = recorded > 0 ? this.#copyWindow(end - start) : this.#openWindow(end - start);
        if (kernel) this.#interpolate(kernel, left, right, start, end, first);
        else this.#fill(left, right, start, end, windowLeft, windowRight, first);
      }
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

  /** Goes back by whole turns of the loop, as soon as no tap reaches back to before the loop's end. */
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

  /** Fills the window with what the next output frames need, and returns the window's place in the recording. */
  #openWindow(frames: number): number {
    const first = Math.floor(this.position) - this.#reach;
    const length = this.#windowLength(frames);
    for (let index = 0; index < length; index++) {
      windowLeft[index] = this.#heard(this.#left, first + index);
      windowRight[index] = this.#heard(this.#right, first + index);
    }
    return first;
  }

  /** The same, for a part of the recording that is heard as it was recorded. */
  #copyWindow(frames: number): number {
    const left = this.#left;
    const right = this.#right;
    const first = Math.floor(this.position) - this.#reach;
    const length = this.#windowLength(frames);
    const recorded = Math.min(length, left.length - first);
    for (let index = 0; index < recorded; index++) {
      windowLeft[index] = left[first + index];
      windowRight[index] = right[first + index];
    }
    for (let index = recorded; index < length; index++) windowLeft[index] = windowRight[index] = 0;
    return first;
  }

  #windowLength(frames: number): number {
    return Math.ceil((frames - 1) * this.#step) + 2 * this.#reach + 10;
  }

  #interpolate(
    { weights, rowBytes }: CoreKernel,
    left: CoreFloats,
    right: CoreFloats,
    from: number,
    to: number,
    sourceStart: number,
  ) {
    core!.interpolate(
      weights.byteOffset,
      rowBytes,
      this.#kernel.phases,
      this.#reach - 1,
      windowLeft.byteOffset,
      windowRight.byteOffset,
      this.position - sourceStart,
      this.#step,
      left.byteOffset + 4 * from,
      right.byteOffset + 4 * from,
      to - from,
    );
    this.position += (to - from) * this.#step;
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
