/*
 * Condenses the facts of a MIDI file into a description without the notes themselves. Ticks become
 * positions on the file's timeline of meter segments, and each part's notes shrink to a count. One
 * function starts from bytes and derives the segments itself; the other takes facts and segments
 * from a caller that needs them for its own work too, as the reader does.
 */
import type { MidiFileDescription } from "@corvane/agent-contracts";
import { normalizeEngineTimingBeats } from "../ravoscript/timingGrid.ts";
import {
  barsElapsed,
  countsFileBars,
  type MeterSegment,
  MIDI_DEFAULT_TIME_SIGNATURE,
  segmentsOfFacts,
  timelinePositionAt,
} from "./fileTimeline.ts";
import { type MidiFileFacts, type MidiReadOptions, readMidiFileFacts } from "./midiFileFacts.ts";
import { packedNoteCount } from "./packedNotes.ts";
import { MIDI_DEFAULT_TEMPO_BPM } from "./tempoMap.ts";

/** What is in a MIDI file, without its notes. The lists hold the changes that the file states; the defaults hold before. */
export interface MidiFileSummary extends MidiFileDescription {
  readonly skippedTempoCount: number;
  readonly skippedTimeSignatureCount: number;
}

export function summarizeMidiFile(bytes: Uint8Array, options?: MidiReadOptions): MidiFileSummary {
  const facts = readMidiFileFacts(bytes, options);
  return summaryOfFacts(facts, segmentsOfFacts(facts));
}

/**
 * The segments must come from these same facts, or the positions and the length in bars won't
 * match the file.
 */
export function summaryOfFacts(facts: MidiFileFacts, segments: readonly MeterSegment[]): MidiFileSummary {
  const { format, ppq, tempos, meterChanges, endTicks, durationSeconds } = facts;
  // Taking the packed notes out of each part keeps them from travelling along with the summary.
  const parts = facts.parts.map(({ notes, ...part }) => ({ ...part, noteCount: packedNoteCount(notes) }));
  // A meter change before tick 0 is reported at the file's start. The flag for differing studio
  // bars is present only if at least one segment is counted differently, and is otherwise left out
  // rather than false.
  return {
    format,
    parts,
    tempos: tempos.map(({ ticks, bpm }) => ({ bpm, at: timelinePositionAt(ticks, segments, ppq) })),
    timeSignatures: meterChanges.map(({ ticks, numerator, denominator }) => ({
      numerator,
      denominator,
      at: timelinePositionAt(Math.max(0, ticks), segments, ppq),
    })),
    skippedTempoCount: facts.skippedTempoCount,
    skippedTimeSignatureCount: facts.skippedTimeSignatureCount,
    defaultTempoBpm: MIDI_DEFAULT_TEMPO_BPM,
    defaultTimeSignature: MIDI_DEFAULT_TIME_SIGNATURE,
    noteCount: parts.reduce((sum, { noteCount }) => sum + noteCount, 0),
    lengthQuarterNotes: normalizeEngineTimingBeats(endTicks / ppq),
    lengthBars: barsElapsed(endTicks, segments, ppq),
    ...(!segments.every(countsFileBars) && { studioBarsDifferFromFile: true }),
    durationSeconds,
  };
}
