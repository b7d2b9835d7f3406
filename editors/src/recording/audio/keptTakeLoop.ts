// A take over a loop is longer than its clip. Whoever finds one that was left behind has to know.
import type { TakeDestination } from "@corvane/agent";
import { pageLogger } from "@corvane/page/log";
import type { BeatSpan } from "@corvane/page/project/read";
import { z } from "zod";

/**
 * One slot serves all takes: a loop that is kept replaces the one before, whichever take that was
 * for, so the record has to name its take.
 */
const KEY = "ravo.audioTakeLoop";

const keptLoop = z.object({ take: z.string(), startBeats: z.number(), endBeats: z.number() });

const nameOf = ({ projectId, trackId, clipName }: TakeDestination) => `${projectId}:${trackId}:${clipName}`;

export function keepTakeLoop(take: TakeDestination, loop: BeatSpan | null): void {
  try {
    // A take without a loop empties the slot, so that no earlier loop stays behind.
    if (loop) localStorage.setItem(KEY, JSON.stringify({ take: nameOf(take), ...loop }));
    else localStorage.removeItem(KEY);
  } catch (error) {
    pageLogger.warn("[recording] The loop of the running take can't be kept for the case of a crash", error);
  }
}

export function readTakeLoop(take: TakeDestination): BeatSpan | null {
  try {
    const text = localStorage.getItem(KEY);
    const kept = text ? keptLoop.parse(JSON.parse(text)) : null;
    // Another take's loop counts as none, as does text that can't be parsed.
    return kept?.take === nameOf(take) ? kept : null;
  } catch {
    return null;
  }
}
