import { clampNumber, isRecord } from "@corvane/sound-catalog";
import { clampLayoutScroll } from "./zoom.ts";

/** What of a clip or a track was last looked at. */
export interface PianoRollViewport {
  scrollXBeats: number;
  /** The pitch in the middle of the view. */
  centerPitch?: number;
  centerRow?: number;
}

export function sanitizePianoRollViewport(value: unknown): PianoRollViewport {
  const { scrollXBeats, centerPitch, centerRow } = isRecord(value) ? value : {};
  return {
    scrollXBeats: clampLayoutScroll(scrollXBeats),
    ...(Number.isFinite(centerPitch) && { centerPitch: clampNumber(centerPitch, 0, 127, 0) }),
    ...(Number.isFinite(centerRow) && { centerRow: clampNumber(centerRow, 0, 512, 0) }),
  };
}
