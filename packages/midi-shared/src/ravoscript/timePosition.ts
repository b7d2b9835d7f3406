import { decimalText, roundToThousandth } from "./decimalText.ts";
import {
  DEFAULT_BEATS_PER_BAR,
  feltBeatToAbsoluteBeats,
  type MeterInfo,
  type MeterOrUnits,
  resolveMeter,
} from "./timeSignature.ts";
import { normalizeEngineTimingBeats } from "./timingGrid.ts";

/** A bar and a felt beat, both counted from 1; the beat may have a fraction. */
export interface BarBeat {
  readonly bar: number;
  readonly beat: number;
}

export const TIME_POSITION_REGEX = /@(\d+)([:.])(\d+)(?:\.(\d+))?/;

/** `parseTimePosition("2:3.5")` is 6.5 beats from the start of the clip's content. */
export function parseTimePosition(text: string, meterOrUnits: MeterOrUnits = DEFAULT_BEATS_PER_BAR): number {
  const meter = resolveMeter(meterOrUnits);
  const place = readBarBeat(text.startsWith("@") ? text : `@${text}`, meter);
  return place ? beatsOfBarBeat(place, meter) : 0;
}

/** The first position in a line, as it is written there. */
export function readBarBeat(line: string, meter: MeterInfo): BarBeat | null {
  const match = TIME_POSITION_REGEX.exec(line);
  if (!match) return null;
  const [, bar, separator, beat, third] = match;
  if (third === undefined) return { bar: Number(bar), beat: Number(beat) };
  // The first version of the notation wrote bar.beat.sixteenth.
  const sixteenth = Number(third);
  if (separator === "." && sixteenth >= 1 && sixteenth <= 4 && meter.absoluteUnitPerFeltBeat === 1) {
    return { bar: Number(bar), beat: Number(beat) + (sixteenth - 1) / 4 };
  }
  return { bar: Number(bar), beat: Number(`${beat}.${third}`) };
}

export function beatsOfBarBeat({ bar, beat }: BarBeat, meter: MeterInfo): number {
  const beats = feltBeatToAbsoluteBeats(bar, beat, meter);
  return beats < 0 ? beats : normalizeEngineTimingBeats(beats);
}

export function beatsToBarBeat(beats: number, meterOrUnits: MeterOrUnits = DEFAULT_BEATS_PER_BAR): string {
  return formatBarBeat(barBeatOf(beats, resolveMeter(meterOrUnits)));
}

export function beatsToBarBeatParts(beats: number, meterOrUnits: MeterOrUnits = DEFAULT_BEATS_PER_BAR): BarBeat {
  return barBeatOf(Number.isFinite(beats) ? Math.max(0, beats) : 0, resolveMeter(meterOrUnits));
}

export function formatBarBeat({ bar, beat }: BarBeat): string {
  return `${decimalText(bar)}:${decimalText(roundToThousandth(beat))}`;
}

/** Always with a digit more than usual, by which a place is known that would otherwise be taken for another one. */
export function beatsToFineBarBeat(beats: number, meter: MeterInfo): string {
  const { bar, beat } = barBeatOf(beats, meter, (value) => roundToThousandth(value * 10) / 10);
  return `${decimalText(bar)}:${beat.toFixed(4)}`;
}

function barBeatOf(beats: number, meter: MeterInfo, round = roundToThousandth): BarBeat {
  const bar = Math.floor(beats / meter.absoluteUnitsPerBar) + 1;
  const beat = round((beats % meter.absoluteUnitsPerBar) / meter.absoluteUnitPerFeltBeat + 1);
  // In 6/8 a whole beat 3 is the mark of the old encoding, so a beat rounded up to the bar's end belongs to the next bar.
  if (meter.isCompound && beat === meter.feltBeatsPerBar + 1) return { bar: bar + 1, beat: 1 };
  return { bar, beat };
}
