/**
 * When a sound card's library has to give sound before any has come in, it gives silence in blocks of so many frames.
 */
const SILENT_BLOCK_FRAMES = 128;

/**
 * The longest gap, and the lowest level at which one can break the sound off. All other silence is part of the music.
 */
const MAX_GAP_FRAMES = 4096;
const MIN_BROKEN_LEVEL = 1e-3;

/** From one frame to the next: a wave passes through nothing twice in each turn, and can break off there too. */
const LEVEL_FADE = 0.9;

/**
 * Late sound follows after the silence that was given in its place, as long as the library has room to keep it.
 * Whatever is later than this is lost, and the silence stays in its place.
 */
const MAX_LATE_FRAMES = 384;

/**
 * A microphone and a loudspeaker that are two devices have a clock each. Where the microphone's is slower, by up to so much
 * of the time, its sound is later and later, but all of it comes.
 */
const MAX_CLOCK_DRIFT = 1 / 4000;

/**
 * Takes out the silence that a sound card's library inserts while it waits for sound, and counts the frames that were
 * lost.
 */
export class LateSound {
  /** How many frames were lost, with silence in their place. */
  lostFrames = 0;
  #lateFrames = 0;
  /** How late the sound may have become by now through its clock. */
  #driftFrames = 0;
  #lackingFrames = 0;
  #renewals = 0;
  /** The length of the present silence. What comes before the take counts as silence. */
  #silentFrames = MAX_GAP_FRAMES + 1;
  /** How many of these frames are held back, since they may turn out to be a gap. */
  #heldFrames = 0;
  /** The level of the last frames that weren't silent. */
  #level = 0;

  /**
   * Returns the sound without its gaps. Once more frames are lacking, no late sound follows but what a slower clock delays
   * from then on. A new stream of the same sound has all its room.
   */
  join(sound: readonly Float32Array[], lackingFrames = 0, renewals = 0): Float32Array[] {
    if (lackingFrames > this.#lackingFrames) {
      this.#lackingFrames = lackingFrames;
      this.#lateFrames = MAX_LATE_FRAMES;
      this.#driftFrames = 0;
    }
    if (renewals > this.#renewals) {
      this.#renewals = renewals;
      this.#lateFrames = 0;
      this.#driftFrames = 0;
    }
    const [left, right = left] = sound;
    const joined = sound.map(() => new Float32Array(this.#heldFrames + left.length));
    this.#driftFrames += MAX_CLOCK_DRIFT * left.length;
    let length = 0;
    for (let frame = 0; frame < left.length; frame++) {
      if (left[frame] === 0 && right[frame] === 0) {
        this.#silentFrames++;
        this.#heldFrames++;
        continue;
      }
      if (this.#silentFrames > 0) length += this.#endSilence();
      for (let channel = 0; channel < sound.length; channel++) joined[channel][length] = sound[channel][frame];
      length++;
      this.#level = Math.max(Math.abs(left[frame]), Math.abs(right[frame]), LEVEL_FADE * this.#level);
    }
    if (this.#silentFrames > MAX_GAP_FRAMES) length += this.takeSilence();
    return joined.map((channel) => channel.subarray(0, length));
  }

  /** Ends the wait for late sound, and returns how many frames of silence were held back. */
  takeSilence(): number {
    const frames = this.#heldFrames;
    this.#heldFrames = 0;
    this.#silentFrames = MAX_GAP_FRAMES + 1;
    return frames;
  }

  /** Ends a silence, and returns how many frames of it stay in the recording. */
  #endSilence(): number {
    const frames = this.#silentFrames;
    const held = this.takeSilence();
    this.#silentFrames = 0;
    const isGap = frames <= MAX_GAP_FRAMES && frames % SILENT_BLOCK_FRAMES === 0 && this.#level >= MIN_BROKEN_LEVEL;
    if (!isGap) return held;
    if (frames > MAX_LATE_FRAMES || this.#lateFrames + frames > MAX_LATE_FRAMES + this.#driftFrames) {
      this.lostFrames += frames;
      return held;
    }
    this.#lateFrames += frames;
    return 0;
  }
}
