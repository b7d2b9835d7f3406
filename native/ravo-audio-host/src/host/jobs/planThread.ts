import { type PlaybackPlan, validatePlaybackPlanContent } from "@corvane/agent";
import { type PreparedPlan, preparePlan } from "../../engine/plan/preparePlan.ts";
import { invalidRequest } from "../hostError.ts";
import { serveTasks } from "../threads/serveTasks.ts";
import { type PlanSource, readPlanSource } from "./planSource.ts";

let latest: PlaybackPlan | null = null;
/** What plays. It is needed again when the sample rate changes. */
let installed: PlaybackPlan | null = null;

const tasks = {
  async read({ source, sampleRate }: { source: PlanSource; sampleRate: number }): Promise<PreparedPlan> {
    const plan = checked(await readPlanSource(source));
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
