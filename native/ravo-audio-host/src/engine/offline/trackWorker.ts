import { type MessagePort, parentPort } from "node:worker_threads";
import type { MeasuredRange } from "../../measure/meter.ts";
import { createMixTrackMeter, type MixTrackReading } from "../../measure/mixTrackMeter.ts";
import { type OfflineJob, OfflineRun } from "./offlineRun.ts";
import { CHUNK_BLOCKS, putBlock, type TrackChunk } from "./trackChunk.ts";

/** Some of a job's tracks, to be rendered in this thread. */
export interface TrackWork {
  readonly job: OfflineJob;
  /** Each place has a chunk for every track, to be filled again and again. */
  readonly places: readonly (readonly TrackChunk[])[];
  /** When it is given, the tracks are measured too. */
  readonly range?: MeasuredRange;
  /** Closed once the work is over. */
  readonly port: MessagePort;
}

/** The number of the place to be filled next, or the wish to know what was measured. */
export type TrackOrder = number | "read";

/** A place that has been filled, and which of its tracks still sound at its end; or what was measured of each. */
export type TrackAnswer =
  { readonly place: number; readonly sounding: readonly boolean[] } | { readonly readings: readonly MixTrackReading[] };

// The thread stays when its work is done: the next one finds its code compiled for speed.
parentPort?.on("message", ({ job, places, range, port }: TrackWork) => {
  const trackIds = places[0].map(({ trackId }) => trackId);
  const run = new OfflineRun(job, { plays: (id) => trackIds.includes(id), mixes: false });
  const tracks = trackIds.map((id) => run.engine.tracks.get(id));
  const meters = range ? tracks.map(() => createMixTrackMeter(job.config.sampleRate, range)) : [];
  for (const [index, meter] of meters.entries()) tracks[index].taps = { postFader: meter };
  const answer = (answer: TrackAnswer) => port.postMessage(answer);

  port.on("message", (order: TrackOrder) => {
    if (order === "read") return answer({ readings: meters.map((meter) => meter.read()) });
    run.order(CHUNK_BLOCKS);
    for (let block = 0, from = 0; block < CHUNK_BLOCKS; block++) {
      const frames = run.renderBlock();
      for (const [index, chunk] of places[order].entries()) putBlock(chunk, tracks[index], from, frames);
      from += frames;
    }
    answer({ place: order, sounding: tracks.map((track) => track.isSounding) });
  });
  port.on("close", () => run.engine.release());
});
