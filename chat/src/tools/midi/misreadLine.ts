import { DURATION_REGEX, parseMeterInfo, readBarBeat, TIME_POSITION_REGEX, VELOCITY_REGEX } from "@corvane/midi-shared";

/** The notation reads each new line, but one of them would sound other than it is meant: why, and how to write it. */
export function whyLineIsMisread(edited: string, before: string, timeSignature: string): string | undefined {
  const known = new Set(before.split("\n"));
  const written = edited.split("\n").filter((line) => /^\s*[NC]:/i.test(line) && !known.has(line));

  const partlyRead = written.find(isPartlyRead);
  if (partlyRead) return `${HOW_LINES_ARE_WRITTEN} Only a part can be read of "${shortened(partlyRead)}".`;

  const meter = parseMeterInfo(timeSignature);
  const isBehindItsBar = (line: string) => (readBarBeat(line, meter)?.beat ?? 0) >= meter.feltBeatsPerBar + 1;
  const misplaced = meter.isCompound && written.find(isBehindItsBar);
  if (!misplaced) return undefined;
  return `A bar of ${timeSignature} has ${meter.feltBeatsPerBar} beats, which are dotted quarters: its eighths are at 1, 1.333, 1.667, 2 and so on. Behind the end of its bar is "${misplaced.trim()}".`;
}

const HOW_LINES_ARE_WRITTEN =
  "Each note needs a line of its own, with a real line break and not a written \\n, and its velocity is a whole number from 0 to 127.";

/** The notation takes what it knows and leaves the rest, such as the other notes of a line, or the .8 of "~0.8". */
function isPartlyRead(line: string): boolean {
  const rest = [TIME_POSITION_REGEX, DURATION_REGEX, VELOCITY_REGEX].reduce(
    (text, part) => text.replace(part, ""),
    line,
  );
  return /^\s*N:/.test(line) && !/^\s*N:\s+\S+\s*((\/\/|#).*)?$/.test(rest);
}

const shortened = (line: string): string => (line.length > 80 ? `${line.slice(0, 80).trim()}…` : line.trim());
