export { fileMeterOf } from "./midi/fileTimeline.ts";
export { GENERAL_MIDI_PROGRAMS } from "./midi/generalMidiPrograms.ts";
export { createSeededRandom } from "./midi/humanize.ts";
export { type MidiFileFacts, midiFileFactsSchema, readMidiFileFacts } from "./midi/midiFileFacts.ts";
export {
  importMidiFileMergedRavoScript,
  importMidiFileToRavoScript,
  type MidiFileImport,
  type MidiPartSound,
  midiFileLosses,
  midiFilePartsToRavoScript,
  midiFileStartTiming,
  writtenNoteCount,
} from "./midi/midiFileImport.ts";
export { renderMidiFileRavoScript } from "./midi/midiFileReading.ts";
export { summarizeMidiFile } from "./midi/midiFileSummary.ts";
export { PERCUSSION_CHANNEL } from "./midi/midiPartTrack.ts";
export { applyRavoScriptPatch, MAX_PATCH_EVENTS } from "./midi/ravoscriptPatch.ts";
export { applyMidiTransform } from "./midi/transformAdapter.ts";
export { TEXT_ROUNDING_BEATS } from "./ravoscript/decimalText.ts";
export { DURATION_REGEX } from "./ravoscript/duration.ts";
export {
  reencodeLegacySixEightRavoscript,
  reencodeRavoscriptForTimeSignature,
  usesLegacySixEightEncoding,
} from "./ravoscript/meterReencoding.ts";
export {
  EMPTY_RAVOSCRIPT,
  normalizeRavoScript,
  normalizeRavoScriptLines,
  parseRavoScript,
} from "./ravoscript/normalize.ts";
export { LOWEST_WRITTEN_NOTE, midiToNoteName, NOTE_TO_SEMITONE, noteNameToMidi } from "./ravoscript/noteName.ts";
export { endNotesBy } from "./ravoscript/overhang.ts";
export {
  RAVOSCRIPT_MIN_OVERLAP_TRIM_BEATS,
  resolveRavoScriptNoteOverlaps,
  SHORTEST_EDITED_PIECE_BEATS,
} from "./ravoscript/overlaps.ts";
export { DEFAULT_VELOCITY, parseRavoScriptLine, type RavoScriptNote, VELOCITY_REGEX } from "./ravoscript/parser.ts";
export { serializePitchNote } from "./ravoscript/serializer.ts";
export {
  beatsToBarBeat,
  beatsToBarBeatParts,
  parseTimePosition,
  readBarBeat,
  TIME_POSITION_REGEX,
} from "./ravoscript/timePosition.ts";
export {
  barsToBeats,
  DEFAULT_BEATS_PER_BAR,
  MAX_BEATS_PER_BAR,
  type MeterInfo,
  type MeterOrUnits,
  meterFeltBeatsPerBar,
  metersEquivalent,
  meterUnitsPerBar,
  normalizeTimeSignature,
  parseMeterInfo,
  resolveMeter,
} from "./ravoscript/timeSignature.ts";
export { exactGridBeats, normalizeEngineTimingBeats } from "./ravoscript/timingGrid.ts";
