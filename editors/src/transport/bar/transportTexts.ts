import { beatsToBarBeatParts, resolveMeter } from "@corvane/midi-shared";
import type { PlaybackReadiness, PlaybackStartPhase } from "@corvane/playback/host";
import { playbackStartWaitLabel } from "../run/startWaitLabel.ts";

/** `"Bars 2:1 – 3:1"`, or within one bar `"Bar 1, Beats 1-3"`. */
export function formatBeatRangeLabel(startBeats: number, endBeats: number, timeSignature?: string): string {
  const start = beatsToBarBeatParts(startBeats, timeSignature);
  const end = beatsToBarBeatParts(endBeats, timeSignature);
  return start.bar === end.bar
    ? `Bar ${start.bar}, Beats ${start.beat}-${end.beat}`
    : `Bars ${start.bar}:${start.beat} – ${end.bar}:${end.beat}`;
}

/** A loop is cut to whole frames of its sound, so the copies behind it begin a hair before their bars. */
const HAIR_BEATS = 0.01;

/** `"2.2"`: bar and whole beat. */
export function formatPosition(beats: number, timeSignature?: string): string {
  const { absoluteUnitPerFeltBeat: unit } = resolveMeter(timeSignature);
  // A beat isn't reached before its time: a rounded one could be a fifth of four.
  const { bar, beat } = beatsToBarBeatParts(Math.floor(beats / unit + HAIR_BEATS) * unit, timeSignature);
  return `${bar}.${Math.floor(beat)}`;
}

export function playLabel({
  isPlaying,
  returnPlayheadOnStop,
  playbackStartWait,
  playbackReadiness,
}: {
  readonly isPlaying: boolean;
  readonly returnPlayheadOnStop: boolean;
  readonly playbackStartWait: PlaybackStartPhase | null;
  readonly playbackReadiness: PlaybackReadiness;
}): string {
  if (isPlaying) return returnPlayheadOnStop ? "Stop" : "Pause";
  if (playbackStartWait) return playbackStartWaitLabel(playbackStartWait);
  if (playbackReadiness === "warming") return playbackStartWaitLabel("warming");
  return playbackReadiness === "error" ? "Audio engine unavailable" : "Play";
}
