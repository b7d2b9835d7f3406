import { audioWindowLengthBeats, type ClipRecord } from "@corvane/project-ops";
import { getAppView } from "../../../appState/appView.ts";
import { type ArrangementCursor, chosenClipIdOf, selectionStore } from "../../../appState/selectionSlice.ts";
import { savedTempo, trackClips } from "./clipEditContext.ts";
import { earlyBeats } from "./earlyHit.ts";
import { placeCursorAt } from "./openClip.ts";

type ClipSpan = Span & Pick<ClipRecord, "trackId">;

/**
 * Where a key puts a clip. Somebody who has chosen another track since the cursor was set means that track. A cursor that
 * only came into a clip because that was chosen stands for where it begins, or the earliest of those that were `copied`:
 * what is made on the other track lies in time with them.
 */
export function readCursorPlace(copied: readonly ClipSpan[] = []): ArrangementCursor | null {
  const { arrangementCursor: cursor, entities, trackId } = getAppView();
  // Both may still name a track that was deleted, or of the project that was open before.
  if (!cursor || !entities.tracks.has(cursor.trackId)) return null;
  if (trackId === cursor.trackId || !entities.tracks.has(trackId)) return cursor;
  if (copied.some((clip) => isInClip(cursor, clip))) return { trackId, beat: startOfClips(copied) };
  const clip = findClipAt(cursor);
  return { trackId, beat: clip ? startOfClips([clip]) : cursor.beat };
}

export const findClipAt = (cursor: ArrangementCursor): ClipRecord | undefined =>
  trackClips(cursor.trackId).find((clip) => isInClip(cursor, clip));

/** Before clips are cut, or a copy would be pasted as far behind their place as one of them was clicked. */
export function moveCursorToStartOf(clips: readonly ClipRecord[]): void {
  const { arrangementCursor: cursor } = getAppView();
  if (!cursor || !clips.some((clip) => isInClip(cursor, clip))) return;
  const [{ trackId }] = clips as [ClipRecord];
  selectionStore.getState().setArrangementCursor({ trackId, beat: startOfClips(clips), isWhereCut: true });
}

/** Where an undo has moved or opened the chosen clip, the next key would go on from where the cursor was before. */
export function bringCursorToChosenClip(): void {
  const view = getAppView();
  const clip = view.entities.clips.get(chosenClipIdOf(view) ?? "");
  const { arrangementCursor: cursor } = view;
  if (!clip || (cursor && !cursor.broughtToClipId && isInClip(cursor, clip))) return;
  placeCursorAt(clip);
}

export const isInClip = ({ trackId, beat }: ArrangementCursor, clip: ClipSpan): boolean =>
  clip.trackId === trackId && clip.startBeat <= beat && beat < endOfClips([clip]);

type Span = Pick<ClipRecord, "startBeat" | "lengthBeats"> & Partial<Pick<ClipRecord, "asset">>;

/** In time, also where a take among them begins with a first hit that came early. */
export const startOfClips = (clips: readonly Span[]): number =>
  Math.min(...clips.map((clip) => clip.startBeat + earlyBeats(clip)));

/** Also while another tempo is being stored, and sounds are still shown as long as they were. */
export function endOfClips(clips: readonly (Span & Partial<Pick<ClipRecord, "audioState">>)[]): number {
  const tempo = savedTempo();
  const ends = clips.map(
    ({ startBeat, lengthBeats, audioState }) =>
      startBeat + (audioState ? audioWindowLengthBeats(audioState, tempo) : lengthBeats),
  );
  return Math.max(...ends);
}
