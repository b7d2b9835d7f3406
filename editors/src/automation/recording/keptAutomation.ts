// Automation that isn't in its project yet: nothing is written before the song stops. It lies where a page that comes later
// finds it.
import { createKeptRecords } from "@corvane/page/store";
import { type AutomationPoint, automationLaneSchema, automationPointSchema } from "@corvane/sound-catalog";
import { z } from "zod";
import type { FinalizedLane } from "./AutomationRecorder.ts";

const beats = z.number().min(0);
const keptLane = z.object({
  version: z.literal(1),
  takeId: z.string().min(1),
  projectId: z.string(),
  laneId: z.string(),
  target: automationLaneSchema.shape.target.optional(),
  points: z.array(automationPointSchema),
  spans: z.array(
    z.object({
      from: beats,
      // A write pass has no end, which JSON can't say.
      to: beats.nullable().transform((to) => to ?? Number.POSITIVE_INFINITY),
      joinsBefore: z.boolean(),
      joinsAfter: z.boolean(),
    }),
  ),
  refusedOver: z.array(automationPointSchema).optional(),
});

const keptLanes = createKeptRecords({ prefix: "ravo.automationTake:", schema: keptLane, name: "recorded automation" });

export interface KeptLane extends FinalizedLane {
  /** The lane's points when the store refused what was recorded. */
  readonly refusedOver?: readonly AutomationPoint[] | undefined;
}

export function keepAutomation(lane: KeptLane): void {
  const isRecorded = ({ timeBeats }: AutomationPoint) =>
    lane.spans.some(({ from, to }) => timeBeats >= from && timeBeats <= to);
  keptLanes.keep(lane.takeId, { ...lane, version: 1, points: lane.points.filter(isRecorded) });
}

export const outlastsStudio = ({ takeId }: FinalizedLane): boolean => keptLanes.outlastsPage(takeId);
export const forgetAutomation = ({ takeId }: FinalizedLane): void => keptLanes.forget(takeId);

export const listKeptAutomation = (projectId: string): readonly KeptLane[] =>
  keptLanes.list(projectId).map(({ version: _, ...lane }) => ({ ...lane, target: lane.target }));
