import { removeUnfinished } from "../../files/putFile.ts";

/** Those who write the same file at this moment. */
interface Writers {
  count: number;
  hasFailed: boolean;
}

/** The files that jobs write. One that is given up, or whose thread ends, leaves nothing half-written behind. */
export class OutputFiles {
  readonly #running = new Set<Promise<unknown>>();
  readonly #writers = new Map<string, Writers>();
  readonly #clearing = new Map<string, Promise<void>>();

  async write<Result>(path: string, job: () => Promise<Result>): Promise<Result> {
    const running = this.#runAndClear(path, job);
    this.#running.add(running);
    try {
      return await running;
    } finally {
      this.#running.delete(running);
    }
  }

  /** To be called once no thread is at work any more. */
  async settle(): Promise<void> {
    await Promise.allSettled(this.#running);
  }

  /** Nobody can tell whose a half-written file is: they are cleared away once no job is writing any more. */
  async #runAndClear<Result>(path: string, job: () => Promise<Result>): Promise<Result> {
    await this.#clearing.get(path);
    const writers = this.#writers.get(path) ?? { count: 0, hasFailed: false };
    this.#writers.set(path, writers);
    writers.count++;
    try {
      return await job();
    } catch (error) {
      writers.hasFailed = true;
      throw error;
    } finally {
      writers.count--;
      if (writers.count === 0) {
        this.#writers.delete(path);
        if (writers.hasFailed) await this.#clear(path);
      }
    }
  }

  async #clear(path: string): Promise<void> {
    const clearing = removeUnfinished(path).finally(() => this.#clearing.delete(path));
    this.#clearing.set(path, clearing);
    await clearing;
  }
}
