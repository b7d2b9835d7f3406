import { removeUnfinished } from "../../files/putFile.ts";

/** The files that jobs write. One that is given up, or whose thread ends, leaves nothing half-written behind. */
export class OutputFiles {
  readonly #running = new Set<Promise<unknown>>();

  async write<Result>(path: string, job: () => Promise<Result>): Promise<Result> {
    const running = job().catch(async (error) => {
      await removeUnfinished(path);
      throw error;
    });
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
}
