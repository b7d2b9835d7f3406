/*
 * Defines as Zod schemas which data makes a valid project change, and derives the TypeScript types
 * from those same schemas. `operation` turns a kind's name and fields into a strict object, and
 * the union picks one of these by `type`, so faults are reported against that kind alone. Values
 * that several kinds share, such as beats, effect params and versions, have schemas of their own.
 * A schema sees just the operation, so whether an id exists or a version still matches can't be
 * decided here. The helpers at the end are called while the module loads, above where they stand,
 * so they have to stay hoisted function declarations.
 */
import {
  AUTOMATION_MAX_POINTS_PER_LANE,
  automationCurveSchema,
  automationLaneSchema,
  automationPointSchema,
  TIME_EFFECT_ROUTES,
  TRACK_EFFECT_KINDS,
  trackEffectKindSchema,
} from "@corvane/sound-catalog";
import { z } from "zod";
import { devicePatchToSourceUpdate, isWritableDeviceParameterPath } from "./deviceParams.ts";
import { listOf, wholeFromZero } from "./fields.ts";
import {
  automationLaneIdSchema,
  automationRecordingModeSchema,
  deviceKindSchema,
  effectInstanceIdSchema,
  entityVersionSchema,
  uuidSchema,
} from "./identifiers.ts";
import { filledText, formsOf } from "./recordFields/fieldTable.ts";
import { PROJECT_FIELDS } from "./recordFields/projectFields.ts";
import type { DeepReadonly } from "./records.ts";
import {
  projectClipCreateSchema,
  projectClipPatchSchema,
  projectTrackCreateSchema,
  projectTrackUpdateSchema,
} from "./writeForms.ts";

/**
 * For positions: a clip or an automation point may lie at beat 0, which `aboveZero` would refuse.
 * Fractions such as 0.5 pass.
 */
const fromZero = z.number().nonnegative();
/**
 * For lengths and `splitBeat`, where 0 fails. No smallest length is set: 0.1 passes here, and
 * accepting a preview with it raises the clip's length to 0.25 later on.
 */
const aboveZero = z.number().positive();
/**
 * May be left out wherever it is used. Kinds that don't list it, such as `clip.update`, refuse it
 * beside their own fields, because their objects are strict.
 */
const expectedVersion = entityVersionSchema.optional();

/**
 * Taken from the catalog's list, so a route added there is accepted here as well. Whether the
 * addressed effect can use a route isn't checked, since the operation holds just the effect's id.
 */
export const effectRouteSchema = z.enum(TIME_EFFECT_ROUTES);
/** Any values: which are valid depends on the kind of effect. */
export const effectParamsRecordSchema = namedValues(z.unknown());
/**
 * Shared by the single and the plural form of setting a parameter, so both take the same values. A
 * parameter's own range is not checked at this point.
 */
export const deviceParamValueSchema = z.number();

/**
 * The message is given by hand because a refinement that fails would otherwise say nothing of the
 * form a path must have.
 */
export const devicePathSchema = filledText.refine(isWritableDeviceParameterPath, {
  error: "path must be a DEVICE_PARAMETER_PATHS entry (instrument.{device}.{path})",
});

/**
 * The conversion is run for its errors alone: its result is dropped and the parsed value stays the
 * patch as it was sent. What counts as a valid patch is thus decided in one place,
 * `devicePatchToSourceUpdate`.
 */
export const deviceApplyPatchRecordSchema = namedValues(z.unknown()).superRefine((patch, context) => {
  // An exception thrown inside a refinement would leave even `safeParse` as an exception. Turned
  // into an issue, it is reported together with the operation's other faults.
  try {
    devicePatchToSourceUpdate(patch);
  } catch (error) {
    // Anything can be thrown in JavaScript, so a value that is no `Error` gets a general text.
    const message = error instanceof Error ? error.message : "Invalid device applyPatch";
    // No path is given, so the issue belongs to the patch as a whole and not to one of its keys.
    context.addIssue({ code: "custom", message });
  }
});

