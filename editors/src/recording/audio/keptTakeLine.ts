// A take may be longer than its clip. Whoever finds one that was left behind has to know.
import type { TakeDestination } from "@corvane/agent";
import { pageLogger } from "@corvane/page/log";
import { z } from "zod";
import type { TakeLine } from "./takeLine.ts";

const KEY = "ravo.audioTakeLoop";

const keptLine = z.object({
  take: z.string(),
  startBeats: z.number().optional(),
  endBeats: z.number().optional(),
  endSeconds: z.number().nullish(),
});

const nameOf = ({ projectId, trackId, clipName }: TakeDestination) => `${projectId}:${trackId}:${clipName}`;

export function keepTakeLine(take: TakeDestination, { loop, endSeconds }: TakeLine): void {
  try {
    if (loop || endSeconds !== null)
      localStorage.setItem(KEY, JSON.stringify({ take: nameOf(take), ...loop, endSeconds }));
    else localStorage.removeItem(KEY);
  } catch (error) {
    pageLogger.warn("[recording] The loop of the running take can't be kept for the case of a crash", error);
  }
}

export function readTakeLine(take: TakeDestination): TakeLine {
  try {
    const text = localStorage.getItem(KEY);
    const kept = text ? keptLine.parse(JSON.parse(text)) : null;
    if (kept?.take !== nameOf(take)) return NO_LINE;
    const { startBeats, endBeats, endSeconds = null } = kept;
    const loop = startBeats === undefined || endBeats === undefined ? null : { startBeats, endBeats };
    return { loop, endSeconds };
  } catch {
    return NO_LINE;
  }
}

const NO_LINE: TakeLine = { loop: null, endSeconds: null };
