import { plainChannel, plainEvent } from "./plainEdge.ts";

export type MediaFailureCode =
  | "cancelled"
  | "too_large"
  | "unsupported_format"
  | "probe_failed"
  | "decode_failed"
  | "import_failed"
  | "capture_failed"
  | "not_active"
  | "invalid_input"
  | "unknown";

/** The text is meant for the user. Without a code the request itself was wrong. */
export interface MediaFailure {
  ok: false;
  error: string;
  code?: MediaFailureCode;
}

export interface AudioImportResult {
  assetId: string;
  contentHash: string;
  byteLength: number;
  mediaType: string;
  durationSeconds: number;
  channels: number;
  sampleRate: number;
  extension: string;
  clipName: string;
  /** Only for long files, and for those that were cut off. */
  durationWarning?: string;
}

/** The outline of a sound: the least and the greatest value of each column, which share its duration equally. */
export interface PeakCacheEntry {
  version: 3;
  contentHash: string;
  min: number[];
  max: number[];
  channels: number;
  sampleRate: number;
  frameCount: number;
  durationSeconds: number;
  createdAt: number;
}

export const audioImportEdge = {
  pickAndImport: plainChannel<
    (input: {
      projectId: string;
      assetId?: string;
      defaultPath?: string;
    }) => { ok: true; cancelled: true } | { ok: true; cancelled: false; importResult: AudioImportResult } | MediaFailure
  >("audio-import/pick-and-import", 1),
  readPeakCache: plainChannel<
    (input: { contentHash: string }) => { ok: true; entry: PeakCacheEntry | null } | MediaFailure
  >("audio-import/read-peak-cache", 1),
  scheduleUnreferencedAssetGc: plainChannel<
    (input: { projectId: string; assetId: string }) => { ok: true; scheduled: boolean } | MediaFailure
  >("audio-import/schedule-unreferenced-asset-gc", 1),
};

/** The user has picked a file: from now on it is on its way into the project. */
export const audioImportEvents = { picked: plainEvent<{ assetId: string }>("audio-import/picked") };
