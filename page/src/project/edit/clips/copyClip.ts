import { normalizeHistoryMeter, reencodeNotes } from "@corvane/agent";
import {
  type ClipRecord,
  cloneAudioStateWithoutCrossfade,
  isAudioTrack,
  nextCopyDisplayName,
  valuesEqual,
} from "@corvane/project-ops";
import { getAppView } from "../../../appState/appView.ts";
import { getProjectReplica } from "../../../appState/projectReplica.ts";
import { type ArrangementCursor, type ClipboardClip, selectionStore } from "../../../appState/selectionSlice.ts";
import type { NewClip } from "../../core/commands/clipCommands.ts";
import { getActiveTimeSignature } from "../../read/notes/viewMeter.ts";
import { selectProjectView } from "../../read/selectors/projectView.ts";
import { requireClip } from "../openEntities.ts";
import { clipNamesOf, finiteBeat, inActiveMeter, savedTempo, trackClips } from "./clipEditContext.ts";
import { endOfClips, findClipAt, isInClip, moveCursorToStartOf, readCursorPlace, startOfClips } from "./cursorPlace.ts";
import { deleteClip } from "./deleteClip.ts";
import { cutToSongStart, earlyBeats, isCutOut, isOnGrid } from "./earlyHit.ts";
import { beatsToRoomInTime } from "./findFreeClipStart.ts";
import { insertClip } from "./insertClip.ts";

/** Right behind the clip, whatever lies there. */
export async function duplicateClip(clipId: string): Promise<ClipRecord> {
  const clip = requireClip(clipId);
  const end = endOfClips([clip]);
  // Behind a take that ends anywhere, no copy is in time: it would only cut the take's end.
  const startBeat = isOnGrid(end) ? end - earlyBeats(clip) : end;
  return insertCopy(clip, { trackId: clip.trackId, startBeat, ravoscript: clip.ravoscript });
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
  const { projectId, timeSignature } = copied;
  const view = getAppView();
  if (copied.clip.asset && projectId !== view.projectId) {
    throw new Error(
      "A recording can't be pasted into another project. Export its track there, and import the audio file here. If you have cut it, paste it back there first.",
    );
  }
  const open = view.entities.clips.get(view.activeClipId ?? "");
  const { isPointedAt, ...found } = findPastePlace(place, open ? [open] : [], [copied.clip]);
  // Back where it was cut, on the beat it would lie over the next hit. On another track, it would be late beside itself.
  const isChosen = isPointedAt && !view.arrangementCursor?.isWhereCut;
  const isInPlace = !isChosen && found.startBeat === startOfClips([copied.clip]);
  const { clip } = copied;
  const early = isCutOut(clip) && !isInPlace ? 0 : earlyBeats(clip);
  const placed = { ...clip, trackId: found.trackId, startBeat: found.startBeat - early };
  const meter = getActiveTimeSignature(view);
  const ravoscript = reencodeNotes(clip.ravoscript, normalizeHistoryMeter(timeSignature), meter);
  const startBeat = placed.startBeat + (isPointedAt ? 0 : beatsToRoomInTime(placed, early));
  const copy = cutToSongStart(clip, startBeat, savedTempo());
  return insertCopy(copy, { trackId: found.trackId, startBeat: Math.max(0, startBeat), ravoscript });
}

/** For the topmost of the copies, and the earliest. */
interface PlaceToPaste extends Pick<ClipRecord, "trackId" | "startBeat"> {
  /** What lies there gives way to the copies. Otherwise they only begin to look for room there. */
  readonly isPointedAt: boolean;
}

/** Where the user has pointed, or else at the cursor. Without either, copies go to the beat that they come from. */
export function findPastePlace(
  place: PastePlace,
  picked: readonly ClipRecord[],
  copied: readonly ClipboardClip[],
): PlaceToPaste {
  const cursor = readCursorPlace(copied);
  const { arrangementCursor, trackId: openTrackId } = getAppView();
  const trackId = place.trackId || cursor?.trackId || openTrackId;
  if (!trackId) throw new Error("Select a track before pasting a clip.");
  if (typeof place.beat === "number") return { trackId, startBeat: finiteBeat(place.beat), isPointedAt: true };
  if (!cursor) return { trackId, startBeat: startOfClips(copied), isPointedAt: false };
  // Whoever has chosen another track since the cursor was set hasn't pointed at a beat of that.
  if (cursor !== arrangementCursor) return { trackId, startBeat: cursor.beat, isPointedAt: false };
  const isInSource = copied.some((source) => isInClip(cursor, source));
  // Where they were cut, they come back on their own tracks.
  const ownTrackId = topTrackOf(copied) ?? trackId;
  const isCutGroup = copied.some((source) => source.trackId === cursor.trackId) && cursor.beat === startOfClips(copied);
  if (cursor.isWhereCut && isCutGroup && !isInSource) {
    return { trackId: ownTrackId, startBeat: cursor.beat, isPointedAt: false };
  }
  const passed = clipsToPass(cursor, picked, copied);
  if (passed) return { trackId: topTrackOf(passed) ?? trackId, startBeat: endOfClips(passed), isPointedAt: false };
  return {
    trackId: isInSource ? ownTrackId : trackId,
    startBeat: cursor.beat,
    isPointedAt: !cursor.broughtToClipId,
  };
}

/**
 * Copies that began where an edit has taken the cursor would take the place of what was just made there, and in what they
 * were copied from, or in one of its copies, they would change nothing. They go behind that, and behind all that is picked
 * with it.
 */
function clipsToPass(
  cursor: ArrangementCursor,
  picked: readonly ClipRecord[],
  copied: readonly ClipboardClip[],
): readonly (ClipRecord | ClipboardClip)[] | null {
  const clip = findClipAt(cursor);
  if (!clip) return null;
  const isSource = copied.some((source) => isInClip(cursor, source));
  if (!isSource && cursor.broughtToClipId !== clip.id && !areEqualsAt(clip, copied)) return null;
  if (picked.includes(clip)) return picked;
  return isSource ? copied : [clip];
}

/** Whether each copy would take the place of its equal. In a song of loops, one of them often would. */
function areEqualsAt(clip: ClipRecord, copied: readonly ClipboardClip[]): boolean {
  const { trackOrder } = selectProjectView(getAppView());
  const rows = copied.map(({ trackId }) => trackOrder.indexOf(trackId));
  const down = trackOrder.indexOf(clip.trackId) - Math.min(...rows);
  const way = clip.startBeat - Math.min(...copied.map(({ startBeat }) => startBeat));
  return copied.every((source, index) =>
    trackClips(trackOrder[rows[index]! + down] ?? "").some(
      (other) => Math.abs(source.startBeat + way - other.startBeat) < 1e-6 && isSameContent(source, other),
    ),
  );
}

const isSameContent = (one: ClipboardClip, other: ClipRecord): boolean =>
  one.ravoscript === other.ravoscript &&
  one.asset?.assetId === other.asset?.assetId &&
  one.contentOffsetBeats === other.contentOffsetBeats &&
  one.lengthBeats === other.lengthBeats &&
  valuesEqual(cloneAudioStateWithoutCrossfade(one.audioState), cloneAudioStateWithoutCrossfade(other.audioState));

const topTrackOf = (clips: readonly Pick<ClipRecord, "trackId">[]): string | undefined =>
  selectProjectView(getAppView()).trackOrder.find((trackId) => clips.some((clip) => clip.trackId === trackId));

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
