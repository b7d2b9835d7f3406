// The rules for every value that a note edit takes. The values come from the agent, so each may be of any type; a rule
// gives the issues it finds at the given path, and none for a valid value.
import { isFiniteNumber, isNonEmptyText, isRecord } from "@corvane/sound-catalog";
import { normalizeEngineTimingBeats } from "../ravoscript/timingGrid.ts";
import { type MidiEditIssue, type MidiEditIssueCode, midiEditIssue, sortMidiEditIssues } from "./editIssue.ts";
import { MAX_ENGINE_BEATS, MIN_NOTE_DURATION_BEATS, type NoteOperation } from "./engineTypes.ts";

type Issues = readonly MidiEditIssue[];
type Rule = (value: unknown, path: string) => Issues;

/**
 * Shared by every rule that finds nothing. It must stay empty, so code that collects issues
 * spreads a result into an array of its own before it pushes.
 */
const VALID: Issues = [];

/**
 * `rule`, `beats` and the checks are function declarations further down. Hoisting lets these
 * constants call them while the module loads; as arrow constants they would not be ready yet.
 */
const noteId = rule("invalid_id", "Note id must be a non-empty string", isNonEmptyText);
const pitch = rule("invalid_pitch", "Pitch must be an integer in 0..127", isMidiByte);
const startBeats = beats("startBeats", "invalid_start", 0);
const durationBeats = beats("durationBeats", "invalid_duration", MIN_NOTE_DURATION_BEATS);
const velocity = rule("invalid_velocity", "Velocity must be an integer in 0..127", isMidiByte);

/**
 * Kept apart from the id because the two users differ: a whole note must pass all four, a patch
 * only those it contains. An id inside a patch is not checked.
 */
const noteFields = { pitch, startBeats, durationBeats, velocity };

/** The rules of the fields that notes and operations have, by the field's name. */
const fieldRules = {
  ...noteFields,
  noteId,
  gridBeats: beats("gridBeats", "invalid_grid", MIN_NOTE_DURATION_BEATS),
  strength: rule(
    "invalid_strength",
    "strength must be a finite number in 0..1",
    (value) => value === undefined || isFiniteIn(value, 0, 1),
  ),
  seed: rule(
    "invalid_seed",
    "seed must be a finite integer (normalized to uint32 via >>> 0)",
    (value) => value === undefined || Number.isInteger(value),
  ),
  semitones: rule("invalid_semitones", "semitones must be a finite integer", Number.isInteger),
  offsetBeats: beats("offsetBeats", "invalid_offset", -MAX_ENGINE_BEATS),
  timingBeats: beats("timingBeats", "invalid_timing", 0),
  velocityAmount: rule("invalid_velocity", "velocityAmount must be a finite number >= 0", (value) =>
    isFiniteIn(value, 0, Number.MAX_VALUE),
  ),
} satisfies Record<string, Rule>;

/**
 * A union of the literal names, since the table above uses `satisfies` and not a type annotation.
 * A misspelt field passed to `selectionAnd` or `validateFields` therefore fails to compile.
 */
type FieldName = keyof typeof fieldRules;

/**
 * These two stay out of `fieldRules` because the ends of a range are also compared with each
 * other, which a rule for a single value can't do.
 */
const rangeStart = beats("startBeat", "invalid_range", 0);
const rangeEnd = beats("endBeat", "invalid_range", 0);

/** A note lies in a range when it starts in [startBeat, endBeat), however long it lasts. */
export function validateBeatRange(startBeat: unknown, endBeat: unknown, path: string): Issues {
  const issues = [...rangeStart(startBeat, `${path}.startBeat`), ...rangeEnd(endBeat, `${path}.endBeat`)];
  // Compares the ends even if one has already failed its own rule: start 2 with end -1 gives an
  // issue for the end and another for the order. Equal ends pass, as an empty range.
  if (isFiniteNumber(startBeat) && isFiniteNumber(endBeat) && endBeat < startBeat) {
    const message = "endBeat must be >= startBeat for half-open [startBeat, endBeat)";
    issues.push(midiEditIssue("invalid_range", path, message));
  }
  return issues;
}

export function validateNote(note: unknown, path: string): Issues {
  if (!isRecord(note)) return [midiEditIssue("invalid_operation", path, "Note must be a non-null object")];
  const issues = [...noteId(note.id, `${path}.id`)];
  // Walks the rules and not the note's own keys, so a missing field is checked as undefined and
  // fails, and unknown fields go unnoticed.
  for (const [field, check] of Object.entries(noteFields)) issues.push(...check(note[field], `${path}.${field}`));
  return issues;
}

