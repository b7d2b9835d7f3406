import { sleep } from "@corvane/page/time";
import type { TransportCommandResult } from "./transportCommand.ts";

/** While the song plays, each tempo needs a new plan, and a tempo is often dragged. */
const WINDOW_MS = 100;

interface Pending {
  tempo: number;
  readonly answer: PromiseWithResolvers<TransportCommandResult>;
}

/** Of the tempos that come together, only the last is applied; all who sent one get its answer. */
export class TempoChanges {
  readonly #apply: (takeLatest: () => number) => Promise<TransportCommandResult>;
  readonly #isPlaying: () => boolean;
  #pending: Pending | null = null;
  #isDraining = false;
  #appliedAt = Number.NEGATIVE_INFINITY;

  /** What applies them takes the latest when its turn has come. */
  constructor(apply: (takeLatest: () => number) => Promise<TransportCommandResult>, isPlaying: () => boolean) {
    this.#apply = apply;
    this.#isPlaying = isPlaying;
  }

  request(tempo: number): Promise<TransportCommandResult> {
    this.#pending ??= { tempo, answer: Promise.withResolvers() };
    this.#pending.tempo = tempo;
    const { promise } = this.#pending.answer;
    if (!this.#isDraining) void this.#drain();
    return promise;
  }

  async #drain(): Promise<void> {
    this.#isDraining = true;
    while (this.#pending) {
      const wait = this.#isPlaying() ? this.#appliedAt + WINDOW_MS - performance.now() : 0;
      if (wait > 0) await sleep(wait);
      const request = this.#pending;
      const result = this.#apply(() => this.#take(request));
      request.answer.resolve(result);
      await Promise.allSettled([result]);
      this.#take(request);
    }
    this.#isDraining = false;
  }

  #take(request: Pending): number {
    if (this.#pending === request) {
      this.#pending = null;
      this.#appliedAt = performance.now();
    }
    return request.tempo;
  }
}
