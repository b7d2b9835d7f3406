/*
 * Turns the untyped values that a page sends into typed arguments for the audio service and the
 * sample functions. A value that doesn't fit makes these functions throw, with a message that says
 * what was required. The exception is openDeviceRequestOf, which leaves out what it can't use.
 * Payload objects go through recordOf first, and their fields are checked after that.
 */
import {
  buildProjectAudioContentAssetId,
  type InstrumentSampleFile,
  isPlaybackPlanEnvelope,
  isSampleAssetUsage,
  type PlaybackPlan,
  type PlaybackPlanEnvelope,
  type ProjectAssetRequest,
  type ProjectSampleRegistration,
  tryValidatePlaybackPlanContent,
} from "@corvane/agent";
import { isFiniteNumber, isNonEmptyText, isRecord } from "@corvane/sound-catalog";
import { assertSafeAssetId } from "../localProject/assetFiles/assetPaths.ts";
import type { OpenDeviceRequest } from "./audioSidecarService.ts";

// What the page sends, checked before it gets any further.

const MAX_REQUEST_ID_LENGTH = 256;

/** A number alone is a sample rate. */
export function openDeviceRequestOf(options: unknown): OpenDeviceRequest {
  // So 48000 becomes { sampleRate: 48000 }, and a call without options becomes an empty request.
  if (isFiniteNumber(options)) return { sampleRate: options };
  if (!isRecord(options)) return {};
  const { sampleRate, deviceId, bufferFrames } = options;
  // A failed test spreads false, which adds no member at all. { sampleRate: "48000", deviceId:
  // null } becomes { deviceId: null }: the null is kept, as it differs from a device that isn't
  // mentioned.
  return {
    ...(isFiniteNumber(sampleRate) && { sampleRate }),
    ...((typeof deviceId === "string" || deviceId === null) && { deviceId }),
    ...(typeof bufferFrames === "number" && { bufferFrames }),
  };
}

export function projectAssetRequestOf(payload: unknown): ProjectAssetRequest {
  const command = "resolve_project_asset_path";
  // The length is taken out because it is optional, while each of the other fields read here must
  // be a text that isn't empty.
  const { byteLength, ...ids } = recordOf(payload, `${command} requires a payload object`);
  const textOf = (field: string): string => {
    const value = ids[field];
    if (isNonEmptyText(value)) return value;
    throw new Error(`${command} requires ${field}`);
  };
  const request = { projectId: textOf("projectId"), assetId: textOf("assetId"), contentHash: textOf("contentHash") };
  assertSafeAssetId(request.assetId);
  // A length that isn't a number is left out, not refused.
  return typeof byteLength === "number" ? { ...request, byteLength } : request;
}

/**
 * The result always has a nativeAssetId, which callers use as the sample's id at the host.
 */
export function projectSampleRegistrationOf(
  payload: unknown,
): ProjectSampleRegistration & Required<Pick<ProjectSampleRegistration, "nativeAssetId">> {
  const registration = recordOf(payload, "Project sample registration requires a payload");
  if (!isProjectSampleRegistration(registration)) {
    throw new Error("Project sample registration requires trusted asset identity");
  }
  const { nativeAssetId, assetId, contentHash, bufferId } = registration;
  // A native id that the page sends must be the one built from this content hash and buffer, so a
  // sample can't be registered under the id of other content.
  if (nativeAssetId !== undefined && nativeAssetId !== buildProjectAudioContentAssetId(contentHash, bufferId)) {
    throw new Error("Project sample registration native identity does not match content");
  }
  // Stands after the spread, since a nativeAssetId that is present but undefined would otherwise
  // overwrite the default.
  return { ...registration, nativeAssetId: nativeAssetId ?? `project-audio-${assetId}` };
}

/**
 * The optional texts may be missing or undefined, but null is refused.
 */
function isProjectSampleRegistration(value: object): value is ProjectSampleRegistration {
  const fields = value as Readonly<Record<string, unknown>>;
  const isOptionalText = (field: unknown) => field === undefined || typeof field === "string";
  return (
    [fields.projectId, fields.assetId, fields.contentHash].every((field) => typeof field === "string") &&
    [fields.byteLength, fields.bufferId].every((field) => typeof field === "number") &&
    isSampleAssetUsage(fields.usage) &&
    isOptionalText(fields.nativeAssetId) &&
    isOptionalText(fields.analysisLeaseToken)
  );
}

export function instrumentSampleFileOf(payload: unknown): InstrumentSampleFile {
  const command = "materialize_instrument_sample_cache";
  const { relativeSamplePath, bytes } = recordOf(payload, `${command} requires a payload object`);
  if (!isNonEmptyText(relativeSamplePath)) throw new Error(`${command} requires relativeSamplePath`);
  // Missing bytes are no error: they make the request a lookup of a file that is already in the
  // cache.
  if (bytes === undefined || bytes === null) return { relativeSamplePath };
  // A Node Buffer passes too, being a Uint8Array.
  if (bytes instanceof Uint8Array) return { relativeSamplePath, bytes };
  throw new Error(`${command} bytes must be Uint8Array`);
}

export function instrumentSamplePathsOf(paths: unknown): readonly string[] {
  // An empty list passes, as every() holds for it.
  if (Array.isArray(paths) && paths.every(isNonEmptyText)) return paths;
  throw new Error("forget_instrument_sample_cache requires relative sample paths");
}

export function unregisteredAssetIdOf(assetId: unknown): string {
  if (!isNonEmptyText(assetId)) throw new Error("unregister_sample_asset requires assetId");
  assertSafeAssetId(assetId);
  return assetId;
}

export function analysisRequestIdOf(requestId: unknown, command: "analyze_offline" | "cancel_analyze_offline"): string {
  // An id of 256 characters passes, one of 257 doesn't. Starting and cancelling share the limit,
  // so an id that could start an analysis can also cancel it.
  if (isNonEmptyText(requestId) && requestId.length <= MAX_REQUEST_ID_LENGTH) return requestId;
  throw new Error(`${command} requires a bounded request id`);
}

export function playbackPlanOf(plan: unknown, command: string): PlaybackPlan {
  // The check only narrows the type; the plan that goes on is the same object.
  if (tryValidatePlaybackPlanContent(plan)) return plan;
  throw new Error(`${command} requires a valid playback plan`);
}

export function envelopeOf(envelope: unknown, command: string): PlaybackPlanEnvelope {
  if (isPlaybackPlanEnvelope(envelope)) return envelope;
  throw new Error(`${command} requires a playback plan envelope (rendererEpoch, audioGeneration, sessionId)`);
}

export function recordOf(payload: unknown, message: string): Readonly<Record<string, unknown>> {
  if (isRecord(payload)) return payload;
  throw new Error(message);
}
