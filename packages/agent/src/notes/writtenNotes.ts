/*
 * Reads and replaces the notes text inside a project operation. Both functions switch over the
 * same four operation types, so a new type that carries text needs a case in each. Neither changes
 * the operation it is given.
 */
import type { ProjectOperation } from "@corvane/project-ops";

interface WrittenNotes {
  /** Absent where the clip gets its id only when the operation is applied. */
  readonly clipId?: string;
  readonly text: string;
}

/** The text that the operation writes into a clip, whole. */
export function notesWrittenBy(op: ProjectOperation): WrittenNotes | undefined {
  switch (op.type) {
    case "clip.update":
      return op.patch.ravoscript === undefined ? undefined : { clipId: op.clipId, text: op.patch.ravoscript };
    case "clip.content.replace":
      return { clipId: op.clipId, text: op.ravoscript };
    case "clip.create":
      // An empty text counts as none here, as it does for a new track, while clip.update tests for
      // undefined alone and reports "" as written.
      return op.clip.ravoscript ? { clipId: op.clip.id, text: op.clip.ravoscript } : undefined;
    case "track.create":
      return op.track.ravoscript ? { clipId: op.track.initialClipId, text: op.track.ravoscript } : undefined;
    default:
      return undefined;
  }
}

/**
 * An update that had no ravoscript in its patch gains one.
 */
export function withNotes(op: ProjectOperation, ravoscript: string): ProjectOperation {
  switch (op.type) {
    case "clip.update":
      return { ...op, patch: { ...op.patch, ravoscript } };
    case "clip.content.replace":
      return { ...op, ravoscript };
    case "clip.create":
      return { ...op, clip: { ...op.clip, ravoscript } };
    case "track.create":
      return { ...op, track: { ...op.track, ravoscript } };
    default:
      return op;
  }
}