export function validateNotes(notes: readonly unknown[], prefix = "notes"): Issues {
  const issues = notes.flatMap((note, index) => validateNote(note, `${prefix}[${index}]`));
  // Anything that isn't a record becomes undefined instead of being dropped, so that the indexes
  // still match those of `notes`.
  const repeated = repeatedIds(notes.map((note) => (isRecord(note) ? note.id : undefined)));
  for (const { id, index, first } of repeated) {
    const message = `Duplicate note id "${id}" (also at ${prefix}[${first}].id)`;
    issues.push(midiEditIssue("duplicate_id", `${prefix}[${index}].id`, message));
  }
  // The duplicates were appended after all the issues of single notes; sorting brings them
  // together.
  return sortMidiEditIssues(issues);
}

export function validateNoteOperation(operation: unknown, path: string): Issues {
  if (!isRecord(operation)) {
    return [midiEditIssue("invalid_operation", path, "Operation must be a non-null object")];
  }
  const { kind } = operation;
  // Has to come before the lookup in `operationRules`, which would otherwise give undefined for an
  // unknown kind.
  if (!isOperationKind(kind)) {
    return [midiEditIssue("invalid_operation", `${path}.kind`, "Operation kind must be a supported string")];
  }
  return sortMidiEditIssues(operationRules[kind](operation, path));
}

type OperationRule = (operation: Record<string, unknown>, path: string) => Issues;

/**
 * Also serves as the list of supported kinds. The Record type makes the compiler ask for a rule
 * when `NoteOperation` gains a kind.
 */
const operationRules: Readonly<Record<NoteOperation["kind"], OperationRule>> = {
  insert: validateNewNotes,
  update: validateUpdate,
  transpose: selectionAnd("semitones"),
  quantize: selectionAnd("gridBeats", "strength"),
  humanize: selectionAnd("seed", "timingBeats", "velocityAmount"),
  duplicate: validateDuplicate,
  delete: selectionAnd(),
  replaceRange: (operation, path) => [
    ...validateBeatRange(operation.startBeat, operation.endBeat, path),
    ...validateNewNotes(operation, path),
  ],
};

function isOperationKind(kind: unknown): kind is NoteOperation["kind"] {
  // `in` or a plain lookup would also find inherited names, so "constructor" would pass as a kind
  // and call something that isn't a rule.
  return typeof kind === "string" && Object.hasOwn(operationRules, kind);
}

/**
 * Builds the rule of an operation on selected notes: the optional `noteIds` first, then the named
 * fields. Without names, as for delete, only the ids are checked.
 */
function selectionAnd(...fields: FieldName[]): OperationRule {
  return (operation, path) => [
    ...validateNoteIds(operation.noteIds, `${path}.noteIds`),
    ...validateFields(operation, fields, path),
  ];
}

export function validateFields(record: object, fields: readonly FieldName[], path: string): Issues {
  // The spread takes own properties only. A field that is absent reads as undefined, and its rule
  // decides: `strength` and `seed` accept that, `gridBeats` doesn't.
  const values: { readonly [field: string]: unknown } = { ...record };
  return fields.flatMap((field) => fieldRules[field](values[field], `${path}.${field}`));
}

/**
 * Used by insert and replaceRange. It looks for repeated ids among the given notes only, not
 * against notes that exist already.
 */
function validateNewNotes({ notes }: Record<string, unknown>, path: string): Issues {
  if (!Array.isArray(notes)) return [midiEditIssue("invalid_operation", `${path}.notes`, "notes must be an array")];
  return [
    ...notes.flatMap((note, index) => validateNote(note, `${path}.notes[${index}]`)),
    ...repeatedIds(notes.map((note) => (isRecord(note) ? note.id : undefined))).map(({ id, index }) =>
      midiEditIssue("duplicate_id", `${path}.notes[${index}].id`, `Duplicate note id "${id}" in notes`),
    ),
  ];
}

