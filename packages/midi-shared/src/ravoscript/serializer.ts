/*
 * Writes notes, rests and chords as lines that the parser can read. Each function joins a name, a
 * place, a duration and, where it differs from the default, a velocity. Starts in beats are turned
 * into bar and beat by the given meter, so the text has to be read with the same meter to give the
 * same start.
 */
import { formatChordStyle } from "./chordStyle.ts";
import { formatDuration } from "./duration.ts";
import { midiToNoteName } from "./noteName.ts";
import { DEFAULT_VELOCITY, type RavoScriptChord, type RavoScriptNote } from "./parser.ts";
import { type BarBeat, beatsToBarBeat, formatBarBeat } from "./timePosition.ts";
import { DEFAULT_BEATS_PER_BAR, type MeterOrUnits, resolveMeter } from "./timeSignature.ts";

export function serializeNote(note: RavoScriptNote, meterOrUnits: MeterOrUnits = DEFAULT_BEATS_PER_BAR): string {
  const timing = `@${placeText(note.startBeats, meterOrUnits)} → ${formatDuration(note.durationBeats)}`;
  if (note.type === "rest") return `N: rest ${timing}`;
  // The written name wins over the pitch, so a flat isn't respelled: pitch 61 alone would give C#4
  // and not Db4.
  const name = note.noteName || (note.pitch === undefined ? "C4" : midiToNoteName(note.pitch));
  return `N: ${name} ${timing}${velocityText(note.velocity)}`;
}

/**
 * The style is written even when it is a plain block, as `[block]`.
 */
export function serializeChord(chord: RavoScriptChord, meterOrUnits: MeterOrUnits = DEFAULT_BEATS_PER_BAR): string {
  const timing = `@${placeText(chord.startBeats, meterOrUnits)} → ${formatDuration(chord.durationBeats)}`;
  return `C: ${chord.chordName} ${timing} ${formatChordStyle(chord.style)}${velocityText(chord.velocity)}`;
}

/** For a note whose bar and beat are known already, as when a MIDI file's own meters gave them. */
export function serializeNoteAt(
  note: { pitch: number; durationBeats: number; velocity: number },
  position: BarBeat,
): string {
  return `N: ${midiToNoteName(note.pitch)} @${formatBarBeat(position)} → ${formatDuration(note.durationBeats)}${velocityText(note.velocity)}`;
}

/**
 * Takes no name, so black keys come out as sharps. A missing velocity counts as the default and
 * isn't written.
 */
export function serializePitchNote(
  note: { pitch: number; startBeats: number; durationBeats: number; velocity?: number | undefined },
  meterOrUnits: MeterOrUnits = DEFAULT_BEATS_PER_BAR,
): string {
  const { pitch, startBeats, durationBeats, velocity = DEFAULT_VELOCITY } = note;
  return `N: ${midiToNoteName(pitch)} @${placeText(startBeats, meterOrUnits)} → ${formatDuration(durationBeats)}${velocityText(velocity)}`;
}

/**
 * The parser fills in the same constant when no velocity is written, so leaving it out loses
 * nothing. 0 is written, as `~0`.
 */
function velocityText(velocity: number): string {
  return velocity === DEFAULT_VELOCITY ? "" : ` ~${velocity}`;
}

/** What lies before the clip's start is written in bar 0: the notation has no sign, so a bar below it would be lost. */
function placeText(startBeats: number, meterOrUnits: MeterOrUnits): string {
  if (!(startBeats < 0)) return beatsToBarBeat(startBeats, meterOrUnits);
  const { absoluteUnitsPerBar, absoluteUnitPerFeltBeat } = resolveMeter(meterOrUnits);
  // Shifts the start by one bar and counts beats from 1. In 4/4, -1 gives (-1 + 4) / 1 + 1 = 4,
  // written `0:4`.
  const beat = (startBeats + absoluteUnitsPerBar) / absoluteUnitPerFeltBeat + 1;
  // Beat 0 is the earliest place: in 4/4, -5 gives exactly 0, and anything earlier is moved up to
  // it.
  return formatBarBeat({ bar: 0, beat: Math.max(0, beat) });
}
