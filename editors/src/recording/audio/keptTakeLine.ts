// A take may be longer than its clip. Whoever finds one that was left behind has to know.
import type { TakeDestination } from "@corvane/agent";
import { getAppView } from "@corvane/page/appState";
import { pageLogger } from "@corvane/page/log";
import { forgetText, keepText } from "@corvane/page/store";
import { pickDefined } from "@corvane/sound-catalog";
import { z } from "zod";
import type { TakeLine } from "./takeLine.ts";

const PREFIX = "ravo.audioTakeLine:";

const keptLine = z.object({
  startBeat: z.number(),
  startBeats: z.number().optional(),
  endBeats: z.number().optional(),
  lastPassSeconds: z.number().optional(),
  endSeconds: z.number().nullish(),
  tempo: z.number().optional(),
  laterTempo: z.object({ tempo: z.number(), seconds: z.number(), beat: z.number() }).optional(),
  isWaiting: z.boolean().optional(),
});

/** Each take has its own: one may wait for its project while others are recorded. */
const keyOf = ({ projectId, trackId, clipName }: TakeDestination) => `${PREFIX}${projectId}:${trackId}:${clipName}`;

export function keepTakeLine(take: TakeDestination, { loop, ...line }: TakeLine): void {
  try {
    keepText(keyOf(take), JSON.stringify({ startBeat: take.startBeat, ...loop, ...line }));
  } catch (error) {
    pageLogger.warn("[recording] The loop of the running take can't be kept for the case of a crash", error);
  }
}

export function forgetTakeLine(take: TakeDestination): void {
  try {
    forgetText(keyOf(take));
  } catch (error) {
    pageLogger.warn("[recording] The loop of a take that has been saved can't be forgotten", error);
  }
}

/** With the beat at which the take began: that is known only once its input is open. */
export function readTakeLine(take: TakeDestination): TakeLine & Pick<TakeDestination, "startBeat"> {
  const { tempo: tempoNow } = getAppView().activeCompositionSettings;
  const unknown = { startBeat: take.startBeat, loop: null, endSeconds: null, tempo: tempoNow, isWaiting: true };
  try {
    const text = localStorage.getItem(keyOf(take));
    if (!text) return unknown;
    const kept = keptLine.parse(JSON.parse(text));
    const { startBeat, startBeats, endBeats, endSeconds = null, tempo = tempoNow } = kept;
    const { lastPassSeconds, laterTempo, isWaiting } = kept;
    const loop = startBeats === undefined || endBeats === undefined ? null : { startBeats, endBeats };
    return { startBeat, loop, endSeconds, tempo, ...pickDefined({ lastPassSeconds, laterTempo, isWaiting }) };
  } catch {
    return unknown;
  }
}
