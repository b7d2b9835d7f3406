import type { AudioClipStateV1, AutomationLaneRecord, ClipRecord, DeepReadonly } from "@corvane/project-ops";
import type { TrackEffects, TrackInstrumentSource } from "@corvane/sound-catalog";

/** The project as it is to be heard, at one moment: nothing in it changes while a plan, an export or a measurement is made of it. */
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
  readonly effects: DeepReadonly<TrackEffects>;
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
  readonly asset: DeepReadonly<NonNullable<ClipRecord["asset"]>> | null;
  readonly audioState: DeepReadonly<AudioClipStateV1> | null;
  readonly assetRegion: PlaybackAssetRegion | null;
}

/** Which part of a recording sounds; its builder says more of it. */
export interface PlaybackAssetRegion {
  readonly sourceStartSeconds: number;
  readonly sourceDurationSeconds: number;
}

export interface PlaybackAutomationLaneRecord extends Pick<AutomationLaneRecord, "target" | "points"> {
  readonly laneId: string;
  /** Null for the master's. */
  readonly trackId: string | null;
  readonly enabled: boolean;
}