/** Each kind's fields by themselves. */
export const projectOperationSchemaBase = z.discriminatedUnion("type", [
  operation("clip.create", {
    clip: projectClipCreateSchema,
  }),
  operation("clip.move", {
    clipId: uuidSchema,
    expectedVersion,
    trackId: uuidSchema.optional(),
    startBeat: fromZero.optional(),
    contentOffsetBeats: fromZero.optional(),
  }),
  operation("clip.resize", { clipId: uuidSchema, expectedVersion, lengthBeats: aboveZero }),
  operation("clip.update", { clipId: uuidSchema, patch: projectClipPatchSchema }),
  operation("clip.transfer", {
    clipId: uuidSchema,
    expectedVersion,
    trackId: uuidSchema,
    startBeat: fromZero.optional(),
    contentOffsetBeats: fromZero.optional(),
  }),
  operation("clip.delete", { clipId: uuidSchema, expectedVersion }),
  operation("clip.split", {
    clipId: uuidSchema,
    expectedVersion,
    splitBeat: aboveZero,
    createdClipId: uuidSchema,
    rightClipName: filledText.optional(),
  }),
  operation("clip.content.replace", {
    clipId: uuidSchema,
    expectedVersion,
    ravoscript: z.string(),
    lengthBeats: aboveZero.optional(),
  }),
  operation("clip.duplicate", {
    sourceClipId: uuidSchema,
    newClipId: uuidSchema,
    trackId: uuidSchema.optional(),
    startBeat: fromZero.optional(),
    name: filledText.optional(),
    expectedVersion,
  }),

  operation("track.create", { track: projectTrackCreateSchema }),
  operation("track.delete", { trackId: uuidSchema, expectedVersion }),
  operation("track.update", { trackId: uuidSchema, updates: projectTrackUpdateSchema }),
  operation("track.reorder", { trackId: uuidSchema, toIndex: wholeFromZero, expectedVersion }),
  operation("track.duplicate", {
    sourceTrackId: uuidSchema,
    newTrackId: uuidSchema,
    name: filledText.optional(),
    orderIndex: wholeFromZero.optional(),
    /** From every clip of the track to its copy, and likewise below for the lanes. */
    clipIds: z.record(uuidSchema, uuidSchema),
    automationLaneIds: z.record(automationLaneIdSchema, automationLaneIdSchema).optional(),
    expectedVersion,
  }),

  operation("preview.accept", {
    trackId: uuidSchema,
    clipId: uuidSchema.optional(),
    patchId: uuidSchema.optional(),
    lengthBeats: aboveZero.optional(),
  }),
  operation("preview.reject", {
    trackId: uuidSchema,
    clipId: uuidSchema.optional(),
    patchId: uuidSchema.optional(),
  }),

  operation("project.update", {
    updates: z.strictObject(formsOf(PROJECT_FIELDS, "update")).partial(),
  }),

  operation("automation.lane.create", { lane: automationLaneSchema }),
  operation("automation.lane.delete", { laneId: automationLaneIdSchema }),
  operation("automation.lane.setEnabled", { laneId: automationLaneIdSchema, enabled: z.boolean() }),
  operation("automation.point.add", { laneId: automationLaneIdSchema, point: automationPointSchema }),
  operation("automation.point.move", {
    laneId: automationLaneIdSchema,
    /** Where the point is. */
    timeBeats: fromZero,
    patch: z.strictObject({ timeBeats: fromZero, value: z.number(), curveToNext: automationCurveSchema }).partial(),
  }),
  operation("automation.point.delete", { laneId: automationLaneIdSchema, timeBeats: fromZero }),
  operation("automation.points.replace", {
    laneId: automationLaneIdSchema,
    points: listOf(automationPointSchema).max(AUTOMATION_MAX_POINTS_PER_LANE),
  }),
  operation("automation.mode.set", { trackId: uuidSchema, mode: automationRecordingModeSchema }),

  operation("device.assign", {
    trackId: uuidSchema,
    instrumentId: filledText.optional(),
    presetId: filledText.optional(),
    deviceKind: deviceKindSchema.optional(),
  }),
  operation("device.setParam", { trackId: uuidSchema, path: devicePathSchema, value: deviceParamValueSchema }),
  operation("device.setParams", {
    trackId: uuidSchema,
    params: withEntries(namedValues(deviceParamValueSchema)),
  }),
  operation("device.applyPatch", { trackId: uuidSchema, patch: deviceApplyPatchRecordSchema }),
  operation("device.clearPatch", { trackId: uuidSchema }),

  operation("effect.add", {
    trackId: uuidSchema,
    kind: trackEffectKindSchema,
    effectInstanceId: effectInstanceIdSchema.optional(),
    index: wholeFromZero.max(TRACK_EFFECT_KINDS.length).optional(),
    presetId: filledText.optional(),
    params: effectParamsRecordSchema.optional(),
  }),
  operation("effect.remove", { trackId: uuidSchema, effectInstanceId: effectInstanceIdSchema }),
  operation("effect.reorder", {
    trackId: uuidSchema,
    effectInstanceIds: listOf(effectInstanceIdSchema).min(1).max(TRACK_EFFECT_KINDS.length),
  }),
  operation("effect.setBypass", {
    trackId: uuidSchema,
    effectInstanceId: effectInstanceIdSchema,
    bypassed: z.boolean(),
  }),
  operation("effect.setRoute", {
    trackId: uuidSchema,
    effectInstanceId: effectInstanceIdSchema,
    route: effectRouteSchema,
  }),
  operation("effect.applyPreset", {
    trackId: uuidSchema,
    effectInstanceId: effectInstanceIdSchema,
    presetId: filledText,
  }),
  operation("effect.setParams", {
    trackId: uuidSchema,
    effectInstanceId: effectInstanceIdSchema,
    params: withEntries(effectParamsRecordSchema),
  }),
]);

