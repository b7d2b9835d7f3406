import { type AudioEngineConfig, type PlaybackPlan, validatePlaybackPlanContent } from "@corvane/agent/audioEngine";
import { shareOut } from "../../engine/offline/shareOut.ts";
import { type PreparedPlan, preparePlan } from "../../engine/plan/preparePlan.ts";
import { invalidRequest } from "../hostError.ts";
import { serveTasks } from "../threads/serveTasks.ts";
import { type PartSource, readPart } from "./partSource.ts";

export interface TrackGroups {
  readonly trackIds: readonly number[];
  readonly groups: readonly (readonly number[])[];
}

const MAX_SHARE = 0.6;

/** Fewer are played faster than threads can agree. */
const MIN_SHARED_TRACKS = 32;

let latest: PlaybackPlan | null = null;
/** What plays. It is needed again when the sample rate changes. */
let installed: PlaybackPlan | null = null;

const tasks = {
  async read({ source, sampleRate }: { source: PartSource; sampleRate: number }): Promise<PreparedPlan> {
    const plan = checked(await readPart(source));
    const prepared = preparePlan(plan, sampleRate);
    latest = plan;
    return prepared;
  },
  /** The plan that was read last is the one that plays from now on. */
  install() {
    installed = latest;
  },
  clear() {
    installed = null;
  },
  /** Shares out a large plan among so many threads and one that plays the rest. No groups stand for that one alone. */
  group({ config, threads }: { config: AudioEngineConfig; threads: number }): TrackGroups {
    const trackIds = installed?.tracks.map(({ engineTrackId }) => engineTrackId) ?? [];
    if (!installed || trackIds.length < MIN_SHARED_TRACKS) return { trackIds, groups: [] };
    const plan = preparePlan(installed, config.sampleRate);
    const ends = plan.tracks.flatMap(({ notes, regions }) => [notes.ends.at(-1) ?? 0, regions.at(-1)?.endFrame ?? 0]);
    const durationSeconds = Math.max(...ends) / config.sampleRate;
    const job = { config, plan, commands: [], samples: [], durationSeconds };
    const groups = shareOut(plan.tracks, job, threads + 1);
    const total = groups.reduce((sum, { cost }) => sum + cost, 0);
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
