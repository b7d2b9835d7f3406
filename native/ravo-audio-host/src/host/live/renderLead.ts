/** After a dropout, the engine renders this many times further ahead: a longer delay is better than gaps. */
const GROWTH = 1.5;
const MAX_SECONDS = 0.17;

/** The song has to play for so long without a dropout before less is tried again; after each relapse, for twice as long. */
const CALM_SECONDS = 120;

/** How far ahead the engine renders: the frames that are to be in the ring when the sound card asks. */
export class RenderLead {
  readonly #leastFrames: number;
  readonly #sampleRate: number;
  #frames: number;
  #calmSeconds = CALM_SECONDS;
  #hasGoneBack = false;
  /** After a dropout the ring is empty, which says nothing of how much is used later. */
  #isFilling = false;
  /** Since the last dropout, while the song played. */
  #playedFrames = 0;
  #mostUsedFrames = 0;

  constructor(leastFrames: number, sampleRate: number) {
    this.#leastFrames = leastFrames;
    this.#frames = leastFrames;
    this.#sampleRate = sampleRate;
  }

  get frames(): number {
    return this.#frames;
  }

  /** To be called for what is rendered of a song that plays, with what was missing in the ring before. */
  notePlay(frames: number, missingFrames: number): void {
    this.#playedFrames += frames;
    if (!this.#isFilling) this.#mostUsedFrames = Math.max(this.#mostUsedFrames, missingFrames);
    if (missingFrames <= frames) this.#isFilling = false;
  }

  /** `usedFrames` is how far ahead it was: perhaps more than this one asks for. */
  growAfterDropout(usedFrames: number): void {
    const most = Math.max(usedFrames, MAX_SECONDS * this.#sampleRate);
    this.#frames = Math.min(Math.round(usedFrames * GROWTH), most);
    if (this.#hasGoneBack) this.#calmSeconds *= 2;
    this.#hasGoneBack = false;
    this.#isFilling = true;
    this.#startAnew();
  }

  /** True when less would have done for long. */
  get isTooLong(): boolean {
    return this.#frames > this.#leastFrames && this.#playedFrames >= this.#calmSeconds * this.#sampleRate;
  }

  /** Keeps as much in reserve as a dropout would have led to. */
  goBack(): void {
    const enough = Math.max(this.#leastFrames, Math.ceil(this.#mostUsedFrames * GROWTH));
    this.#hasGoneBack ||= enough < this.#frames;
    this.#frames = Math.min(this.#frames, enough);
    this.#startAnew();
  }

  /** What has been played so far doesn't say that less would do. */
  #startAnew() {
    this.#playedFrames = 0;
    this.#mostUsedFrames = 0;
  }
}
