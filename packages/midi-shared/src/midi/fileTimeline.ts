import {
  CHAT_ATTACHMENT_MAX_TIME_SIGNATURE_DENOMINATOR,
  CHAT_ATTACHMENT_MAX_TIME_SIGNATURE_NUMERATOR,
  type TimelinePosition,
} from "@corvane/agent-contracts";
import { roundToThousandth } from "../ravoscript/decimalText.ts";
import type { BarBeat } from "../ravoscript/timePosition.ts";
import { type MeterInfo, meterInfoOfFileMeter } from "../ravoscript/timeSignature.ts";
import { normalizeEngineTimingBeats } from "../ravoscript/timingGrid.ts";

// Where the ticks of a MIDI file lie in bars and beats, as a clip of the studio counts them. A bar of 3/8 has three
// quarter notes there, but only one and a half in the file.

export const MIDI_DEFAULT_TIME_SIGNATURE = Object.freeze({ numerator: 4, denominator: 4 });
// What a summary can't hold is no meter either.
export const MIDI_MAX_TIME_SIGNATURE_NUMERATOR = CHAT_ATTACHMENT_MAX_TIME_SIGNATURE_NUMERATOR;
export const MIDI_MAX_TIME_SIGNATURE_DENOMINATOR = CHAT_ATTACHMENT_MAX_TIME_SIGNATURE_DENOMINATOR;

export interface FileMeter {
  /** Below 0 where the file begins with an upbeat: its first bar began before it. */
  readonly ticks: number;
  readonly numerator: number;
  readonly denominator: number;
}

/** A stretch of the file under one time signature. */
export interface MeterSegment extends FileMeter {
  /** The bar it begins with, counted from 1. */
  readonly bar: number;
  readonly meter: MeterInfo;
}

interface SegmentPosition extends BarBeat {
  /** The place of its segment in the list. */
  readonly segment: number;
}

/** Of a bar. A place that is off by rounding only must not begin another one. */
const BAR_TOLERANCE = 1e-9;

export function isValidMeter({ numerator, denominator }: FileMeter): boolean {
  return (
    Number.isInteger(numerator) &&
    numerator >= 1 &&
    numerator <= MIDI_MAX_TIME_SIGNATURE_NUMERATOR &&
    Number.isInteger(Math.log2(denominator)) &&
    denominator >= 1 &&
    denominator <= MIDI_MAX_TIME_SIGNATURE_DENOMINATOR
  );
}

/** As a file states it; nothing for a text that no file can. */
export function fileMeterOf(timeSignature: string): Omit<FileMeter, "ticks"> | undefined {
  const [numerator = 0, denominator = 0] = timeSignature.split("/").map(Number);
  return isValidMeter({ ticks: 0, numerator, denominator }) ? { numerator, denominator } : undefined;
}

export function segmentsOfFacts(facts: { meterChanges: readonly FileMeter[]; ppq: number }): MeterSegment[] {
  return meterSegments(facts.meterChanges, facts.ppq);
}

/**
 * Notation programs write an upbeat as a short bar with a time signature of its own, and some programs a pause before the
 * first note. Either ends a whole bar of the meter that follows, which then begins before the file. Where only the second bar is
 * longer, the first one is whole.
 */
export function withWholeFirstBar(changes: readonly FileMeter[], ppq: number, firstNoteTicks: number): FileMeter[] {
  const [first, second, ...later] = changes.slice(segmentAt(0, changes));
  if (first?.ticks !== 0 || !second) return [...changes];
  const fileBarTicks = ({ numerator, denominator }: FileMeter) => (4 * numerator * ppq) / denominator;
  const [third] = later;
  const isFirstAgain = third?.numerator === first.numerator && third.denominator === first.denominator;
  const isOneLongBar = isFirstAgain && third.ticks === second.ticks + fileBarTicks(second);
  const isUpbeat = !isOneLongBar && second.ticks === fileBarTicks(first) && second.ticks < fileBarTicks(second);
  const barTicks = meterInfoOfFileMeter(second.numerator, second.denominator).absoluteUnitsPerBar * ppq;
  const isPause = second.ticks <= firstNoteTicks && second.ticks < barTicks;
  if (!isUpbeat && !isPause) return [...changes];
  // An upbeat to a bar of 2/2 may be longer than the studio's, which has two quarter notes.
  return [{ ...second, ticks: second.ticks - Math.ceil(second.ticks / barTicks) * barTicks }, ...later];
}

