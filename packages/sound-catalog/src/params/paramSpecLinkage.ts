/*
 * Gathers, for each area of the studio, the ids of its parameters and the families they fall into.
 * Most lists are filtered from the allowlist while the module loads, and the one for instrument
 * edits is written out by hand. `linkageFromTargetIds` turns a list into a frozen linkage, and an
 * id without a spec makes it throw, which stops the import.
 */
import { deepFreeze } from "../record.ts";
import { assertParamSpecTargetIds, listParamSpecTargetIds } from "./paramSpecAllowlist.ts";
import { type ParamSpecFamily, paramSpecFamiliesForTargetIds } from "./paramSpecFamily.ts";

/** The parameters of one area of the studio. */
export interface ParamSpecLinkage {
  readonly families: readonly ParamSpecFamily[];
  readonly targetIds: readonly string[];
}

/**
 * Can call the function from above its declaration because function declarations are hoisted; an
 * arrow function in a const would fail here.
 */
export const EMPTY_PARAM_LINKAGE = linkageFromTargetIds([]);

export const MIXER_PARAM_TARGET_IDS: readonly string[] = listParamSpecTargetIds({
  category: "mixer",
  targetIdPrefix: "track.",
});
assertParamSpecTargetIds(MIXER_PARAM_TARGET_IDS, "MIXER_PARAM_LINKAGE");
export const MIXER_PARAM_LINKAGE = linkageFromTargetIds(MIXER_PARAM_TARGET_IDS);

/** What a lane may write: a send's level and a drum kit's macros are only set by hand. */
export const AUTOMATION_TARGET_IDS: readonly string[] = listParamSpecTargetIds({
  exclude: { finalSegments: ["sendLevel"], predicate: (targetId) => targetId.startsWith("instrument.drums.") },
});
export const AUTOMATION_PARAM_LINKAGE = linkageFromTargetIds(AUTOMATION_TARGET_IDS);

/**
 * Written by hand, so a new sampler or synth parameter joins it only when added here.
 */
export const INSTRUMENT_EDIT_PARAMS_TARGET_IDS: readonly string[] = [
  "instrument.sampler.levelDb",
  "instrument.sampler.tone",
  "instrument.sampler.attack",
  "instrument.sampler.release",
  "instrument.synth.filter.cutoffHz",
  "instrument.synth.oscA.level",
  "instrument.synth.lfo1.rateHz",
];
assertParamSpecTargetIds(INSTRUMENT_EDIT_PARAMS_TARGET_IDS, "INSTRUMENT_PARAM_LINKAGE");
export const INSTRUMENT_PARAM_LINKAGE = linkageFromTargetIds(INSTRUMENT_EDIT_PARAMS_TARGET_IDS);

export const DEVICE_PARAM_TARGET_IDS: readonly string[] = listParamSpecTargetIds({
  category: "instrument",
  targetIdPrefix: "instrument.",
});
assertParamSpecTargetIds(DEVICE_PARAM_TARGET_IDS, "DEVICE_PARAM_LINKAGE");
export const DEVICE_PARAM_LINKAGE = linkageFromTargetIds(DEVICE_PARAM_TARGET_IDS);

export const EFFECT_PARAM_TARGET_IDS: readonly string[] = listParamSpecTargetIds({
  category: "effect",
  exclude: { finalSegments: ["sendLevel"] },
});
assertParamSpecTargetIds(EFFECT_PARAM_TARGET_IDS, "EFFECT_PARAM_LINKAGE");
export const EFFECT_PARAM_LINKAGE = linkageFromTargetIds(EFFECT_PARAM_TARGET_IDS);
/**
 * An object of its own with the same content as the one above, so the two are equal but not
 * identical.
 */
export const EFFECT_CHAIN_PARAM_LINKAGE = linkageFromTargetIds(EFFECT_PARAM_TARGET_IDS);

export function linkageFromTargetIds(targetIds: readonly string[]): ParamSpecLinkage {
  // The ids are copied before the freeze, which would otherwise lock the caller's array.
  // Duplicates stay in `targetIds`, while `families` names each family once.
  return deepFreeze({ families: paramSpecFamiliesForTargetIds(targetIds), targetIds: [...targetIds] });
}
