import { fade } from "./fade.ts";
import { Ramps } from "./ramps.ts";

/** A level that both channels get, and that changes without a click. */
export class Gain {
  readonly #ramp = new Ramps(1);

  constructor() {
    this.glideTo(1, 0);
  }

  get isMoving(): boolean {
    return this.#ramp.isMoving;
  }

  /** Without any frames, the level holds at once. */
  glideTo(level: number, frames: number): void {
    this.#ramp.aim(0, level);
    this.#ramp.start(frames);
  }

  process(left: Float32Array, right: Float32Array, from: number, to: number): void {
    const ramp = this.#ramp;
    if (!ramp.isMoving && ramp.now[0] === 1) return;
    for (let start = from; start < to; ) {
      const end = ramp.corner(start, to);
      const step = ramp.step[0]!;
      const level = ramp.now[0]!;
      fade(left, right, start, end, level, step, level, step);
      ramp.advance(end - start);
      start = end;
    }
  }
}
