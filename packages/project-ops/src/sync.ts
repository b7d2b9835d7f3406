// The records as the hosted service and the bridge to the page exchange them. They are read leniently: fields that this
// program doesn't know are dropped, so that the other side may be newer.
import { AUTOMATION_RECORDING_MODES, isRecord, type ProjectAssetReference } from "@corvane/sound-catalog";
import { z } from "zod";
import type { AudioClipStateV1 } from "./audioClipState.ts";
import { decodeEntityVersion, type EntityVersion } from "./clocks.ts";
import { deviceKindSchema, trackKindSchema } from "./identifiers.ts";
import { openEnum } from "./openEnum.ts";
import type { ProjectOperation } from "./operationForms.ts";
import type {
  AutomationLaneRecord,
  ClipRecord,
  EngineProjectSnapshot,
  ProjectMetadataRecord,
  TrackInstrumentSettings,
  TrackRecord,
} from "./records.ts";

/**
 * Null and absent both pass and stay distinct, as nothing converts one to the other.
 */
const optionalText = z.string().nullish();
const optionalNumber = z.number().nullish();

/**
 * Takes a number or its text, so "3" becomes 3. It starts from `unknown` so that whatever arrives
 * reaches the decoder and fails with this one message. The added issue is what makes parsing fail;
 * `z.NEVER` merely satisfies the return type.
 */
const entityVersionWireSchema = z.unknown().transform((value, context): EntityVersion => {
  const version = decodeEntityVersion(value);
  if (version !== null) return version;
  context.addIssue("expected an EntityVersion");
  return z.NEVER;
});

/** A field without a form would be dropped on its way. */
type WireForms<Entity> = { readonly [Field in keyof Required<Entity>]: z.ZodType };

/**
 * Spread into both the track and the clip form, so a field added here is read on both.
 */
export const provisionalWireFields = {
  provisionalRavoscript: optionalText,
  provisionalBaseVersion: optionalNumber,
  provisionalPatchId: optionalText,
  provisionalCreatedAt: optionalText,
  provisionalAddedLines: optionalNumber,
  provisionalRemovedLines: optionalNumber,
};

/**
 * A field added to `TrackRecord` needs a form here too: the inner `satisfies` turns its absence
 * into a type error, where parsing would silently drop the field. The outer one checks that the
 * parsed result still is a `TrackRecord`. Kinds and modes are open, so an unknown one is kept.
 */
export const trackRecordWireSchema = z.object({
  id: z.string(),
  name: z.string(),
  ravoscript: z.string(),
  version: entityVersionWireSchema,
  orderIndex: z.number(),
  recordArmed: z.boolean(),
  monitorEnabled: z.boolean(),
  projectId: z.string().optional(),
  presetId: z.string().optional(),
  instrumentId: optionalText,
  deviceKind: openEnum(deviceKindSchema.options).optional(),
  trackKind: openEnum(trackKindSchema.options).optional(),
  colorIndex: z.number().optional(),
  volume: z.number().optional(),
  pan: z.number().optional(),
  muted: z.boolean().optional(),
  solo: z.boolean().optional(),
  effects: domainPayload<NonNullable<TrackRecord["effects"]>>("TrackEffects").optional(),
  instrumentSource: domainPayload<TrackInstrumentSettings>("a TrackInstrumentSource").optional(),
  automationMode: openEnum(AUTOMATION_RECORDING_MODES).optional(),
  ...provisionalWireFields,
} satisfies WireForms<TrackRecord>) satisfies z.ZodType<TrackRecord>;

/**
 * Numbers are checked for type and not for range: a `startBeat` of -1 passes here, though
 * `projectOperationSchema` refuses it when a clip is created. For `asset` and `audioState`, null
 * and absent are both accepted and kept apart.
 */
export const clipRecordWireSchema = z.object({
  id: z.string(),
  trackId: z.string(),
  name: z.string(),
  ravoscript: z.string(),
  version: entityVersionWireSchema,
  startBeat: z.number(),
  lengthBeats: z.number(),
  contentOffsetBeats: z.number(),
  asset: domainPayload<ProjectAssetReference>("a ProjectAssetReference").nullish(),
  audioState: domainPayload<AudioClipStateV1>("an AudioClipStateV1").nullish(),
  createdAt: z.string().optional(),
  updatedAt: z.string().optional(),
  ...provisionalWireFields,
} satisfies WireForms<ClipRecord>) satisfies z.ZodType<ClipRecord>;

