import type { AudioClipStateV1, AutomationLaneRecord, ClipRecord, DeepReadonly } from "@corvane/project-ops";
import {
  type InstalledTrackEffects,
  isRecord,
  type ProjectAssetReference,
  type TrackInstrumentSource,
} from "@corvane/sound-catalog";

/**
 * The project as it is to be heard, at one moment: nothing in it changes while a plan, an export or a measurement is
 * made of it. What is as it was in an earlier snapshot is the same object, so that what was built of it can be kept.
 */
export interface PlaybackProjectSnapshot {
  readonly projectId: string;
  readonly audioGeneration: number;
  readonly tempoBpm: number;
  readonly timeSignature: string;
  readonly loopStartBeat: number;
  readonly loopEndBeat: number;
  readonly loopEnabled: boolean;
  readonly compositionLengthBars: number;
  readonly masterVolumeDb: number;
  /** In the order of the project. */
  readonly trackIds: readonly string[];
  readonly tracksById: Readonly<Record<string, PlaybackTrackRecord>>;
  readonly clipsByTrack: Readonly<Record<string, readonly PlaybackClipRecord[]>>;
  /** Those of tracks first, then the master's. */
  readonly automationLanes: readonly PlaybackAutomationLaneRecord[];
}

export interface PlaybackTrackRecord {
  readonly trackId: string;
  readonly name: string;
  /** The instrument as it is shown, "GrandPiano:default". */
  readonly presetId: string;
  readonly instrumentSource: DeepReadonly<TrackInstrumentSource>;
  readonly effects: DeepReadonly<InstalledTrackEffects>;
  readonly isAudioTrack: boolean;
  /** The fader's position. */
  readonly volume: number;
  readonly pan: number;
  readonly muted: boolean;
  readonly solo: boolean;
}

export interface PlaybackClipRecord extends Pick<ClipRecord, "startBeat" | "lengthBeats" | "contentOffsetBeats"> {
  readonly clipId: string;
  readonly name: string;
  readonly trackId: string;
  readonly ravoscript: string | null;
  readonly asset: ProjectAssetReference | null;
  readonly audioState: AudioClipStateV1 | null;
  /** Null as well where the asset doesn't tell its sample rate. */
  readonly assetRegion: PlaybackAssetRegion | null;
}

/** The frames of a recording that a clip plays. */
export interface PlaybackAssetRegion extends Pick<ProjectAssetReference, "assetId" | "contentHash"> {
  readonly sampleRate: number;
  readonly sourceStartFrame: number;
  readonly sourceEndFrame: number;
}

export interface PlaybackAutomationLaneRecord extends Pick<AutomationLaneRecord, "target" | "points"> {
  readonly laneId: string;
  /** Null for the master's. */
  readonly trackId: string | null;
  readonly enabled: boolean;
}

export const isPlaybackProjectSnapshot = (value: unknown): value is PlaybackProjectSnapshot =>
  isRecord(value) &&
  Array.isArray(value.trackIds) &&
  isRecord(value.tracksById) &&
  isRecord(value.clipsByTrack) &&
  typeof value.timeSignature === "string";
