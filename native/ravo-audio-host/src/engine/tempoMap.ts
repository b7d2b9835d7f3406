/*
 * Converts between beats and seconds on a timeline whose tempo changes in steps. Each segment
 * stores the second at which it begins, so a conversion needs only the segment that holds the
 * given moment. The map must not be empty, and its segments must ascend.
 */
import type { PlaybackTempoMapSegment } from "@corvane/agent/audioEngine";

/** A stretch of the timeline in one tempo. Beats are quarter notes. */
interface TempoSegment {
  readonly startBeat: number;
  readonly startSeconds: number;
  readonly beatsPerSecond: number;
}

/** In order, the first from beat 0 on; the last one never ends. */
export type TempoMap = readonly TempoSegment[];

export function layTempoMap(segments: readonly Pick<PlaybackTempoMapSegment, "startBeat" | "bpm">[]): TempoMap {
  const map: TempoSegment[] = [];
  for (const { startBeat, bpm } of segments) {
    // The start follows from the segments laid so far. With 120 bpm from beat 0 and 60 bpm from
    // beat 8, the second begins at 8 / 2 = 4 s, and beat 10 falls on 4 + 2 / 1 = 6 s.
    map.push({ startBeat, startSeconds: map.length > 0 ? secondsAt(map, startBeat) : 0, beatsPerSecond: bpm / 60 });
  }
  return map;
}

export function steadyTempo(bpm: number): TempoMap {
  return layTempoMap([{ startBeat: 0, bpm }]);
}

export function secondsAt(map: TempoMap, beat: number): number {
  const { startBeat, startSeconds, beatsPerSecond } = map[lastUpTo(map, "startBeat", beat)];
  return startSeconds + (beat - startBeat) / beatsPerSecond;
}

export function tempoAt(map: TempoMap, seconds: number): TempoSegment {
  return map[lastUpTo(map, "startSeconds", seconds)];
}

export function beatAt(map: TempoMap, seconds: number): number {
  const { startBeat, startSeconds, beatsPerSecond } = tempoAt(map, seconds);
  return startBeat + (seconds - startSeconds) * beatsPerSecond;
}

/** The length of a bar; 4 beats when the time signature makes no sense. */
export function beatsPerBar({ numerator, denominator }: { numerator: number; denominator: number }): number {
  const beats = (4 * numerator) / denominator;
  return beats > 0 && Number.isFinite(beats) ? beats : 4;
}

/**
 * `startSeconds` needs no comparison, as it follows from the other two fields.
 */
export function isSameTempo(one: TempoMap, other: TempoMap): boolean {
  return (
    one.length === other.length &&
    one.every(
      ({ startBeat, beatsPerSecond }, index) =>
        startBeat === other[index].startBeat && beatsPerSecond === other[index].beatsPerSecond,
    )
  );
}

/**
 * A value right on a boundary belongs to the later segment; one before the first start still gets
 * index 0.
 */
function lastUpTo(map: TempoMap, field: "startBeat" | "startSeconds", value: number): number {
  let index = map.length - 1;
  while (index > 0 && map[index][field] > value) index--;
  return index;
}
