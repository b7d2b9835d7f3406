/*
 * Builds the operations that create, change, split and delete clips, and submits them together
 * with a patch by clip id that shows their effect meanwhile. Both halves are made from the same
 * arguments and have to agree, or the page shows something else than what is written. For a clip
 * that exists, the caller gives the version it expects; a new one is shown with the first version.
 * What is submitted goes through `submitProjectOps`, whose outcome is handed back.
 */
import type { ClipRecord, EntityVersion, OperationOf, ProjectOperation } from "@corvane/project-ops";
import type { ProjectMutationOutcome } from "../mutations/mutationOutcome.ts";
import { type ProjectMutationOptions, submitProjectOps } from "../mutations/submitProjectMutation.ts";
import { FIRST_VERSION, previewClipPatchFromOps } from "./previewClipPatch.ts";

/**
 * Has no version, as the preview puts in the first one itself.
 */
export type NewClip = Omit<ClipRecord, "version">;

/** The operations before a clip's own make room for it. */
export function submitClipCreate(
  projectId: string,
  clip: NewClip,
  options?: ProjectMutationOptions,
  leadingOps: readonly ProjectOperation[] = [],
): Promise<ProjectMutationOutcome> {
  // The clip's own patch comes last, so that it wins over one of the same id from the leading
  // operations. The operations are sent in the same order.
  const clips = { ...previewClipPatchFromOps(leadingOps), [clip.id]: { ...clip, version: FIRST_VERSION } };
  return submitProjectOps(projectId, [...leadingOps, clipCreateOp(clip)], { clips }, options);
}

/**
 * Picks the fields by name, so that anything more on the object, such as a version, doesn't get
 * into the operation. An asset or audio state that is missing leaves no key behind.
 */
export function clipCreateOp(clip: NewClip): OperationOf<"clip.create"> {
  const { id, trackId, name, ravoscript, startBeat, lengthBeats, contentOffsetBeats, asset, audioState } = clip;
  return {
    type: "clip.create",
    clip: {
      id,
      trackId,
      name,
      ravoscript,
      startBeat,
      lengthBeats,
      contentOffsetBeats,
      ...(asset && { asset }),
      ...(audioState && { audioState }),
    },
  };
}

type ClipPatch = OperationOf<"clip.update">["patch"];

/**
 * What `clipUpdateOp` takes over from a clip's changes. The type check only makes sure that each
 * name is in both the patch and the record; a new field isn't sent until it is added here.
 */
const PATCHED_FIELDS = [
  "name",
  "ravoscript",
  "trackId",
  "startBeat",
  "lengthBeats",
  "contentOffsetBeats",
  "audioState",
] as const satisfies readonly (keyof ClipPatch & keyof ClipRecord)[];

export function submitClipUpdate(
  projectId: string,
  clipId: string,
  expectedVersion: EntityVersion,
  changes: Partial<ClipRecord>,
  options?: ProjectMutationOptions,
): Promise<ProjectMutationOutcome> {
  const ops = [clipUpdateOp(clipId, expectedVersion, changes)];
  return submitProjectOps(projectId, ops, { clips: { [clipId]: changes } }, options);
}

export function clipUpdateOp(
  clipId: string,
  expectedVersion: EntityVersion,
  changes: Partial<ClipRecord>,
): OperationOf<"clip.update"> {
  // Only undefined means "no change": 0, an empty string and null are sent. From `{ startBeat: 0,
  // name: undefined }` the patch gets `startBeat: 0` and no name.
  const fields = PATCHED_FIELDS.filter((field) => changes[field] !== undefined).map((field) => [field, changes[field]]);
  return { type: "clip.update", clipId, patch: { expectedVersion, ...Object.fromEntries(fields) } };
}

interface ClipScriptUpdate {
  readonly ravoscript: string;
  readonly expectedVersion: EntityVersion;
  readonly lengthBeats?: number;
}

/** A burst of edits in one clip becomes one change on its way to the hosted service. */
export function submitClipScriptUpdate(
  projectId: string,
  clipId: string,
  update: ClipScriptUpdate,
  options?: ProjectMutationOptions,
): Promise<ProjectMutationOutcome> {
  // The key comes after the caller's options, so it replaces one that they hold. It names the
  // clip, which keeps edits of different clips apart.
  return submitScripts(projectId, [{ clipId, ...update }], { ...options, coalesceKey: `clip:${clipId}` });
}

/** Null when there is nothing to write. */
export async function submitClipScriptUpdates(
  projectId: string,
  updates: readonly (ClipScriptUpdate & { readonly clipId: string })[],
  options?: ProjectMutationOptions,
): Promise<ProjectMutationOutcome | null> {
  return updates.length > 0 ? submitScripts(projectId, updates, options) : null;
}

function submitScripts(
  projectId: string,
  updates: readonly (ClipScriptUpdate & { readonly clipId: string })[],
  options: ProjectMutationOptions | undefined,
): Promise<ProjectMutationOutcome> {
  // The fields are made once for both the operation and the preview. The expected version goes
  // into the operation alone.
  const written = updates.map(({ clipId, expectedVersion, ravoscript, lengthBeats }) => {
    // Without a new length the key is missing rather than undefined, so that no undefined is laid
    // over the clip's length.
    const fields = { ravoscript, ...(lengthBeats !== undefined && { lengthBeats }) };
    return { clipId, expectedVersion, fields };
  });
  const ops = written.map(({ clipId, expectedVersion, fields }): ProjectOperation => {
    return { type: "clip.update", clipId, patch: { ...fields, expectedVersion } };
  });
  const clips = Object.fromEntries(written.map(({ clipId, fields }) => [clipId, fields]));
  return submitProjectOps(projectId, ops, { clips }, options);
}

export function submitClipDelete(
  projectId: string,
  clipId: string,
  expectedVersion: EntityVersion,
  options?: ProjectMutationOptions,
): Promise<ProjectMutationOutcome> {
  const ops = [{ type: "clip.delete", clipId, expectedVersion } as const];
  return submitProjectOps(projectId, ops, { clips: { [clipId]: null } }, options);
}

/**
 * The store is told only where to cut and what the new clip is called; `left` and the rest of
 * `right` serve the preview.
 */
interface ClipSplit {
  readonly clipId: string;
  readonly expectedVersion: EntityVersion;
  readonly splitBeat: number;
  readonly left: Partial<ClipRecord>;
  readonly right: NewClip;
  readonly rightClipName?: string;
}

export function submitClipSplit(
  projectId: string,
  { clipId, expectedVersion, splitBeat, left, right, rightClipName }: ClipSplit,
  options?: ProjectMutationOptions,
): Promise<ProjectMutationOutcome> {
  const split: ProjectOperation = {
    type: "clip.split",
    clipId,
    expectedVersion,
    splitBeat,
    createdClipId: right.id,
    ...(rightClipName && { rightClipName }),
  };
  // The left half is a patch on the clip that is there, the right one a whole new clip. Its id is
  // the one in the operation, so that the clip shown and the clip stored are the same.
  const clips = { [clipId]: left, [right.id]: { ...right, version: FIRST_VERSION } };
  return submitProjectOps(projectId, [split], { clips }, options);
}