/**
 * Reads looser than an update is checked: a tempo of 120.5 passes here but not in a
 * `project.update`.
 */
export const projectMetadataRecordWireSchema = z.object({
  id: z.string(),
  name: z.string(),
  revision: z.number(),
  description: optionalText,
  tags: z.array(z.string()).nullish(),
  tempo: optionalNumber,
  key: optionalText,
  scale: optionalText,
  timeSignature: optionalText,
  loopStart: optionalNumber,
  loopEnd: optionalNumber,
  loopEnabled: z.boolean().nullish(),
  masterVolumeDb: optionalNumber,
  quantization: optionalNumber,
  updatedAt: optionalText,
} satisfies WireForms<ProjectMetadataRecord>) satisfies z.ZodType<ProjectMetadataRecord>;

/**
 * Null metadata is turned into undefined, so readers have one case for having none. A null `title`
 * is passed on as it is.
 */
export const chatRecordWireSchema = z.object({
  id: z.string(),
  userId: z.string(),
  projectId: z.string(),
  title: optionalText,
  metadata: z
    .record(z.string(), z.unknown())
    .nullish()
    .transform((metadata) => metadata ?? undefined),
  createdAt: z.string(),
  updatedAt: z.string(),
});

/**
 * Checked only for being a record, so the lane's points and ids reach the reader unexamined.
 */
export const automationLaneWireSchema = domainPayload<AutomationLaneRecord>("an AutomationLaneRecord");

/** Only says that it is an operation: whoever applies it checks it with `projectOperationSchema`. */
export const projectOperationWireSchema = z.custom<ProjectOperation>(
  (value) => isRecord(value) && typeof value.type === "string",
  "expected a ProjectOperation",
);

/** One applied batch as the hosted service reports it, with the records as they stand afterwards. */
export const projectSyncEventWireSchema = z.object({
  eventId: z.string(),
  projectId: z.string(),
  revision: z.number(),
  actorId: z.string(),
  clientOpId: z.string(),
  source: openEnum(["http", "realtime"]),
  occurredAt: z.string(),
  operations: z.array(projectOperationWireSchema),
  tracks: z.array(trackRecordWireSchema),
  clips: z.array(clipRecordWireSchema),
  automationLanes: z.array(automationLaneWireSchema).optional(),
  deletedClipIds: z.array(z.string()),
  deletedTrackIds: z.array(z.string()),
  deletedAutomationLaneIds: z.array(z.string()).optional(),
  project: projectMetadataRecordWireSchema.optional(),
});

/**
 * Follows from the schema, so the two can't drift apart. It describes the event after parsing,
 * with versions already decoded.
 */
export type ProjectSyncEvent = z.infer<typeof projectSyncEventWireSchema>;

/** A snapshot can be large: only its outline is looked at. */
export const engineProjectSnapshotWireSchema = z.custom<EngineProjectSnapshot>(
  isShallowEngineProjectSnapshot,
  "expected an EngineProjectSnapshot",
);

/**
 * The entries of the lists are not looked at, so a true result says nothing about single tracks or
 * clips, and their versions are not decoded. `automationLanes` may be absent but not null, and a
 * revision of "5" is refused as it is text.
 */
export function isShallowEngineProjectSnapshot(value: unknown): value is EngineProjectSnapshot {
  return (
    isRecord(value) &&
    typeof value.projectId === "string" &&
    typeof value.revision === "number" &&
    isRecord(value.project) &&
    Array.isArray(value.tracks) &&
    Array.isArray(value.clips) &&
    (value.automationLanes === undefined || Array.isArray(value.automationLanes))
  );
}

/** A record whose content is checked by whoever uses it. */
export function domainPayload<Payload extends object>(label: string) {
  // `z.custom` hands on the value it was given, so unknown fields inside the payload survive,
  // unlike those of the `z.object` around it. `Payload` is a promise to the compiler only; nothing
  // here compares the content with it. The label completes the message, as in "expected
  // TrackEffects".
  return z.custom<Payload>(isRecord, `expected ${label}`);
}
