import { readEngineBeats } from "@corvane/playback/bridge";
import { transportStore } from "@corvane/playback/host";
import { automationRecorder } from "./AutomationRecorder.ts";

/** The clock is corrected by less all the time. */
const JUMP_BEATS = 0.5;
/** How long before a loop's end the page may have looked at the clock last. */
const LOOP_MARGIN_BEATS = 1;

let latest: number | null = null;

/** For the start of the song. */
export function restartRecordingBeat(): void {
  latest = null;
}

/** The beat at which something is recorded now. When the song has jumped back, recordings are closed and begin anew. */
export function readRecordingBeat(): number {
  const beat = readEngineBeats();
  const last = latest;
  if (last === null || beat >= last) {
    latest = beat;
  } else if (last - beat > JUMP_BEATS) {
    latest = beat;
    const { isLooping, loopStart, loopEnd } = transportStore.getState();
    const hasLooped =
      isLooping && Math.abs(loopEnd - last) < LOOP_MARGIN_BEATS && Math.abs(beat - loopStart) < LOOP_MARGIN_BEATS;
    automationRecorder.continueAt(hasLooped ? loopStart : beat, hasLooped ? loopEnd : last);
  }
  return latest!;
}

/** For whoever lets the song go on elsewhere: by the clock alone, a jump ahead looks like a long wait. */
export function followSeek(): void {
  const last = latest;
  if (last === null) return;
  latest = readEngineBeats();
  if (latest !== last) automationRecorder.continueAt(latest, last);
}

/** The beat at which the song has stopped. By then the playhead may be back at its start, also where that lies ahead. */
export function readStopBeat(): number {
  const beat = readEngineBeats();
  const { isPlaying, returnPlayheadOnStop } = transportStore.getState();
  const hasGoneBack = !isPlaying && returnPlayheadOnStop;
  return hasGoneBack && latest !== null ? latest : Math.max(beat, latest ?? 0);
}