function validateUpdate(operation: Record<string, unknown>, path: string): Issues {
  const issues = [...noteId(operation.noteId, `${path}.noteId`)];
  const { patch } = operation;
  if (!isRecord(patch)) {
    return [...issues, midiEditIssue("invalid_operation", `${path}.patch`, "patch must be a non-null object")];
  }
  for (const [field, check] of Object.entries(noteFields)) {
    // An absent field is fine, but one that is present must be valid, even when its value is
    // undefined.
    if (Object.hasOwn(patch, field)) issues.push(...check(patch[field], `${path}.patch.${field}`));
  }
  return issues;
}

function validateDuplicate({ items }: Record<string, unknown>, path: string): Issues {
  if (!Array.isArray(items)) return [midiEditIssue("invalid_operation", `${path}.items`, "items must be an array")];
  const issues = items.flatMap((item: unknown, index) => {
    const itemPath = `${path}.items[${index}]`;
    if (!isRecord(item)) {
      return [midiEditIssue("invalid_operation", itemPath, "Duplicate item must be a non-null object")];
    }
    return [
      ...noteId(item.sourceId, `${itemPath}.sourceId`),
      ...noteId(item.newId, `${itemPath}.newId`),
      ...fieldRules.offsetBeats(item.offsetBeats, `${itemPath}.offsetBeats`),
    ];
  });
  // Only new ids have to differ. The same `sourceId` may occur in several items, which copies one
  // note more than once.
  const repeated = repeatedIds(items.map((item: unknown) => (isRecord(item) ? item.newId : undefined)));
  return [
    ...issues,
    ...repeated.map(({ id, index }) =>
      midiEditIssue("duplicate_id", `${path}.items[${index}].newId`, `Duplicate note id "${id}" in duplicate items`),
    ),
  ];
}

function validateNoteIds(noteIds: unknown, path: string): Issues {
  // Leaving the ids out is valid and so is an empty array, but null falls through to the array
  // check and gives an issue.
  if (noteIds === undefined) return VALID;
  if (!Array.isArray(noteIds)) return [midiEditIssue("invalid_operation", path, "noteIds must be an array")];
  return [
    ...noteIds.flatMap((id, index) => noteId(id, `${path}[${index}]`)),
    ...repeatedIds(noteIds).map(({ id, index }) =>
      midiEditIssue("duplicate_id", `${path}[${index}]`, `Duplicate note id "${id}" in noteIds`),
    ),
  ];
}

/**
 * Reports each further occurrence together with the index of the first, not of the one before:
 * "b", "b", "b" gives 1 and 2, both with first 0. Empty or non-text ids are passed over, since the
 * id rule reports those.
 */
function repeatedIds(ids: readonly unknown[]) {
  const firstIndex = new Map<string, number>();
  const repeated: { id: string; index: number; first: number }[] = [];
  ids.forEach((id, index) => {
    if (!isNonEmptyText(id)) return;
    const first = firstIndex.get(id);
    // Compared with undefined because 0 is a valid first index and would count as missing in a
    // truth test.
    if (first === undefined) firstIndex.set(id, index);
    else repeated.push({ id, index, first });
  });
  return repeated;
}

function rule(code: MidiEditIssueCode, message: string, isValid: (value: unknown) => boolean): Rule {
  return (value, path) => (isValid(value) ? VALID : [midiEditIssue(code, path, message)]);
}

/** Beats must lie on the timing grid: rounding them here would move notes without a word. */
function beats(field: string, code: MidiEditIssueCode, min: number): Rule {
  return (value, path) => {
    // Comes first so that only a finite number within bounds reaches the rounding.
    if (!isFiniteIn(value, min, MAX_ENGINE_BEATS)) {
      const message = `${field} must be a finite number in ${min}..${MAX_ENGINE_BEATS}`;
      return [midiEditIssue(code, path, message)];
    }
    const nearest = normalizeEngineTimingBeats(value);
    // Exact on purpose: 0.1234567 differs from its nearest grid value 0.123457 by about 0.0000003
    // and is refused.
    if (value === nearest) return VALID;
    const message = `${field} must align to the 6-decimal engine timing grid; received ${value} beats, nearest ${nearest} beats, residual ${Math.abs(value - nearest)} beats exceeds tolerance 0 beats`;
    return [midiEditIssue(code, path, message)];
  };
}

function isFiniteIn(value: unknown, min: number, max: number): value is number {
  // Both bounds are included. The type check goes first, as a comparison alone would turn the text
  // "60" into a number.
  return isFiniteNumber(value) && value >= min && value <= max;
}

function isMidiByte(value: unknown): boolean {
  return Number.isInteger(value) && isFiniteIn(value, 0, 127);
}
