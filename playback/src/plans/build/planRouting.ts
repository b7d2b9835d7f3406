import { normalizeInstrumentDisplayId } from "@corvane/page/appState";
import { DEFAULT_TRACK_VOLUME } from "@corvane/page/project/read";
import type { DeepReadonly } from "@corvane/project-ops";
import { isSyntheticPresetId, type TrackEffects } from "@corvane/sound-catalog";
import type { MultisampledInstrument } from "../../sampler/instrument/multisampledInstrument.ts";
import type { PlaybackProjectSnapshot, PlaybackTrackRecord } from "../playbackProjectSnapshot.ts";

/** How a track of the project is wired to one of the engine. */
export interface EngineTrackRouting {
  readonly trackId: string;
  readonly engineTrackId: number;
  /** "Audio" for a track of recordings. */
  readonly presetId: string;
  /** The fader's position. */
  readonly gain: number;
  readonly pan: number;
  readonly mute: boolean;
  readonly solo: boolean;
  readonly effects: DeepReadonly<TrackEffects>;
  /** The engine's own synthesizer plays it. */
  readonly isSynthetic: boolean;
  readonly isAudioTrack?: boolean;
}

type ByTrack<Value> = Readonly<Record<string, Value>>;

export interface RoutingRequest<Player = unknown> {
  readonly trackIds: readonly string[];
  readonly tracksById: ByTrack<PlaybackTrackRecord>;
  readonly effectsByTrack: ByTrack<DeepReadonly<TrackEffects> | undefined>;
  /** Preset ids. */
  readonly instrumentsByTrack: ByTrack<string | undefined>;
  readonly player?: Player;
}

export interface RoutingBuilder<Player = unknown> {
  /** In the order of the tracks' ids. */
  buildRoutings(request: RoutingRequest<Player>): readonly EngineTrackRouting[];
}

/** The player, as far as plans need it: it holds the instruments. */
export interface InstrumentPlayer {
  getTrackState(trackId: string): { readonly node?: MultisampledInstrument | null } | null | undefined;
}

export const DEFAULT_PRESET_ID = "Sine Wave";

/** As the project says. What it doesn't is as on a new track. */
export function trackRouting(
  trackId: string,
  engineTrackId: number,
  { tracksById, effectsByTrack, instrumentsByTrack }: RoutingRequest,
): EngineTrackRouting {
  const track = tracksById[trackId];
  const isAudioTrack = track?.isAudioTrack === true;
  const presetId = isAudioTrack ? "Audio" : track?.presetId || instrumentsByTrack[trackId] || DEFAULT_PRESET_ID;
  return {
    trackId,
    engineTrackId,
    presetId,
    gain: track?.volume ?? DEFAULT_TRACK_VOLUME,
    pan: track?.pan ?? 0,
    mute: track?.muted === true,
    solo: track?.solo === true,
    effects: track?.effects ?? effectsByTrack[trackId] ?? {},
    isSynthetic: !isAudioTrack && isSyntheticPresetId(presetId),
    isAudioTrack,
  };
}

export const isSamplerRouting = ({ isAudioTrack, isSynthetic, presetId }: EngineTrackRouting): boolean =>
  !isAudioTrack && !isSynthetic && !isSyntheticPresetId(presetId);

export const routingRequestOf = <Player>(
  { tracksById }: Pick<PlaybackProjectSnapshot, "tracksById">,
  trackIds: readonly string[],
  player?: Player,
): RoutingRequest<Player> => {
  const tracks = trackIds.flatMap((trackId) => tracksById[trackId] ?? []);
  return {
    trackIds,
    tracksById,
    player,
    effectsByTrack: Object.fromEntries(tracks.map(({ trackId, effects }) => [trackId, effects])),
    instrumentsByTrack: Object.fromEntries(
      tracks.map(({ trackId, presetId }) => [trackId, presetId || DEFAULT_PRESET_ID]),
    ),
  };
};

/** Whether the instrument is the one that the track asks for, whatever either is called. */
export const isSamePreset = (one: string, other: string): boolean =>
  normalizeInstrumentDisplayId(one) === normalizeInstrumentDisplayId(other);
