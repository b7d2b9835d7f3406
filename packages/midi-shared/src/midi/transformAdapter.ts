import { isNonEmptyText } from "@corvane/sound-catalog";
import { SHORTEST_EDITED_PIECE_BEATS } from "../ravoscript/overlaps.ts";
import type { MeterOrUnits } from "../ravoscript/timeSignature.ts";
import { type MidiEditResult, midiEditIssue, refuse, refused } from "./editIssue.ts";
import {
  decodeEngineSnapshot,
  engineNoteId,
  serializeEngineNotes,
  soundsLike,
  trimSamePitchOverlaps,
  verifyPlaybackProjection,
} from "./engineScript.ts";
import type { EngineNote, NoteOperation } from "./engineTypes.ts";
import { type TransformOperation, type TransformTarget, validateTransformOperations } from "./transformOperations.ts";
import { applyNoteOperations } from "./transforms.ts";

export const MAX_TRANSFORM_SOURCE_CHARS = 512000;
export const MAX_TRANSFORM_NOTES = 8192;
export const DEFAULT_TRANSFORM_SNAPSHOT_ID = "midi-transform-batch";
/** A note that was played a little before its bar is copied to the start: less than a thirty-second note. */
const EARLY_BEATS = 0.12;
/** Above every line of the longest source, so that the ids of new notes never meet those of read ones. */
export const MINTED_NOTE_LINE_BASE = 1000000;

interface TransformOptions {
  readonly meter?: MeterOrUnits;
  readonly snapshotId?: string | undefined;
  readonly toolName?: string | undefined;
}

interface TransformedClip {
  readonly source: string;
  readonly notes: readonly EngineNote[];
  /** The text with each note as long as it was, before those that reach into the next one of their pitch were cut. */
  readonly meant: string;
}

/**
 * Changes the notes of a clip's text and writes the whole text anew. It is refused unless the new text can be read back
 * and sounds exactly as it should.
 */
export function applyMidiTransform(
  source: string,
  operations: unknown,
  { meter, snapshotId, toolName }: TransformOptions = {},
): MidiEditResult<TransformedClip> {
  if (typeof source !== "string") return refuse("invalid_operation", "source", "Source must be a string");
  if (source.length > MAX_TRANSFORM_SOURCE_CHARS) {
    return refuse("invalid_operation", "source", `Source exceeds ${MAX_TRANSFORM_SOURCE_CHARS} characters`);
  }
  const accepted = validateTransformOperations(operations, toolName);
  if (!accepted.ok) return accepted;

  const id = isNonEmptyText(snapshotId) ? snapshotId : DEFAULT_TRANSFORM_SNAPSHOT_ID;
  const decoded = decodeEngineSnapshot(source, { id, source, meter });
  if (!decoded.ok) return decoded;
  if (decoded.notes.length > MAX_TRANSFORM_NOTES) {
    const message = `Source decodes to ${decoded.notes.length} notes (max ${MAX_TRANSFORM_NOTES})`;
    return refuse("invalid_operation", "source", message);
  }

  const lowered = lowerTransformOperations(decoded.notes, accepted.operations, id);
  if (!lowered.ok) return lowered;
  const applied = applyNoteOperations(decoded.notes, lowered.operations);
  if (!applied.ok) return applied;
  if (applied.notes.length > MAX_TRANSFORM_NOTES) {
    const message = `Transform would produce ${applied.notes.length} notes (max ${MAX_TRANSFORM_NOTES})`;
    return refuse("invalid_operation", "operations", message);
  }

  const notes = trimSamePitchOverlaps(applied.notes, SHORTEST_EDITED_PIECE_BEATS);
  const written = serializeEngineNotes(notes, meter);
  if (written.length > MAX_TRANSFORM_SOURCE_CHARS) {
    return refuse("invalid_operation", "source", `Transform result exceeds ${MAX_TRANSFORM_SOURCE_CHARS} characters`);
  }
  if (soundTheSame(applied.notes, decoded.notes)) {
    return refuse("no_op", "operations", "Transform produces no musical change");
  }
  const readBack = decodeEngineSnapshot(written, { id: `${id}:result`, source: written, meter });
  if (!readBack.ok) {
    const message = "Transform result failed lossless codec validation";
    return refused([midiEditIssue("unsupported_content", "source", message), ...readBack.errors]);
  }
  const issues = verifyPlaybackProjection(written, notes, meter);
  return issues.length > 0
    ? refused(issues)
    : { ok: true, source: written, notes, meant: serializeEngineNotes(applied.notes, meter) };
}

