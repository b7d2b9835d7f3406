import { barsToBeats } from "@corvane/midi-shared";
import type { CompositionSettings } from "@corvane/page/appState";

const [DEFAULT_BARS, MOST_BARS] = [4, 16];

/** In beats: of an empty clip that is made in the arrangement. */
export function newClipLengthBeats({
  defaultEmptyClipBars,
  timeSignature,
}: Pick<CompositionSettings, "defaultEmptyClipBars" | "timeSignature">): number {
  const bars = Math.round(defaultEmptyClipBars) || DEFAULT_BARS;
  return barsToBeats(Math.min(MOST_BARS, Math.max(1, bars)), timeSignature);
}
