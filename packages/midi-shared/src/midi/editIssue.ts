export type MidiEditIssueCode =
  | "invalid_operation"
  | "invalid_id"
  | "duplicate_id"
  | "missing_note"
  | "invalid_pitch"
  | "invalid_start"
  | "invalid_duration"
  | "invalid_velocity"
  | "invalid_range"
  | "invalid_grid"
  | "invalid_strength"
  | "invalid_seed"
  | "invalid_semitones"
  | "invalid_offset"
  | "invalid_timing"
  | "parse_error"
  | "unsupported_content"
  | "stale_snapshot"
  | "no_op"
  | "missing_match"
  | "ambiguous_match"
  | "overlapping_edit";

/** A problem with an edit, worded for the agent. `path` says where in the input it lies, as in "notes[0].pitch". */
export interface MidiEditIssue {
  readonly code: MidiEditIssueCode;
  readonly path: string;
  readonly message: string;
}

export function midiEditIssue(code: MidiEditIssueCode, path: string, message: string): MidiEditIssue {
  return Object.freeze({ code, path, message });
}

/** What every entry point of the note edits returns: bad input never throws, and a failure names at least one issue. */
export type MidiEditResult<Payload> =
  ({ readonly ok: true } & Payload) | { readonly ok: false; readonly errors: readonly MidiEditIssue[] };

/** The first issue classifies the whole failure for the agent's tools, so the order is part of the contract. */
export function sortMidiEditIssues(issues: readonly MidiEditIssue[]): readonly MidiEditIssue[] {
  return Object.freeze(
    issues.toSorted(
      (one, other) =>
        compareText(one.path, other.path) ||
        compareText(one.code, other.code) ||
        compareText(one.message, other.message),
    ),
  );
}

export function refused(issues: readonly MidiEditIssue[]) {
  return { ok: false, errors: sortMidiEditIssues(issues) } as const;
}

export function refuse(code: MidiEditIssueCode, path: string, message: string) {
  return refused([midiEditIssue(code, path, message)]);
}

function compareText(one: string, other: string): number {
  return one < other ? -1 : Number(one > other);
}
