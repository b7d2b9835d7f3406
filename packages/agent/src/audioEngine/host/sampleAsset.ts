import { AUDIO_FILE_EXTENSIONS } from "@corvane/agent-contracts";
import { isRecord } from "@corvane/sound-catalog";
import { isStableId } from "../plan/stableId.ts";
import { isNonNegativeInteger, isOneOf } from "../values.ts";

/** A sample's format is its file's extension. */
export const SAMPLE_ASSET_FORMATS = AUDIO_FILE_EXTENSIONS;
export type SampleAssetFormat = (typeof SAMPLE_ASSET_FORMATS)[number];

export const SAMPLE_ASSET_USAGES = ["clip", "instrument"] as const;
export type SampleAssetUsage = (typeof SAMPLE_ASSET_USAGES)[number];

/** Makes a sample file known to the host, which holds it as a buffer. */
export interface SampleAssetRegistration {
  assetId: string;
  absolutePath: string;
  format: SampleAssetFormat;
  bufferId: number;
  usage: SampleAssetUsage;
  channels?: number;
  sampleRate?: number;
  frameCount?: number;
  loopStartFrame?: number | null;
  loopEndFrame?: number | null;
  /** Set by the main process alone, which verified the file; one that comes from the page is dropped. */
  contentHash?: string;
}

export interface SampleAssetRegistrationResult {
  registered: true;
  assetId: string;
  absolutePath: string;
  format: SampleAssetFormat;
  bufferId: number;
  /** The buffer can be played. */
  decoded: boolean;
  /** It will be, later. */
  pendingInstall: boolean;
  channels?: number;
  sampleRate?: number;
  frameCount?: number;
}

export function validateSampleAssetRegistration(value: unknown): SampleAssetRegistration {
  if (!isSampleAssetRegistration(value)) throw new Error("Invalid sample asset registration payload");
  return value;
}

export function isSampleAssetRegistration(value: unknown): value is SampleAssetRegistration {
  return (
    isRecord(value) &&
    isStableId(value.assetId) &&
    isAbsolutePath(value.absolutePath) &&
    isSampleAssetFormat(value.format) &&
    isNonNegativeInteger(value.bufferId) &&
    isSampleAssetUsage(value.usage) &&
    [value.channels, value.sampleRate, value.frameCount].every(
      (count) => count === undefined || isNonNegativeInteger(count),
    ) &&
    [value.loopStartFrame, value.loopEndFrame].every(
      (frame) => frame === undefined || frame === null || isNonNegativeInteger(frame),
    )
  );
}

export function isSampleAssetFormat(value: unknown): value is SampleAssetFormat {
  return isOneOf(SAMPLE_ASSET_FORMATS, value);
}

export function isSampleAssetUsage(value: unknown): value is SampleAssetUsage {
  return isOneOf(SAMPLE_ASSET_USAGES, value);
}

export function isAbsolutePath(value: unknown): value is string {
  return typeof value === "string" && /^(\/|[a-zA-Z]:[\\/])/.test(value);
}

// Who registers a sample shows in its ids, so that no two registrations meet.

/** Buffer ids above it belong to the renders of an export. */
export const EXPORT_SAMPLE_BUFFER_ID_BASE = 2_000_000_000;
export const EXPORT_SAMPLE_INSTRUMENT_ID = "Export";

export function isExportSampleBufferId(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) > EXPORT_SAMPLE_BUFFER_ID_BASE;
}

export function isExportLocalSampleAssetId(assetId: string): boolean {
  return assetId.startsWith(`${EXPORT_SAMPLE_INSTRUMENT_ID}_`);
}

/** Project audio that is named by its content, for analyses and exports. */
export function buildProjectAudioContentAssetId(contentHash: string, bufferId: number): string {
  return `project-audio-content-${bufferId}-${contentHash}`;
}
