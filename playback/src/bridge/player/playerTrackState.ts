/*
 * Describes how one track plays and builds the starting state of a track that is new. The kind of
 * device is inferred from the preset unless the caller gives it, and it decides whether the
 * engine's synthesizer plays the track.
 */
import { normalizeInstrumentDisplayId } from "@corvane/page/appState";
import { DEFAULT_TRACK_VOLUME, type TrackMix } from "@corvane/page/project/read";
import type { DeepReadonly } from "@corvane/project-ops";
import {
  DEFAULT_TRACK_INSTRUMENT_SOURCE,
  type DeviceKind,
  type InstalledTrackEffects,
  inferDeviceKindFromAssignment,
  type TrackInstrumentSource,
} from "@corvane/sound-catalog";
import { DEFAULT_PRESET_ID } from "../../plans/build/planRouting.ts";
import { installedEffects } from "../../plans/project/trackPlaybackParams.ts";
import type { MultisampledInstrument } from "../../sampler/instrument/multisampledInstrument.ts";

/** How a track plays at this moment. */
export interface PlayerTrackState extends TrackMix {
  readonly presetId: string;
  readonly deviceKind: DeviceKind;
  /** Null while it loads, and for a track that the engine's own synthesizer plays. */
  readonly node: MultisampledInstrument | null;
  /**
   * Tells the two meanings of a null node apart: with this set the track needs no sampler, without
   * it the instrument is still loading or couldn't be had.
   */
  readonly engineSynthetic: boolean;
  readonly effects: DeepReadonly<InstalledTrackEffects>;
  readonly instrumentSource: TrackInstrumentSource;
}

/**
 * A preset whose kind can't be inferred counts as a sampler.
 */
export const deviceKindOf = (presetId: string): DeviceKind => inferDeviceKindFromAssignment({ presetId }) ?? "sampler";

/** A track of which nothing is known but its preset. */
export function playerTrackState(
  preset: string = DEFAULT_PRESET_ID,
  deviceKind: DeviceKind = deviceKindOf(normalizeInstrumentDisplayId(preset)),
): PlayerTrackState {
  return {
    presetId: normalizeInstrumentDisplayId(preset),
    deviceKind,
    node: null,
    engineSynthetic: deviceKind === "synth",
    volume: DEFAULT_TRACK_VOLUME,
    pan: 0,
    muted: false,
    solo: false,
    effects: installedEffects(null),
    instrumentSource: DEFAULT_TRACK_INSTRUMENT_SOURCE,
  };
}
