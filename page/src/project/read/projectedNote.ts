/** One note line of a script. */
export interface NoteOccurrence {
  /** Counted from 0. */
  readonly line: number;
  readonly note: NoteValues;
  /** How many earlier lines say exactly the same. */
  readonly ordinal: number;
}

export interface NoteValues {
  readonly pitch: number;
  readonly startBeats: number;
  readonly durationBeats: number;
  readonly velocity: number;
}

/** A note as it sounds, known by the line that wrote it. */
export interface ProjectedNote extends NoteValues {
  /** `"note:clip-7:line_3"` */
  readonly id: string;
  readonly track: number;
  readonly sourceLineIndex: number;
  readonly occurrence: NoteOccurrence;
  /** Lines of the same pitch just before it that it swallowed. */
  readonly collapsed?: readonly NoteOccurrence[];
  readonly isPreview: boolean;
  readonly previewType: string | null;
}

/** A script as it was at one time, with every note line in it. */
export interface ScriptRevision {
  /** The clip, or the track whose own script it is. */
  readonly entityId: string;
  readonly source: string;
  readonly occurrences: readonly NoteOccurrence[];
}
