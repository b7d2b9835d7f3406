/*
 * Copies the transport's state into a plain record, replacing what is missing or unusable field by
 * field, so one damaged value doesn't spoil the others. The result is a copy at one moment and
 * doesn't follow the store.
 */
import type { AppView } from "@corvane/page/appState";
import type { EngineHealth } from "../health/engineHealth.ts";
import type { PlaybackReadiness, TransportFields } from "./transportSlice.ts";

/** The transport as commands and the agent report it. */
export interface TransportSnapshot
  extends Pick<
    TransportFields,
    | "isPlaying"
    | "playheadPosition"
    | "playbackStartPosition"
    | "isLooping"
    | "loopStart"
    | "loopEnd"
    | "tempo"
    | "metronomeEnabled"
    | "countInEnabled"
    | "returnPlayheadOnStop"
  > {
  readonly playbackReadiness: PlaybackReadiness;
  /**
   * Comes from audioEngineHealth in the state, and is null when that is missing.
   */
  readonly engineHealth: EngineHealth | null;
}

/** Every value is usable, also where the state has a damaged one or, in an older store, none. */
export function buildTransportSnapshot(
  state: Partial<TransportFields>,
  view: { readonly activeCompositionSettings?: Partial<Pick<AppView["activeCompositionSettings"], "tempo">> },
): TransportSnapshot {
  // The fallbacks 0, 16 and 120 match the slice's initial values. Returning on stop is off just
  // for an explicit false, so a state without that field counts as on.
  return {
    isPlaying: Boolean(state.isPlaying),
    playbackReadiness: state.playbackReadiness ?? "idle",
    playheadPosition: finiteOr(state.playheadPosition, 0),
    playbackStartPosition: state.playbackStartPosition ?? null,
    isLooping: Boolean(state.isLooping),
    loopStart: finiteOr(state.loopStart, 0),
    loopEnd: finiteOr(state.loopEnd, 16),
    tempo: isTempo(state.tempo) ? state.tempo : (view.activeCompositionSettings?.tempo ?? 120),
    metronomeEnabled: Boolean(state.metronomeEnabled),
    countInEnabled: Boolean(state.countInEnabled),
    engineHealth: state.audioEngineHealth ?? null,
    returnPlayheadOnStop: state.returnPlayheadOnStop !== false,
  };
}

/**
 * Catches NaN and the infinities as well as undefined, which a plain ?? would let through in part.
 */
const finiteOr = (value: number | undefined, fallback: number) => (Number.isFinite(value) ? value! : fallback);
const isTempo = (value: number | undefined): value is number => Number.isFinite(value) && value! > 0;
