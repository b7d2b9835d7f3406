import { parseRavoScriptLine, type RavoScriptChord } from "./parser.ts";
import { serializeChord, serializeNote } from "./serializer.ts";
import {
  beatsToBarBeat,
  beatsToBarBeatParts,
  beatsToFineBarBeat,
  parseTimePosition,
  readBarBeat,
  TIME_POSITION_REGEX,
} from "./timePosition.ts";
import { type MeterInfo, metersEquivalent, parseMeterInfo } from "./timeSignature.ts";

/** 6/8 as clips were once written: a bar of six quarter notes, each a beat of its own. */
export const LEGACY_SIX_EIGHT_METER: MeterInfo = {
  timeSignature: "6/8",
  feltBeatsPerBar: 6,
  absoluteUnitsPerBar: 6,
  absoluteUnitPerFeltBeat: 1,
  subdivisionsPerFeltBeat: 1,
  isCompound: false,
};

/** Every element keeps its place in beats. Equivalent meters give back the very same text. */
export function reencodeRavoscriptForTimeSignature(
  source: string,
  oldTimeSignature?: string | null,
  newTimeSignature?: string | null,
  oldMeter: MeterInfo = parseMeterInfo(oldTimeSignature),
  newMeter: MeterInfo = parseMeterInfo(newTimeSignature),
): string {
  if (metersEquivalent(oldMeter, newMeter)) return source;
  const lines = source.split(/\r?\n/);
  return lines.map((line) => reencodeLineForMeter(line, oldMeter, newMeter)).join("\n");
}

export function reencodeLineForMeter(line: string, oldMeter: MeterInfo, newMeter: MeterInfo): string {
  const element = parseRavoScriptLine(line, oldMeter);
  if (element.type !== "note" && element.type !== "chord") return line;
  const written =
    element.type === "note"
      ? serializeNote(element.data, newMeter)
      : withReadableArrow(serializeChord(element.data, newMeter), element.data);
  const isPlain = [oldMeter, newMeter].every((meter) => !meter.isCompound) && decimalsOf(line) <= 3;
  // From an old encoding of the same meter there is no way back.
  const isSameMeter = oldMeter.timeSignature === newMeter.timeSignature;
  if (isPlain || isSameMeter || element.data.startBeats < 0) return written;
  return written.replace(TIME_POSITION_REGEX, `@${placeInMeter(line, oldMeter, newMeter)}`);
}

/**
 * Thousandths of a dotted quarter aren't those of a quarter. So that a note comes back to where it was with the former
 * meter, it gets a digit more where it needs one.
 */
function placeInMeter(line: string, oldMeter: MeterInfo, newMeter: MeterInfo): string {
  const place = meantPlace(line, oldMeter);
  const text = beatsToBarBeat(place, newMeter);
  const distance = Math.abs(meantPlace(`@${text}`, newMeter) - place);
  // Half a thousandth away, it could come back as either of two places. A further digit has told them apart.
  const isSure = distance < (decimalsOf(line) > 3 ? 0.0001 : 0.00045);
  return isSure ? text : beatsToFineBarBeat(place, newMeter);
}

/** Divides a beat into triplets as well as into halves. */
const PLACES_PER_BEAT = 48;

/** Of the places that are written like this one, the musical one. */
function meantPlace(line: string, meter: MeterInfo): number {
  const beats = parseTimePosition(TIME_POSITION_REGEX.exec(line)?.[0] ?? "", meter);
  const musical = Math.round(beats * PLACES_PER_BEAT) / PLACES_PER_BEAT;
  const write = decimalsOf(line) > 3 ? beatsToFineBarBeat : beatsToBarBeat;
  return write(musical, meter) === write(beats, meter) ? musical : beats;
}

const decimalsOf = (line: string): number => TIME_POSITION_REGEX.exec(line)?.[4]?.length ?? 0;

/** A style's arrow is read only before a colon, and the style of a chord without a rate is written without one. */
function withReadableArrow(line: string, { style }: RavoScriptChord): string {
  return style.direction && style.rate === undefined ? line.replace("]", ":]") : line;
}

/** Today's 6/8 has two felt beats in a bar, so a whole beat from 3 up can only come from the old encoding. */
export function usesLegacySixEightEncoding(source: string): boolean {
  return source.split("\n").some((line) => {
    // The beat counts as it is written: one just before a bar line in today's encoding would round to 3.
    const written = readBarBeat(line, LEGACY_SIX_EIGHT_METER);
    if (!written || !Number.isInteger(written.beat) || written.beat < 3) return false;
    const element = parseRavoScriptLine(line, LEGACY_SIX_EIGHT_METER);
    if (element.type !== "note" && element.type !== "chord") return false;
    return beatsToBarBeatParts(element.data.startBeats, LEGACY_SIX_EIGHT_METER).beat >= 3;
  });
}

export function reencodeLegacySixEightRavoscript(source: string): string {
  return reencodeRavoscriptForTimeSignature(source, "6/8", "6/8", LEGACY_SIX_EIGHT_METER);
}
