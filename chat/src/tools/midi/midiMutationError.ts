/*
 * Gives the refusal of a note edit one error class, with a closed set of codes, and keeps the
 * sentence for repeated edits and a lenient reader of a clip's text.
 */
import type { AgentProjectSnapshot } from "@corvane/page/project/read";
import { ProjectOpError } from "@corvane/project-ops";
import type { BaseSnapshotVerdict } from "./baseSnapshots.ts";

export const MIDI_MUTATION_ERROR_CODES = Object.freeze([
  "INVALID_INPUT",
  "AUDIO_CLIP",
  "SNAPSHOT_STALE",
  "NO_OP",
  "PATCH_FAILED",
  "TRANSFORM_FAILED",
  "UNSUPPORTED_CONTENT",
] as const);

/**
 * Codes of a failed base snapshot check come in by type, so one added there is accepted here at
 * once.
 */
type MidiMutationErrorCode =
  (typeof MIDI_MUTATION_ERROR_CODES)[number] | Extract<BaseSnapshotVerdict, { ok: false }>["code"];

/** Why notes were not changed. */
export class MidiMutationError extends ProjectOpError {
  /**
   * Only narrows the type: a real field would be initialized after `super()` and reset the code.
   */
  declare readonly code: MidiMutationErrorCode;

  constructor(message: string, code: MidiMutationErrorCode) {
    super(message, code);
    // The parent's type fixes its own name.
    Object.defineProperty(this, "name", { value: "MidiMutationError" });
  }
}

export function throwMidiMutationError(message: string, code: MidiMutationErrorCode): never {
  throw new MidiMutationError(message, code);
}

/** What a repeated edit is told instead of a new token. */
export const MUTATION_ALREADY_COMMITTED_MESSAGE =
  "Mutation already committed. Re-inspect the clip with inspect_clip before further MIDI edits.";

/**
 * A missing clip reads like an empty one.
 */
export const readClipScript = ({ entities }: Pick<AgentProjectSnapshot, "entities">, clipId: string): string =>
  entities.clips.get(clipId)?.ravoscript ?? "";
