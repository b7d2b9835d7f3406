export {
  type MidiEditIssue,
  type MidiEditIssueCode,
  type MidiEditResult,
  midiEditIssue,
  sortMidiEditIssues,
} from "./midi/editIssue.ts";
export {
  decodeEngineSnapshot,
  type EngineSnapshot,
  engineNoteId,
  serializeEngineNotes,
  trimSamePitchOverlaps,
  verifyPlaybackProjection,
} from "./midi/engineScript.ts";
export {
  compareEngineNotes,
  DEFAULT_HUMANIZE_SEED,
  type DuplicateItem,
  type EngineNote,
  MAX_ENGINE_BEATS,
  MIN_NOTE_DURATION_BEATS,
  type NoteOperation,
  type NotePatch,
  TIMING_UNIT_BEATS,
} from "./midi/engineTypes.ts";
export { clampVelocity, createSeededRandom, keepSamePitchSpacing } from "./midi/humanize.ts";
export * from "./midi/ravoscriptPatch.ts";
export * from "./midi/transformAdapter.ts";
export * from "./midi/transformOperations.ts";
export * from "./midi/transforms.ts";
export { validateBeatRange, validateNote, validateNoteOperation, validateNotes } from "./midi/validation.ts";
export * from "./ravoscript/chordStyle.ts";
export { DURATION_REGEX, formatDuration, parseDuration, rewriteDuration } from "./ravoscript/duration.ts";
export * from "./ravoscript/meterReencoding.ts";
export * from "./ravoscript/normalize.ts";
export * from "./ravoscript/noteName.ts";
export { RAVOSCRIPT_MIN_OVERLAP_TRIM_BEATS, resolveRavoScriptNoteOverlaps } from "./ravoscript/overlaps.ts";
export * from "./ravoscript/parser.ts";
export * from "./ravoscript/serializer.ts";
export {
  type BarBeat,
  beatsToBarBeat,
  beatsToBarBeatParts,
  formatBarBeat,
  parseTimePosition,
  TIME_POSITION_REGEX,
} from "./ravoscript/timePosition.ts";
export * from "./ravoscript/timeSignature.ts";
export * from "./ravoscript/timingGrid.ts";
