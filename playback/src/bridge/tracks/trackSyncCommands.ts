import { type AudioEngineCommand, assertEffectLayoutTables, type EffectDescriptor } from "@corvane/agent";
import { DEFAULT_TRACK_VOLUME, faderPositionToGain } from "@corvane/page/project/read";
import { clampNumber, syntheticWaveformForPreset } from "@corvane/sound-catalog";
import { ENGINE_EFFECT_SLOTS, masterOutputLimiterDescriptor } from "../../host/index.ts";
import type { EngineTrackRouting } from "../../plans/index.ts";
import { AUDITION_TRACK_ID } from "./engineTrackIds.ts";

interface TrackSync {
  readonly routings: readonly EngineTrackRouting[];
  /** By track id, what is in each of its slots. */
  readonly effectDescriptors: ReadonlyMap<string, readonly EffectDescriptor[]>;
  readonly masterGain: number;
  /** Unless it is false, the engine forgets everything first. */
  readonly resetEngine?: boolean;
  /** Unless it is false, the mix is kept below full scale. */
  readonly masterOutputLimiter?: boolean;
}

const RAMP_MS = 10;
const FALLBACK_GAIN = 0.08;
const LAYOUT_SAMPLE_RATE = 48_000;

/** Brings the engine's tracks in line with these. */
export function buildTrackSyncCommands({
  routings,
  effectDescriptors,
  masterGain,
  resetEngine = true,
  masterOutputLimiter = true,
}: TrackSync): AudioEngineCommand[] {
  assertEffectLayoutTables(LAYOUT_SAMPLE_RATE);
  return [
    ...(resetEngine ? [{ type: "reset" as const, resetDiagnostics: true }] : []),
    { type: "set_master", gain: masterGain, rampMs: RAMP_MS },
    ...routings.flatMap((routing) => trackCommands(routing, effectDescriptors.get(routing.trackId) ?? [])),
    ...(masterOutputLimiter
      ? [{ type: "set_output_effect" as const, slot: 0, effect: masterOutputLimiterDescriptor() }]
      : []),
  ];
}

function trackCommands(
  { trackId: projectTrackId, engineTrackId: trackId, gain, pan, mute, solo, isSynthetic, presetId }: EngineTrackRouting,
  effects: readonly EffectDescriptor[],
): AudioEngineCommand[] {
  const track = { id: trackId, gain: volumeFaderToEngineGain(gain), pan, mute, solo };
  const tone = isSynthetic ? { gain: FALLBACK_GAIN, waveform: syntheticWaveformForPreset(presetId) } : {};
  return [
    // An audition gets no mixer settings: with them, the solo of another track would silence it.
    ...(projectTrackId === AUDITION_TRACK_ID ? [] : [{ type: "upsert_track" as const, track }]),
    { type: "set_synthetic_source", trackId, enabled: false, ...tone },
    ...Array.from({ length: ENGINE_EFFECT_SLOTS }, (_, slot) => ({
      type: "set_effect" as const,
      trackId,
      slot,
      effect: effects[slot] ?? null,
    })),
  ];
}

export const volumeFaderToEngineGain = (position: number): number =>
  faderPositionToGain(clampNumber(position, 0, 1, DEFAULT_TRACK_VOLUME));
