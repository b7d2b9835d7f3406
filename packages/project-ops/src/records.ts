import type {
  AutomationLane,
  AutomationRecordingMode,
  DeviceKind,
  ProjectAssetReference,
  TrackEffects,
  TrackInstrumentSource,
} from "@corvane/sound-catalog";
import type { AudioClipStateV1 } from "./audioClipState.ts";
import type { EntityVersion } from "./clocks.ts";

/**
 * Snapshots share every record that a change left alone, so no part of one may ever be changed in place: whoever did
 * would rewrite history, undo and what other parts of the studio hold.
 */
export type DeepReadonly<T> = unknown extends T
  ? T
  : T extends string | number | boolean | null | undefined
    ? T
    : { readonly [Key in keyof T]: DeepReadonly<T[Key]> };

/** The whole state of one project at one revision. */
export interface EngineProjectSnapshot {
  readonly projectId: string;
  readonly revision: number;
  readonly project: ProjectMetadataRecord;
  /** In the order of their `orderIndex`. */
  readonly tracks: readonly TrackRecord[];
  readonly clips: readonly ClipRecord[];
  readonly automationLanes?: readonly AutomationLaneRecord[];
}

export interface ProjectMetadataRecord {
  readonly id: string;
  readonly name: string;
  readonly revision: number;
  readonly description?: string | null;
  readonly tags?: readonly string[] | null;
  readonly tempo?: number | null;
  /** "Any" means no key, and no scale below. */
  readonly key?: string | null;
  readonly scale?: string | null;
  readonly timeSignature?: string | null;
  readonly loopStart?: number | null;
  readonly loopEnd?: number | null;
  readonly loopEnabled?: boolean | null;
  readonly masterVolumeDb?: number | null;
  /** The editing grid's step in beats. */
  readonly quantization?: number | null;
  readonly updatedAt?: string | null;
}

export type TrackKind = "midi" | "audio";

export interface TrackRecord extends ProvisionalPreview {
  readonly id: string;
  readonly name: string;
  /** A track's notes are in its clips; this text is empty but for what an accepted preview put there. */
  readonly ravoscript: string;
  readonly version: EntityVersion;
  readonly orderIndex: number;
  readonly recordArmed: boolean;
  readonly monitorEnabled: boolean;
  readonly projectId?: string;
  readonly presetId?: string;
  /** Null when the track plays a sample of its own. */
  readonly instrumentId?: string | null;
  /** Without one, the preset's or instrument's id tells it. */
  readonly deviceKind?: DeviceKind;
  /** Without one, the track is a MIDI track. */
  readonly trackKind?: TrackKind;
  readonly colorIndex?: number;
  /** The fader's position from 0 to 1; 0.85 leaves the level as it is. */
  readonly volume?: number;
  readonly pan?: number;
  readonly muted?: boolean;
  readonly solo?: boolean;
  readonly effects?: DeepReadonly<TrackEffects>;
  readonly instrumentSource?: TrackInstrumentSettings;
  readonly automationMode?: AutomationRecordingMode;
}

/** As stored: a macro that was never set is missing, and plays at its default. */
export type TrackInstrumentSettings = Partial<TrackInstrumentSource>;

export interface ClipRecord extends ProvisionalPreview {
  readonly id: string;
  readonly trackId: string;
  readonly name: string;
  readonly ravoscript: string;
  readonly version: EntityVersion;
  readonly startBeat: number;
  readonly lengthBeats: number;
  /** Where in the clip's notes its window starts. */
  readonly contentOffsetBeats: number;
  readonly asset?: ProjectAssetReference | null;
  readonly audioState?: AudioClipStateV1 | null;
  readonly createdAt?: string;
  readonly updatedAt?: string;
}

/** A proposed text that waits for the user's decision; there is none while `provisionalRavoscript` is null or absent. */
export interface ProvisionalPreview {
  readonly provisionalRavoscript?: string | null;
  readonly provisionalBaseVersion?: number | null;
  readonly provisionalPatchId?: string | null;
  readonly provisionalCreatedAt?: string | null;
  readonly provisionalAddedLines?: number | null;
  readonly provisionalRemovedLines?: number | null;
}

export type AutomationLaneRecord = DeepReadonly<AutomationLane>;
