import { parseRavoScriptLine, type RavoScriptChord } from "./parser.ts";
import { serializeChord, serializeNote } from "./serializer.ts";
import { beatsToBarBeatParts, readBarBeat } from "./timePosition.ts";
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
  if (element.type === "note") return serializeNote(element.data, newMeter);
  if (element.type === "chord") return withReadableArrow(serializeChord(element.data, newMeter), element.data);
  return line;
}

/** A style's arrow is read only before a colon, and the style of a chord without a rate is written without one. */
function withReadableArrow(line: string, { style }: RavoScriptChord): string {
  return style.direction && style.rate === undefined ? line.replace("]", ":]") : line;
}

/** Today's 6/8 has two felt beats in a bar, so a whole beat from 3 up can only come from the old encoding. */
export function usesLegacySixEightEncoding(source: string): boolean {
  return source.split("\n").some((line) => {
    const element = parseRavoScriptLine(line, LEGACY_SIX_EIGHT_METER);
    if (element.type !== "note" && element.type !== "chord") return false;
    // The beat counts as it is written: one just before a bar line in today's encoding would round to 3.
    const written = readBarBeat(line, LEGACY_SIX_EIGHT_METER);
    if (!written || !Number.isInteger(written.beat)) return false;
    return beatsToBarBeatParts(element.data.startBeats, LEGACY_SIX_EIGHT_METER).beat >= 3;
  });
}

export function reencodeLegacySixEightRavoscript(source: string): string {
  return reencodeRavoscriptForTimeSignature(source, "6/8", "6/8", LEGACY_SIX_EIGHT_METER);
}
