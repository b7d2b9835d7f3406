/*
 * Turns a stereo sound into its echoes alone, by way of a ring that feeds back into itself. For
 * each piece, the heads read the ring at their distance; what they read becomes the output, and is
 * also damped, scaled by the feedback and written back with the new input. `configure` has to come
 * before `process`, since it reserves the ring and gives the heads a distance. The arrays for the
 * pieces are shared by all instances, so they hold nothing from one piece to the next.
 */
import { Ramps } from "../../dsp/ramps.ts";
import { SETTLING, settled } from "../../dsp/settled.ts";
import { warpedFrequency } from "../../dsp/stateVariableFilter.ts";
import { BLOCK_FRAMES } from "../../engine/parts.ts";
import type { EffectCore } from "../effectCore.ts";
import type { DescriptorOf } from "../effectKind.ts";
import { ReadingHead } from "./readingHead.ts";
import { repeatsUntilSilent } from "./repeatsUntilSilent.ts";
import { SoundRing } from "./soundRing.ts";

const FEEDBACK = 0;
const DAMPING = 1;
const CROSSING = 2;

/** A whole note at 20 beats a minute. */
const MAX_SECONDS = 12;
/**
 * At 8000 Hz this is 80 frames, still more than the 64 of a piece. A smaller value needs a smaller
 * READ_FRAMES too.
 */
const MIN_SECONDS = 0.01;
const MAX_OFFSET_SECONDS = 0.5;

/** The echoes are read in pieces of this many frames: fewer than the shortest delay has at the lowest sample rate. */
const READ_FRAMES = 64;

const FADE_SECONDS = 0.02;

const echoLeft = new Float32Array(READ_FRAMES);
const echoRight = new Float32Array(READ_FRAMES);
const unused = new Float32Array(READ_FRAMES);
const offsetRight = new Float32Array(READ_FRAMES);

/**
 * The first echo isn't damped; each further one has passed the damping filter once more. In ping-pong mode the echoes
 * start on the left and change sides. The stereo offset delays only what is heard on the right, not its feedback.
 */
export class DelayEffect implements EffectCore<DescriptorOf<"delay">> {
  readonly latencyFrames = 0;
  tailFrames = 0;
  readonly #sampleRate: number;
  readonly #ramps = new Ramps(3);
  readonly #ring = new SoundRing();
  readonly #head: ReadingHead;
  readonly #offsetHead: ReadingHead;
  #dampedLeft = 0;
  #dampedRight = 0;

  constructor(sampleRate: number) {
    this.#sampleRate = sampleRate;
    this.#head = new ReadingHead(sampleRate);
    this.#offsetHead = new ReadingHead(sampleRate);
  }

  configure(descriptor: DescriptorOf<"delay">, frames: number): void {
    const rate = this.#sampleRate;
    const warp = warpedFrequency(Math.min(descriptor.dampingHz, 0.49 * rate), rate);
    this.#ramps.aim(FEEDBACK, descriptor.feedback);
    this.#ramps.aim(DAMPING, warp / (1 + warp));
    this.#ramps.aim(CROSSING, descriptor.mode === "pingPong" ? 1 : 0);
    this.#ramps.start(frames);

    // Whole frames let a resting head copy the ring without interpolation, which would dull the
    // highs.
    const distance = Math.round(Math.min(Math.max(descriptor.timeSeconds, MIN_SECONDS), MAX_SECONDS) * rate);
    const offset = Math.round(Math.min(descriptor.stereoOffsetMs / 1000, MAX_OFFSET_SECONDS) * rate);
    const runs = descriptor.timeMode === "tape";
    const fadeFrames = frames === 0 ? 0 : Math.max(frames, Math.round(FADE_SECONDS * rate));
    this.#ring.reserve(distance + offset + READ_FRAMES);
    this.#head.moveTo(distance, runs, fadeFrames);
    this.#offsetHead.moveTo(distance + offset, runs, fadeFrames);
    // The offset counts once, not once for each repeat, because it lies outside the feedback loop.
    this.tailFrames = Math.ceil(distance * repeatsUntilSilent(descriptor.feedback)) + offset + BLOCK_FRAMES;
  }

  process(left: Float32Array, right: Float32Array, from: number, to: number): void {
    for (let start = from; start < to; ) {
      // A piece must fit the shared arrays and be shorter than the delay, because it is read in
      // full before its own frames are written.
      const end = Math.min(this.#ramps.corner(start, to), start + READ_FRAMES);
      this.#echo(left, right, start, end);
      this.#ramps.advance(end - start);
      start = end;
    }
  }

  clear(): void {
    this.#ring.clear();
    this.#head.arrive();
    this.#offsetHead.arrive();
    this.#dampedLeft = this.#dampedRight = 0;
  }

  release(): void {
    this.#ring.release();
  }

  #echo(left: Float32Array, right: Float32Array, from: number, to: number) {
    const ring = this.#ring;
    const count = to - from;
    // While either head moves, both are read, even without an offset: reading is what moves a head
    // on, and the second would otherwise fall behind.
    const hasOffset = !this.#offsetHead.readsLike(this.#head);
    if (hasOffset) this.#offsetHead.read(ring, unused, offsetRight, count);
    this.#head.read(ring, echoLeft, echoRight, count);
    const heardRight = hasOffset ? offsetRight : echoRight;

    const { now, step } = this.#ramps;
    let feedback = now[FEEDBACK]!;
    let damping = now[DAMPING]!;
    let crossing = now[CROSSING]!;
    let dampedLeft = this.#dampedLeft;
    let dampedRight = this.#dampedRight;
    for (let index = 0, frame = from, at = ring.position; index < count; index++, frame++, at++) {
      feedback += step[FEEDBACK]!;
      damping += step[DAMPING]!;
      crossing += step[CROSSING]!;
      // A low-pass that moves its state by twice the rise. With a damping of 0.5 and a state of 0,
      // an echo of 1 gives 0.5 and leaves the state at 1; a following 0 gives 0.5 again and leaves
      // 0.
      const riseLeft = damping * (echoLeft[index]! - dampedLeft);
      const riseRight = damping * (echoRight[index]! - dampedRight);
      const backLeft = dampedLeft + riseLeft;
      const backRight = dampedRight + riseRight;
      dampedLeft = backLeft + riseLeft;
      dampedRight = backRight + riseRight;
      // At a crossing of 0 each side feeds itself. At 1 the left gets `backRight` and the right
      // gets `backLeft`, while the input goes to the left only, as the mean of both sides: 1 and
      // 0.5 enter as 0.75.
      const across = crossing * (backRight - backLeft);
      const inLeft = left[frame]!;
      const inRight = right[frame]!;
      const nextLeft = inLeft + (crossing * (inRight - inLeft)) / 2 + feedback * (backLeft + across);
      const nextRight = inRight * (1 - crossing) + feedback * (backRight - across);
      // Adding SETTLING and taking it away again rounds off what is tiny beside it, so a fading
      // echo reaches 0. It must not be simplified away.
      ring.left[at & ring.mask] = nextLeft + SETTLING - SETTLING;
      ring.right[at & ring.mask] = nextRight + SETTLING - SETTLING;
      left[frame] = echoLeft[index]!;
      right[frame] = heardRight[index]!;
    }
    ring.position = (ring.position + count) & ring.mask;
    this.#dampedLeft = settled(dampedLeft);
    this.#dampedRight = settled(dampedRight);
  }
}
