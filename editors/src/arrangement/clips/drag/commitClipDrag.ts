/*
 * Turns the last preview of a finished drag into project edits. The held clip's change decides
 * whether there is anything to write; then all the dragged clips are checked before the first
 * write. From there one of three ways is taken: a group is planned and submitted as one list of
 * operations, a single clip gets a patch of its changed fields, and a trimmed sound goes through
 * the edit queue. A refused group move takes the selection back to where the held clip lies.
 */
import { batchAppViewUpdates, getAppView, selectionStore } from "@corvane/page/appState";
import { previewClipPatchFromOps, requireAcceptedChange, submitProjectOps } from "@corvane/page/project/core";
import {
  applyClipOpsToList,
  applyClipUpdate,
  bringCursorToChosenClip,
  tellOfCoveredClips,
  trimAudioClipByDuration,
} from "@corvane/page/project/edit";
import { getActiveTimeSignature, getProjectView, listProjectClips, selectTrack } from "@corvane/page/project/read";
import type { OperationOf, ProjectTempo } from "@corvane/project-ops";
import type { AudioClipEditQueue } from "../AudioClipEditQueue.ts";
import { assertFitsTrack, assertUnchangedSince, type ClipDragCommit, resolveClipDragCommit } from "./clipDrag.ts";
import type { ClipDragPreview, ClipDragRecord, DraggedClip } from "./clipDragState.ts";
import { planClipMoves } from "./planClipMoves.ts";

interface CommitContext {
  /**
   * Read for a single trim; a group move takes the tempo from the app view instead.
   */
  readonly tempo: ProjectTempo;
  readonly queue: AudioClipEditQueue;
}

/**
 * Writes what a drag has changed, and nothing else, as one step to undo. Throws at once when somebody else has changed
 * the same meanwhile, and when a clip was dropped on a track of the other kind.
 */
export function commitClipDrag(
  { mode }: ClipDragRecord,
  preview: ClipDragPreview,
  context: CommitContext,
): Promise<unknown> {
  const [held, ...others] = preview;
  const commit = resolveClipDragCommit(mode, held);
  // The held clip speaks for the group: all move by the same beats and rows, so when it stays,
  // they stay.
  if (!commit) return Promise.resolve();
  const { clips, tracks } = getAppView().entities;
  for (const { clip, placement } of preview) {
    assertUnchangedSince(clips.get(clip.id), clip, commit);
    assertFitsTrack(clip, tracks.get(placement.trackId));
  }
  if (others.length > 0) return moveClipsTogether(preview);
  if (commit.kind === "update") return applyClipUpdate(held.clip.id, commit.patch, { overwrite: true });
  return trimAudioClip(held, commit, context);
}

function trimAudioClip(
  { clip, placement }: DraggedClip,
  { edge, durationDeltaSeconds }: Extract<ClipDragCommit, { readonly kind: "audio-trim" }>,
  { tempo, queue }: CommitContext,
): Promise<void> {
  const isMoved = placement.trackId !== clip.trackId;
  // What is queued is a difference in seconds, worked out on the clip as it is when its turn
  // comes, not the window that the preview showed.
  return queue.enqueue(
    clip.id,
    (current) =>
      trimAudioClipByDuration(current, edge, durationDeltaSeconds, tempo).map((operation) =>
        isMoved ? onTrack(operation, placement.trackId) : operation,
      ),
    { overwrite: true },
  );
}

const onTrack = (operation: OperationOf<"clip.update">, trackId: string): OperationOf<"clip.update"> => ({
  ...operation,
  patch: { ...operation.patch, trackId },
});

/** Shown at once, as what is done next begins there. */
async function moveClipsTogether(preview: ClipDragPreview): Promise<void> {
  const moves = preview.map(({ clip, placement: { trackId, startBeat } }) => ({ clipId: clip.id, trackId, startBeat }));
  const view = getAppView();
  const cuts = preview.flatMap(cutWhereItLies);
  const moved = planClipMoves(applyClipOpsToList(listProjectClips(view), cuts), moves, {
    trackOrder: getProjectView().trackOrder,
    tempo: view.activeCompositionSettings.tempo,
    timeSignature: getActiveTimeSignature(view),
  });
  // The cuts go first, because the moves were planned on clips that are already cut.
  const ops = [...cuts, ...moved.ops];
  const intent = { clips: previewClipPatchFromOps(ops) };
  const outcome = await submitProjectOps(view.projectId, ops, intent, { history: { label: "arrangement" } });
  // By now the drag's end has selected the track that the clip was dropped on.
  if (outcome.status !== "accepted") followBack(preview[0].clip.id);
  requireAcceptedChange(outcome);
  tellOfCoveredClips(
    ops,
    moves.map(({ clipId }) => clipId),
    view.entities.clips,
  );
}

/** Before it is moved: what it loses would lie before the song. */
function cutWhereItLies({ clip, placement }: DraggedClip): readonly OperationOf<"clip.update">[] {
  const { lengthBeats, contentOffsetBeats, audioState } = placement;
  const cutBeats = clip.lengthBeats - lengthBeats;
  if (cutBeats <= 0) return [];
  // The end stays and the start goes later. A clip at beat 2 that is 8 long and dropped at -1
  // keeps 7: it is cut to begin at 3, and then goes 3 beats back to 0, as far as the others go.
  const startBeat = clip.startBeat + cutBeats;
  const patch = { startBeat, lengthBeats, contentOffsetBeats, audioState };
  return [{ type: "clip.update", clipId: clip.id, patch }];
}

/** A clip that is where it was again, when it is still the open one. */
function followBack(clipId: string): void {
  const { activeClipId, entities } = getAppView();
  const clip = activeClipId === clipId && entities.clips.get(clipId);
  if (!clip) return;
  batchAppViewUpdates(() => {
    selectTrack(clip.trackId);
    selectionStore.getState().switchClip(clipId);
    bringCursorToChosenClip();
  });
}
