import { normalizeHistoryMeter, reencodeNotes } from "@corvane/agent";
import {
  type ClipRecord,
  cloneAudioStateWithoutCrossfade,
  isAudioTrack,
  nextCopyDisplayName,
} from "@corvane/project-ops";
import { getAppView } from "../../../appState/appView.ts";
import { getProjectReplica } from "../../../appState/projectReplica.ts";
import { type ArrangementCursor, type ClipboardClip, selectionStore } from "../../../appState/selectionSlice.ts";
import type { NewClip } from "../../core/commands/clipCommands.ts";
import { getActiveTimeSignature } from "../../read/notes/viewMeter.ts";
import { requireClip } from "../openEntities.ts";
import { clipNamesOf, finiteBeat, inActiveMeter } from "./clipEditContext.ts";
import { endOfClips, findClipAt, isInClip, moveCursorToStartOf, readCursorPlace, startOfClips } from "./cursorPlace.ts";
import { deleteClip } from "./deleteClip.ts";
import { insertClip } from "./insertClip.ts";

/** Right behind the clip, whatever lies there. */
export async function duplicateClip(clipId: string): Promise<ClipRecord> {
  const clip = requireClip(clipId);
  return insertCopy(clip, { trackId: clip.trackId, startBeat: endOfClips([clip]), ravoscript: clip.ravoscript });
}

export async function cutClip(clipId: string): Promise<void> {
  selectionStore.getState().copyClipToArrangementClipboard(clipId);
  moveCursorToStartOf([requireClip(clipId)]);
  await deleteClip(clipId);
}

export interface PastePlace {
  readonly trackId?: string | null;
  readonly beat?: number | null;
}

/** Null when nothing has been copied. */
export async function pasteClip(place: PastePlace = {}): Promise<ClipRecord | null> {
  const copied = selectionStore.getState().arrangementClipboard;
  if (!copied) return null;
  const { clip, projectId, timeSignature } = copied;
  const view = getAppView();
  if (clip.asset && projectId !== view.projectId) {
    throw new Error(
      "A recording can't be pasted into another project. Export its track there, and import the audio file here.",
    );
  }
  const open = view.entities.clips.get(view.activeClipId ?? "");
  const { trackId, startBeat } = findPastePlace(place, open ? [open] : [], [clip]);
  const meter = getActiveTimeSignature(view);
  const ravoscript = reencodeNotes(clip.ravoscript, normalizeHistoryMeter(timeSignature), meter);
  return insertCopy(clip, { trackId, startBeat, ravoscript });
}

/** Where the user has pointed, or else at the cursor. Without either, copies go to the beat that they come from. */
export function findPastePlace(
  place: PastePlace,
  picked: readonly ClipRecord[],
  copied: readonly ClipboardClip[],
): Pick<ClipRecord, "trackId" | "startBeat"> {
  const cursor = readCursorPlace(copied);
  const { arrangementCursor, trackId: openTrackId } = getAppView();
  const trackId = place.trackId || cursor?.trackId || openTrackId;
  if (!trackId) throw new Error("Select a track before pasting a clip.");
  const atCursor = cursor && (cursor === arrangementCursor ? placeAtCursor(cursor, picked, copied) : cursor.beat);
  return { trackId, startBeat: finiteBeat(place.beat ?? atCursor, startOfClips(copied)) };
}

/**
 * A click on a clip puts the cursor into it. Copies that began there would take the place of what they were copied from, or
 * of the copies before them. Who has pointed into any other clip means that very place.
 */
function placeAtCursor(
  cursor: ArrangementCursor,
  picked: readonly ClipRecord[],
  copied: readonly ClipboardClip[],
): number {
  const clip = findClipAt(cursor);
  const isPointedInto = cursor.beat !== clip?.startBeat && !copied.some((source) => isInClip(cursor, source));
  if (!clip || isPointedInto) return cursor.beat;
  return endOfClips(picked.includes(clip) ? picked : [clip]);
}

type CopyPlace = Pick<ClipRecord, "id" | "trackId" | "startBeat" | "ravoscript">;

function insertCopy(source: ClipboardClip | ClipRecord, { ravoscript, ...place }: Omit<CopyPlace, "id">) {
  const there = { ...place, id: crypto.randomUUID(), ravoscript: inActiveMeter(ravoscript) };
  return insertClip(copyOfClip(source, there, clipNamesOf(place.trackId)), { overwrite: true });
}

/** With a name of its own among those on its track. Fails on a track of the other kind. */
export function copyOfClip(
  { name, lengthBeats, contentOffsetBeats, asset, audioState }: ClipboardClip | ClipRecord,
  place: CopyPlace,
  namesThere: readonly string[],
): NewClip {
  const track = getProjectReplica().entities.tracks.get(place.trackId);
  if (track && isAudioTrack(track) !== Boolean(asset)) {
    throw new Error(
      asset
        ? "A recording can't be pasted on a MIDI track. Select an audio track for it."
        : "Notes can't be pasted on an audio track. Select a MIDI track for them.",
    );
  }
  return {
    ...place,
    name: nextCopyDisplayName(name, namesThere),
    lengthBeats,
    contentOffsetBeats,
    asset,
    audioState: cloneAudioStateWithoutCrossfade(audioState),
  };
}
