import { normalizeHistoryMeter, reencodeNotes } from "@corvane/agent";
import { type ClipRecord, cloneAudioStateWithoutCrossfade, nextCopyDisplayName } from "@corvane/project-ops";
import { getAppView } from "../../../appState/appView.ts";
import { type ClipboardClip, selectionStore } from "../../../appState/selectionSlice.ts";
import type { NewClip } from "../../core/commands/clipCommands.ts";
import { getActiveTimeSignature } from "../../read/notes/viewMeter.ts";
import { requireClip } from "../openEntities.ts";
import { clipNamesOf, finiteBeat, inActiveMeter } from "./clipEditContext.ts";
import { deleteClip } from "./deleteClip.ts";
import { insertClip } from "./insertClip.ts";

/** Right behind the clip, whatever lies there. */
export async function duplicateClip(clipId: string): Promise<ClipRecord> {
  const clip = requireClip(clipId);
  const { trackId, ravoscript } = clip;
  return insertClip(copyOf(clip, { trackId, startBeat: endOf(clip), ravoscript }), { overwrite: true });
}

export async function cutClip(clipId: string): Promise<void> {
  selectionStore.getState().copyClipToArrangementClipboard(clipId);
  await deleteClip(clipId);
}

export interface PastePlace {
  readonly trackId?: string | null;
  readonly beat?: number | null;
}

/** Null when nothing has been copied. */
export async function pasteClip({ trackId: givenTrackId, beat }: PastePlace = {}): Promise<ClipRecord | null> {
  const copied = selectionStore.getState().arrangementClipboard;
  if (!copied) return null;
  const { clip, projectId, timeSignature } = copied;
  const view = getAppView();
  if (clip.asset && projectId !== view.projectId) {
    throw new Error(
      "A recording can't be pasted into another project. Export its track there, and import the audio file here.",
    );
  }
  // The cursor may still point at a track of the project that was open before.
  const cursor = view.entities.tracks.has(view.arrangementCursor?.trackId ?? "") ? view.arrangementCursor : null;
  const trackId = givenTrackId || cursor?.trackId || view.trackId;
  if (!trackId) throw new Error("Select a track before pasting a clip.");

  const meter = getActiveTimeSignature(view);
  const ravoscript = reencodeNotes(clip.ravoscript, normalizeHistoryMeter(timeSignature), meter);
  const startBeat = finiteBeat(beat ?? (cursor && behindOpenClip(cursor)), clip.startBeat);
  return insertClip(copyOf(clip, { trackId, startBeat, ravoscript }), { overwrite: true });
}

/** A click on a clip opens it and puts the cursor into it: a copy that began there would take its place. */
function behindOpenClip({ trackId, beat }: { readonly trackId: string; readonly beat: number }): number {
  const { entities, activeClipId } = getAppView();
  const open = entities.clips.get(activeClipId ?? "");
  const isInside = open?.trackId === trackId && open.startBeat <= beat && beat < endOf(open);
  return isInside ? endOf(open) : beat;
}

function copyOf(
  { name, lengthBeats, contentOffsetBeats, asset, audioState }: ClipboardClip | ClipRecord,
  { trackId, startBeat, ravoscript }: Pick<ClipRecord, "trackId" | "startBeat" | "ravoscript">,
): NewClip {
  return {
    id: crypto.randomUUID(),
    trackId,
    name: nextCopyDisplayName(name, clipNamesOf(trackId)),
    ravoscript: inActiveMeter(ravoscript),
    startBeat,
    lengthBeats,
    contentOffsetBeats,
    asset,
    audioState: cloneAudioStateWithoutCrossfade(audioState),
  };
}

const endOf = ({ startBeat, lengthBeats }: Pick<ClipRecord, "startBeat" | "lengthBeats">): number =>
  startBeat + lengthBeats;
