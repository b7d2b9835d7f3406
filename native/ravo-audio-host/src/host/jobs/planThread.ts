import { type AudioEngineConfig, type PlaybackPlan, validatePlaybackPlanContent } from "@corvane/agent/audioEngine";
import { shareOut } from "../../engine/offline/shareOut.ts";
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

/**
 * A plan with more work is shared out before it is ever played. `shareOut` counts this for a second: on a computer of our
 * days, more than half of what a core can do.
 */
const LARGE_COST = 1000;

interface GroupRequest {
  config: AudioEngineConfig;
  threads: number;
  isTooMuch: boolean;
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
   * be too much for one. No groups stand for that one alone.
   */
  group({ config, threads, isTooMuch }: GroupRequest): TrackGroups {
    const plan = latest?.prepared;
    const trackIds = plan?.tracks.map(({ trackId }) => trackId) ?? [];
    if (!plan || trackIds.length < MIN_SHARED_TRACKS) return { trackIds, groups: [] };
    const ends = plan.tracks.flatMap(({ notes, regions }) => [notes.ends.at(-1) ?? 0, regions.at(-1)?.endFrame ?? 0]);
    const durationSeconds = Math.max(1, ...ends) / plan.sampleRate;
    const job = {
      config: { ...config, sampleRate: plan.sampleRate },
      plan,
      commands: [],
      samples: [],
      durationSeconds,
    };
    const groups = shareOut(plan.tracks, job, threads + 1);
    const total = groups.reduce((sum, { cost }) => sum + cost, 0);
    if (!isTooMuch && total < LARGE_COST * durationSeconds) return { trackIds, groups: [] };
    // All wait for the one that has the most to do.
    const isWorthIt = groups.at(-1)!.cost < MAX_SHARE * total;
    return { trackIds, groups: isWorthIt ? groups.slice(1).map(({ ids }) => ids) : [] };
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
