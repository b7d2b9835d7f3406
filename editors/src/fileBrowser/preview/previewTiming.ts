import type { PreviewTiming } from "@corvane/agent";
import { clampTempoBpm } from "@corvane/page/api";
import { compositionStore } from "@corvane/page/appState";
import { transportStore } from "@corvane/playback/host";

/** The song beside which a preview plays. */
export interface PreviewSurroundings extends Pick<PreviewTiming, "tempo" | "timeSignature"> {
  readonly transportPlaying: boolean;
}

export function previewTiming(): PreviewSurroundings {
  const { tempo, timeSignature } = compositionStore.getState().activeCompositionSettings;
  return {
    tempo: clampTempoBpm(tempo),
    timeSignature: parsePreviewTimeSignature(timeSignature),
    transportPlaying: transportStore.getState().isPlaying,
  };
}

export function parsePreviewTimeSignature(text: string): PreviewTiming["timeSignature"] {
  const [numerator = 0, denominator = 0, ...rest] = text.split("/").map(Number);
  const isValid = rest.length === 0 && [numerator, denominator].every((part) => Number.isInteger(part) && part > 0);
  return isValid ? { numerator, denominator } : { numerator: 4, denominator: 4 };
}

/** Beside a song that plays, a preview waits for the next bar and so stays in time with it. */
export const previewStartRequest = (
  { tempo, timeSignature, transportPlaying }: PreviewSurroundings,
  loop: boolean,
  startId: number,
): PreviewTiming => ({ tempo, timeSignature, quantize: transportPlaying ? "next_bar" : "now", loop, startId });
