// How the page names what a lane moves, and how a control's own target is made.
import {
  type AutomationTarget,
  type DeviceKind,
  effectInstanceIdForKind,
  effectKindFromInstanceId,
  lookupEffectParamSpec,
  lookupInstrumentParamSpec,
  normalizeInsertOrder,
  type ParamSpecContext,
  resolveEffectKindAtSlot,
  type TrackEffectKind,
  type TrackEffects,
} from "@corvane/sound-catalog";

/**
 * For the page alone, and never stored: unlike the key of the catalogue it tells instruments apart, so that a lane isn't
 * taken for one of the track's new instrument.
 */
export function automationTargetKey(target: AutomationTarget, context: ParamSpecContext = {}): string {
  switch (target.kind) {
    case "master":
      return `master:${target.param}`;
    case "track":
      return `track:${target.trackId}:${target.param}`;
    case "effect":
      return `effect:${target.trackId}:${target.slot}:${target.param}`;
    case "effectInstance":
      return `effectInstance:${target.trackId}:${target.effectInstanceId}:${target.param}`;
    case "instrument":
      return `instrument:${target.trackId}:${context.deviceKind ?? "unknown"}:${target.param}`;
    case "midi":
      return `midi:${target.trackId}:cc${target.controller}`;
  }
}

type TargetOf<Kind extends AutomationTarget["kind"]> = Extract<AutomationTarget, { kind: Kind }>;

/** Null for what can't be automated, and for an effect that the track doesn't have. */
export function effectInstanceAutomationTarget(
  trackId: string,
  insertOrder: readonly TrackEffectKind[],
  effectKind: TrackEffectKind,
  param: string,
): TargetOf<"effectInstance"> | null {
  const slot = insertOrder.indexOf(effectKind);
  if (slot < 0 || !lookupEffectParamSpec(effectKind, param)) return null;
  return { kind: "effectInstance", trackId, effectInstanceId: effectInstanceIdForKind(effectKind), param, slot };
}

export function instrumentAutomationTarget(
  trackId: string,
  deviceKind: DeviceKind,
  param: string,
): TargetOf<"instrument"> | null {
  if (deviceKind === "drums" || !lookupInstrumentParamSpec(deviceKind, param)) return null;
  return { kind: "instrument", trackId, param };
}

export function effectKindOfAutomationTarget(
  target: AutomationTarget,
  effects?: Pick<TrackEffects, "insertOrder"> | null,
): TrackEffectKind | undefined {
  if (target.kind === "effectInstance") return effectKindFromInstanceId(target.effectInstanceId);
  if (target.kind !== "effect") return undefined;
  return resolveEffectKindAtSlot(normalizeInsertOrder(effects?.insertOrder), target.slot);
}
