import type { WorkingGeneration } from "@corvane/project-ops";
import type {
  AudioEngineCommandBatch,
  AudioEngineConfig,
  ExportEncoding,
  PlaybackPlan,
  SampleAssetRegistration,
  SampleAssetUsage,
  SidecarOfflineTailPolicy,
  SidecarOfflineWorkspacePolicy,
} from "../../audioEngine/index.ts";
import { plainChannel, plainEvent } from "./plainEdge.ts";

export type ExportAction = "export_midi" | "export_mix" | "export_stems" | "export_project_bundle";
export type ExportKind = "midi" | "mix" | "stems" | "project_bundle";

export interface ExportReadinessBlocker {
  code: string;
  message: string;
}

export interface ExportReadiness {
  projectId: string;
  workingGeneration: WorkingGeneration;
  kind: ExportKind;
  ready: boolean;
  engineReady: boolean;
  engineDetail?: string;
  hasRenderableContent: boolean;
  missingAssetIds: string[];
  rangeHintValid?: boolean;
  formatHintSupported?: boolean;
  blockers: ExportReadinessBlocker[];
}

export interface MidiExportNote {
  pitch: number;
  startBeats: number;
  durationBeats: number;
  velocity: number;
}

export interface MidiExportInput {
  tracks: { trackId: string; name?: string; percussion?: boolean; notes: MidiExportNote[] }[];
  trackOrder?: string[];
  tempo: number;
  timeSignature?: string;
}

/** A sample file outside the project, such as an instrument's. */
export type MixSampleRegistration = Pick<
  SampleAssetRegistration,
  | "assetId"
  | "absolutePath"
  | "format"
  | "bufferId"
  | "usage"
  | "sampleRate"
  | "frameCount"
  | "loopStartFrame"
  | "loopEndFrame"
>;

export interface ProjectMixSampleRegistration {
  kind: "projectAsset";
  /** The audio host knows the sample by this while it renders. */
  assetId: string;
  projectAssetId: string;
  contentHash: string;
  byteLength: number;
  bufferId: number;
  usage: SampleAssetUsage;
}

export interface ExportRenderPlan {
  projectId: string;
  workingGeneration: WorkingGeneration;
  config: AudioEngineConfig;
  setupBatch: AudioEngineCommandBatch;
  playbackPlan: PlaybackPlan;
  durationSeconds: number;
  sampleRate?: number;
  channels?: number;
  tailPolicy?: SidecarOfflineTailPolicy;
  workspacePolicy?: SidecarOfflineWorkspacePolicy;
  sampleRegistrations: (MixSampleRegistration | ProjectMixSampleRegistration)[];
}

export interface MediaExportRequest {
  action: ExportAction;
  projectId: string;
  /** Of the project as the page knew it when it built this. */
  workingGeneration: WorkingGeneration;
  /** Names this attempt. */
  requestId: string;
  /** Names the export, which is written once however often it is asked for. */
  clientOpId: string;
  readiness: ExportReadiness;
  projectName?: string;
  midi?: MidiExportInput;
  mixPlan?: ExportRenderPlan;
  stemPlans?: { trackId: string; name?: string; plan: ExportRenderPlan }[];
  /** Makes the mix the bounce of one track. */
  bounce?: { trackId: string; trackName?: string };
  encoding?: ExportEncoding;
}

export interface MediaExportSummary {
  kind: ExportKind;
  projectRevision: WorkingGeneration;
  destination: {
    kind: "file" | "directory";
    displayName: string;
    /** Of a file, the folder in which it lies, without where that is. */
    folderName?: string;
  };
  files: {
    fileName: string;
    byteLength: number;
    levels?: { peakDbfs: number; clippedSamples: number };
    /** There is nothing to be heard in it, and no level to be told. */
    isSilent?: true;
    tailWasCut?: true;
    /** Of sound: mostly longer than the song, since its end rings on. */
    durationSeconds?: number;
  }[];
  /** The answer joined or repeats an earlier run. */
  idempotent?: true;
  replayed?: true;
}

export type MediaExportFailureCode =
  | "readiness_blocked"
  | "destination_invalid"
  | "engine_failed"
  | "asset_failed"
  | "render_failed"
  | "write_failed"
  | "cancelled";

/** What an export that broke off has left in the user's folder. */
export interface MediaExportRecovery {
  preservedOriginals: { fileName: string; keptAs: string }[];
  destinationsLeftInPlace: string[];
}

export type MediaExportResult =
  | { status: "success"; export: MediaExportSummary }
  | {
      status: "failure";
      kind?: ExportKind;
      code: MediaExportFailureCode;
      message: string;
      missingAssetIds?: string[];
    }
  | {
      status: "failure";
      kind?: ExportKind;
      code: "rollback_incomplete";
      message: string;
      export: MediaExportSummary;
      recovery: MediaExportRecovery;
    }
  | { status: "cancelled"; kind?: ExportKind };

export interface MediaExportCancelRequest {
  requestId: string;
  clientOpId?: string;
  projectId?: string;
}

export interface MediaExportProgress {
  requestId: string;
  clientOpId: string;
  projectId: string;
  phase: "committing";
}

export const mediaExportEdge = {
  runWithChooser: plainChannel<(request: MediaExportRequest) => MediaExportResult>("media-export/run-with-chooser", 1),
  cancel: plainChannel<(request: MediaExportCancelRequest) => { ok: true } | { ok: false; error: string }>(
    "media-export/cancel",
    1,
  ),
  /** Shows where an export has gone to; false when that isn't possible. */
  openFolder: plainChannel<(exportId: string) => boolean>("media-export/open-folder", 1),
};

/** The user has chosen where to, and the files are being made. */
export const mediaExportEvents = { progress: plainEvent<MediaExportProgress>("media-export/progress") };
