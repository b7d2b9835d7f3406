import type { AutomationTarget } from "@corvane/sound-catalog";
import type { EffectDescriptor } from "../engine/effectDescriptor.ts";
import type { SamplerEnvelope, SamplerFilter, SamplerModulation, SynthPatchWire } from "../engine/voices.ts";
import type { AUDIO_ENGINE_ABI_VERSION } from "../host/version.ts";
import type { PLAYBACK_PLAN_SCHEMA_VERSION } from "./limits.ts";

// What the engine plays for one state of the project. Musical time is in beats from the project's start, that of audio
// regions in seconds.

export interface PlaybackPlan {
  schemaVersion: typeof PLAYBACK_PLAN_SCHEMA_VERSION;
  engineAbiVersion: typeof AUDIO_ENGINE_ABI_VERSION;
  /** Names the plan's content. */
  revisionId: string;
  /** In order, the first at beat 0. */
  tempoMap: PlaybackTempoMapSegment[];
  tracks: PlaybackPlanTrack[];
  automationLanes?: PlaybackAutomationLane[];
}

export interface PlaybackTempoMapSegment {
  startBeat: number;
  bpm: number;
  timeSignatureNumerator: number;
  timeSignatureDenominator: number;
}

export interface PlaybackPlanTrack {
  /** The project's id, of any form. */
  trackId: string;
  engineTrackId: number;
  gain: number;
  pan: number;
  mute: boolean;
  solo: boolean;
  /** By slot; null is an empty one. */
  effects: (EffectDescriptor | null)[];
  instrument: PlaybackInstrumentProgram;
  eventLanes: PlaybackEventLane[];
  /** What the track's own effects delay its sound by. */
  latencySamples?: number;
  /** What it is delayed by besides, to line up with the track of the largest latency. */
  pdcDelaySeconds?: number;
}

export type PlaybackInstrumentProgram =
  | { kind: "audio" }
  | { kind: "sampler"; presetId: string; sampleHandles: PlaybackSampleHandleRef[] }
  | { kind: "synth"; presetId: string; patch: SynthPatchWire };

/** A sample that the host holds for the track. */
export interface PlaybackSampleHandleRef {
  assetId: string;
  bufferId: number;
}

/** One clip: it starts at `startBeat` and shows its content from `contentOffsetBeats` on, for `lengthBeats`. */
export interface PlaybackEventLane {
  clipId: string;
  contentOffsetBeats: number;
  startBeat: number;
  lengthBeats: number;
  events: PlaybackPlanEvent[];
}

export type PlaybackPlanEvent = PlaybackSynthEvent | PlaybackSamplerEvent | PlaybackAudioRegionEvent;

interface PlaybackEvent {
  /** Unique within the track, as is the voice id. */
  eventId: string;
  /** Stays the same from plan to plan, so that a sounding note can go on. */
  key: string;
  voiceId: number;
}

interface PlaybackNoteEvent extends PlaybackEvent {
  pitch: number;
  /** In the clip's content: it sounds at `startBeats` + the lane's `startBeat` - its `contentOffsetBeats`. */
  startBeats: number;
  durationBeats: number;
  velocity: number;
}

export interface PlaybackSynthEvent extends PlaybackNoteEvent {
  kind: "synth";
  frequencyHz: number;
}

export interface PlaybackSamplerEvent extends PlaybackNoteEvent {
  kind: "sampler";
  bufferId: number;
  playbackRate: number;
  gain?: number;
  /** How much of the velocity the sample's loudness heeds, and so the track's dynamics change; all when it isn't said. */
  velocityShare?: number;
  /** The event of the note whose release this sample follows. */
  releaseOf?: string;
  startFrame?: number;
  pan?: number;
  leftPan?: number;
  rightPan?: number;
  loopStartFrame?: number | null;
  loopEndFrame?: number | null;
  envelope?: SamplerEnvelope;
  filter?: SamplerFilter;
  modulation?: SamplerModulation;
}

export interface PlaybackAudioRegionEvent extends PlaybackEvent {
  kind: "audioRegion";
  bufferId: number;
  timelineStartSeconds: number;
  sourceStartSeconds: number;
  durationSeconds: number;
  gain: number;
  reverse: boolean;
  fadeInSeconds: number;
  fadeOutSeconds: number;
  /** With the track's region before this one, and with the one after it. */
  crossfadeInSeconds: number;
  crossfadeOutSeconds: number;
  /** Whether the engine may soften the edge: not where a fade or a seamless join shapes it already. */
  allowDeclickIn: boolean;
  allowDeclickOut: boolean;
}

export interface PlaybackAutomationLane {
  laneId: string;
  /** The target's track; null for the master. */
  trackId: string | null;
  target: PlaybackAutomationTarget;
  enabled?: boolean;
  points: PlaybackAutomationPoint[];
}

/** The host knows effects by their slot only: `resolveEffectInstanceAutomationLanes` removes "effectInstance". */
export type PlaybackAutomationTarget = AutomationTarget;

export interface PlaybackAutomationPoint {
  timeBeats: number;
  /** In the unit of the target's parameter. */
  value: number;
  curveToNext?: "linear" | "step";
}
