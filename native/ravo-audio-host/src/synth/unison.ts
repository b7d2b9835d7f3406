/** One voice in the middle, if their number is odd, and pairs around it. */
export const MAX_PAIRS = 4;
export const MAX_VOICES = 1 + 2 * MAX_PAIRS;

/** How up to eight voices stand around a note. Voice 0 is the middle one; pair n is made of voices 2n - 1 and 2n. */
export class Unison {
  voices = 1;
  /** How far the outermost two are off the note. The others stand at even distances between them. */
  detuneCents = 0;
  /** From 0 to 1. */
  spread = 0;

  /** By how much each voice is higher or lower than the note. */
  readonly ratios = new Float64Array(MAX_VOICES).fill(1);
  /** How loud the middle voice and each pair are. */
  readonly levels = new Float64Array(1 + MAX_PAIRS);
  /** And how loud the difference that they make between left and right. */
  readonly widths = new Float64Array(1 + MAX_PAIRS);

  #voices = 0;
  #detuneCents = 0;
  #spread = 0;

  /** False when nothing has changed since the last time. */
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
    // However many and however wide, they are as loud as one.
    for (let pair = 0; pair <= MAX_PAIRS; pair++) {
      this.levels[pair] /= Math.sqrt(power);
      this.widths[pair] /= Math.sqrt(power);
    }
    return true;
  }
}

/** A number between two whole ones is a blend of both. */
function levelOf(pair: number, voices: number): number {
  const fewer = Math.floor(voices);
  const more = voices - fewer;
  return isHeard(pair, fewer) * (1 - more) + isHeard(pair, fewer + 1) * more;
}

function isHeard(pair: number, voices: number): number {
  return Number(pair === 0 ? voices % 2 === 1 : 2 * pair <= voices);
}

/** From 0 in the middle to 1 for the outermost pair. */
function placeOf(pair: number, voices: number): number {
  if (pair === 0) return 0;
  return voices < 2 ? 1 : Math.max(0, 1 - (2 * (pair - 1)) / (voices - 1));
}
