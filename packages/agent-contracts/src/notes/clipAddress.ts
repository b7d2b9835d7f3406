import { textLength } from "@corvane/sound-catalog";
import { z } from "zod";
import { displayNameSchema } from "../structure/fields.ts";

export const MIDI_MUTATION_MAX_DISPLAY_NAME_CHARS = 256;
export const MIDI_MUTATION_MAX_BASE_SNAPSHOT_CHARS = 8192;

/** Keys that no public input of the note tools carries: names and the token alone address the clip. */
export const MIDI_MUTATION_FORBIDDEN_PUBLIC_INPUT_KEYS = Object.freeze([
  "clipId",
  "trackId",
  "projectId",
  "expectedProjectRevision",
  "revision",
  "version",
  "sourceHash",
  "hash",
  "uuid",
  "noteIds",
  "noteId",
] as const);

export const qualifiedNameSchema = displayNameSchema.check(...textLength(0, MIDI_MUTATION_MAX_DISPLAY_NAME_CHARS));

/** The opaque token that ties a note edit to the clip state that the model last saw. */
export const baseSnapshotSchema = z.string().check(...textLength(1, MIDI_MUTATION_MAX_BASE_SNAPSHOT_CHARS));

export const midiMutationBaseSchema = z.strictObject({
  trackName: qualifiedNameSchema,
  clipName: qualifiedNameSchema,
  baseSnapshot: baseSnapshotSchema,
});
