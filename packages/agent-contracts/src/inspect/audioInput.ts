/*
 * Describes what an audio inspection may listen to: a clip, a track, the whole mix or an attached
 * file. Project targets are measured in beats through a separate range, while an attachment
 * carries its own seconds. The three project targets are shared by a narrow schema and a full one
 * that adds attachments. Rules that span several fields sit in refinements, which run after the
 * shapes have parsed.
 */
import { z } from "zod";

/**
 * Trimming comes before the length check, so " " fails as empty and " Keys " is passed on as
 * "Keys".
 */
const name = z.string().trim().min(1);

export const inspectAudioClipTargetSchema = z.strictObject({
  kind: z.literal("clip"),
  trackName: name,
  clipName: name,
});
export const inspectAudioTrackTargetSchema = z.strictObject({ kind: z.literal("track"), trackName: name });
export const inspectAudioMixTargetSchema = z.strictObject({ kind: z.literal("mix") });

/** The seconds count from the start of the attached file. */
export const inspectAudioAttachmentTargetSchema = z.strictObject({
  kind: z.literal("attachment"),
  attachmentId: z.guid(),
  startSeconds: z.number().min(0).optional(),
  endSeconds: z.number().positive().optional(),
});

/**
 * The refinement sits inside optional(), so an absent range skips it. Equal beats are refused: 4
 * to 4 fails, 4 to 4.5 passes.
 */
export const inspectAudioRangeSchema = z
  .strictObject({ startBeat: z.number().min(0), endBeat: z.number().positive() })
  .refine(({ startBeat, endBeat }) => endBeat > startBeat, "range.endBeat must be greater than range.startBeat")
  .optional();

const projectTargets = [
  inspectAudioClipTargetSchema,
  inspectAudioTrackTargetSchema,
  inspectAudioMixTargetSchema,
] as const;

/** What the model is offered while a chat has no audio attachments. */
export const inspectAudioProjectInputSchema = z.strictObject({
  target: z.discriminatedUnion("kind", projectTargets),
  range: inspectAudioRangeSchema,
});

export const inspectAudioInputSchema = z
  .strictObject({
    target: z.discriminatedUnion("kind", [...projectTargets, inspectAudioAttachmentTargetSchema]),
    range: inspectAudioRangeSchema,
  })
  .superRefine(({ target, range }, context) => {
    if (target.kind !== "attachment") return;
    // There is no return after this issue, so a call with wrong seconds as well learns of both
    // faults at once.
    if (range !== undefined) {
      context.addIssue({
        code: "custom",
        path: ["range"],
        message:
          "range {startBeat, endBeat} applies to project targets; pass startSeconds and endSeconds inside an attachment target",
      });
    }
    // A missing start counts as 0, so an end of 10 alone passes, while 30 to 30 fails. A missing
    // end is not compared with anything.
    if (target.endSeconds !== undefined && target.endSeconds <= (target.startSeconds ?? 0)) {
      context.addIssue({
        code: "custom",
        path: ["target", "endSeconds"],
        message: "target.endSeconds must be greater than target.startSeconds",
      });
    }
  });

export type InspectAudioInput = z.infer<typeof inspectAudioInputSchema>;
