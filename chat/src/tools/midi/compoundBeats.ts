import { parseMeterInfo, readBarBeat } from "@corvane/midi-shared";

/**
 * The first new line that counts eighths in 6/8, 9/8 or 12/8, as in "@1:4": the notation counts dotted quarters there, so
 * its note would sound at another place than meant.
 */
export function lineThatCountsEighths(edited: string, before: string, timeSignature: string): string | undefined {
  const meter = parseMeterInfo(timeSignature);
  if (!meter.isCompound) return undefined;
  const known = new Set(before.split("\n"));
  const isBehindItsBar = (line: string) => (readBarBeat(line, meter)?.beat ?? 0) >= meter.feltBeatsPerBar + 1;
  return edited.split("\n").find((line) => /^\s*[NC]:/i.test(line) && !known.has(line) && isBehindItsBar(line));
}

export const howEighthsAreCounted = (timeSignature: string, line: string): string =>
  `A bar of ${timeSignature} has ${parseMeterInfo(timeSignature).feltBeatsPerBar} beats, which are dotted quarters: its eighths are at 1, 1.333, 1.667, 2 and so on. Behind the end of its bar is "${line.trim()}".`;
