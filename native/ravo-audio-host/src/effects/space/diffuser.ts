import { borrowCoreFloats, type CoreFloats, core, newCoreInts, returnCoreFloats } from "../../dsp/core.ts";

/** Added to the sound, so that it never decays to numbers so small that processors are slow with them. */
const UNHEARD = 1e-18;

interface AllPass {
  readonly ring: Float32Array;
  /** The frame of the ring at which it goes on. */
  at: number;
}

/** For the core's loop: each ring, its length, and where it goes on. */
const stages = newCoreInts(3 * 8);

/** Blurs one channel over some milliseconds without colouring it, by a row of all-pass filters. */
export class Diffuser {
  readonly #allPasses: readonly AllPass[];
  readonly #isInCore: boolean;
  /** The feedback at the end of the last stretch; below 0 until there was one. */
  #returning = -1;

  constructor(lengths: readonly number[]) {
    const rings = lengths.map((frames) => borrowCoreFloats(Math.max(1, Math.round(frames))));
    this.#isInCore = rings.every((ring) => ring !== null);
    this.#allPasses = lengths.map((frames, index) => {
      return { ring: rings[index] ?? new Float32Array(Math.max(1, Math.round(frames))), at: 0 };
    });
  }

  /**
   * `returning` is the feedback of the all-passes, which is reached at the end of the stretch: the more, the longer the
   * blur.
   */
  process(sound: CoreFloats, frames: number, returning: number): void {
    const before = this.#returning < 0 ? returning : this.#returning;
    const step = (returning - before) / frames;
    this.#returning = returning;
    if (core && this.#isInCore) this.#processInCore(core, sound, frames, before, step);
    else {
      for (let frame = 0; frame < frames; frame++) sound[frame]! += UNHEARD;
      for (const allPass of this.#allPasses) passAll(allPass, sound, frames, before, step);
    }
  }

  clear(): void {
    for (const { ring } of this.#allPasses) ring.fill(0);
  }

  release(): void {
    for (const { ring } of this.#allPasses) returnCoreFloats(ring);
  }

  #processInCore(loops: NonNullable<typeof core>, sound: CoreFloats, frames: number, before: number, step: number) {
    const allPasses = this.#allPasses;
    for (let index = 0; index < allPasses.length; index++) {
      const { ring, at } = allPasses[index]!;
      stages[3 * index] = ring.byteOffset;
      stages[3 * index + 1] = ring.length;
      stages[3 * index + 2] = at;
    }
    loops.diffuse(stages.byteOffset, allPasses.length, sound.byteOffset, frames, before, step, UNHEARD);
    for (let index = 0; index < allPasses.length; index++) allPasses[index]!.at = stages[3 * index + 2]!;
  }
}

function passAll(allPass: AllPass, sound: Float32Array, frames: number, before: number, step: number) {
  const { ring } = allPass;
  let back = before;
  let at = allPass.at;
  for (let frame = 0; frame < frames; frame++) {
    back += step;
    const held = ring[at]!;
    const next = sound[frame]! - back * held;
    ring[at] = next;
    sound[frame] = held + back * next;
    if (++at === ring.length) at = 0;
  }
  allPass.at = at;
}