/**
 * Turns the agent's operations into note operations. Each one's target is resolved against the notes as the earlier ones
 * leave them.
 */
export function lowerTransformOperations(
  notes: readonly EngineNote[],
  operations: readonly TransformOperation[],
  snapshotId: string,
): MidiEditResult<{ readonly operations: readonly NoteOperation[] }> {
  const lowered: NoteOperation[] = [];
  let working = notes;
  let minted = 0;
  const mintId = () => engineNoteId(snapshotId, MINTED_NOTE_LINE_BASE + minted++);

  for (const [index, operation] of operations.entries()) {
    const path = `operations[${index}]`;
    const selected = notesOfTarget(working, operation.target);
    if (operation.target.kind === "beat_range" && selected.length !== operation.target.expectedNoteCount) {
      const { startBeat, endBeat, expectedNoteCount } = operation.target;
      const message = `expectedNoteCount ${expectedNoteCount} does not match ${selected.length} onset(s) in [${startBeat}, ${endBeat})`;
      return refuse("stale_snapshot", `${path}.target.expectedNoteCount`, message);
    }
    const count = working.length + selected.length;
    if (operation.op === "duplicate_range" && count > MAX_TRANSFORM_NOTES) {
      const message = `duplicate_range would produce ${count} notes (max ${MAX_TRANSFORM_NOTES})`;
      return refuse("invalid_operation", path, message);
    }
    // The engine would put them all on the start, one on top of the other.
    const isTooEarly = ({ startBeats }: EngineNote) =>
      operation.op === "duplicate_range" && startBeats + operation.offsetBeats < -EARLY_BEATS;
    const earlyCount = selected.filter(isTooEarly).length;
    if (earlyCount > 0) {
      return refuse(
        "invalid_offset",
        `${path}.offsetBeats`,
        `Copies of ${earlyCount} note(s) would begin before beat 0`,
      );
    }
    const noteOperation = lowerOperation(operation, selected, selected.length < working.length, mintId);
    const result = applyNoteOperations(working, [noteOperation]);
    if (!result.ok) return result;
    lowered.push(noteOperation);
    working = result.notes;
  }
  return { ok: true, operations: lowered };
}

function notesOfTarget(notes: readonly EngineNote[], target: TransformTarget): readonly EngineNote[] {
  if (target.kind === "all") return notes;
  return notes.filter(({ startBeats }) => startBeats >= target.startBeat && startBeats < target.endBeat);
}

function lowerOperation(
  operation: TransformOperation,
  selected: readonly EngineNote[],
  isPartial: boolean,
  mintId: () => string,
): NoteOperation {
  const selectedIds = selected.map((note) => note.id);
  const noteIds = isPartial ? selectedIds : undefined;
  switch (operation.op) {
    case "transpose":
      return { kind: "transpose", noteIds, semitones: operation.semitones };
    case "quantize":
      return { kind: "quantize", noteIds, gridBeats: operation.gridBeats, strength: operation.strength };
    case "humanize": {
      const { seed, timingBeats, velocityAmount } = operation;
      // A quarter beat apart, none of a hi-hat's sixteenths could move against another: all would only be late.
      return {
        kind: "humanize",
        noteIds,
        seed,
        timingBeats,
        velocityAmount,
        closestBeats: SHORTEST_EDITED_PIECE_BEATS,
      };
    }
    case "duplicate_range": {
      const { offsetBeats } = operation;
      return { kind: "duplicate", items: selectedIds.map((sourceId) => ({ sourceId, newId: mintId(), offsetBeats })) };
    }
    case "delete_range":
      return { kind: "delete", noteIds: selectedIds };
  }
}

function soundTheSame(notes: readonly EngineNote[], others: readonly EngineNote[]): boolean {
  return notes.length === others.length && notes.every((note, index) => soundsLike(note, others[index]!));
}
