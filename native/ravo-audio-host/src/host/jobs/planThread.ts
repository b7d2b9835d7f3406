import { type AudioEngineConfig, type PlaybackPlan, validatePlaybackPlanContent } from "@corvane/agent/audioEngine";
import { shareOut, workOf } from "../../engine/offline/shareOut.ts";
import { type PreparedPlan, preparePlan } from "../../engine/plan/preparePlan.ts";
import { invalidRequest } from "../hostError.ts";
import { serveTasks } from "../threads/serveTasks.ts";
import { type PartSource, readPart } from "./partSource.ts";

export interface TrackGroups {
  /** The project's own ids: the engine's are the same in every project. */
  readonly trackIds: readonly string[];
  readonly groups: readonly (readonly number[])[];
}

const MAX_SHARE = 0.6;

/** Fewer are played faster than threads can agree. */
const MIN_SHARED_TRACKS = 32;

/** New tracks go to the engine's own thread. After this many, all tracks are shared out anew. */
const MAX_NEWCOMERS = 16;

/**
 * A plan with more work is shared out before it is ever played. `shareOut` counts this for a second: on a computer of our
 * days, more than half of what a core can do.
 */
const LARGE_COST = 1000;

interface GroupRequest {
  config: AudioEngineConfig;
  threads: number;
  isTooMuch: boolean;
  /** The tracks that were there when they were shared out last; none while one thread plays them all. */
  sharedIds: ReadonlySet<string>;
}

let latest: { plan: PlaybackPlan; prepared: PreparedPlan } | null = null;
/** What plays. It is needed again when the sample rate changes. */
let installed: PlaybackPlan | null = null;

const tasks = {
  async read({ source, sampleRate }: { source: PartSource; sampleRate: number }): Promise<PreparedPlan> {
    const plan = checked(await readPart(source));
    const prepared = preparePlan(plan, sampleRate);
    latest = { plan, prepared };
    return prepared;
  },
  /** The plan that was read last is the one that plays from now on. */
  install() {
    installed = latest?.plan ?? null;
  },
  clear() {
    installed = latest = null;
  },
  /**
   * Shares out the plan that was read last among so many threads and one that plays the rest, if it is large or known to
   * be too much for one. No groups stand for that one alone, null for all staying as it is. It is asked for with every
   * edit, so what takes long comes last.
   */
  group({ config, threads, isTooMuch, sharedIds }: GroupRequest): TrackGroups | null {
    const isShared = sharedIds.size > 0;
    const alone = isShared ? { trackIds: [], groups: [] } : null;
    const plan = latest?.prepared;
    if (!plan || plan.tracks.length < MIN_SHARED_TRACKS) return alone;
    const trackIds = plan.tracks.map(({ trackId }) => trackId);
    if (isShared && trackIds.filter((id) => !sharedIds.has(id)).length <= MAX_NEWCOMERS) return null;
    const { tracks, sampleRate } = plan;
    const ends = tracks.flatMap(({ notes, regions }) => [notes.ends.at(-1) ?? 0, regions.at(-1)?.endFrame ?? 0]);
    const durationSeconds = Math.max(1, ...ends) / sampleRate;
    const job = { config: { ...config, sampleRate }, plan, commands: [], samples: [], durationSeconds };
    const work = workOf(tracks, job);
    if (!isTooMuch && work < LARGE_COST * durationSeconds) return alone;
    const groups = shareOut(tracks, job, threads + 1);
    // All wait for the one that has the most to do.
    if (groups.at(-1)!.cost >= MAX_SHARE * work) return alone;
    return { trackIds, groups: groups.slice(1).map(({ ids }) => ids) };
  },
  prepareAgain(sampleRate: number): PreparedPlan | null {
    return installed && preparePlan(installed, sampleRate);
  },
};
export type PlanTasks = typeof tasks;

serveTasks(tasks);

function checked(plan: unknown): PlaybackPlan {
  try {
    return validatePlaybackPlanContent(plan);
  } catch (error) {
    throw invalidRequest(`playback plan is malformed: ${(error as Error).message}`);
  }
}
