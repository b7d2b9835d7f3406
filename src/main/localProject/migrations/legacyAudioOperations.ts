/*
 * Rewrites clip operations so that the part of the recording they select is given by an audio
 * state. The new window depends on the clip's present state and on the tempo, so the snapshot must
 * be the one right before the operation; whoever converts several has to apply each before
 * converting the next. Moves, transfers and resizes become updates, because only a patch can carry
 * the state. An operation with nothing to convert is returned as the same object.
 */
import {
  type AudioClipStateV1,
  audioStateFromLegacyWindow,
  type ClipRecord,
  clampAudioClipState,
  type EngineProjectSnapshot,
  findClip,
  type OperationOf,
  type ProjectOperation,
  type ProjectTempo,
} from "@corvane/project-ops";
import type { ProjectAssetReference } from "@corvane/sound-catalog";
import { type AssetDurations, assetWithCatalogMetadata } from "./assetDurations.ts";
import { audioStateOfBeats, audioWindow, withinBeats } from "./legacyAudioClips.ts";

/** Says in seconds what the operation says in beats of the audio clip that the snapshot holds; others stay as they are. */
export function convertLegacyAudioOperation(
  snapshot: EngineProjectSnapshot,
  op: ProjectOperation,
  durations: AssetDurations,
): ProjectOperation {
  const { tempo } = snapshot.project;
  switch (op.type) {
    case "clip.create":
      return convertCreate(op, tempo, durations);
    case "clip.update":
      return convertUpdate(findClip(snapshot, op.clipId), op, tempo, durations);
    case "clip.move":
    case "clip.transfer": {
      const { type, clipId, contentOffsetBeats, ...fields } = op;
      const clip = findClip(snapshot, clipId);
      // Without an offset the clip only changes its place, which the audio state doesn't depend
      // on.
      if (!clip?.asset || contentOffsetBeats === undefined) return op;
      const state = stateForLegacyPatch(clip, clip.asset, tempo, { contentOffsetBeats });
      return { type: "clip.update", clipId, patch: { ...fields, ...audioWindow(state, tempo) } };
    }
    case "clip.resize": {
      const { type, clipId, lengthBeats, ...fields } = op;
      const clip = findClip(snapshot, clipId);
      if (!clip?.asset) return op;
      const state = stateForLegacyPatch(clip, clip.asset, tempo, { lengthBeats });
      return { type: "clip.update", clipId, patch: { ...fields, ...audioWindow(state, tempo) } };
    }
    default:
      return op;
  }
}

function convertCreate(op: OperationOf<"clip.create">, tempo: ProjectTempo, durations: AssetDurations) {
  const { clip } = op;
  if (!clip.asset) return op;
  const asset = assetWithCatalogMetadata(clip.asset, durations);
  // What a create leaves out counts as offset 0 and 4 beats, which is 2 seconds at tempo 120.
  const { contentOffsetBeats = 0, lengthBeats = 4 } = clip;
  const state = clip.audioState
    ? clampAudioClipState(clip.audioState, asset)
    : audioStateOfBeats({ asset, contentOffsetBeats, lengthBeats }, tempo);
  return { ...op, clip: { ...clip, asset, ...audioWindow(state, tempo) } };
}

function convertUpdate(
  clip: ClipRecord | undefined,
  op: OperationOf<"clip.update">,
  tempo: ProjectTempo,
  durations: AssetDurations,
): ProjectOperation {
  const { patch } = op;
  // An undefined asset means that the patch doesn't mention it, so the clip's own counts; null
  // takes the recording away, and then there is no window to convert.
  const given = patch.asset === undefined ? clip?.asset : patch.asset;
  if (!clip || !given) return op;
  const changesWindow = patch.contentOffsetBeats !== undefined || patch.lengthBeats !== undefined;
  const keepsState = patch.audioState === undefined && patch.asset === undefined && clip.audioState;
  // A clip that has no state yet gets one here even from a mere change of name.
  if (!changesWindow && (patch.audioState === null || keepsState)) return op;

  const asset = assetWithCatalogMetadata(given, durations);
  const state = patch.audioState
    ? clampAudioClipState(patch.audioState, asset)
    : stateForLegacyPatch(clip, asset, tempo, patch);
  // The window comes last, so that it replaces the beats in the patch. The asset is written only
  // if the patch brought one.
  return { ...op, patch: { ...patch, ...(patch.asset && { asset }), ...audioWindow(state, tempo) } };
}

/** What the clip plays once its offset or its length in beats is changed. */
export function stateForLegacyPatch(
  clip: ClipRecord,
  asset: ProjectAssetReference,
  tempo: ProjectTempo,
  { contentOffsetBeats, lengthBeats }: { readonly contentOffsetBeats?: number; readonly lengthBeats?: number },
): AudioClipStateV1 {
  const base = clip.audioState ?? audioStateOfBeats({ ...clip, asset }, tempo);
  const state = audioStateFromLegacyWindow(base, { contentOffsetBeats, lengthBeats }, tempo, asset);
  // Only a given length sets a limit that rounding could exceed.
  return lengthBeats === undefined ? state : withinBeats(state, lengthBeats, tempo);
}
