/*
 * Checks the transport commands that an agent sends, one strict shape for each action and two for
 * "audition". Input first goes through reportFaults, which picks the set of shapes that fits the
 * call and copies its issues, with their paths, into the outer parse. When that finds a fault,
 * parsing stops there; otherwise the raw input goes on to the union, which gives the typed result.
 * isClipAuditionInput then tells the two kinds of audition apart for code that uses it.
 */
import { textLength } from "@corvane/sound-catalog";
import { z } from "zod";
import { displayNameSchema, nonnegativeFiniteBeatSchema } from "../structure/fields.ts";

export const TRANSPORT_MAX_DISPLAY_NAME_CHARS = 256;

/**
 * The result schema builds its enums from this list, so a new action needs an entry here as well
 * as an input shape. as const keeps the literal types.
 */
export const SET_TRANSPORT_PUBLIC_ACTIONS = Object.freeze([
  "play",
  "stop",
  "seek",
  "loop",
  "audition",
  "metronome",
  "count_in",
] as const);

/** What the agent must never send: ids, revisions and the inner controls of playback. */
export const TRANSPORT_COMMAND_FORBIDDEN_PUBLIC_INPUT_KEYS = Object.freeze([
  "clipId",
  "trackId",
  "projectId",
  "uuid",
  "id",
  "armedTrackIds",
  "skipCountIn",
  "runCountIn",
  "notesByTrack",
  "lengthBeats",
  "onComplete",
  "tempo",
  "refresh",
  "cancel",
  "teardown",
  "expectedProjectRevision",
  "revision",
  "heardAudio",
] as const);

/**
 * The lower bound of 0 adds nothing; that a name may not be blank is up to displayNameSchema.
 */
const displayName = displayNameSchema.check(...textLength(0, TRANSPORT_MAX_DISPLAY_NAME_CHARS));
const beatPosition = nonnegativeFiniteBeatSchema;

export const playInputObjectSchema = z.strictObject({
  action: z.literal("play"),
  startPositionBeats: beatPosition.optional(),
});

export const stopInputObjectSchema = z.strictObject({ action: z.literal("stop") });

/**
 * The position is required, and 0 is valid.
 */
export const seekInputObjectSchema = z.strictObject({ action: z.literal("seek"), positionBeats: beatPosition });

export const loopInputObjectSchema = z
  .strictObject({
    action: z.literal("loop"),
    enabled: z.boolean().optional(),
    startBeats: beatPosition.optional(),
    endBeats: beatPosition.optional(),
  })
  .superRefine(({ enabled, startBeats, endBeats }, context) => {
    // Compared only when both bounds are sent: 8 and 8 fail, while endBeats 0 alone passes.
    if (startBeats !== undefined && endBeats !== undefined && endBeats <= startBeats) {
      context.addIssue({
        code: "custom",
        path: ["endBeats"],
        message: "loop endBeats must be greater than startBeats",
      });
    }
    // Tests for undefined and not for falsy values, so enabled: false or startBeats: 0 is enough
    // to make a command.
    if (enabled === undefined && startBeats === undefined && endBeats === undefined) {
      context.addIssue({
        code: "custom",
        path: ["enabled"],
        message: "loop requires enabled and/or startBeats/endBeats",
      });
    }
  });

export const clipAuditionObjectSchema = z.strictObject({
  action: z.literal("audition"),
  trackName: displayName,
  clipName: displayName,
});

/**
 * Both beats are required, and trackName may narrow the audition to a track. A range from 4 to 4
 * is refused, as it has no length.
 */
export const rangeAuditionObjectSchema = z
  .strictObject({
    action: z.literal("audition"),
    startBeats: beatPosition,
    endBeats: z.number().positive(),
    trackName: displayName.optional(),
  })
  .refine(({ startBeats, endBeats }) => endBeats > startBeats, {
    path: ["endBeats"],
    message: "audition endBeats must be greater than startBeats",
  });

/**
 * enabled is required, so the command states what is wanted and is never a toggle.
 */
export const metronomeInputObjectSchema = z.strictObject({ action: z.literal("metronome"), enabled: z.boolean() });

export const countInInputObjectSchema = z.strictObject({ action: z.literal("count_in"), enabled: z.boolean() });

/**
 * A plain union can't say which field is wrong, and no field tells the two shapes of "audition" apart. So a call is
 * first read by the one shape that it means, which names the faults, and the union only has to accept it.
 */
export const setTransportInputSchema = z.preprocess(
  reportFaults,
  z.union([
    playInputObjectSchema,
    stopInputObjectSchema,
    seekInputObjectSchema,
    loopInputObjectSchema,
    clipAuditionObjectSchema,
    rangeAuditionObjectSchema,
    metronomeInputObjectSchema,
    countInInputObjectSchema,
  ]),
);

export type SetTransportInput = z.infer<typeof setTransportInputSchema>;

/**
 * clipName is a key of the clip shape alone, and strict shapes let no other command carry it.
 */
export function isClipAuditionInput(input: SetTransportInput): input is z.infer<typeof clipAuditionObjectSchema> {
  return "clipName" in input && typeof input.clipName === "string";
}

/**
 * A discriminated union allows one shape for each value of action, so the two auditions can't
 * share one. Hence there are two unions, alike but for that member.
 */
const callWith = (audition: typeof clipAuditionObjectSchema | typeof rangeAuditionObjectSchema) =>
  z.discriminatedUnion("action", [
    playInputObjectSchema,
    stopInputObjectSchema,
    seekInputObjectSchema,
    loopInputObjectSchema,
    audition,
    metronomeInputObjectSchema,
    countInInputObjectSchema,
  ]);
const callWithClipAudition = callWith(clipAuditionObjectSchema);
const callWithRangeAudition = callWith(rangeAuditionObjectSchema);

/**
 * Runs at parse time, when the two unions below the schema have been set up. The outer schema must
 * not parse anything before that.
 */
function reportFaults(input: unknown, context: z.RefinementCtx): unknown {
  // Object() turns null or undefined into an empty object, so reading the fields doesn't throw and
  // the shapes report the bad input.
  const { action, clipName, startBeats, endBeats } = Object(input) as Record<string, unknown>;
  // The presence of clipName decides: { action: "audition", trackName: "Keys" } is read as a range
  // and lacks both beats, while one with only clipName is read as a clip and lacks trackName.
  const meant = clipName === undefined ? callWithRangeAudition : callWithClipAudition;
  for (const issue of meant.safeParse(input).error?.issues ?? []) context.addIssue({ ...issue });
  // Tested on the raw input: the shape for clips has dropped the beats.
  const hasBeats = typeof startBeats === "number" || typeof endBeats === "number";
  // The strict clip shape already refuses the beats as unknown keys; this issue adds the reason,
  // that the two ways of selecting exclude each other.
  if (action === "audition" && typeof clipName === "string" && hasBeats) {
    context.addIssue({
      code: "custom",
      path: ["clipName"],
      message: "audition clip selectors (trackName+clipName) cannot be combined with startBeats/endBeats",
    });
  }
  // Handed on unchanged, so the union does the parsing that counts.
  return input;
}
