import { DEFAULT_TRACK_VOLUME, faderPositionToDb, trackDeviceKind } from "@corvane/page/project/read";
import { resolveTrackSynthPatch } from "@corvane/playback/plans";
import type { TrackRecord } from "@corvane/project-ops";
import {
  type AutomationTarget,
  type FieldRule,
  isRecord,
  lookupInstrumentParamSpec,
  normalizeTrackEffects,
  normalizeTrackInstrumentSource,
  TRACK_EFFECT_FIELDS,
  type TrackEffectKind,
} from "@corvane/sound-catalog";
import { effectKindOfAutomationTarget } from "./automationTargetKey.ts";

/** What the track itself has where no automation plays, in the target's own unit. */
export function automationTargetStaticValue(
  target: AutomationTarget,
  track?: TrackRecord,
  effects: TrackRecord["effects"] = track?.effects,
): number {
  switch (target.kind) {
    case "master":
      return 0;
    case "track":
      return target.param === "volume" ? faderPositionToDb(track?.volume ?? DEFAULT_TRACK_VOLUME) : (track?.pan ?? 0);
    case "effect":
    case "effectInstance": {
      const kind = effectKindOfAutomationTarget(target, effects);
      return kind ? effectValue(kind, target.param, effects) : 0;
    }
    case "instrument":
      return track ? instrumentValue(target.param, track) : 0;
    case "midi":
      return target.controller === 7 || target.controller === 10 ? 127 : 0;
  }
}

/** As a lane holds it: a choice by its place among the choices. */
function effectValue(kind: TrackEffectKind, param: string, effects: unknown): number {
  // A send's level is kept as the mix.
  const field = param === "sendLevel" ? "wet" : param;
  const rule = new Map(Object.entries<FieldRule>(TRACK_EFFECT_FIELDS[kind])).get(field);
  if (!rule) return 0;
  const value = (normalizeTrackEffects(effects)[kind] as unknown as Readonly<Record<string, unknown>>)[field];
  return rule.kind === "choice" ? rule.choices.indexOf(value as string | number) : Number(value);
}

/** The agent makes lanes for all that an instrument has, also for what no menu offers. */
function instrumentValue(param: string, track: TrackRecord): number {
  const { instrumentSource, presetId, instrumentId } = track;
  const deviceKind = trackDeviceKind(track);
  const spec = lookupInstrumentParamSpec(deviceKind, param);
  if (!spec) return 0;
  const device =
    deviceKind === "synth"
      ? resolveTrackSynthPatch(presetId || instrumentId, instrumentSource)
      : normalizeTrackInstrumentSource(instrumentSource);
  const value = param.split(".").reduce<unknown>((part, key) => (isRecord(part) ? part[key] : undefined), device);
  // An oscillator that plays a sample has no waveform.
  return typeof value === "number" ? value : spec.default;
}
