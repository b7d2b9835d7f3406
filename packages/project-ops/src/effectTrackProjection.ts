// What adding an effect or applying a preset makes of a track's effects.
import {
  DEFAULT_TRACK_EFFECTS,
  effectInstanceIdForKind,
  effectKindFromInstanceId,
  getEffectPresetParams,
  normalizeInsertOrder,
  type TrackEffectKind,
} from "@corvane/sound-catalog";
import { z } from "zod";
import { ProjectOpError } from "./errors.ts";
import type { OperationOf } from "./operationForms.ts";
import type { TrackRecord } from "./records.ts";

type EffectAddRequest = Omit<OperationOf<"effect.add">, "type" | "trackId">;

/** The parameters of one effect, whatever its kind. */
export type EffectRecord = Readonly<Record<string, unknown>>;

/** The effects that are installed, in the order in which the sound runs through them. */
export function currentInsertOrder(track: Pick<TrackRecord, "effects">): TrackEffectKind[] {
  return normalizeInsertOrder(track.effects?.insertOrder);
}

/** The new order, and the new effect's parameters under its kind. */
export function projectEffectAddUpdate(
  request: EffectAddRequest,
  insertOrder: readonly TrackEffectKind[],
): NonNullable<TrackRecord["effects"]> {
  const { kind, effectInstanceId = effectInstanceIdForKind(kind), index = insertOrder.length } = request;
  if (effectKindFromInstanceId(effectInstanceId) !== kind) {
    throw new ProjectOpError(
      `effectInstanceId "${effectInstanceId}" must match kind "${kind}" under the flat unique-kind model`,
      "22023",
    );
  }
  if (insertOrder.includes(kind)) throw new ProjectOpError(`Effect kind "${kind}" already exists on track`, "P0001");
  if (index < 0 || index > insertOrder.length) {
    throw new ProjectOpError(`Invalid effect insert index ${index}`, "22023");
  }
  return { insertOrder: insertOrder.toSpliced(index, 0, kind), [kind]: kindParamsFromAdd(request) };
}

/** A new effect is always on, or adding it would change nothing that one hears. */
export function kindParamsFromAdd({ kind, presetId, params }: EffectAddRequest): EffectRecord {
  const preset = presetId === undefined ? {} : requireEffectPreset(kind, presetId);
  return { ...DEFAULT_TRACK_EFFECTS[kind], ...preset, ...params, enabled: true };
}

export function requireEffectPreset(kind: TrackEffectKind, presetId: string): EffectRecord {
  const params = getEffectPresetParams(kind, presetId);
  if (!params) throw new ProjectOpError(`Unknown preset "${presetId}" for effect kind "${kind}"`, "22023");
  return params;
}

/** A preset changes how the effect sounds, but neither where it is in the signal nor whether it is on. */
export function reduceEffectApplyPreset(kind: TrackEffectKind, current: EffectRecord, presetId: string): EffectRecord {
  return { ...current, ...effectApplyPresetMergeParams(kind, presetId), enabled: current.enabled ?? true };
}

export function effectApplyPresetMergeParams(kind: TrackEffectKind, presetId: string): EffectRecord {
  const { route, enabled, ...params } = requireEffectPreset(kind, presetId);
  return params;
}

export function effectParamsErrorMessage(kind: TrackEffectKind, failure: unknown): string {
  const unexplained = "Invalid effect params";
  if (!(failure instanceof z.ZodError)) return (failure instanceof Error && failure.message) || unexplained;
  const issue = failure.issues[0];
  if (issue?.code !== "unrecognized_keys") return issue?.message || unexplained;
  return `Unknown ${kind} effect param key${issue.keys.length === 1 ? "" : "s"}: ${issue.keys.join(", ")}`;
}
