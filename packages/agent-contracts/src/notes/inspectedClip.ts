/*
 * Describes what looking at a clip returns: its script with the token for changing it, or a result
 * whose `expansion` says how much it holds. The token and names use the schemas of clipAddress.ts,
 * so they keep the same limits as in a note edit.
 */
import { z } from "zod";
import { wholeNumber } from "../bounds.ts";
import { baseSnapshotSchema, qualifiedNameSchema } from "./clipAddress.ts";

/**
 * The script may be an empty string, but the token must have at least one character.
 */
export const inspectedRavoScriptSchema = z.strictObject({
  projectRevision: wholeNumber.min(0),
  trackName: qualifiedNameSchema,
  clipName: qualifiedNameSchema,
  version: wholeNumber.min(0),
  ravoscript: z.string(),
  baseSnapshot: baseSnapshotSchema,
});

/** Places a clip, without its notes. */
export const inspectClipCompactResultSchema = z.strictObject({
  expansion: z.literal("compact"),
  projectRevision: wholeNumber.min(0),
  trackName: qualifiedNameSchema,
  clipName: qualifiedNameSchema,
  name: z.string().optional(),
  trackKind: z.enum(["midi", "audio"]).optional(),
  startBeat: z.number(),
  lengthBeats: z.number().min(0),
  contentOffsetBeats: z.number().optional(),
  version: wholeNumber.min(0).optional(),
});

/** Adds the committed text and the token with which the note tools may change it. */
export const inspectClipExpandedMidiResultSchema = z.strictObject({
  expansion: z.literal("expanded_midi"),
  projectRevision: wholeNumber.min(0),
  trackName: qualifiedNameSchema,
  clipName: qualifiedNameSchema,
  name: z.string().optional(),
  trackKind: z.literal("midi"),
  startBeat: z.number(),
  lengthBeats: z.number().min(0),
  contentOffsetBeats: z.number().optional(),
  version: wholeNumber.min(0),
  ravoscript: z.string(),
  baseSnapshot: baseSnapshotSchema,
});

/**
 * `expansion` alone picks the shape, so a compact result with a `baseSnapshot` is refused as an
 * unknown key instead of being tried as the expanded one.
 */
export const inspectClipMidiResultDataSchema = z.discriminatedUnion("expansion", [
  inspectClipCompactResultSchema,
  inspectClipExpandedMidiResultSchema,
]);
