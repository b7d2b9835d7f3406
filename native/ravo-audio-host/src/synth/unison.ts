/** Unison voices stand in pairs around the note. If their number is odd, one more stands in the middle. */
export const MAX_PAIRS = 4;
export const MAX_VOICES = 1 + 2 * MAX_PAIRS;

/**
 * Pitch, level and stereo width of up to eight unison voices. Voice 0 stands in the middle, voices 1 and 2 are the
 * first pair, 3 and 4 the second, and so on.
 */
export class Unison {
  voices = 1;
  /** How far the outermost pair is detuned from the note. The others stand at even distances between them. */
  detuneCents = 0;
  /** How wide the voices spread in stereo, from 0 to 1. */
  spread = 0;

  /** The frequency of each voice relative to the note. */
  readonly ratios = new Float64Array(MAX_VOICES).fill(1);
  /** The level of the middle voice and of each pair in the mid signal. */
  readonly levels = new Float64Array(1 + MAX_PAIRS);
  /** Their level in the side signal. */
  readonly widths = new Float64Array(1 + MAX_PAIRS);

  #voices = 0;
  #detuneCents = 0;
  #spread = 0;

  /** Applies the settings. False when they haven't changed since the last time. */
  arrange(): boolean {
    if (this.voices === this.#voices && this.detuneCents === this.#detuneCents && this.spread === this.#spread) {
      return false;
    }
    this.#voices = this.voices;
    this.#detuneCents = this.detuneCents;
    this.#spread = this.spread;
    let power = 0;
    for (let pair = 0; pair <= MAX_PAIRS; pair++) {
      const place = placeOf(pair, this.voices);
      this.levels[pair] = levelOf(pair, this.voices);
      this.widths[pair] = this.levels[pair] * place * this.spread;
      power += (pair === 0 ? 1 : 2) * (this.levels[pair] ** 2 + this.widths[pair] ** 2);
      if (pair === 0) continue;
      this.ratios[2 * pair - 1] = 2 ** ((place * this.detuneCents) / 1200);
      this.ratios[2 * pair] = 1 / this.ratios[2 * pair - 1];
    }
    // Scaled so that neither the number of voices nor their spread changes the loudness.
    for (let pair = 0; pair <= MAX_PAIRS; pair++) {
      this.levels[pair] /= Math.sqrt(power);
      this.widths[pair] /= Math.sqrt(power);
    }
    return true;
  }
}

/** The level of a pair. While the number of voices glides, it blends the two whole numbers next to it. */
function levelOf(pair: number, voices: number): number {
  const fewer = Math.floor(voices);
  const more = voices - fewer;
  return isHeard(pair, fewer) * (1 - more) + isHeard(pair, fewer + 1) * more;
}

function isHeard(pair: number, voices: number): number {
  return Number(pair === 0 ? voices % 2 === 1 : 2 * pair <= voices);
}

/** How far out a pair stands, from 0 for the middle voice to 1 for the outermost pair. */
function placeOf(pair: number, voices: number): number {
  if (pair === 0) return 0;
  return voices < 2 ? 1 : Math.max(0, 1 - (2 * (pair - 1)) / (voices - 1));
}
