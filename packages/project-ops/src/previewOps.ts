// The service may send a proposed text with a track or a clip. Here it becomes the text, or goes.
import { clampLengthBeats } from "./clipRules.ts";
import { nextEntityVersion } from "./clocks.ts";
import { ProjectOpError } from "./errors.ts";
import { assertExpectedVersion } from "./guards.ts";
import type { OperationOf } from "./operationForms.ts";
import type { ClipRecord, ProvisionalPreview, TrackRecord } from "./records.ts";
import {
  appendUnique,
  type BatchIds,
  findClip,
  findTrack,
  replaceClip,
  replaceTrack,
  type WorkingSnapshot,
} from "./workingSnapshot.ts";

/**
 * Without a `clipId` the track's own text is decided on. Both branches check everything before
 * they replace anything, so a refusal leaves the snapshot as it was.
 */
export function applyPreviewAccept(snapshot: WorkingSnapshot, op: OperationOf<"preview.accept">, ids: BatchIds): void {
  if (op.clipId === undefined) {
    const track = requirePreview(findTrack(snapshot, op.trackId), op);
    replaceTrack(snapshot, acceptText("track", track));
  } else {
    const clip = acceptText("clip", requirePreview(findClipOnTrack(snapshot, op), op));
    // The length is clamped even if the operation gives none, so a clip that was too short is
    // corrected on the way.
    replaceClip(snapshot, { ...clip, lengthBeats: clampLengthBeats(op.lengthBeats ?? clip.lengthBeats) });
    appendUnique(ids.affectedClipIds, clip.id);
  }
  // Stands outside the branches because a clip's new text affects its track too.
  appendUnique(ids.affectedTrackIds, op.trackId);
}

/**
 * Unlike accepting, this neither compares nor raises the version, since the text stays as it is.
 */
export function applyPreviewReject(snapshot: WorkingSnapshot, op: OperationOf<"preview.reject">, ids: BatchIds): void {
  if (op.clipId === undefined) {
    replaceTrack(snapshot, clearProvisional(requirePreview(findTrack(snapshot, op.trackId), op)));
    appendUnique(ids.affectedTrackIds, op.trackId);
  } else {
    replaceClip(snapshot, clearProvisional(requirePreview(findClipOnTrack(snapshot, op), op)));
    appendUnique(ids.affectedClipIds, op.clipId);
  }
}

/**
 * Returns a copy with the preview fields emptied. Text and version are kept, so a caller that
 * accepts has to set them first.
 */
export function clearProvisional<Entity extends ProvisionalPreview>(entity: Entity): Entity {
  return {
    ...entity,
    provisionalRavoscript: null,
    provisionalBaseVersion: null,
    provisionalPatchId: null,
    provisionalCreatedAt: null,
    provisionalAddedLines: null,
    provisionalRemovedLines: null,
  };
}

type PreviewOperation = OperationOf<"preview.accept" | "preview.reject">;

function findClipOnTrack(snapshot: WorkingSnapshot, { clipId, trackId }: PreviewOperation): ClipRecord | undefined {
  const clip = clipId === undefined ? undefined : findClip(snapshot, clipId);
  // A clip on another track counts as not found, and so does an unknown id, because undefined
  // never equals a track id.
  return clip?.trackId === trackId ? clip : undefined;
}

/** Refuses a decision on another proposal than the one that is there, where both have an id. */
function requirePreview<Entity extends ProvisionalPreview>(
  entity: Entity | undefined,
  { type, clipId, patchId }: PreviewOperation,
): Entity & { readonly provisionalRavoscript: string } {
  const action = type === "preview.accept" ? "accept" : "reject";
  if (!hasPreview(entity)) throw new ProjectOpError(`No provisional patch to ${action}`, "P0001");
  const { provisionalPatchId } = entity;
  // The loose comparison covers both null and undefined: a decision or a preview without an id
  // matches any other.
  if (patchId != null && provisionalPatchId != null && patchId !== provisionalPatchId) {
    const target = clipId === undefined ? "" : "clip ";
    throw new ProjectOpError(`PatchId mismatch on ${target}${action}`, "P0001");
  }
  return entity;
}

/** An empty text is a preview too. */
function hasPreview<Entity extends ProvisionalPreview>(
  entity: Entity | undefined,
): entity is Entity & { readonly provisionalRavoscript: string } {
  // Tests the type and not the truth of the value, so "" counts, while null and a missing entity
  // don't.
  return typeof entity?.provisionalRavoscript === "string";
}

function acceptText<Entity extends (ClipRecord | TrackRecord) & { readonly provisionalRavoscript: string }>(
  kind: "clip" | "track",
  entity: Entity,
) {
  // Has to come before the version is raised, as it compares the current one with the version the
  // proposal was based on. With base 3 and version 4 it throws.
  assertExpectedVersion(kind, entity.provisionalBaseVersion, entity.version);
  const version = nextEntityVersion(entity.version);
  // The proposal is copied into the text before the preview is cleared. The other way round the
  // text would become null.
  return clearProvisional({ ...entity, ravoscript: entity.provisionalRavoscript, version });
}
