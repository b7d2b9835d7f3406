import { readPickedClips } from "@corvane/editors/arrangement";
import { readSelectedNoteLines } from "@corvane/editors/pianoRoll";
import { chosenClipIdOf, getAppView, shellStore } from "@corvane/page/appState";
import { getSelectedTrackIds } from "@corvane/page/project/read";
import { readPlayheadBeats, transportStore } from "@corvane/playback/host";
import type { PointedAt } from "../../session/chatMessage.ts";

const SAID_LENGTH = 60;
/** Each is read with every call of the turn. */
const MAX_NOTES = 64;

/** Where the song was as the user began to write while it played. */
let heardBeat: number | null = null;

/** Called as the user writes, with what stood in the field before. */
export function noteWriting(before: string): void {
  if (!before.trim()) heardBeat = transportStore.getState().isPlaying ? readPlayheadBeats() : null;
}

/** By the time a message is written, a playing song is bars past what it speaks of. */
function readPlayhead(): Pick<PointedAt, "playheadBeat" | "isPlaying" | "loop"> {
  const { isPlaying, isLooping, loopStart, loopEnd } = transportStore.getState();
  const beat = (isPlaying ? heardBeat : null) ?? readPlayheadBeats();
  heardBeat = null;
  return {
    playheadBeat: Math.round(100 * beat) / 100,
    ...(isPlaying && { isPlaying }),
    ...(isLooping && { loop: { startBeat: loopStart, endBeat: loopEnd } }),
  };
}

/** Not where an edit has taken the cursor, nor what was clicked before another place was meant. */
function readClickedBeat({ arrangementCursor: cursor, trackId }: ReturnType<typeof getAppView>) {
  const { isPlaying, returnPlayheadOnStop, playheadPosition, playbackStartPosition } = transportStore.getState();
  const isPaused = !returnPlayheadOnStop && playheadPosition !== (playbackStartPosition ?? 0);
  if (!cursor || cursor.trackId !== trackId || (cursor.isBeforePlay && (isPlaying || isPaused))) return {};
  const isClicked = !cursor.broughtToClipId && !cursor.isWhereCut && !cursor.isLeft;
  return isClicked ? { clickedBeat: cursor.beat } : {};
}

/** What "this", "these" and "here" mean in a text that the user sends now. */
export function readPointedAt(text: string): PointedAt {
  const view = getAppView();
  const { entities, trackId } = view;
  const { areTracksMeant } = shellStore.getState();
  const nameOf = (id: string) => entities.tracks.get(id)?.name;
  const trackName = nameOf(trackId);
  // They stay selected while a clip is chosen, and aren't meant then.
  const selectedIds = areTracksMeant ? getSelectedTrackIds() : [];
  const otherTracks = selectedIds.filter((id) => id !== trackId).map((id) => ({ trackId: id, trackName: nameOf(id) }));
  const isOnlyShown = areTracksMeant || chosenClipIdOf(view) === null;
  const clips = readPickedClips().map(({ id, trackId: of, name }) => ({
    clipId: id,
    trackName: nameOf(of),
    clipName: name,
    ...(isOnlyShown && { isOnlyShown }),
  }));
  const notes = readSelectedNoteLines();
  return {
    said: text.trim().slice(0, SAID_LENGTH),
    ...(trackName && { trackId, trackName }),
    ...(otherTracks.length > 0 && { otherTracks }),
    ...(clips.length > 0 && { clips }),
    ...(notes.length > 0 && { notes: notes.slice(0, MAX_NOTES) }),
    ...(notes.length > MAX_NOTES && { moreNotes: notes.length - MAX_NOTES }),
    ...readClickedBeat(view),
    ...readPlayhead(),
  };
}
