/*
 * Fixes the form of what set_transport answers: the requested action beside a snapshot of the
 * transport. The schemas are strict and nest into each other, from the notice and the audition up
 * to the whole result, so an unknown field at any of these levels makes the answer invalid. The
 * types at the end are inferred from them and can't drift away.
 */
import { z } from "zod";
import { SET_TRANSPORT_PUBLIC_ACTIONS } from "./transportInput.ts";

/**
 * Shared by error, which holds one or null, and warnings, which holds a list.
 */
const notice = z.strictObject({ code: z.string(), message: z.string() });

/**
 * kind decides which names must be there: a clip needs both, while a range may lack its track.
 */
export const publicTransportAuditionSchema = z.discriminatedUnion("kind", [
  z.strictObject({
    kind: z.literal("clip"),
    trackName: z.string(),
    clipName: z.string(),
    startBeats: z.number(),
    endBeats: z.number(),
  }),
  z.strictObject({
    kind: z.literal("range"),
    trackName: z.string().optional(),
    startBeats: z.number(),
    endBeats: z.number(),
  }),
]);

/** The transport's state after a command, without ids and paths. Positions are in beats. */
export const publicTransportSnapshotSchema = z.strictObject({
  isPlaying: z.boolean(),
  playbackReadiness: z.enum(["idle", "warming", "ready", "error"]).optional(),
  playheadPosition: z.number(),
  playbackStartPosition: z.number().nullable(),
  isLooping: z.boolean(),
  loopStart: z.number(),
  loopEnd: z.number(),
  tempo: z.number(),
  metronomeEnabled: z.boolean().optional(),
  countInEnabled: z.boolean().optional(),
  countInActive: z.boolean(),
  audition: publicTransportAuditionSchema.nullable(),
  /** Null while the audio host has reported nothing. */
  enginePlaying: z.boolean().nullable(),
  error: notice.nullable(),
  lastRequestedAction: z.enum(SET_TRANSPORT_PUBLIC_ACTIONS).nullable(),
  heardAudio: z.literal(false),
  recordingStatus: z.enum(["idle", "starting", "count-in", "recording", "committing"]).optional(),
  monitorEnabled: z.boolean().optional(),
  engineHealth: z.strictObject({ tone: z.string(), title: z.string(), detail: z.string() }).nullish(),
  warnings: z.array(notice).optional(),
});

/**
 * heardAudio stands here and in the snapshot, and both must be false. requestedAction is never
 * null, unlike lastRequestedAction in the snapshot.
 */
export const setTransportResultDataSchema = z.strictObject({
  tool: z.literal("set_transport"),
  requestedAction: z.enum(SET_TRANSPORT_PUBLIC_ACTIONS),
  transport: publicTransportSnapshotSchema,
  heardAudio: z.literal(false),
});

export type PublicTransportAudition = z.infer<typeof publicTransportAuditionSchema>;
export type PublicTransportSnapshot = z.infer<typeof publicTransportSnapshotSchema>;
export type SetTransportResultData = z.infer<typeof setTransportResultDataSchema>;
