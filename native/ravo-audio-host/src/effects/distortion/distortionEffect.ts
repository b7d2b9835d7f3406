/*
 * Bends the sound with a curve, then darkens it, removes its offset and scales it. `configure`
 * turns a descriptor into targets for three ramps, a curve and a latency. `process` cuts the block
 * into stretches with constant ramp steps and sends both channels through the same ones. The
 * latency also selects the path: above zero the channel's oversampled shaper bends the sound,
 * otherwise the curve is applied sample by sample.
 */
import { effectLatencyFrames } from "@corvane/agent/audioEngine";
import { Ramps } from "../../dsp/ramps.ts";
import { settled } from "../../dsp/settled.ts";
import { warpedFrequency } from "../../dsp/stateVariableFilter.ts";
import { BLOCK_FRAMES } from "../../engine/parts.ts";
import type { EffectCore } from "../effectCore.ts";
import type { DescriptorOf } from "../effectKind.ts";
import { OversampledShaper } from "./oversampledShaper.ts";
import { ShapingCurve } from "./shapingCurve.ts";

const DRIVE = 0;
const TONE = 1;
const OUTPUT = 2;

// Asymmetric curves give the sound a DC offset. A high-pass at this frequency takes it away again.
const LOWEST_HZ = 5;

/** A wave of this amplitude keeps it at any drive, so that more drive isn't simply louder. */
const HALF = 0.5;

/**
 * The curves are built once and shared, since `canGlideTo` compares them by identity.
 */
const SOFT = new ShapingCurve(Math.tanh);
const OTHERS = new Map([
  [1, new ShapingCurve((input) => Math.atan(input) / (Math.PI / 2))],
  [2, new ShapingCurve((input) => Math.min(Math.max(input, -1), 1))],
  [3, new ShapingCurve((input) => Math.tanh(input * (input >= 0 ? 1.35 : 0.7)))],
]);

/**
 * Holds one stretch of one channel, counted from its first frame, so a stretch can't be longer
 * than BLOCK_FRAMES. Each `#bend` fills it before reading it.
 */
const bent = new Float64Array(BLOCK_FRAMES);

export class DistortionEffect implements EffectCore<DescriptorOf<"distortion">> {
  latencyFrames = 0;
  readonly tailFrames: number;
  readonly #sampleRate: number;
  readonly #ramps = new Ramps(3);
  readonly #left = new Channel();
  readonly #right = new Channel();
  readonly #centring: number;
  #curve = SOFT;

  constructor(sampleRate: number) {
    this.#sampleRate = sampleRate;
    this.#centring = 1 - Math.exp((-2 * Math.PI * LOWEST_HZ) / sampleRate);
    // The offset filter is the slowest part: at 5 Hz its time constant is about 32 ms, so half a
    // second is more than 15 of them.
    this.tailFrames = Math.ceil(0.5 * sampleRate);
  }

  configure(descriptor: DescriptorOf<"distortion">, frames: number): void {
    const { amount } = descriptor;
    // Goes from 1 at amount 0 through 7.7 at 0.5 to 20.4 at 1.
    const drive = (1 + 2.4 * amount) * (1 + 5 * amount);
    const curve = curveOf(descriptor);
    // The mean of both sides, as curve 3 bends them differently. With the soft curve and drive 1
    // it is 0.462, so the output gain is 0.5 / 0.462 = 1.08 before `outputDb`.
    const bentHalf = (curve.value(HALF * drive) - curve.value(-HALF * drive)) / 2;
    const warp = warpedFrequency(Math.min(descriptor.toneHz, 0.49 * this.#sampleRate), this.#sampleRate);
    this.#ramps.aim(DRIVE, drive);
    this.#ramps.aim(TONE, warp / (1 + warp));
    this.#ramps.aim(OUTPUT, (HALF / bentHalf) * 10 ** (descriptor.outputDb / 20));
    this.#ramps.start(frames);
    this.#curve = curve;
    this.latencyFrames = effectLatencyFrames(descriptor, this.#sampleRate);
  }

  /**
   * Drive, tone and output have ramps, but the curve and the latency change at once in
   * `configure`. A descriptor that alters either can't be reached by gliding.
   */
  canGlideTo(descriptor: DescriptorOf<"distortion">): boolean {
    return (
      curveOf(descriptor) === this.#curve && effectLatencyFrames(descriptor, this.#sampleRate) === this.latencyFrames
    );
  }

  process(left: Float32Array, right: Float32Array, from: number, to: number): void {
    for (let start = from; start < to; ) {
      const end = this.#ramps.corner(start, to);
      this.#bend(this.#left, left, start, end);
      this.#bend(this.#right, right, start, end);
      // Only after both channels, which must start from the same ramp values.
      this.#ramps.advance(end - start);
      start = end;
    }
  }

  clear(): void {
    this.#left.clear();
    this.#right.clear();
  }

  #bend(channel: Channel, sound: Float32Array, from: number, to: number) {
    const { now, step } = this.#ramps;
    let drive = now[DRIVE]!;
    for (let frame = from; frame < to; frame++) {
      drive += step[DRIVE]!;
      bent[frame - from] = drive * sound[frame]!;
    }
    const curve = this.#curve;
    if (this.latencyFrames > 0) channel.shaper.process(bent, to - from, curve);
    else for (let index = 0; index < to - from; index++) bent[index] = curve.value(bent[index]!);

    const centring = this.#centring;
    let tone = now[TONE]!;
    let output = now[OUTPUT]!;
    let { low, centre } = channel;
    for (let frame = from; frame < to; frame++) {
      tone += step[TONE]!;
      output += step[OUTPUT]!;
      // Written so that few operations depend on the frame before: the processor can do the others early.
      const taken = tone * bent[frame - from]!;
      const toned = (1 - tone) * low + taken;
      // The state of a trapezoidal one-pole low-pass: twice the new output minus the old state,
      // written out. It must use the same `tone` as the line before.
      low = (1 - 2 * tone) * low + 2 * taken;
      centre = (1 - centring) * centre + centring * toned;
      sound[frame] = output * (toned - centre);
    }
    channel.low = settled(low);
    channel.centre = settled(centre);
  }
}

class Channel {
  readonly shaper = new OversampledShaper();
  low = 0;
  centre = 0;

  clear(): void {
    this.shaper.clear();
    this.low = this.centre = 0;
  }
}

/** A value between two curves means the soft one, as in the drawing of the curve. */
function curveOf(descriptor: DescriptorOf<"distortion">): ShapingCurve {
  return OTHERS.get(descriptor.curve) ?? SOFT;
}