/** Every change begins a bar, even in the middle of one. */
export function meterSegments(changes: readonly FileMeter[], ppq: number): MeterSegment[] {
  const isStated = changes[0] && changes[0].ticks <= 0;
  const segments: MeterSegment[] = [];
  for (const change of isStated ? changes : [{ ticks: 0, ...MIDI_DEFAULT_TIME_SIGNATURE }, ...changes]) {
    const { ticks, numerator, denominator } = change;
    const previous = segments.at(-1);
    const bar = previous ? previous.bar + barsBegun(ticks, previous, ppq) : 1;
    segments.push({ ticks, numerator, denominator, bar, meter: meterInfoOfFileMeter(numerator, denominator) });
  }
  return segments;
}

export function positionAt(ticks: number, segments: readonly MeterSegment[], ppq: number): SegmentPosition {
  const index = segmentAt(ticks, segments);
  const segment = segments[index]!;
  const { absoluteUnitPerFeltBeat, feltBeatsPerBar } = segment.meter;
  const barTicks = barTicksOf(segment, ppq);
  const offset = Math.max(0, ticks - segment.ticks);
  const bars = Math.floor(offset / barTicks + BAR_TOLERANCE);
  const bar = segment.bar + bars;
  const beat = roundToThousandth(1 + (offset - bars * barTicks) / (absoluteUnitPerFeltBeat * ppq));
  if (beat < feltBeatsPerBar + 1) return { bar, beat: Math.max(1, beat), segment: index };
  const next = segments[index + 1];
  return { bar: bar + 1, beat: 1, segment: next?.bar === bar + 1 ? segmentAt(next.ticks, segments) : index };
}

export function timelinePositionAt(ticks: number, segments: readonly MeterSegment[], ppq: number): TimelinePosition {
  const { bar, beat } = positionAt(ticks, segments, ppq);
  return { bar, beat, quarterNotes: normalizeEngineTimingBeats(ticks / ppq) };
}

/** How many bars have begun before the tick. */
export function barsElapsed(ticks: number, segments: readonly MeterSegment[], ppq: number): number {
  if (ticks <= 0) return 0;
  const segment = segments[segmentAt(ticks, segments)]!;
  return segment.bar - 1 + barsBegun(ticks, segment, ppq);
}

/** True when the studio's bars are as long as the file's. */
export function countsFileBars({ meter, numerator, denominator }: MeterSegment): boolean {
  return meter.absoluteUnitsPerBar * denominator === 4 * numerator;
}

/**
 * The place of the last one at or before the tick, or 0: where segments, or changes, lie on one tick, the last counts.
 * Searched by halves: a file may have a million of them.
 */
export function segmentAt(ticks: number, segments: readonly { ticks: number }[]): number {
  let first = 0;
  let last = segments.length - 1;
  while (first < last) {
    const middle = Math.ceil((first + last) / 2);
    if (segments[middle]!.ticks <= ticks) first = middle;
    else last = middle - 1;
  }
  return first;
}

export function barTicksOf({ meter }: MeterSegment, ppq: number): number {
  return meter.absoluteUnitsPerBar * ppq;
}

function barsBegun(ticks: number, segment: MeterSegment, ppq: number): number {
  return Math.ceil((ticks - segment.ticks) / barTicksOf(segment, ppq) - BAR_TOLERANCE);
}
