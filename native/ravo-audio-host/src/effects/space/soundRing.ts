import { powerOfTwoFrom } from "../../dsp/powerOfTwo.ts";

const FIRST_SIZE = 4096;
const FADE_FRAMES = 512;

/**
 * The last moments of both channels. The memory for the longest delay is reserved from the start, but used, and so
 * really handed out by the system, only as far as a delay has needed it.
 */
export class SoundRing {
  readonly left: Float32Array;
  readonly right: Float32Array;
  mask = FIRST_SIZE - 1;
  /** Where the next frame goes. */
  position = 0;

  constructor(maxFrames: number) {
    const size = Math.max(FIRST_SIZE, powerOfTwoFrom(maxFrames));
    this.left = new Float32Array(size);
    this.right = new Float32Array(size);
  }

  /** From now on so many frames are kept. */
  reserve(frames: number): void {
    while (this.mask < frames && this.mask + 1 < this.left.length) {
      const size = this.mask + 1;
      unroll(this.left, size, this.position);
      unroll(this.right, size, this.position);
      this.position += size;
      this.mask = 2 * size - 1;
    }
  }

  clear(): void {
    this.left.fill(0, 0, this.mask + 1);
    this.right.fill(0, 0, this.mask + 1);
  }
}

/** Moves the newer frames, those before the position, behind the older ones, and lets the oldest begin without a click. */
function unroll(ring: Float32Array, size: number, position: number) {
  for (let frame = 0; frame < FADE_FRAMES; frame++) {
    ring[(position + frame) & (size - 1)]! *= (1 - Math.cos((Math.PI * frame) / FADE_FRAMES)) / 2;
  }
  ring.copyWithin(size, 0, position);
  ring.fill(0, 0, position);
}
