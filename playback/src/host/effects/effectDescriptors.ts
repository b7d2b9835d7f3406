import { EFFECT_BUS_IDS, type EffectDescriptor } from "@corvane/agent";
import {
  enabledTrackEffectKinds,
  isTrackEffectKindEnabled,
  normalizeInsertOrder,
  normalizeTrackEffects,
  TRACK_EFFECT_KINDS,
  type TrackEffectKind,
  type TrackEffectParams,
  type TrackEffects,
} from "@corvane/sound-catalog";
import { syncedDelaySeconds } from "./noteDivisions.ts";

/** Each of the engine's tracks has so many slots, whether or not they hold an effect: one for each kind. */
export const ENGINE_EFFECT_SLOTS = enabledTrackEffectKinds(TRACK_EFFECT_KINDS).length;

const RAMP_MS = 10;

interface EffectDescriptorOptions {
  /** Leaves out the effects that work in time, which cost too much for every track. */
  budgeted?: boolean;
  /** Sends all of them to the shared buses, whatever their own routes are. */
  sharedTimeEffects?: boolean;
  tempoBpm?: number;
}

/** A track's effects as the engine takes them, in the order in which the sound passes them. */
export function buildTrackEffectDescriptors(
  effects: TrackEffects | null | undefined,
  options: EffectDescriptorOptions = {},
): EffectDescriptor[] {
  const params = normalizeTrackEffects(effects);
  return normalizeInsertOrder(effects?.insertOrder)
    .filter((kind) => isTrackEffectKindEnabled(kind) && !(options.budgeted && "route" in params[kind]))
    .map((kind) => describeEffect(kind, params, options));
}

/** Keeps the mix below full scale. */
export function masterOutputLimiterDescriptor(): EffectDescriptor {
  return {
    kind: "limiter",
    enabled: true,
    thresholdDb: -1,
    releaseMs: 50,
    ceilingDb: -0.3,
    lookaheadMs: 2,
    mode: 1,
    rampMs: RAMP_MS,
  };
}

function describeEffect(
  kind: TrackEffectKind,
  params: TrackEffectParams,
  { sharedTimeEffects, tempoBpm }: EffectDescriptorOptions,
): EffectDescriptor {
  const send = <Bus extends keyof typeof EFFECT_BUS_IDS>(bus: Bus) => ({
    route: sharedTimeEffects ? ("send" as const) : params[bus].route,
    sendLevel: params[bus].wet,
    busId: EFFECT_BUS_IDS[bus],
    rampMs: RAMP_MS,
  });
  switch (kind) {
    case "filter": {
      const { cutoffHz: frequencyHz, ...filter } = params.filter;
      return { kind, ...filter, frequencyHz, rampMs: RAMP_MS };
    }
    case "compressor": {
      const { attackSeconds, releaseSeconds, ...compressor } = params.compressor;
      return {
        kind,
        ...compressor,
        attackMs: attackSeconds * 1000,
        releaseMs: releaseSeconds * 1000,
        makeupDb: makeupDbOf(params.compressor),
        rampMs: RAMP_MS,
      };
    }
    case "limiter":
      return { kind, ...params.limiter, rampMs: RAMP_MS };
    case "chorus":
      return { kind, ...params.chorus, ...send(kind) };
    case "delay": {
      const { syncDivision: _, ...delay } = params.delay;
      return { kind, ...delay, timeSeconds: syncedDelaySeconds(params.delay, tempoBpm), ...send(kind) };
    }
    case "reverb":
      return { kind, ...params.reverb, ...send(kind) };
    case "eq":
      return { kind, ...params.eq, rampMs: RAMP_MS };
    case "distortion":
      return { kind, ...params.distortion, rampMs: RAMP_MS };
    case "spectrum":
      return { kind, ...params.spectrum, rampMs: RAMP_MS };
  }
}

/** Automatic make-up gives back half of what a full-scale signal loses. */
function makeupDbOf({ autoMakeup, makeupDb, thresholdDb, ratio }: TrackEffectParams["compressor"]): number {
  return autoMakeup && ratio > 1 ? -thresholdDb * (1 - 1 / ratio) * 0.5 : makeupDb;
}
