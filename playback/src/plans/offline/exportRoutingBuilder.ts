import { DEFAULT_TRACK_VOLUME } from "@corvane/page/project/read";
import { isSyntheticPresetId } from "@corvane/sound-catalog";
import {
  DEFAULT_PRESET_ID,
  type EngineTrackRouting,
  type RoutingBuilder,
  type RoutingRequest,
} from "../build/planRouting.ts";

/** The tracks of an engine that plays one render, whatever numbers the live engine gives them. */
export class ExportRoutingBuilder implements RoutingBuilder {
  readonly engineKind = "sidecar";
  readonly #engineTrackIds = new Map<string, number>();

  buildRoutings({
    trackIds,
    tracksById,
    effectsByTrack,
    instrumentsByTrack,
  }: RoutingRequest): readonly EngineTrackRouting[] {
    return trackIds.toSorted().map((trackId) => {
      const track = tracksById[trackId];
      const isAudioTrack = track?.isAudioTrack === true;
      const presetId = isAudioTrack ? "Audio" : track?.presetId || instrumentsByTrack[trackId] || DEFAULT_PRESET_ID;
      return {
        trackId,
        engineTrackId: this.#engineTrackIdOf(trackId),
        presetId,
        gain: track?.volume ?? DEFAULT_TRACK_VOLUME,
        pan: track?.pan ?? 0,
        mute: track?.muted === true,
        solo: track?.solo === true,
        effects: track?.effects ?? effectsByTrack[trackId] ?? {},
        isSynthetic: !isAudioTrack && isSyntheticPresetId(presetId),
        isAudioTrack,
      };
    });
  }

  #engineTrackIdOf(trackId: string): number {
    const id = this.#engineTrackIds.get(trackId) ?? this.#engineTrackIds.size + 1;
    this.#engineTrackIds.set(trackId, id);
    return id;
  }
}
