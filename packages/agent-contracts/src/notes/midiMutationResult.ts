import { z } from "zod";
import { wholeNumber } from "../bounds.ts";
import { TOOL } from "../toolNames.ts";
import { baseSnapshotSchema } from "./clipAddress.ts";

/** How the clip's text changed: lengths and offsets in characters, with excerpts around the change. */
export const midiMutationSourceDiffSchema = z.strictObject({
  beforeLength: wholeNumber.min(0),
  afterLength: wholeNumber.min(0),
  removedChars: wholeNumber.min(0),
  addedChars: wholeNumber.min(0),
  changeStart: wholeNumber.min(0),
  previewBefore: z.string(),
  previewAfter: z.string(),
});

export const midiMutationClipSelectorSchema = z.strictObject({ trackName: z.string(), clipName: z.string() });

export const midiMutationResultDataObjectSchema = z.strictObject({
  /** Empty, like `clipName`, when the tool can't tell which clip it was. */
  trackName: z.string(),
  clipName: z.string(),
  trackNames: z.array(z.string()),
  clipNames: z.array(z.string()),
  clipSelectors: z.array(midiMutationClipSelectorSchema),
  musicalSummary: z.string(),
  tool: z.enum([TOOL.edit_ravoscript, TOOL.transform_midi]),
  baseSnapshot: baseSnapshotSchema.optional(),
  sourceDiff: midiMutationSourceDiffSchema.optional(),
  /** Where in the song notes have changed: `"bars 9 to 10"`; `"none"` where nobody hears them. */
  changedBars: z.string().optional(),
  version: wholeNumber.min(0).optional(),
  projectRevision: wholeNumber.min(0).optional(),
  resultingRevision: wholeNumber.min(0).optional(),
  baseRevision: wholeNumber.min(0).optional(),
  /** The call was answered from a mutation recorded earlier for the same call; nothing new was applied. */
  idempotent: z.boolean(),
  locallyApplied: z.boolean(),
  reinspectRequired: z.boolean().optional(),
  queued: z.boolean().optional(),
  warnings: z.array(z.string()).optional(),
});

export type MidiMutationResultData = z.infer<typeof midiMutationResultDataObjectSchema>;

export const midiMutationResultDataSchema = midiMutationResultDataObjectSchema.superRefine((value, context) =>
  refineMidiMutationResultData(value, context),
);

/**
 * A result is queued, committed with the clip to be inspected again, or freshly committed. Only the last may hand out
 * a token for the next edit, and a queued one may claim nothing about a state that doesn't exist yet.
 */
export function refineMidiMutationResultData(value: MidiMutationResultData, context: z.RefinementCtx): void {
  const expect = (holds: boolean, field: keyof MidiMutationResultData, message: string) => {
    if (!holds) context.addIssue({ code: "custom", message, path: [field] });
  };
  const has = (field: keyof MidiMutationResultData) => value[field] !== undefined;
  const revisionsAgree =
    !has("projectRevision") || !has("resultingRevision") || value.projectRevision === value.resultingRevision;

  if (value.queued) {
    expect(value.reinspectRequired === true, "reinspectRequired", "queued results must set reinspectRequired=true");
    expect(!value.locallyApplied, "locallyApplied", "queued results must set locallyApplied=false");
    expect(!has("baseSnapshot"), "baseSnapshot", "queued results must not claim a baseSnapshot");
    expect(!has("sourceDiff"), "sourceDiff", "queued results must not claim a sourceDiff");
    expect(!has("version"), "version", "queued results must not claim a committed clip version");
    expect(!has("projectRevision"), "projectRevision", "queued results must not claim projectRevision");
    expect(!has("resultingRevision"), "resultingRevision", "queued results must not claim resultingRevision");
  } else if (value.reinspectRequired) {
    expect(!has("baseSnapshot"), "baseSnapshot", "baseSnapshot must be omitted when reinspectRequired is true");
    expect(
      has("projectRevision"),
      "projectRevision",
      "projectRevision is required on committed reinspect MIDI results",
    );
    expect(
      has("resultingRevision"),
      "resultingRevision",
      "resultingRevision is required on committed reinspect MIDI results",
    );
    expect(
      revisionsAgree,
      "projectRevision",
      "projectRevision must equal resultingRevision on committed reinspect results",
    );
    expect(value.locallyApplied, "locallyApplied", "committed reinspect results require locallyApplied=true");
  } else {
    expect(has("baseSnapshot"), "baseSnapshot", "baseSnapshot is required on fresh committed MIDI results");
    expect(has("projectRevision"), "projectRevision", "projectRevision is required on fresh committed MIDI results");
    expect(
      has("resultingRevision"),
      "resultingRevision",
      "resultingRevision is required on fresh committed MIDI results",
    );
    expect(
      revisionsAgree,
      "projectRevision",
      "projectRevision must equal resultingRevision on fresh committed MIDI results",
    );
    expect(has("version"), "version", "version is required on fresh committed MIDI results");
    expect(value.locallyApplied, "locallyApplied", "fresh committed results must set locallyApplied=true");
  }
}
