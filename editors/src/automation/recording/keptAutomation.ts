// Automation that isn't in its project yet: nothing is written before the song stops. It lies where a page that comes later
// finds it.
import { pageLogger } from "@corvane/page/log";
import { forgetText, keepText, listKeptTexts } from "@corvane/page/store";
import { type AutomationPoint, automationLaneSchema, automationPointSchema } from "@corvane/sound-catalog";
import { z } from "zod";
import type { FinalizedLane } from "./AutomationRecorder.ts";

const PREFIX = "ravo.automationTake:";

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
});

export function keepAutomation(lane: FinalizedLane): void {
  const isRecorded = ({ timeBeats }: AutomationPoint) =>
    lane.spans.some(({ from, to }) => timeBeats >= from && timeBeats <= to);
  const kept = { ...lane, version: 1, points: lane.points.filter(isRecorded) };
  try {
    keepText(PREFIX + lane.takeId, JSON.stringify(kept));
  } catch (error) {
    pageLogger.warn("[AutomationRecording] What is recorded can't be kept for the case of a crash", error);
  }
}

export function forgetAutomation({ takeId }: FinalizedLane): void {
  try {
    forgetText(PREFIX + takeId);
  } catch (error) {
    pageLogger.warn("[AutomationRecording] What has been saved can't be forgotten", error);
  }
}

export function listKeptAutomation(projectId: string): readonly FinalizedLane[] {
  try {
    return listKeptTexts(PREFIX)
      .flatMap((text) => readLane(text) ?? [])
      .filter((lane) => lane.projectId === projectId);
  } catch (error) {
    pageLogger.warn("[AutomationRecording] Automation that was kept can't be read", error);
    return [];
  }
}

function readLane(text: string): FinalizedLane | null {
  try {
    const { version: _, ...lane } = keptLane.parse(JSON.parse(text));
    return { ...lane, target: lane.target };
  } catch (error) {
    pageLogger.warn("[AutomationRecording] Kept automation is damaged", error);
    return null;
  }
}
