import { availableParallelism } from "node:os";
import { resolveSidecarOfflineTailDurationSeconds, type SidecarOfflineTailPolicy } from "@corvane/agent/audioEngine";
import type { MeasuredRange } from "../../measure/meter.ts";
import { createMixTrackMeter, type MixTrackReading } from "../../measure/mixTrackMeter.ts";
import { BLOCK_FRAMES } from "../parts.ts";
import type { SoundSink, TrackTap } from "../track/track.ts";
import { MeasuredOutput } from "./measuredOutput.ts";
import { type OfflineJob, OfflineRun } from "./offlineRun.ts";
import { loudFrames, QuietEnd } from "./quietEnd.ts";
import { shareOut } from "./shareOut.ts";
import { CHUNK_BLOCKS } from "./trackChunk.ts";
import { countIdleThreads, TrackThreads } from "./trackThreads.ts";

export interface OfflineOptions {
  tailPolicy?: SidecarOfflineTailPolicy;
  /** 1 for mono, 2 for stereo. */
  channels?: 1 | 2;
  /** Receive the sound at points on its way, from the first frame to the last. */
  taps?: OfflineTaps;
  /** The range in which all tracks are measured after their faders. Without it, they aren't. */
  measuredRange?: MeasuredRange;
  signal?: AbortSignal;
  /**
   * How many threads render tracks besides this one. If it isn't given, there are as many as cores, if the job is worth
   * it.
   */
  threads?: number;
}

interface OfflineTaps {
  master?: SoundSink;
  /** Taps of the shared buses reverb, chorus and delay, by the ids of these. */
  buses?: readonly SoundSink[];
  /** By the engine's track id. */
  tracks?: ReadonlyMap<number, Partial<Record<TrackTap, SoundSink>>>;
}

export interface OfflineResult {
  frameCount: number;
  renderDurationSeconds: number;
  tailDurationSeconds: number;
  peakOutput: number;
  rmsOutput: number;
  tailActiveAtCutoff: boolean;
  tailWasCut: boolean;
  appliedCommands: number;
  droppedCommands: number;
  /** What was measured of each track, by the engine's track ids. */
  trackReadings: ReadonlyMap<number, MixTrackReading>;
}

/** How many blocks are rendered at a time. Other work in this thread waits for that long. */
const PIECE_BLOCKS = 32;
const PIECES_PER_CHUNK = CHUNK_BLOCKS / PIECE_BLOCKS;

/** If something would still be heard within so many frames after the end, the sound counts as cut off. */
const CUT_FRAMES = 4096;

// How much work makes threads worthwhile, in seconds of all tracks. New threads need half a second to get fast, in
// which a short song is rendered, and each needs enough work of its own. Idle threads of an earlier job only have to be
// told.
const WORTH_NEW_THREADS = 700;
const WORTH_A_NEW_THREAD = 130;
const WORTH_A_KEPT_THREAD = 10;

/**
 * Renders a job from the start of the timeline, faster than it sounds and to the sample as it would be heard.
 *
 * ```ts
 * const writer = await createSoundWriter(path, options);
 * const { tailWasCut } = await renderOffline(job, (channels) => writer.write(channels), { tailPolicy });
 * ```
 */
