import { WORK_MEMORY } from "../../workMemory.ts";
import { Thread } from "../threads/thread.ts";
import type { FileTasks } from "./fileThread.ts";

/** Instruments come as hundreds of files; more threads than these would only wait for the disk. */
const THREADS = 2;

/** Reads, measures and converts sound files beside everything else. */
export class FileThreads {
  readonly #threads: Thread<FileTasks>[] = [];

  readonly ask: Thread<FileTasks>["ask"] = (task, input, signal) => this.#leastBusy().ask(task, input, signal);

  async stop(): Promise<void> {
    await Promise.all(this.#threads.map((thread) => thread.stop()));
  }

  #leastBusy(): Thread<FileTasks> {
    const alive = this.#threads.filter(({ hasEnded }) => !hasEnded);
    const idle = alive.find(({ taskCount }) => taskCount === 0);
    if (idle) return idle;
    if (alive.length < THREADS) {
      const thread = new Thread<FileTasks>(new URL("./fileThread.ts", import.meta.url), {
        resourceLimits: WORK_MEMORY,
      });
      this.#threads.push(thread);
      return thread;
    }
    return alive.reduce((one, other) => (other.taskCount < one.taskCount ? other : one));
  }
}
