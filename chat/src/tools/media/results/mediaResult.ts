/*
 * Turns the outcome of a media action, fresh or replayed, into the envelope that answers the call.
 * Both ways in flatten what they hold into one input and hand it to the same projection, which
 * names the committed change, picks the public fields, drops redacted keys and freezes a copy. If
 * any of that throws, a plainer description is built from fewer fields, and it stays a success as
 * long as there is a receipt.
 */
import type { MediaExportSummary } from "@corvane/agent";
import type {
  MediaActionTerminalPhase,
  PublicMediaAudioAsset,
  PublicMediaMutationReceipt,
  RequestMediaActionPublicAction,
} from "@corvane/agent-contracts";
import { errorMessageOf } from "@corvane/page/log";
import { isRecord, pickDefined } from "@corvane/sound-catalog";
import {
  frozenCopy,
  NO_DURABLE_MUTATION_REASON,
  receiptOperationIds,
  receiptRevert,
} from "../../results/mutationResult.ts";
import type { ToolError, ToolResultEnvelope, ToolWarning } from "../../results/toolResultEnvelope.ts";
import { sanitizeMediaErrorMessage } from "./mediaErrorText.ts";
import type { CommittedMediaClip, MediaActionOutcome } from "./mediaOutcome.ts";
import type { MediaReplay } from "./mediaReceipts.ts";

/** The call that a result answers. */
interface MediaCallIds {
  readonly requestId: string;
  readonly runId?: string;
  readonly stepId?: string;
}

export interface MediaResultProjectionInput extends MediaCallIds, Partial<CommittedMediaClip> {
  readonly action: RequestMediaActionPublicAction;
  readonly phase: MediaActionTerminalPhase;
  readonly exportSummary?: MediaExportSummary;
  readonly warnings?: readonly ToolWarning[];
  readonly error?: ToolError;
}

const TOOL = "request_media_action";

/** Compared without regard to case. */
export const MEDIA_RESULT_REDACTED_KEYS: ReadonlySet<string> = new Set([
  ...["path", "filepath", "sourcepath", "outputpath", "destinationpath", "absolutepath", "capturepath", "defaultpath"],
  ...["uri", "url", "clipid", "trackid", "projectid"],
  ...["clientopid", "localoperationid", "outboxoperationid", "servereventid"],
]);

export function mediaOutcomeToToolResult(
  call: MediaCallIds,
  action: RequestMediaActionPublicAction,
  outcome: MediaActionOutcome,
): ToolResultEnvelope {
  if (outcome.status === "success") {
    // `kind` is taken out so that it isn't spread into the input with the rest. An export is
    // renamed to `exportSummary`, by which committedPart knows that there is no change to revert.
    const { status: phase, kind: _, ...told } = outcome;
    return projectMediaResult({
      ...call,
      action,
      phase,
      ...("export" in told ? { exportSummary: told.export, warnings: told.warnings } : told),
    });
  }
  const { status: phase, error } = outcome;
  const exportSummary = "export" in outcome ? outcome.export : undefined;
  // A partial export is told twice: as the error, and as a warning with the same code and message
  // beside the export's summary.
  const isPartial = exportSummary && error.code === "EXPORT_PARTIAL";
  return projectMediaResult({
    ...call,
    action,
    phase,
    error,
    ...(exportSummary && { exportSummary }),
    ...(isPartial && { warnings: [{ code: error.code, message: error.message }] }),
  });
}

/**
 * The present call's ids are spread last, so they win over ids of the same name in the replay.
 */
export const replayedMediaResult = (replay: MediaReplay, call: MediaCallIds): ToolResultEnvelope =>
  projectMediaResult({ ...replay, ...call, phase: "success" });

/** Never fails: what has been committed must not be reported as a failure because it can't be described. */
export function projectMediaResult(input: MediaResultProjectionInput): ToolResultEnvelope {
  // The copy is made inside the try too, so a failure to copy also ends in the plain description.
  try {
    return frozenCopy(buildResult(input));
  } catch (error) {
    return Object.freeze(describePlainly(input, error));
  }
}

function buildResult(input: MediaResultProjectionInput): ToolResultEnvelope {
  const { action, requestId, phase, exportSummary, warnings = [], error } = input;
  const { mutation, operationIds = [], revert } = committedPart(input);
  const data = {
    tool: TOOL,
    action,
    requestId,
    phase,
    lifecycle: phase,
    ...clipFields(input),
    ...pickDefined({
      asset: input.asset && publicAsset(input.asset),
      mutation,
      export: exportSummary && publicExport(exportSummary),
    }),
  };
  return {
    status: phase,
    data: redactMediaResultKeys(data) as object,
    ...callFields(input),
    ...(operationIds.length > 0 && { operationIds }),
    ...(warnings.length > 0 && { warnings }),
    ...(error && { error: { ...error, message: sanitizeMediaErrorMessage(error.message) } }),
    revert,
  };
}

