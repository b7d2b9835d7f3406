/*
 * Describes with zod what stored receipts and snapshots must look like, and offers the checks that
 * reading and upgrading go by. The small record schemas are combined into those for inverses and
 * whole snapshots. The functions answer with a yes or no or with null instead of throwing, so a
 * damaged receipt counts as one that can't be read.
 */
import {
  audioClipStateV1Schema,
  type EngineProjectSnapshot,
  type GuardedProjectInverse,
  type NormalizedChange,
  validateOps,
} from "@corvane/project-ops";
import { automationLaneSchema } from "@corvane/sound-catalog";
import { z } from "zod";

// What is looked at before a stored receipt is trusted. Fields that aren't named here are carried along as they are.

const filledText = z.string().min(1);
const count = z.int().min(0);

const projectRecordSchema = z.looseObject({ id: filledText, name: z.string(), revision: count });

const trackRecordSchema = z.looseObject({
  id: filledText,
  name: z.string(),
  ravoscript: z.string(),
  version: count,
  orderIndex: count,
  recordArmed: z.boolean(),
  monitorEnabled: z.boolean(),
});

const clipRecordSchema = z.looseObject({
  id: filledText,
  trackId: filledText,
  name: z.string(),
  ravoscript: z.string(),
  version: count,
  startBeat: z.number(),
  lengthBeats: z.number(),
  contentOffsetBeats: z.number(),
  audioState: audioClipStateV1Schema.nullish(),
});

/**
 * The three records must be there even when they are empty. The project may be absent, but null is
 * refused.
 */
const entitySnapshotsSchema = z.looseObject({
  tracks: byId(trackRecordSchema),
  clips: byId(clipRecordSchema),
  automationLanes: byId(automationLaneSchema),
  project: projectRecordSchema.optional(),
});

/**
 * Besides the form of each entity this checks its key: a clip with id "a" stored under "b" fails.
 * As a function declaration it can be used by the schema above it.
 */
function byId(entity: z.ZodType<{ id: string }>) {
  return z
    .record(filledText, entity)
    .refine((entities) => Object.entries(entities).every(([id, own]) => own.id === id));
}

/**
 * The operations are left unknown here, because validateOps judges them afterwards.
 */
const inverseSchema = z.looseObject({
  supported: z.boolean(),
  reason: z.string().optional(),
  beforeSnapshots: entitySnapshotsSchema,
  afterSnapshots: entitySnapshotsSchema,
  inverseOps: z.array(z.unknown()),
});

/** Null counts as a value, as in the changes themselves. */
const changesSchema = z.array(
  z
    .looseObject({ path: filledText })
    .refine((change) => Object.hasOwn(change, "before") || Object.hasOwn(change, "after")),
);

/**
 * Here tracks and clips are lists, unlike in an inverse, where they are records by id.
 */
const snapshotSchema = z.looseObject({
  projectId: filledText,
  revision: count,
  project: projectRecordSchema,
  tracks: z.array(trackRecordSchema),
  clips: z.array(clipRecordSchema),
  automationLanes: z.array(automationLaneSchema).optional(),
});

const ids = z.array(filledText);

/** What a mutation touched: the part that the receipts of every version have. */
export const mutationImpactSchema = z.object({
  affectedTrackIds: ids,
  affectedClipIds: ids,
  affectedAutomationLaneIds: ids,
  deletedClipIds: ids,
  deletedTrackIds: ids,
  deletedAutomationLaneIds: ids,
  projectUpdated: z.boolean(),
});

export function isChangeList(value: unknown): value is NormalizedChange[] {
  return changesSchema.safeParse(value).success;
}

export function isWholeSnapshot(value: unknown): value is EngineProjectSnapshot {
  return snapshotSchema.safeParse(value).success;
}

export function readGuardedInverse(value: unknown): GuardedProjectInverse | null {
  // The parse only decides; what is returned is built from the value itself, with its operations
  // replaced by the validated ones.
  if (!inverseSchema.safeParse(value).success) return null;
  const inverse = value as GuardedProjectInverse;
  // validateOps throws for an operation it doesn't know, which here means that there is no
  // readable inverse.
  try {
    return { ...inverse, inverseOps: validateOps(inverse.inverseOps) };
  } catch {
    return null;
  }
}
