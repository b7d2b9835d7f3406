import { borrowCoreFloats, returnCoreFloats } from "../../dsp/core.ts";
import { powerOfTwoFrom } from "../../dsp/powerOfTwo.ts";

const FADE_FRAMES = 512;

/** The last moments of both channels, as many as the longest delay so far has needed. */
export class SoundRing {
  left = newChannel(FADE_FRAMES);
  right = newChannel(FADE_FRAMES);
  mask = FADE_FRAMES - 1;
  /** Where the next frame goes. */
  position = 0;

  /** From now on so many frames are kept. */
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

  /** From the oldest frame to the newest; what was forgotten before them must not make the oldest begin with a click. */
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