interface CommittedPart extends Required<Pick<ToolResultEnvelope, "revert">> {
  readonly mutation?: PublicMediaMutationReceipt;
  readonly operationIds?: readonly string[];
}

/**
 * An export summary decides before the receipt is looked at, so with both there is still no
 * mutation and no operation id.
 */
function committedPart({ exportSummary, receipt, extras }: MediaResultProjectionInput): CommittedPart {
  if (exportSummary) {
    return { revert: { supported: false, reason: "Export does not create a durable project mutation." } };
  }
  if (!receipt) return { revert: { supported: false, reason: NO_DURABLE_MUTATION_REASON } };
  // Generations are told as revisions, the resulting one under two names: from 7 to 8 gives
  // baseRevision 7, projectRevision 8 and resultingRevision 8.
  const { baseWorkingGeneration: baseRevision, resultingWorkingGeneration: resultingRevision } = receipt;
  // Empty lists are left out; the others keep their own names and are spread last into the
  // mutation.
  const names = Object.entries(extras ?? {}).filter(([, listed]) => listed.length > 0);
  const mutation: PublicMediaMutationReceipt = {
    ...pickDefined({ baseRevision, projectRevision: resultingRevision, resultingRevision }),
    idempotent: receipt.idempotent,
    locallyApplied: receipt.locallyApplied,
    ...Object.fromEntries(names),
  };
  return { mutation, operationIds: receiptOperationIds(receipt), revert: receiptRevert(receipt) };
}

const callFields = ({ runId, stepId }: MediaCallIds) => ({ ...(runId && { runId }), ...(stepId && { stepId }) });

/**
 * An empty name counts as missing, but a startBeat or noteCount of 0 doesn't, since only the names
 * are tested for truth.
 */
const clipFields = ({ trackName, clipName, startBeat, noteCount }: MediaResultProjectionInput) =>
  pickDefined({ trackName: trackName || undefined, clipName: clipName || undefined, startBeat, noteCount });

/**
 * Fields are copied by name, so whatever else the object carries at run time stays behind.
 */
function publicAsset(asset: PublicMediaAudioAsset): PublicMediaAudioAsset {
  const { assetId, contentHash, byteLength, mediaType, durationSeconds, channels } = asset;
  const { sampleRate, extension, clipName, durationWarning } = asset;
  return {
    assetId,
    contentHash,
    byteLength,
    mediaType,
    durationSeconds,
    channels,
    sampleRate,
    extension,
    clipName,
    ...(durationWarning !== undefined && { durationWarning }),
  };
}

function publicExport({ kind, projectRevision, destination, files, idempotent, replayed }: MediaExportSummary) {
  return {
    kind,
    projectRevision,
    destination,
    files,
    ...(idempotent && { idempotent }),
    ...(replayed && { replayed }),
  };
}

/**
 * Drops a key with all that is under it, at any depth and also inside lists: { clipId: "a", files:
 * [{ name: "x", filePath: "y" }] } becomes { files: [{ name: "x" }] }. Names are matched whole.
 */
export function redactMediaResultKeys(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(redactMediaResultKeys);
  if (!isRecord(value)) return value;
  const kept = Object.entries(value).filter(([key]) => !MEDIA_RESULT_REDACTED_KEYS.has(key.toLowerCase()));
  return Object.fromEntries(kept.map(([key, each]) => [key, redactMediaResultKeys(each)]));
}

/**
 * Only a success with a receipt stays one, told without the asset and the extras. Whatever else
 * comes in ends as a failure, even if its phase was "success", because no committed change can be
 * named.
 */
function describePlainly(input: MediaResultProjectionInput, fault: unknown): ToolResultEnvelope {
  const { action, requestId, phase, receipt } = input;
  if (phase === "success" && receipt) {
    const { baseWorkingGeneration: baseRevision, resultingWorkingGeneration: resultingRevision } = receipt;
    const mutation = {
      ...pickDefined({ baseRevision, resultingRevision }),
      idempotent: receipt.idempotent === true,
      locallyApplied: true,
    };
    return {
      status: "success",
      data: { tool: TOOL, action, requestId, phase, lifecycle: phase, ...clipFields(input), mutation },
      ...callFields(input),
      operationIds: receiptOperationIds(receipt),
      revert: receiptRevert(receipt),
    };
  }
  const message = errorMessageOf(fault, "Failed to project media result");
  // An error that the action itself reported outranks the fault of the projection.
  const error = input.error ?? { code: "UNKNOWN", message, retryable: false };
  return {
    status: "failure",
    data: { tool: TOOL, action, requestId, phase: "failure", lifecycle: "failure" },
    ...callFields(input),
    error: { ...error, message: sanitizeMediaErrorMessage(error.message) },
    revert: {
      supported: false,
      reason: "Result projection failed before a durable mutation identity was available.",
    },
  };
}
