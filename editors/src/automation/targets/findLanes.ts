import { dbToFaderPosition } from "@corvane/page/project/read";
import type { AutomationLaneRecord, TrackRecord } from "@corvane/project-ops";
import {
  type AutomationTarget,
  effectKindFromInstanceId,
  type ParamSpecContext,
  type TrackEffectKind,
} from "@corvane/sound-catalog";
import { automationRecorder } from "../recording/AutomationRecorder.ts";
import { sampleAutomationValue } from "../sampleAutomationValue.ts";
import { automationTargetKey } from "./automationTargetKey.ts";
import type { AutomationTargetOption } from "./listAutomationTargets.ts";

type Lane = AutomationLaneRecord;

export const isLaneEnabled = ({ enabled }: Pick<Lane, "enabled">): boolean => enabled !== false;

/** Without points, a lane moves nothing. */
export const isLaneHeard = (lane: Pick<Lane, "enabled" | "points">): boolean =>
  isLaneEnabled(lane) && lane.points.length > 0;

/** Some pull it down in place of muting the track. A lane takes its place. */
export const isFaderDown = ({ id, volume }: Pick<TrackRecord, "id" | "volume">, lanes: Iterable<Lane>): boolean =>
  volume === 0 &&
  !Iterator.from(lanes).some(
    (lane) =>
      lane.target.kind === "track" && lane.target.param === "volume" && lane.target.trackId === id && isLaneHeard(lane),
  );

/** The lane that moves it already, also one that is switched off. */
export function findLaneForTargetOption<L extends Lane>(
  lanes: readonly L[],
  option: AutomationTargetOption,
): L | undefined {
  return (
    lanes.find(({ target }) => automationTargetKey(target, option) === option.key) ??
    lanes.find(({ target }) => movesSameEffectParam(target, option))
  );
}

/** Lanes of older projects name an effect by its place. */
function movesSameEffectParam(
  target: AutomationTarget,
  { target: wanted, effectKind }: AutomationTargetOption,
): boolean {
  if (!isEffectTarget(target) || !isEffectTarget(wanted)) return false;
  if (target.trackId !== wanted.trackId || fieldOf(target.param) !== fieldOf(wanted.param)) return false;
  if (target.kind === "effect") return target.slot === wanted.slot;
  const wantedKind =
    effectKind ?? (wanted.kind === "effectInstance" ? effectKindFromInstanceId(wanted.effectInstanceId) : undefined);
  return wantedKind !== undefined && effectKindFromInstanceId(target.effectInstanceId) === wantedKind;
}

type EffectTarget = Extract<AutomationTarget, { kind: "effect" | "effectInstance" }>;

const isEffectTarget = (target: AutomationTarget): target is EffectTarget =>
  target.kind === "effect" || target.kind === "effectInstance";

/** The lane that a control of the effect follows. */
export function findEffectAutomationLane<L extends Lane>(
  lanes: readonly L[],
  trackId: string,
  insertOrder: readonly TrackEffectKind[],
  effectKind: TrackEffectKind,
  param: string,
): L | undefined {
  const slot = insertOrder.indexOf(effectKind);
  if (slot < 0) return undefined;
  return lanes.find((lane) => {
    const { target } = lane;
    if (!isLaneEnabled(lane) || !isEffectTarget(target)) return false;
    if (target.trackId !== trackId || fieldOf(target.param) !== fieldOf(param)) return false;
    return target.kind === "effect"
      ? target.slot === slot
      : effectKindFromInstanceId(target.effectInstanceId) === effectKind;
  });
}

/** A lane of the mix goes on as one of the send level when the effect is moved to the shared bus, and the other way round. */
const fieldOf = (param: string): string => (param === "sendLevel" ? "wet" : param);

/** The lane that a control of the instrument follows. */
export const findInstrumentAutomationLane = <L extends Lane>(
  lanes: readonly L[],
  trackId: string,
  param: string,
): L | undefined =>
  lanes.find(
    (lane) =>
      isLaneEnabled(lane) &&
      lane.target.kind === "instrument" &&
      lane.target.trackId === trackId &&
      lane.target.param === param,
  );

/** What is heard of a lane: of one that is being recorded, what has been recorded. An empty one moves nothing. */
function heardLaneValue(lane: Lane | null | undefined, beat: number, context?: ParamSpecContext): number | undefined {
  if (!lane || !isLaneEnabled(lane)) return undefined;
  const recorded = automationRecorder.recordedValueAt(lane, beat);
  return recorded ?? (lane.points.length > 0 ? sampleAutomationValue(lane, beat, context) : undefined);
}

export const automationLaneValueOr = (
  lane: Lane | null | undefined,
  beat: number,
  context: ParamSpecContext,
  fallback: number,
): number => heardLaneValue(lane, beat, context) ?? fallback;

/** Where a fader stands that follows the lane: lanes of levels hold decibels. */
export function automationLaneFaderPosition(lane: Lane | null | undefined, beat: number, fallback: number): number {
  const db = heardLaneValue(lane, beat);
  return db === undefined ? fallback : dbToFaderPosition(db);
}
