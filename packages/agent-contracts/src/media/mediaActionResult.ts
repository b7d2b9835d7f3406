/*
 * Defines the strict result of a media request and recognizes the results of requests that the
 * user has declined. Schemas for an audio asset, a mutation receipt and an export summary feed
 * `resultFields`, which checks the shape; `refineReceipts` then checks that the receipts agree
 * with `action` and `phase`. As the objects are strict, an unknown key is refused rather than
 * dropped. `isDeclinedMediaRequest` stands apart: it takes raw output and compares a few fields
 * without running a schema.
 */
import { z } from "zod";
import { isObjectValue } from "../attachments/messageAttachments.ts";
import {
  MEDIA_ACTION_LIFECYCLE_PHASES,
  MEDIA_ACTION_TERMINAL_PHASES,
  MEDIA_EXPORT_KINDS,
  mediaExportKindForAction,
  REQUEST_MEDIA_ACTION_PUBLIC_ACTIONS,
} from "./mediaActions.ts";

const text = z.string().min(1);
const count = z.int().min(0);

export const publicMediaAudioAssetSchema = z.strictObject({
  assetId: text,
  contentHash: text,
  byteLength: count,
  mediaType: text,
  durationSeconds: z.number().min(0),
  channels: z.int().positive(),
  sampleRate: z.number().positive(),
  extension: text,
  clipName: text,
  durationWarning: z.string().optional(),
});

export const publicMediaMutationReceiptSchema = z.strictObject({
  baseRevision: count.optional(),
  projectRevision: count.optional(),
  resultingRevision: count.optional(),
  idempotent: z.boolean(),
  locallyApplied: z.boolean(),
  trackNames: z.array(z.string()).optional(),
  clipNames: z.array(z.string()).optional(),
  clipSelectors: z.array(z.strictObject({ trackName: z.string(), clipName: z.string() })).optional(),
});

export const publicMediaExportDestinationSchema = z.strictObject({
  kind: z.enum(["directory", "file"]),
  displayName: text,
});

export const publicMediaExportLevelsSchema = z.strictObject({ peakDbfs: z.number(), clippedSamples: count });

/**
 * The two flags are either true or absent; an explicit false is refused.
 */
export const publicMediaExportFileSchema = z.strictObject({
  fileName: text,
  byteLength: count,
  levels: publicMediaExportLevelsSchema.optional(),
  isSilent: z.literal(true).optional(),
  tailWasCut: z.literal(true).optional(),
  durationSeconds: z.number().nonnegative().optional(),
});

/** Holds display names and bare file names: the agent never sees where on the disk an export went. */
export const publicMediaExportSummarySchema = z.strictObject({
  kind: z.enum(MEDIA_EXPORT_KINDS),
  projectRevision: count,
  destination: publicMediaExportDestinationSchema,
  files: z.array(publicMediaExportFileSchema),
  idempotent: z.boolean().optional(),
  replayed: z.boolean().optional(),
});

/**
 * Kept apart from the refined schema because `refineReceipts` takes its parameter type from here;
 * taking it from the refined schema would make the types circular.
 */
const resultFields = z.strictObject({
  tool: z.literal("request_media_action"),
  action: z.enum(REQUEST_MEDIA_ACTION_PUBLIC_ACTIONS),
  requestId: text,
  phase: z.enum(MEDIA_ACTION_TERMINAL_PHASES),
  trackName: z.string().optional(),
  clipName: z.string().optional(),
  startBeat: z.number().optional(),
  noteCount: count.optional(),
  asset: publicMediaAudioAssetSchema.optional(),
  mutation: publicMediaMutationReceiptSchema.optional(),
  export: publicMediaExportSummarySchema.optional(),
  lifecycle: z.enum(MEDIA_ACTION_LIFECYCLE_PHASES).optional(),
});

/**
 * Works before the definition below because function declarations are hoisted; a const arrow
 * function would not be initialized yet.
 */
export const requestMediaActionResultDataSchema = resultFields.superRefine(refineReceipts);

export type PublicMediaAudioAsset = z.infer<typeof publicMediaAudioAssetSchema>;
export type PublicMediaMutationReceipt = z.infer<typeof publicMediaMutationReceiptSchema>;

/** So a request ends to which the user has said no, on its card or in the file dialog. Others nobody has answered. */
const DECLINED_TEXTS: readonly unknown[] = [
  ...["Media request canceled", "Media request discarded", "Import canceled", "Export canceled"],
  ...["Recording discarded", "MIDI recording discarded"],
];

export function isDeclinedMediaRequest(output: unknown): boolean {
  if (!isObjectValue(output) || output.status !== "canceled") return false;
  const { data, error } = output;
  const isRequest = isObjectValue(data) && data.tool === "request_media_action";
  // The message must match a listed text exactly, so rewording one where it is produced makes this
  // return false until the list follows.
  return isRequest && isObjectValue(error) && DECLINED_TEXTS.includes(error.message);
}

/** A result carries the receipt of its own kind of action, and only in the phases that can have one. */
function refineReceipts(result: z.infer<typeof resultFields>, context: z.RefinementCtx): void {
  const { action, phase, mutation, export: summary } = result;
  // Undefined for mutation actions, which is how the rest of the function tells the two groups
  // apart.
  const exportKind = mediaExportKindForAction(action as unknown);
  const isExport = exportKind !== undefined;
  const report = (path: string[], message: string) => context.addIssue({ code: "custom", path, message });
  // Called only with a summary on an export action. For "export_mix" with a summary of kind
  // "stems", the issue lands on export.kind and asks for "mix".
  const checkKind = () => {
    if (summary?.kind === exportKind) return;
    report(["export", "kind"], `export.kind must be "${exportKind}" for action "${action}"`);
  };

  // The checks don't stop at the first hit, so one result can collect several issues: a successful
  // "export_midi" with both receipts is reported here and again by the check for exclusive
  // receipts.
  if (isExport && mutation) report(["mutation"], "export actions must not include a mutation receipt");
  if (!isExport && summary) report(["export"], "mutation actions must not include an export summary");
  if (!isExport && phase === "success" && !mutation) {
    report(["mutation"], "successful mutation action must include a mutation receipt");
  }
  if (!isExport && phase !== "success" && mutation) {
    report(["mutation"], "canceled or failed mutation action must not include a mutation receipt");
  }
  if (summary && mutation) report(["mutation"], "export and mutation receipts are mutually exclusive");
  if (isExport && phase === "success") {
    if (summary) checkKind();
    else report(["export"], "successful export must include a path-free export summary");
  }
  // Holds for any action, whereas a failed export may still carry a summary.
  if (summary && phase === "canceled") {
    report(["export"], "canceled export must not include an export recovery summary");
  }
  // A summary is optional after a failure, but one that is present must have the kind of its
  // action.
  if (summary && phase === "failure") {
    if (isExport) checkKind();
    else report(["export"], "export recovery summary is only valid on export actions");
  }
}
