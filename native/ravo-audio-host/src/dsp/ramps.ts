/** Curves are made of straight pieces of this many frames. */
const PIECE_FRAMES = 8;

/**
 * Values that glide to their goals in smooth curves and arrive together. A glide begins with the speed that the value
 * has already, and ends slowly, since every corner would click.
 */
export class Ramps {
  readonly now: Float64Array;
  /** By how much each value changes with every frame. */
  readonly step: Float64Array;
  readonly #goals: Float64Array;
  readonly #origins: Float64Array;
  /** How far the speed at the start would carry each value by the end. */
  readonly #drives: Float64Array;
  #frames = 0;
  #framesGone = 0;
  #pieceFrames = 0;

  constructor(count: number) {
    this.now = new Float64Array(count);
    this.step = new Float64Array(count);
    this.#goals = new Float64Array(count);
    this.#origins = new Float64Array(count);
    this.#drives = new Float64Array(count);
  }

  get isMoving(): boolean {
    return this.#framesGone < this.#frames;
  }

  /** Sets the goal of one value; `start` begins the glide of all. */
  aim(index: number, goal: number): void {
    this.#goals[index] = goal;
  }

  start(frames: number): void {
    this.#frames = Math.max(0, Math.round(frames));
    this.#framesGone = 0;
    this.#pieceFrames = 0;
    if (this.#frames === 0) {
      this.#arrive();
      return;
    }
    for (let index = 0; index < this.now.length; index++) {
      const way = this.#goals[index]! - this.now[index]!;
      const drive = this.step[index]! * this.#frames;
      this.#origins[index] = this.now[index]!;
      // More than this would carry it past the goal.
      this.#drives[index] = way > 0 ? Math.min(Math.max(drive, 0), 3 * way) : Math.max(Math.min(drive, 0), 3 * way);
    }
    this.#enterPiece();
  }

  corner(from: number, to: number): number {
    return this.isMoving ? Math.min(to, from + this.#pieceFrames) : to;
  }

  advance(frames: number): void {
    if (!this.isMoving) return;
    this.#framesGone += frames;
    this.#pieceFrames -= frames;
    if (this.#framesGone >= this.#frames) {
      this.#arrive();
      return;
    }
    for (let index = 0; index < this.now.length; index++) this.now[index]! += this.step[index]! * frames;
    if (this.#pieceFrames === 0) this.#enterPiece();
  }

  #enterPiece() {
    this.#pieceFrames = Math.min(PIECE_FRAMES, this.#frames - this.#framesGone);
    const t = (this.#framesGone + this.#pieceFrames) / this.#frames;
    const driven = t * (1 - t) ** 2;
    const gone = t ** 2 * (3 - 2 * t);
    for (let index = 0; index < this.now.length; index++) {
      const origin = this.#origins[index]!;
      const next = origin + this.#drives[index]! * driven + (this.#goals[index]! - origin) * gone;
      this.step[index] = (next - this.now[index]!) / this.#pieceFrames;
    }
  }

  #arrive() {
    this.now.set(this.#goals);
    this.step.fill(0);
  }
}
