/*
 * Joins the parameter specs of mixer, effects, instruments and MIDI into one list and indexes them
 * for lookup. The maps are built once, when the module loads: by full id, by owner and parameter
 * name, and by controller number. Filters run over the list itself, and fixed lists of ids kept
 * elsewhere can be checked against the id map.
 */
import type { TrackEffectKind } from "../effects/effectKinds.ts";
import { deepFreeze } from "../record.ts";
import { FX_PARAM_SPECS } from "./fxParamSpecs.ts";
import { DRUMS_INSTRUMENT_PARAM_SPECS, SAMPLER_INSTRUMENT_PARAM_SPECS } from "./macroParamSpecs.ts";
import { MIDI_CC_PARAM_SPECS } from "./midiCcParamSpecs.ts";
import { MIX_PARAM_SPECS } from "./mixParamSpecs.ts";
import type { DeviceKind, ParamSpec, ParamSpecCategory } from "./paramSpec.ts";
import { SYNTH_INSTRUMENT_PARAM_SPECS } from "./synthParamSpecs.ts";

/** Every parameter that can be set by value. Lists made from it keep its order. */
export const PARAM_SPEC_ALLOWLIST: readonly ParamSpec[] = deepFreeze([
  ...MIX_PARAM_SPECS,
  ...FX_PARAM_SPECS,
  ...SAMPLER_INSTRUMENT_PARAM_SPECS,
  ...DRUMS_INSTRUMENT_PARAM_SPECS,
  ...SYNTH_INSTRUMENT_PARAM_SPECS,
  ...MIDI_CC_PARAM_SPECS,
]);

/**
 * A repeated id would silently hide the earlier spec here, so ids must be unique.
 */
export const ALLOWLIST_BY_TARGET_ID: ReadonlyMap<string, ParamSpec> = new Map(
  PARAM_SPEC_ALLOWLIST.map((spec) => [spec.targetId, spec]),
);

export const FX_SPEC_BY_KIND_PARAM: ReadonlyMap<string, ParamSpec> = byOwnerAndParam(FX_PARAM_SPECS);

export const INSTRUMENT_SPEC_BY_DEVICE_PARAM: ReadonlyMap<string, ParamSpec> = byOwnerAndParam([
  ...SAMPLER_INSTRUMENT_PARAM_SPECS,
  ...DRUMS_INSTRUMENT_PARAM_SPECS,
  ...SYNTH_INSTRUMENT_PARAM_SPECS,
]);

/**
 * "midi.cc7" loses its first seven characters and is stored under the number 7.
 */
export const MIDI_CC_SPEC_BY_CONTROLLER: ReadonlyMap<number, ParamSpec> = new Map(
  MIDI_CC_PARAM_SPECS.map((spec) => [Number(spec.targetId.slice("midi.cc".length)), spec]),
);

/**
 * A spec must pass all the conditions given; one left out doesn't narrow the list.
 */
export interface ParamSpecFilterOptions {
  category?: ParamSpecCategory;
  targetIdPrefix?: string;
  exclude?: {
    /** What follows the last dot of a target id. */
    finalSegments?: readonly string[];
    /**
     * True drops the spec.
     */
    predicate?: (targetId: string, spec: ParamSpec) => boolean;
  };
}

export function getParamSpecById(targetId: string): ParamSpec | undefined {
  return ALLOWLIST_BY_TARGET_ID.get(targetId);
}

export function lookupEffectParamSpec(effectKind: TrackEffectKind, param: string): ParamSpec | undefined {
  return FX_SPEC_BY_KIND_PARAM.get(effectParamSpecKey(effectKind, param));
}

export function lookupInstrumentParamSpec(deviceKind: DeviceKind, param: string): ParamSpec | undefined {
  return INSTRUMENT_SPEC_BY_DEVICE_PARAM.get(instrumentParamSpecKey(deviceKind, param));
}

export function lookupMidiCcParamSpec(controller: number): ParamSpec | undefined {
  return MIDI_CC_SPEC_BY_CONTROLLER.get(controller);
}

/**
 * Must give the same form as the keys made by `byOwnerAndParam`, or lookups find nothing.
 */
export function effectParamSpecKey(effectKind: TrackEffectKind, param: string): string {
  return `${effectKind}:${param}`;
}

export function instrumentParamSpecKey(deviceKind: DeviceKind, param: string): string {
  return `${deviceKind}:${param}`;
}

export function filterParamSpecs({ category, targetIdPrefix = "", exclude }: ParamSpecFilterOptions = {}): ParamSpec[] {
  return PARAM_SPEC_ALLOWLIST.filter((spec) => {
    const { targetId } = spec;
    // "instrument.synth.amp.envelope.delayMs" gives "delayMs"; an id without a dot would be its
    // own final segment, as -1 + 1 is 0.
    const finalSegment = targetId.slice(targetId.lastIndexOf(".") + 1);
    return (
      (category === undefined || spec.category === category) &&
      targetId.startsWith(targetIdPrefix) &&
      !exclude?.finalSegments?.includes(finalSegment) &&
      !exclude?.predicate?.(targetId, spec)
    );
  });
}

export function listParamSpecTargetIds(options?: ParamSpecFilterOptions): string[] {
  return filterParamSpecs(options).map((spec) => spec.targetId);
}

/**
 * Throws at the first unknown id; `context` names the list in the message.
 */
export function assertParamSpecTargetIds(targetIds: readonly string[], context: string): void {
  const unknown = targetIds.find((targetId) => !ALLOWLIST_BY_TARGET_ID.has(targetId));
  if (unknown !== undefined) throw new Error(`${context}: targetId not on ParamSpec allowlist: ${unknown}`);
}

/** "effect.delay.timeMode" becomes "delay:timeMode"; what follows may hold further dots. */
function byOwnerAndParam(specs: readonly ParamSpec[]): Map<string, ParamSpec> {
  // Only the first two segments are rewritten: "instrument.synth.oscA.unison.voices" becomes
  // "synth:oscA.unison.voices". An id that doesn't fit the pattern would stay whole as its key.
  return new Map(specs.map((spec) => [spec.targetId.replace(/^\w+\.(\w+)\./, "$1:"), spec]));
}
