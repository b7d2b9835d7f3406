import { borrowCoreFloats, returnCoreFloats } from "../../dsp/core.ts";
import { powerOfTwoFrom } from "../../dsp/powerOfTwo.ts";

const FADE_FRAMES = 512;

/** The latest sound of both channels, in a ring that is as long as the longest delay so far has needed. */
export class SoundRing {
  left = newChannel(FADE_FRAMES);
  right = newChannel(FADE_FRAMES);
  mask = FADE_FRAMES - 1;
  /** Where the next frame is written. */
  position = 0;

  /** Makes the ring long enough to keep so many frames. */
  reserve(frames: number): void {
    if (frames <= this.mask) return;
    const size = powerOfTwoFrom(frames + 1);
    this.left = this.#moveTo(newChannel(size), this.left);
    this.right = this.#moveTo(newChannel(size), this.right);
    this.position = this.mask + 1;
    this.mask = size - 1;
  }

  clear(): void {
    this.left.fill(0);
    this.right.fill(0);
  }

  release(): void {
    returnCoreFloats(this.left);
    returnCoreFloats(this.right);
  }

  /**
   * Copies the frames into a longer ring, the oldest first. These fade in: the sound before them is lost, and a sudden
   * start would click.
   */
  #moveTo(longer: Float32Array, ring: Float32Array): Float32Array {
    const oldest = this.position & this.mask;
    longer.set(ring.subarray(oldest));
    longer.set(ring.subarray(0, oldest), ring.length - oldest);
    for (let frame = 0; frame < FADE_FRAMES; frame++) {
      longer[frame]! *= (1 - Math.cos((Math.PI * frame) / FADE_FRAMES)) / 2;
    }
    returnCoreFloats(ring);
    return longer;
  }
}

function newChannel(frames: number): Float32Array {
  return borrowCoreFloats(frames) ?? new Float32Array(frames);
}
