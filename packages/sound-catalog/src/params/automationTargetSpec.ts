import type { AutomationTarget } from "../automation/automationTarget.ts";
import { effectKindFromInstanceId, type TrackEffectKind } from "../effects/effectKinds.ts";
import type { DeviceKind, ParamSpec } from "./paramSpec.ts";
import { getParamSpecById } from "./paramSpecAllowlist.ts";

/** What a target leaves to its track: which effect stands at the slot, and which device makes the notes. */
export interface ParamSpecContext {
  effectKind?: TrackEffectKind;
  deviceKind?: DeviceKind;
}

/** The id that the target would have in the catalogue, whether or not the parameter is there. */
export function automationTargetToSpecId(target: AutomationTarget, context: ParamSpecContext = {}): string | null {
  switch (target.kind) {
    case "master":
      return target.param === "gain" ? "master.gain" : null;
    case "track":
      return target.param === "volume" || target.param === "pan" ? `track.${target.param}` : null;
    case "effect":
      return context.effectKind ? `effect.${context.effectKind}.${target.param}` : null;
    case "effectInstance": {
      const effectKind = effectKindFromInstanceId(target.effectInstanceId);
      return effectKind ? `effect.${effectKind}.${target.param}` : null;
    }
    case "instrument":
      return context.deviceKind ? `instrument.${context.deviceKind}.${target.param}` : null;
    case "midi":
      return `midi.cc${target.controller}`;
  }
}

export function lookupParamSpec(target: AutomationTarget, context?: ParamSpecContext): ParamSpec | undefined {
  const targetId = automationTargetToSpecId(target, context);
  return targetId === null ? undefined : getParamSpecById(targetId);
}

export function isAutomatableTarget(target: AutomationTarget, context?: ParamSpecContext): boolean {
  return lookupParamSpec(target, context) !== undefined;
}

export function automationTargetDisplayName(target: AutomationTarget, context?: ParamSpecContext): string {
  return lookupParamSpec(target, context)?.displayName ?? "Automation";
}
