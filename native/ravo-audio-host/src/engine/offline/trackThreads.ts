import { MessageChannel, type MessagePort, Worker } from "node:worker_threads";
import type { MeasuredRange } from "../../measure/meter.ts";
import type { MixTrackReading } from "../../measure/mixTrackMeter.ts";
import { threadFile } from "../../threadFile.ts";
import { WORK_MEMORY } from "../../workMemory.ts";
import type { Track } from "../track/track.ts";
import { narrowTracks } from "./narrowTracks.ts";
import type { OfflineJob } from "./offlineRun.ts";
import { ChunkFeed, newTrackChunk } from "./trackChunk.ts";
import type { TrackAnswer, TrackOrder, TrackWork } from "./trackWorker.ts";

/** How many places each thread has for its chunks: one is being mixed while it fills the others. */
const PLACES = 3;

/** Threads kept for the next job: stems and analyses come in rows, and a new thread needs half a second to warm up. */
const idle = new Set<Worker>();

export function countIdleThreads(): number {
  return idle.size;
}

/** Threads that each render some of a job's tracks. */
export class TrackThreads {
  readonly #threads: readonly TrackThread[];

  /** From now on the tracks play what the threads render. With a range, they are measured too. */
  constructor(job: OfflineJob, groups: readonly (readonly Track[])[], range?: MeasuredRange) {
    this.#threads = groups.map((tracks) => new TrackThread(job, tracks, range));
  }

  /** To be called for every `CHUNK_BLOCKS` blocks. */
  async next(): Promise<void> {
    await Promise.all(this.#threads.map((thread) => thread.next()));
  }

  /** What was measured of each track, by the engine's numbers. */
  async read(): Promise<(readonly [trackId: number, MixTrackReading])[]> {
    return (await Promise.all(this.#threads.map((thread) => thread.read()))).flat();
  }

  stop(): void {
    // After a failure of one thread, none is kept: the others may be about to fail too.
    const hasFailed = this.#threads.some((thread) => thread.hasFailed);
    for (const thread of this.#threads) thread.stop(hasFailed);
  }
}

class TrackThread {
  readonly #worker: Worker;
  readonly #port: MessagePort;
  readonly #tracks: readonly Track[];
  readonly #places: TrackWork["places"];
  readonly #feeds: readonly ChunkFeed[];
  readonly #answers: TrackAnswer[] = [];
  /** The place whose chunks are being played. */
  #played: number | null = null;
  #news = Promise.withResolvers<void>();
  #failure: Error | null = null;

  constructor(job: OfflineJob, tracks: readonly Track[], range: MeasuredRange | undefined) {
    this.#tracks = tracks;
    this.#places = Array.from({ length: PLACES }, () => tracks.map(newTrackChunk));
    this.#feeds = tracks.map((track) => {
      const feed = new ChunkFeed();
      track.feed = feed;
      return feed;
    });
    this.#worker = takeWorker();
    this.#worker.on("error", this.#fail).on("exit", this.#fail);
    const { port1, port2 } = new MessageChannel();
    this.#port = port1;
    this.#port.on("message", (answer: TrackAnswer) => {
      this.#answers.push(answer);
      this.#news.resolve();
    });
    const ids = new Set(tracks.map(({ id }) => id));
    const work: TrackWork = {
      job: { ...job, plan: job.plan && narrowTracks(job.plan, (id) => ids.has(id)) },
      places: this.#places,
      range,
      port: port2,
    };
    this.#worker.postMessage(work, [port2]);
    for (let place = 0; place < PLACES; place++) this.#order(place);
  }

  get hasFailed(): boolean {
    return this.#failure !== null;
  }

  async next(): Promise<void> {
    if (this.#played !== null) this.#order(this.#played);
    const answer = await this.#answer();
    if (!("place" in answer)) return;
    const { place, sounding } = answer;
    this.#played = place;
    for (const [index, feed] of this.#feeds.entries()) feed.next(this.#places[place][index], sounding[index]);
  }

  async read(): Promise<(readonly [number, MixTrackReading])[]> {
    this.#order("read");
    for (;;) {
      // Before this answer, the thread may have filled places that nobody needs any more.
      const answer = await this.#answer();
      if ("readings" in answer) return answer.readings.map((reading, index) => [this.#tracks[index].id, reading]);
    }
  }

  /** Keeps the thread for another job, unless it can't be relied on. */
  stop(isUnreliable: boolean): void {
    this.#port.close();
    this.#worker.off("error", this.#fail).off("exit", this.#fail);
    if (isUnreliable) void this.#worker.terminate();
    else giveBack(this.#worker);
  }

  #order(order: TrackOrder) {
    this.#port.postMessage(order);
  }

  async #answer(): Promise<TrackAnswer> {
    while (this.#answers.length === 0) {
      if (this.#failure) throw this.#failure;
      await this.#news.promise;
      this.#news = Promise.withResolvers();
    }
    return this.#answers.shift()!;
  }

  readonly #fail = (reason: unknown) => {
    this.#failure ??= reason instanceof Error ? reason : new Error("A thread that renders tracks has ended too early.");
    this.#news.resolve();
  };
}

function takeWorker(): Worker {
  const [kept] = idle;
  if (!kept) {
    const file = threadFile(new URL("./trackWorker.ts", import.meta.url));
    // Without a listener, an error of this thread at a later time would end the main one as well.
    return new Worker(file, { resourceLimits: WORK_MEMORY }).on("error", () => {});
  }
  idle.delete(kept);
  kept.off("exit", forget);
  kept.ref();
  return kept;
}

function giveBack(worker: Worker) {
  idle.add(worker);
  worker.on("exit", forget);
  // An idle thread must not keep the program running.
  worker.unref();
}

function forget(this: Worker) {
  idle.delete(this);
}
