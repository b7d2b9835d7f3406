// One line of a clip's text is one element:
//
//   N: C4 @1:1 → 1 ~90                a note at bar 1, beat 1, one beat long, velocity 90
//   N: rest @2:1 → 0.5                a rest
//   C: Cmaj7 @2:1 → 2 [strum↑:1/8]    a chord with a playing style
//   // verse                          a comment
import { type ChordStyle, parseChordStyle } from "./chordStyle.ts";
import { DURATION_REGEX, readDuration } from "./duration.ts";
import { noteNameToMidi } from "./noteName.ts";
import { beatsOfBarBeat, readBarBeat } from "./timePosition.ts";
import { DEFAULT_BEATS_PER_BAR, type MeterInfo, type MeterOrUnits, resolveMeter } from "./timeSignature.ts";

/**
 * A rest shares this type but has neither name nor pitch; the overlap resolver skips notes whose
 * pitch is undefined.
 */
export interface RavoScriptNote {
  readonly type: "note" | "rest";
  /** As written: a flat stays a flat. */
  readonly noteName?: string;
  readonly pitch?: number;
  /**
   * Counted from bar 1, beat 1, which is 0; a place in bar 0 gives a negative number. The meter
   * scales it: in 6/8 one written beat is 1.5 of these.
   */
  readonly startBeats: number;
  /**
   * Independent of the meter, unlike the start.
   */
  readonly durationBeats: number;
  /**
   * As written, with no upper limit; 0 for a rest.
   */
  readonly velocity: number;
  /**
   * The trimmed line. The normaliser recognises repeated lines by comparing it.
   */
  readonly sourceLine: string;
}

export interface RavoScriptChord {
  readonly chordName: string;
  readonly startBeats: number;
  readonly durationBeats: number;
  readonly style: ChordStyle;
  readonly velocity: number;
  readonly sourceLine: string;
}

type NoteResult = { type: "note"; data: RavoScriptNote };
type ChordResult = { type: "chord"; data: RavoScriptChord };
type ErrorResult = { type: "error"; error: string };

export type RavoScriptLineResult = { type: "empty" } | NoteResult | ChordResult | ErrorResult;

export const DEFAULT_VELOCITY = 100;

/**
 * The digits must follow the tilde directly; otherwise the default velocity applies.
 */
export const VELOCITY_REGEX = /~(\d+)/;

/**
 * Also lets through spellings such as `Cb4`, which `noteNameToMidi` then refuses.
 */
const NOTE_HEAD = /^N:\s+([A-G][b#]?\d+|rest)\s+@/;
/**
 * Asks for at least one character after the root, so `Am` passes and a bare `C` doesn't.
 */
const CHORD_HEAD = /^C:\s+([A-G][b#]?[a-zA-Z0-9/#()]+)\s+@/;
const STYLE_BRACKET = /\[([^\]]+)\]/;

const V1_COUNT = /×[\d.]+/;
/**
 * Needs whole numbers around the slash right after the arrow: `→ 1/8` matches, `→ 0.5` doesn't.
 */
const V1_FRACTION = /(?:→|[-–—]\s*>)\s*\d+\/\d+/;

/**
 * Shared by every call in this module, so a long old clip warns once and not once per line.
 */
let v1FormatWarned = false;

/**
 * Never throws for an unreadable line but returns an error result, so callers can collect errors
 * and carry on with the next line.
 */
export function parseRavoScriptLine(
  line: string,
  meterOrUnits: MeterOrUnits = DEFAULT_BEATS_PER_BAR,
): RavoScriptLineResult {
  const text = line.trim();
  if (!text || isCommentLine(text)) return { type: "empty" };
  // This changes nothing in how the line is read; fractions go through `readDuration` either way.
  if (!v1FormatWarned && isV1Format(text)) {
    v1FormatWarned = true;
    console.warn(`[RavoScriptParser] Legacy v1 format detected, converting to v2: ${text}`);
  }
  // Capitals matter only later: `n: C4` is sent to the note parser, whose case-sensitive pattern
  // then reports an invalid name.
  const kind = text.slice(0, 2).toUpperCase();
  if (kind === "N:") return parseNoteLine(text, resolveMeter(meterOrUnits));
  if (kind === "C:") return parseChordLine(text, resolveMeter(meterOrUnits));
  return { type: "error", error: `Unknown line format: ${text}` };
}

/**
 * Expects a trimmed line, as leading spaces would hide the marker.
 */
export function isCommentLine(trimmedLine: string): boolean {
  return trimmedLine.startsWith("//") || trimmedLine.startsWith("--") || trimmedLine.startsWith("#");
}

/** The first version of the notation wrote durations as fractions of a whole note. */
export function isV1Format(line: string): boolean {
  return V1_COUNT.test(line) || V1_FRACTION.test(line);
}

/**
 * Reads the timing first, so a line with several mistakes is reported for its format. `line`
 * should be trimmed already, since it becomes `sourceLine` unchanged.
 */
export function parseNoteLine(line: string, meter: MeterInfo): NoteResult | ErrorResult {
  const timing = readTiming(line, meter);
  if (!timing) return { type: "error", error: `Invalid note line format: ${line}` };
  const name = NOTE_HEAD.exec(line)?.[1];
  if (!name) return { type: "error", error: `Invalid note name: ${line}` };
  const { startBeats, durationBeats, velocity } = timing;
  // The velocity is set to 0 whatever the line says.
  if (name === "rest") {
    return { type: "note", data: { type: "rest", startBeats, durationBeats, velocity: 0, sourceLine: line } };
  }
  const pitch = noteNameToMidi(name);
  if (pitch === null) return { type: "error", error: `Invalid note name: ${name}` };
  return {
    type: "note",
    data: { type: "note", noteName: name, pitch, startBeats, durationBeats, velocity, sourceLine: line },
  };
}

/**
 * Works like `parseNoteLine` but doesn't turn the name into pitches. A chord without a bracket
 * gets the block style.
 */
export function parseChordLine(line: string, meter: MeterInfo): ChordResult | ErrorResult {
  const timing = readTiming(line, meter);
  if (!timing) return { type: "error", error: `Invalid chord line format: ${line}` };
  const chordName = CHORD_HEAD.exec(line)?.[1];
  if (!chordName) return { type: "error", error: `Invalid chord name: ${line}` };
  // Cut after the last closing bracket, so that a line full of opening ones isn't searched from each of them.
  const style = STYLE_BRACKET.exec(line.slice(0, line.lastIndexOf("]") + 1))?.[1];
  return { type: "chord", data: { chordName, ...timing, style: parseChordStyle(style ?? "block"), sourceLine: line } };
}

/**
 * Shared by notes and chords. Each part is searched for in the whole line, so `~60` may stand
 * before the arrow. Null means that the place or duration can't be read; a duration of 0 is valid,
 * hence the comparison with null.
 */
function readTiming(line: string, meter: MeterInfo) {
  const place = readBarBeat(line, meter);
  const duration = DURATION_REGEX.exec(line)?.[1];
  const durationBeats = duration === undefined ? null : readDuration(duration);
  if (!place || durationBeats === null) return null;
  const velocity = VELOCITY_REGEX.exec(line)?.[1];
  return {
    startBeats: beatsOfBarBeat(place, meter),
    durationBeats,
    velocity: velocity === undefined ? DEFAULT_VELOCITY : Number(velocity),
  };
}
