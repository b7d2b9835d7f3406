/*
 * Turns a track's sampler settings into one set_param command per requested parameter, with
 * defaults for what the source leaves out.
 */
import type { AudioEngineCommand, InstrumentParamTarget } from "@corvane/agent";
import { DEFAULT_TRACK_INSTRUMENT_SOURCE, type TrackInstrumentSource } from "@corvane/sound-catalog";

/** How long a knob's change takes while the transport plays. While it stands, changes come at once. */
export const SAMPLER_PARAM_RAMP_MS = 10;

export type SamplerParam = InstrumentParamTarget["param"];

const SAMPLER_PARAMS: readonly SamplerParam[] = ["levelDb", "tone", "attack", "release"];

export function buildSamplerParamCommands(
  engineTrackId: number,
  source: Partial<Pick<TrackInstrumentSource, SamplerParam>> | null | undefined,
  rampMs: number,
  params: readonly SamplerParam[] = SAMPLER_PARAMS,
): AudioEngineCommand[] {
  // Filtering the fixed list, not the caller's, keeps the order stable and sends a parameter named
  // twice only once. A value of 0 is kept, since only null and undefined fall back.
  return SAMPLER_PARAMS.filter((param) => params.includes(param)).map((param) => ({
    type: "set_param",
    target: { kind: "instrument", trackId: engineTrackId, param },
    value: source?.[param] ?? DEFAULT_TRACK_INSTRUMENT_SOURCE[param],
    rampMs,
  }));
}
