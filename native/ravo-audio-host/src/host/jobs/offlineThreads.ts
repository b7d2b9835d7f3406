import { WORK_MEMORY } from "../../workMemory.ts";
import { Thread } from "../threads/thread.ts";
import type { OfflineTasks } from "./offlineThread.ts";

/** Who exports stems or looks at one track after the other comes back sooner. */
const MAX_IDLE_MS = 60_000;

/** Renders and measures, each job in a thread of its own while the music goes on. */
export class OfflineThreads {
  readonly #all = new Set<Thread<OfflineTasks>>();
  /** Those that wait for another job, and what will end them. */
  readonly #idle = new Map<Thread<OfflineTasks>, NodeJS.Timeout>();

  readonly ask: Thread<OfflineTasks>["ask"] = async (task, input, signal) => {
    const thread = this.#take();
    try {
      return await thread.ask(task, input, signal);
    } finally {
      this.#keep(thread);
    }
  };

  async stop(): Promise<void> {
    for (const timer of this.#idle.values()) clearTimeout(timer);
    await Promise.all([...this.#all].map((thread) => thread.stop()));
  }

  #take(): Thread<OfflineTasks> {
    for (const [thread, timer] of this.#idle) {
      clearTimeout(timer);
      this.#idle.delete(thread);
      if (!thread.hasEnded) return thread;
      this.#all.delete(thread);
    }
    const thread = new Thread<OfflineTasks>(new URL("./offlineThread.ts", import.meta.url), {
      resourceLimits: WORK_MEMORY,
    });
    this.#all.add(thread);
    return thread;
  }

  #keep(thread: Thread<OfflineTasks>) {
    const end = () => {
      this.#idle.delete(thread);
      this.#all.delete(thread);
      void thread.stop();
    };
    this.#idle.set(thread, setTimeout(end, MAX_IDLE_MS).unref());
  }
}
