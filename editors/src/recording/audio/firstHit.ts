// Who comes in with the count-in plays the first note a touch early. It belongs to the clip, or its attack is lost.
import type { SampleFilePeaks } from "@corvane/agent";
import { EARLIEST_HIT_SECONDS } from "@corvane/page/project/edit";
import type { AudioTakePlacement } from "./audioTakePlacement.ts";

/** Where no clip can begin earlier, the take is moved by so little at most. */
const MAX_SHIFT_SECONDS = 0.01;
const HEAD_SECONDS = 0.05;
/** As a share of the hit. */
const SILENCE = 0.1;

interface FirstHitOptions {
  readonly peaks: SampleFilePeaks;
  /** Of the whole file. */
  readonly durationSeconds: number;
  readonly tempo: number;
  /** Before it, nothing of the clip would be heard. */
  readonly earliestBeat: number;
  /** Where the clips begin that the take comes over. */
  readonly clipStarts?: readonly number[];
}

/** Lets the clip begin with a hit that came just before its time. */
export function beginWithFirstHit(take: AudioTakePlacement, options: FirstHitOptions): AudioTakePlacement {
  const { peaks, durationSeconds, tempo, earliestBeat, clipStarts = [] } = options;
  const leads = clipStarts
    .map((beat) => ((take.startBeat - beat) * 60) / tempo)
    // Of an earlier take that began with its first hit, nothing but that would be left.
    .filter((lead) => lead > 0 && lead <= Math.min(EARLIEST_HIT_SECONDS, take.sourceOffsetSeconds));
  const early = Math.max(earlySeconds(take.sourceOffsetSeconds, options), ...leads);
  const sourceOffsetSeconds = take.sourceOffsetSeconds - early;
  const startBeat = take.startBeat - (early * tempo) / 60;
  if (startBeat >= earliestBeat) {
    return { startBeat, sourceOffsetSeconds, sourceDurationSeconds: take.sourceDurationSeconds + early };
  }
  // Within one column of the picture, the hit may as well have come in time.
  const isSure = early >= durationSeconds / peaks.max.length;
  return isSure && early <= MAX_SHIFT_SECONDS ? { ...take, sourceOffsetSeconds } : take;
}

/** How long before this place in the file a sound began that goes on there; 0 where it had been there all along. */
function earlySeconds(atSeconds: number, { peaks, durationSeconds }: FirstHitOptions): number {
  const perSecond = peaks.max.length / durationSeconds;
  const loudness = (column: number) => Math.max(Math.abs(peaks.min[column] ?? 0), Math.abs(peaks.max[column] ?? 0));
  const start = Math.floor(atSeconds * perSecond);
  const earliest = Math.max(0, Math.ceil((atSeconds - EARLIEST_HIT_SECONDS) * perSecond));
  const head = Array.from({ length: Math.ceil(HEAD_SECONDS * perSecond) }, (_, index) => loudness(start + index));
  const silence = Math.max(...head, loudness(start - 1)) * SILENCE;
  let first = start;
  if (loudness(first) <= silence) return 0;
  while (first > earliest && loudness(first - 1) > silence) first -= 1;
  return first === earliest ? 0 : Math.max(0, atSeconds - first / perSecond);
}
