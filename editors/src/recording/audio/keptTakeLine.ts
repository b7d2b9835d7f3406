// A take may be longer than its clip. Whoever finds one that was left behind has to know.
import type { TakeDestination } from "@corvane/agent";
import { pageLogger } from "@corvane/page/log";
import { z } from "zod";
import type { TakeLine } from "./takeLine.ts";

const PREFIX = "ravo.audioTakeLine:";

const keptLine = z.object({
  startBeats: z.number().optional(),
  endBeats: z.number().optional(),
  endSeconds: z.number().nullish(),
});

/** Each take has its own: one may wait for its project while others are recorded. */
const keyOf = ({ projectId, trackId, clipName }: TakeDestination) => `${PREFIX}${projectId}:${trackId}:${clipName}`;

export function keepTakeLine(take: TakeDestination, { loop, endSeconds }: TakeLine): void {
  try {
    if (loop || endSeconds !== null) localStorage.setItem(keyOf(take), JSON.stringify({ ...loop, endSeconds }));
    else localStorage.removeItem(keyOf(take));
  } catch (error) {
    pageLogger.warn("[recording] The loop of the running take can't be kept for the case of a crash", error);
  }
}

export const forgetTakeLine = (take: TakeDestination): void => keepTakeLine(take, NO_LINE);

export function readTakeLine(take: TakeDestination): TakeLine {
  try {
    const text = localStorage.getItem(keyOf(take));
    if (!text) return NO_LINE;
    const { startBeats, endBeats, endSeconds = null } = keptLine.parse(JSON.parse(text));
    const loop = startBeats === undefined || endBeats === undefined ? null : { startBeats, endBeats };
    return { loop, endSeconds };
  } catch {
    return NO_LINE;
  }
}

const NO_LINE: TakeLine = { loop: null, endSeconds: null };