/** One typed change of a project. */
export type ProjectOperation = DeepReadonly<z.infer<typeof projectOperationSchemaBase>>;
/**
 * Follows the union, so a newly added kind is part of it at once.
 */
export type ProjectOperationType = ProjectOperation["type"];
/**
 * Also takes several kinds: `OperationOf<"preview.accept" | "preview.reject">` gives the union of
 * both forms.
 */
export type OperationOf<Type extends ProjectOperationType> = Extract<ProjectOperation, { type: Type }>;

/**
 * `Type` is inferred as the literal that is passed, for instance "clip.move", and not as `string`.
 * Without that, checking `type` would no longer narrow an operation to its own fields.
 */
function operation<Type extends string, Fields extends z.core.$ZodLooseShape>(type: Type, fields: Fields) {
  // Strict, so a misspelt or foreign field is an error and isn't silently dropped: a `clip.delete`
  // with a `trackId` fails. The fields are spread last, so one named `type` would replace the
  // literal that the union chooses by.
  return z.strictObject({ type: z.literal(type), ...fields });
}

/** Not a rule for the keys, for a wrong key would keep the other faults from being found. */
function namedValues<Value extends z.ZodType>(value: Value) {
  // The keys are looked at once the record itself has been parsed. `{ "": 1 }` fails here, while
  // `{}` passes, which is why `withEntries` exists.
  return z.record(z.string(), value).refine((entries) => !Object.hasOwn(entries, ""), "keys must not be empty");
}

/**
 * Generic so that the record's own value type is kept in the result.
 */
function withEntries<Params extends z.ZodRecord>(params: Params) {
  // Setting no parameters at all is refused, but `effect.add` uses the record without this rule,
  // so there `{}` is valid.
  return params.refine((entries) => Object.keys(entries).length > 0, "params must include at least one entry");
}