export async function renderOffline(
  job: OfflineJob,
  write: (channels: readonly Float32Array[]) => void | Promise<void>,
  { tailPolicy = {}, channels = 2, taps = {}, measuredRange, signal, threads }: OfflineOptions = {},
): Promise<OfflineResult> {
  const groups = groupTracks(job, taps, threads);
  const elsewhere = new Set(groups.flat());
  const run = new OfflineRun(job, { plays: (id) => !elsewhere.has(id) });
  run.engine.output.taps = taps;
  for (const [id, trackTaps] of taps.tracks ?? []) run.engine.tracks.get(id).taps = trackTaps;
  const meters = measuredRange ? metersFor(job, elsewhere, measuredRange) : new Map();
  for (const [id, postFader] of meters) run.engine.tracks.get(id).taps = { postFader };

  const { sampleRate } = job.config;
  const isEffectTail = tailPolicy.mode === "effect_tail";
  const { durationFrames } = run;
  const { songSeconds = Number.POSITIVE_INFINITY } = tailPolicy;
  const songFrames = Math.min(durationFrames, Math.round(songSeconds * sampleRate));
  const lastFrame = durationFrames + Math.round(resolveSidecarOfflineTailDurationSeconds(tailPolicy) * sampleRate);
  const output = new MeasuredOutput(write, channels);
  const tail = new QuietEnd((sound) => output.write(sound));
  let isCut = false;

  const trackThreads = new TrackThreads(
    job,
    groups.map((ids) => ids.map((id) => run.engine.tracks.get(id))),
    measuredRange,
  );
  let trackReadings: OfflineResult["trackReadings"] = new Map();
  try {
    // The file begins with the music: the silence from the effects' latency is left out.
    let position = -run.engine.latencyFrames;
    const isOver = () => isEffectTail && position >= durationFrames && !run.engine.isSounding;
    for (let piece = 0; position < lastFrame + CUT_FRAMES && !isOver(); piece++) {
      signal?.throwIfAborted();
      if (piece % PIECES_PER_CHUNK === 0) await trackThreads.next();
      const sound = renderPiece(run);
      const between = (from: number, to: number) =>
        sound.map((channel) => channel.subarray(Math.max(0, from - position), Math.max(0, to - position)));
      await output.write(between(0, songFrames));
      await tail.write(between(songFrames, lastFrame));
      if (!isEffectTail) await tail.flush();
      if (loudFrames(between(lastFrame, lastFrame + CUT_FRAMES)) > 0) isCut = true;
      position += sound[0].length;
      // Lets other jobs of this thread run.
      await new Promise(setImmediate);
    }
    if (measuredRange) {
      const ownReadings = [...meters].map(([id, meter]) => [id, meter.read()] as const);
      trackReadings = new Map([...ownReadings, ...(await trackThreads.read())]);
    }
  } finally {
    trackThreads.stop();
    run.engine.release();
  }

  return {
    frameCount: output.frameCount,
    renderDurationSeconds: songFrames / sampleRate,
    tailDurationSeconds: (output.frameCount - songFrames) / sampleRate,
    peakOutput: output.peak,
    rmsOutput: output.rms,
    tailActiveAtCutoff: isCut,
    // With a hard cut, no tail was wanted.
    tailWasCut: isCut && tailPolicy.mode !== "hard_cut",
    appliedCommands: job.commands.length - run.droppedCommands,
    droppedCommands: run.droppedCommands,
    trackReadings,
  };
}

function renderPiece(run: OfflineRun): [left: Float32Array, right: Float32Array] {
  const left = new Float32Array(PIECE_BLOCKS * BLOCK_FRAMES);
  const right = new Float32Array(PIECE_BLOCKS * BLOCK_FRAMES);
  let frames = 0;
  run.order(PIECE_BLOCKS);
  for (let block = 0; block < PIECE_BLOCKS; block++) {
    const count = run.renderBlock();
    left.set(run.engine.output.sound.left.subarray(0, count), frames);
    right.set(run.engine.output.sound.right.subarray(0, count), frames);
    frames += count;
  }
  return [left.subarray(0, frames), right.subarray(0, frames)];
}

/** Creates the meters for the tracks that are rendered in this thread. */
function metersFor({ plan, config }: OfflineJob, elsewhere: ReadonlySet<number>, range: MeasuredRange) {
  const here = (plan?.tracks ?? []).filter(({ id }) => !elsewhere.has(id));
  return new Map(here.map(({ id }) => [id, createMixTrackMeter(config.sampleRate, range)]));
}

function groupTracks(job: OfflineJob, taps: OfflineTaps, threads: number | undefined): number[][] {
  const { plan, durationSeconds } = job;
  if (!plan) return [];
  const work = durationSeconds * plan.tracks.length;
  const worthwhile = Math.max(
    work < WORTH_NEW_THREADS ? 0 : Math.floor(work / WORTH_A_NEW_THREAD),
    Math.min(countIdleThreads(), Math.floor(work / WORTH_A_KEPT_THREAD)),
  );
  // One core is left for what goes on besides.
  const wanted = threads ?? Math.min(worthwhile, availableParallelism() - 1);
  if (wanted < 1) return [];
  // A sound can be tapped before its fader only where it is made.
  const isTapped = (id: number) =>
    taps.tracks?.get(id)?.preFx !== undefined || taps.tracks?.get(id)?.postFx !== undefined;
  const tracks = plan.tracks.filter(({ id }) => !isTapped(id));
  return shareOut(tracks, job, wanted).map(({ ids }) => ids);
}
