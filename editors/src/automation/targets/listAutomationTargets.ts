/*
 * Lists what a new automation lane could move on a track, as options for a menu: the mixer first,
 * then the effects in insert order, then the instrument. Two tables say which params are offered
 * for an effect kind or a device kind. The catalogue's specs are then narrowed to those params and
 * supply their labels. Each option carries its target together with the kind that the target's key
 * is made with.
 */
import type { TrackRecord } from "@corvane/project-ops";
import {
  type AutomationTarget,
  type DeviceKind,
  EFFECT_KIND_LABELS,
  type EffectRow,
  filterParamSpecs,
  normalizeInsertOrder,
  normalizeTrackEffects,
  type ParamSpecContext,
  TRACK_EFFECT_TABLE,
  type TrackEffectKind,
} from "@corvane/sound-catalog";
import { automationTargetKey, effectInstanceAutomationTarget } from "./automationTargetKey.ts";
import { automationTargetStaticValue } from "./automationTargetStaticValue.ts";

/** One thing of a track that a new lane could move. */
export interface AutomationTargetOption extends ParamSpecContext {
  readonly key: string;
  /** The menu in which it is offered. */
  readonly group: string;
  readonly label: string;
  readonly target: AutomationTarget;
  /** In the target's own unit. */
  readonly staticValue: number;
}

/**
 * A param is offered unless its row sets isOffered to false, so a row that says nothing about it
 * is offered.
 */
export const AUTOMATION_TARGET_PARAMS_BY_EFFECT: { readonly [Kind in TrackEffectKind]?: readonly string[] } =
  Object.fromEntries(
    Object.entries<EffectRow>(TRACK_EFFECT_TABLE).map(([kind, { lanes }]) => [
      kind,
      Object.keys(lanes).filter((param) => lanes[param]?.isOffered !== false),
    ]),
  );

export const AUTOMATION_TARGET_PARAMS_BY_DEVICE: { readonly [Kind in DeviceKind]?: readonly string[] } = {
  sampler: ["levelDb", "tone", "attack", "release"],
  synth: ["filter.cutoffHz", "oscA.level", "lfo1.rateHz"],
};

/** Without a device kind, as for an audio track, nothing of an instrument is offered. */
export function listAutomationTargets(track: TrackRecord, deviceKind?: DeviceKind): readonly AutomationTargetOption[] {
  const { id: trackId } = track;
  // The device kind passed in replaces one on the track, even when it is undefined, so static
  // values are read for the same instrument whose params are offered.
  const playedTrack = { ...track, deviceKind };
  const option = (group: string, label: string, target: AutomationTarget, context: ParamSpecContext = {}) => ({
    ...context,
    key: automationTargetKey(target, context),
    group,
    label,
    target,
    staticValue: automationTargetStaticValue(target, playedTrack),
  });

  const insertOrder = normalizeInsertOrder(track.effects?.insertOrder);
  const effects = normalizeTrackEffects(track.effects);
  const effectOptions = insertOrder.flatMap((effectKind) => {
    // The route is looked for first because not each effect has one.
    const isSend = "route" in effects[effectKind] && effects[effectKind].route === "send";
    // A send is not offered its "wet" param; an insert keeps it if the table has it.
    const offered = (AUTOMATION_TARGET_PARAMS_BY_EFFECT[effectKind] ?? []).filter(
      (param) => !isSend || param !== "wet",
    );
    return offeredParams(`effect.${effectKind}.`, offered).flatMap(({ param, displayName }) => {
      const target = effectInstanceAutomationTarget(trackId, insertOrder, effectKind, param);
      // An effect param for which no target can be made is dropped here.
      return target ? [option(EFFECT_KIND_LABELS[effectKind], displayName, target, { effectKind })] : [];
    });
  });

  // Without a device kind, or with one that the table leaves out, the list is empty. The prefix
  // below then doesn't matter, as no param passes the filter.
  const deviceParams = (deviceKind && AUTOMATION_TARGET_PARAMS_BY_DEVICE[deviceKind]) ?? [];
  // The prefix is cut off to get the param: "instrument.synth.filter.cutoffHz" becomes
  // "filter.cutoffHz", which is how the table spells it.
  const instrumentOptions = offeredParams(`instrument.${deviceKind}.`, deviceParams).map(({ param, displayName }) =>
    option("Instrument", displayName, { kind: "instrument", trackId, param }, { deviceKind }),
  );

  return [
    option("Mixer", "Track Volume", { kind: "track", trackId, param: "volume" }),
    option("Mixer", "Track Pan", { kind: "track", trackId, param: "pan" }),
    ...effectOptions,
    ...instrumentOptions,
  ];
}

/** In the catalogue's order, which menus keep. */
const offeredParams = (targetIdPrefix: string, offered: readonly string[]) =>
  filterParamSpecs({ targetIdPrefix })
    .map(({ targetId, displayName }) => ({ param: targetId.slice(targetIdPrefix.length), displayName }))
    .filter(({ param }) => offered.includes(param));
