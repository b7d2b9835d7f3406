import { parentPort, workerData } from "node:worker_threads";
import { type OfflineJob, OfflineRun } from "./offlineRun.ts";
import { CHUNK_BLOCKS, putBlock, type TrackChunk } from "./trackChunk.ts";

/** Some of a job's tracks, to be rendered in a thread of their own. */
export interface TrackWork {
  readonly job: OfflineJob;
  /** Each place has a chunk for every track, to be filled again and again. */
  readonly places: readonly (readonly TrackChunk[])[];
}

/** A place that has been filled, and which of its tracks still sound at its end. */
export interface FilledPlace {
  readonly place: number;
  readonly sounding: readonly boolean[];
}

const { job, places }: TrackWork = workerData;
const trackIds = places[0].map(({ trackId }) => trackId);
const run = new OfflineRun(job, { plays: (id) => trackIds.includes(id), mixes: false });
const tracks = trackIds.map((id) => run.engine.tracks.get(id));

// Each message names the place to be filled next.
parentPort?.on("message", (place: number) => {
  for (let block = 0, from = 0; block < CHUNK_BLOCKS; block++) {
    const frames = run.renderBlock();
    for (const [index, chunk] of places[place].entries()) putBlock(chunk, tracks[index], from, frames);
    from += frames;
  }
  parentPort?.postMessage({ place, sounding: tracks.map((track) => track.isSounding) } satisfies FilledPlace);
});
