import { Worker } from "node:worker_threads";
import type { Track } from "../track/track.ts";
import type { OfflineJob } from "./offlineRun.ts";
import { ChunkFeed, newTrackChunk } from "./trackChunk.ts";
import type { FilledPlace, TrackWork } from "./trackWorker.ts";

/** So far may a thread be ahead, in chunks. One is being played meanwhile. */
const PLACES = 3;

/** Threads that render a job's tracks, each some of them. */
export class TrackThreads {
  readonly #threads: readonly TrackThread[];

  /** The tracks play from then on what the threads make. */
  constructor(job: OfflineJob, groups: readonly (readonly Track[])[]) {
    this.#threads = groups.map((tracks) => new TrackThread(job, tracks));
  }

  /** To be called for every `CHUNK_BLOCKS` blocks. */
  async next(): Promise<void> {
    await Promise.all(this.#threads.map((thread) => thread.next()));
  }

  async stop(): Promise<void> {
    await Promise.all(this.#threads.map((thread) => thread.stop()));
  }
}

class TrackThread {
  readonly #worker: Worker;
  readonly #places: TrackWork["places"];
  readonly #feeds: readonly ChunkFeed[];
  readonly #filled: FilledPlace[] = [];
  /** The place that is being played. */
  #played: number | null = null;
  #news = Promise.withResolvers<void>();
  #failure: Error | null = null;

  constructor(job: OfflineJob, tracks: readonly Track[]) {
    this.#places = Array.from({ length: PLACES }, () => tracks.map(newTrackChunk));
    this.#feeds = tracks.map((track) => {
      const feed = new ChunkFeed();
      track.feed = feed;
      return feed;
    });
    const workerData: TrackWork = { job, places: this.#places };
    this.#worker = new Worker(new URL("./trackWorker.ts", import.meta.url), { workerData });
    this.#worker.on("message", (filled: FilledPlace) => {
      this.#filled.push(filled);
      this.#news.resolve();
    });
    this.#worker.on("error", (error) => this.#fail(error instanceof Error ? error : new Error(String(error))));
    this.#worker.on("exit", () => this.#fail(new Error("A thread that renders tracks has ended too early.")));
    for (let place = 0; place < PLACES; place++) this.#worker.postMessage(place);
  }

  async next(): Promise<void> {
    if (this.#played !== null) this.#worker.postMessage(this.#played);
    while (this.#filled.length === 0) {
      if (this.#failure) throw this.#failure;
      await this.#news.promise;
      this.#news = Promise.withResolvers();
    }
    const { place, sounding } = this.#filled.shift()!;
    this.#played = place;
    for (const [index, feed] of this.#feeds.entries()) feed.next(this.#places[place][index], sounding[index]);
  }

  async stop(): Promise<void> {
    await this.#worker.terminate();
  }

  #fail(error: Error) {
    this.#failure ??= error;
    this.#news.resolve();
  }
}
