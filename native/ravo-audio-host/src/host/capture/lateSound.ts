/** A card's library that has to give sound before any has come in gives so many frames of silence instead. */
const SILENT_BLOCK_FRAMES = 128;

/** Longer silence is the music's own, and so is any into which the sound has faded: a gap breaks it off. */
const MAX_GAP_FRAMES = 4096;
const MIN_BROKEN_LEVEL = 1e-3;

/**
 * Sound that is late comes after the silence that stands in its place, as long as the library has room for it. What comes
 * later still is lost, and its silence keeps the place of it.
 */
const MAX_LATE_FRAMES = 384;

/** Takes out the silence that a card's library puts between sounds while it waits for them, and counts what was lost. */
export class LateSound {
  /** Frames that silence stands for. */
  lostFrames = 0;
  #lateFrames = 0;
  /** Silence up to now. What comes before the take counts as such. */
  #silentFrames = MAX_GAP_FRAMES + 1;
  /** Those of them that haven't been given away: they may turn out to be a gap. */
  #heldFrames = 0;
  /** Of the last frame that wasn't silent. */
  #level = 0;

  /** With `isBroken`, sound has been lost already, and nothing that is late is still to come. */
  join(sound: readonly Float32Array[], isBroken = false): Float32Array[] {
    const [left, right = left] = sound;
    const joined = sound.map(() => new Float32Array(this.#heldFrames + left.length));
    let length = 0;
    for (let frame = 0; frame < left.length; frame++) {
      if (left[frame] === 0 && right[frame] === 0) {
        this.#silentFrames++;
        this.#heldFrames++;
        continue;
      }
      if (this.#silentFrames > 0) length += this.#endSilence(isBroken);
      for (let channel = 0; channel < sound.length; channel++) joined[channel][length] = sound[channel][frame];
      length++;
      this.#level = Math.max(Math.abs(left[frame]), Math.abs(right[frame]));
    }
    if (this.#silentFrames > MAX_GAP_FRAMES) length += this.takeSilence();
    return joined.map((channel) => channel.subarray(0, length));
  }

  /** The silence that was held back. */
  takeSilence(): number {
    const frames = this.#heldFrames;
    this.#heldFrames = 0;
    this.#silentFrames = MAX_GAP_FRAMES + 1;
    return frames;
  }

  /** How much of it belongs to the music. */
  #endSilence(isBroken: boolean): number {
    const frames = this.#silentFrames;
    const held = this.takeSilence();
    this.#silentFrames = 0;
    const isGap = frames <= MAX_GAP_FRAMES && frames % SILENT_BLOCK_FRAMES === 0 && this.#level >= MIN_BROKEN_LEVEL;
    if (!isGap) return held;
    if (isBroken || this.#lateFrames + frames > MAX_LATE_FRAMES) {
      this.lostFrames += frames;
      return held;
    }
    this.#lateFrames += frames;
    return 0;
  }
}
