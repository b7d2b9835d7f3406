// The rules that take several fields of an operation, or the sound catalog, to judge.
import {
  DEFAULT_TRACK_EFFECTS,
  effectInstanceIdForKind,
  effectKindFromInstanceId,
  isEffectPresetId,
  normalizeEffectParams,
  type ProjectAssetReference,
  type TrackEffectKind,
} from "@corvane/sound-catalog";
import { z } from "zod";
import { AUDIO_CLIP_TIME_EPSILON_SECONDS, type AudioClipStateV1, sourceWindowEnd } from "./audioClipState.ts";
import { isWritableDeviceParameterPath } from "./deviceParams.ts";
import type { ProjectOperation } from "./operationForms.ts";

/** Where the faults are gathered: the context of a zod refinement. */
interface IssueCollector {
  addIssue(issue: { code: "custom"; message: string; path: PropertyKey[] }): void;
}

/**
 * Faults are gathered, not thrown, so one operation can report several. Types without a case have
 * no rule here and pass.
 */
export function refineProjectOperation(operation: ProjectOperation, issues: IssueCollector): void {
  const fault = (message: string, ...path: PropertyKey[]) => issues.addIssue({ code: "custom", message, path });

  switch (operation.type) {
    case "clip.create": {
      const { asset, audioState } = operation.clip;
      // Null and undefined count alike when a clip is created: both parts have to be there or
      // neither. The path names the missing one, and the lengths are compared only once the pair
      // is complete.
      if (Boolean(asset) !== Boolean(audioState)) {
        const missing = asset ? "audioState" : "asset";
        fault("Asset-backed clip.create requires audioState and audioState requires an asset", "clip", missing);
      } else if (exceedsAsset(audioState, asset)) {
        fault(EXCEEDS_ASSET, "clip", "audioState", "sourceDurationSeconds");
      }
      return;
    }

    case "clip.update": {
      const { asset, audioState } = operation.patch;
      // In a patch undefined means "left as it is", so it isn't the same as null. `{ asset: null
      // }` alone is a fault at `audioState`, while `{ asset: null, audioState: null }` passes.
      if (asset === null && audioState !== null) {
        fault("Clearing an audio asset also requires audioState: null", "patch", "audioState");
      }
      if (audioState === null && asset !== null) {
        fault("Clearing audioState also requires asset: null", "patch", "asset");
      }
      if (audioState && asset === null) fault("audioState requires an audio asset", "patch", "asset");
      // A patch with only a new `audioState` passes, since the asset that the clip already has
      // isn't known here.
      if (exceedsAsset(audioState, asset)) fault(EXCEEDS_ASSET, "patch", "audioState", "sourceDurationSeconds");
      return;
    }

    case "device.assign":
      // An empty string counts as missing too.
      if (!operation.instrumentId && !operation.presetId) {
        fault("device.assign requires instrumentId and/or presetId", "instrumentId");
      }
      return;

    case "device.setParams":
      for (const path of Object.keys(operation.params)) {
        if (!isWritableDeviceParameterPath(path)) fault(`Unknown device parameter path "${path}"`, "params", path);
      }
      return;

    case "effect.add": {
      const { kind, presetId, params } = operation;
      // An operation without an id is judged by the one that belongs to its kind. A mismatch
      // doesn't end the case: preset and parameters are still checked, against the operation's
      // `kind` and not the id's.
      const id = operation.effectInstanceId ?? effectInstanceIdForKind(kind);
      if (effectKindFromInstanceId(id) !== kind) {
        fault(
          `effectInstanceId "${id}" must match kind "${kind}" under the flat unique-kind model`,
          "effectInstanceId",
        );
      }
      if (presetId !== undefined) requirePreset(kind, presetId);
      if (params !== undefined) refineEffectParams(kind, params, issues, ["params"]);
      return;
    }

    case "effect.reorder":
      for (const [index, id] of operation.effectInstanceIds.entries()) {
        // The index in the path points at the entry in question, so each unknown id gets an issue
        // of its own.
        if (!effectKindFromInstanceId(id)) fault(`Unknown effect instance id "${id}"`, "effectInstanceIds", index);
      }
      return;

    case "effect.remove":
    case "effect.setBypass":
    case "effect.setRoute":
    case "effect.applyPreset":
    case "effect.setParams": {
      // These operations don't state a kind, so it is read from the id. Without it there is
      // nothing to check route, preset or parameters against, hence the early return.
      const kind = effectKindFromInstanceId(operation.effectInstanceId);
      if (!kind) {
        fault(`Unknown effect instance id "${operation.effectInstanceId}"`, "effectInstanceId");
        return;
      }
      // Whether an effect takes a route is read from its defaults: it does if they have a `route`
      // key, whatever its value.
      if (operation.type === "effect.setRoute" && !Object.hasOwn(DEFAULT_TRACK_EFFECTS[kind], "route")) {
        fault(`setRoute is only valid for chorus/delay/reverb (got ${kind})`, "route");
      }
      if (operation.type === "effect.applyPreset") requirePreset(kind, operation.presetId);
      if (operation.type === "effect.setParams") refineEffectParams(kind, operation.params, issues, ["params"]);
    }
  }

  function requirePreset(kind: TrackEffectKind, presetId: string) {
    if (!isEffectPresetId(kind, presetId)) fault(`Unknown preset "${presetId}" for effect kind "${kind}"`, "presetId");
  }
}

/** One issue for each fault of an effect's parameters. */
export function refineEffectParams(
  kind: TrackEffectKind,
  params: unknown,
  issues: IssueCollector,
  pathPrefix: readonly PropertyKey[],
): void {
  // Normalizing is done only for the errors it throws; its result is discarded, and the operation
  // keeps the parameters as they were given.
  try {
    normalizeEffectParams(kind, params);
  } catch (error) {
    // Anything but a zod error isn't a fault of the parameters and goes on to the caller.
    if (!(error instanceof z.ZodError)) throw error;
    for (const issue of error.issues) {
      // Zod reports all unknown keys of one object in a single issue, so they are joined into one
      // message that also names the effect.
      const message =
        issue.code === "unrecognized_keys"
          ? `Unknown ${kind} effect param key "${issue.keys.join(", ")}"`
          : issue.message;
      // The prefix places the issue within the whole operation: with `["params"]`, one at `["a",
      // 0]` is reported at `["params", "a", 0]`.
      issues.addIssue({ code: "custom", message, path: [...pathPrefix, ...issue.path] });
    }
  }
}

const EXCEEDS_ASSET = "Audio source range exceeds asset duration";

function exceedsAsset(state: AudioClipStateV1 | null | undefined, asset: ProjectAssetReference | null | undefined) {
  // Without a state, an asset or a known duration there is nothing to compare, and that counts as
  // fitting. A duration of 0 is still compared, as only undefined is let through.
  if (!state || asset?.durationSeconds === undefined) return false;
  // The tolerance absorbs rounding: a window that ends past the asset by no more than the epsilon
  // still fits.
  return sourceWindowEnd(state) > asset.durationSeconds + AUDIO_CLIP_TIME_EPSILON_SECONDS;
}
