// What is done to a clip is done to all that are picked with it, as one step to undo.

import { resolveMeter } from "@corvane/midi-shared";
import {
  type ArrangementCursor,
  batchAppViewUpdates,
  type CopiedClip,
  getAppView,
  readChosen,
  selectionStore,
} from "@corvane/page/appState";
import { requireAcceptedChange, submitProjectOps } from "@corvane/page/project/core";
import {
  beatsToRoomFor,
  cutClip,
  cutToSongStart,
  deleteClip,
  duplicateClip,
  EARLIEST_HIT_SECONDS,
  earlyBeats,
  endOfClips,
  findPastePlace,
  isOnGrid,
  moveCursorToStartOf,
  noteUserPlace,
  openClip,
  type PastePlace,
  pasteClip,
  reopenInsteadOf,
  startOfClips,
  tellOfCoveredClips,
} from "@corvane/page/project/edit";
import { getActiveTimeSignature, getProjectView, listProjectClips, selectTrack } from "@corvane/page/project/read";
import { type ClipRecord, isAudioTrack } from "@corvane/project-ops";
import { runWaitingAudioClipEdits } from "./AudioClipEditQueue.ts";
import { clipsPickedWith, pickClips } from "./clipGroup.ts";
import { type ClipCopy, planClipCopies } from "./planClipCopies.ts";

interface CopiedGroup {
  /** The one that the clipboard shows: as long as it does, the others are copied, too. */
  readonly held: CopiedClip;
  readonly clips: readonly { readonly id: string; readonly copied: CopiedClip; readonly row: number }[];
}

let copiedGroup: CopiedGroup | null = null;

export function copyClips(clipId: string): void {
  const { copyClipToArrangementClipboard } = selectionStore.getState();
  // The clipboard has room for one. The clip itself comes last and stays there.
  const clips = pickedWith(clipId)
    .toReversed()
    .map(({ id, trackId }) => {
      copyClipToArrangementClipboard(id);
      return { id, copied: selectionStore.getState().arrangementClipboard!, row: rowOf(trackId) };
    });
  const held = clips.at(-1)?.copied;
  copiedGroup = held && clips.length > 1 ? { held, clips: clips.toReversed() } : null;
}

export async function cutClips(clipId: string): Promise<void> {
  const picked = pickedWith(clipId);
  if (picked.length < 2) return cutClip(clipId);
  copyClips(clipId);
  moveCursorToStartOf(picked);
  await deleteClips(clipId);
}

export async function deleteClips(clipId: string): Promise<void> {
  const picked = pickedWith(clipId);
  if (picked.length < 2) return deleteClip(clipId);
  const { projectId, activeClipId } = getAppView();
  const submission = submitProjectOps(
    projectId,
    picked.map(({ id, version }) => ({ type: "clip.delete", clipId: id, expectedVersion: version }) as const),
    { clips: Object.fromEntries(picked.map(({ id }) => [id, null])) },
    { history: { label: "arrangement" } },
  );
  const wasOpen = picked.some(({ id }) => id === activeClipId);
  if (wasOpen) selectionStore.getState().switchClip(null);
  const isStillThere = noteUserPlace();
  const outcome = await submission;
  if (outcome.status !== "accepted" && wasOpen && isStillThere()) selectionStore.getState().switchClip(activeClipId);
  // They stay picked: an undo brings them back, and others may have been picked meanwhile.
  requireAcceptedChange(outcome);
}

/** Right behind the last of them, whatever lies there. */
export async function duplicateClips(clipId: string): Promise<void> {
  const picked = pickedWith(clipId);
  if (picked.length < 2) return void (await duplicateClip(clipId));
  const end = endOfClips(picked);
  const way = wayInTime(picked, end);
  const timeSignature = getActiveTimeSignature(getAppView());
  await placeCopies(
    picked.map((source) => ({
      id: crypto.randomUUID(),
      source,
      timeSignature,
      trackId: source.trackId,
      startBeat: source.startBeat + way,
    })),
  );
}

/** Copies of several clips keep their distance, in time and over the tracks. */
export async function pasteClips(place: PastePlace = {}): Promise<void> {
  const view = getAppView();
  if (!copiedGroup || copiedGroup.held !== view.arrangementClipboard) return void (await pasteClip(place));

  const { clips, held } = copiedGroup;
  if (held.projectId !== view.projectId && clips.some(({ copied }) => copied.clip.asset)) {
    throw new Error(
      "Recordings can't be pasted into another project. Export their tracks there, and import the audio files here. If you have cut them, paste them back there first.",
    );
  }
  const copied = clips.map(({ copied: { clip } }) => clip);
  // The cursor stays in them when somebody goes to the track list, where no clip is chosen.
  const open = view.entities.clips.get(view.activeClipId ?? "");
  const picked = open ? clipsPickedWith(open, open.id) : [];
  const { trackId, startBeat, isPointedAt } = findPastePlace(place, picked, copied);
  const { trackOrder, tracks } = getProjectView();
  const rows = clips.map(({ row }) => row);
  const [top, bottom] = [Math.min(...rows), Math.max(...rows)];
  if (bottom - top >= trackOrder.length) {
    throw new Error(`These clips lie on ${bottom - top + 1} tracks. Add tracks before you paste them.`);
  }
  const down = Math.min(trackOrder.length - 1 - bottom, Math.max(-top, rowOf(trackId) - top));
  const way = wayInTime(copied, startBeat);
  const placed = clips.map(({ copied: { clip }, row }) => ({
    ...clip,
    trackId: trackOrder[row + down]!,
    startBeat: clip.startBeat + way,
  }));
  // With too few tracks below, they go up together. Nobody has pointed at what lies there.
  const above = placed.filter((copy) => rowOf(copy.trackId) < rowOf(trackId));
  if (isPointedAt && beatsToRoomFor(above) > 0) {
    throw new Error(
      `These clips need ${bottom - top + 1} tracks from here on. Paste them further up, or add tracks below first.`,
    );
  }
  const misfit = placed.find((copy) => isAudioTrack(tracks.get(copy.trackId)!) !== Boolean(copy.asset));
  if (misfit) {
    const what = misfit.asset ? "A recording" : "Notes";
    const where = `“${tracks.get(misfit.trackId)!.name}”, ${misfit.asset ? "a MIDI" : "an audio"} track`;
    throw new Error(`${what} can't be pasted on ${where}. Paste these clips further up or down.`);
  }
  const wayToRoom = isPointedAt ? 0 : wayToRoomInTime(copied, placed);
  await placeCopies(
    clips.map(({ id, copied }, index) => {
      const startBeat = placed[index]!.startBeat + wayToRoom;
      return {
        id: crypto.randomUUID(),
        source: { ...cutToSongStart(copied.clip, startBeat, view.activeCompositionSettings.tempo), id },
        timeSignature: copied.timeSignature,
        trackId: placed[index]!.trackId,
        startBeat: Math.max(0, startBeat),
      };
    }),
  );
}

type GroupedClips = readonly Pick<ClipRecord, "startBeat" | "lengthBeats" | "asset" | "audioState">[];

/** How far copies go, for the earliest to be in time at that beat. */
function wayInTime(clips: GroupedClips, place: number): number {
  const start = startOfClips(clips);
  const way = place - start;
  if (isOnGrid(place) && areLoops(clips)) return way;
  const starts = clips.map(({ startBeat }) => startBeat);
  const onGrid = starts.filter(isOnGrid);
  // What was recorded between the beats, before the first notes, may begin just before half a beat.
  const isBeside = onGrid.length > 0 && Math.min(...onGrid) > start;
  const wayInStep = isBeside ? byBeats(way) : inStep(way, clips);
  // Behind takes that end anywhere, an early first hit would only cut their end.
  return isOnGrid(wayInStep) ? wayInStep : place - Math.min(...starts);
}

/** How much further they go to where there is room for all. Early first hits come over the end of what lies there. */
function wayToRoomInTime(sources: GroupedClips, placed: Parameters<typeof beatsToRoomFor>[0]): number {
  const inTime = placed.map((copy, index) => ({ ...copy, startBeat: copy.startBeat + earlyBeats(sources[index]!) }));
  const way = inStep(beatsToRoomFor(inTime), sources);
  if (way === 0) return 0;
  const further = placed.map((copy) => ({ ...copy, startBeat: copy.startBeat + way }));
  return way + wayToRoomInTime(sources, further);
}

/**
 * Clips that keep to the beats go by whole ones: a section that begins or ends with what was recorded between them would
 * lie beside them with all that is in time.
 */
function inStep(way: number, clips: GroupedClips): number {
  if (isOnGrid(way)) return way;
  const wayByBeats = byBeats(way);
  return areLoops(clips) && way < wayByBeats - SAME_PLACE_BEATS ? way : wayByBeats;
}

/**
 * Files of loops are a touch longer or shorter than their beats, and MP3 files end with some silence. A copy may begin over
 * as much of an end as one with an early first hit does.
 */
const touchBeats = (): number => (EARLIEST_HIT_SECONDS * getAppView().activeCompositionSettings.tempo) / 60;

function byBeats(way: number): number {
  const { absoluteUnitPerFeltBeat: beat } = resolveMeter(getActiveTimeSignature(getAppView()));
  return Math.ceil((way - touchBeats()) / beat) * beat;
}

/** More than the samples by which loops of a kind differ. */
const SAME_PLACE_BEATS = 0.01;
const isSamePlace = (one: number, other: number): boolean => Math.abs(one - other) < SAME_PLACE_BEATS;

/**
 * Loops of another tempo follow each other without a gap, and so do their copies. They end together, or in a row of which
 * few begin on a beat, each with its file: a take never does.
 */
function areLoops(clips: GroupedClips): boolean {
  if (clips.some(({ asset }) => !asset)) return false;
  const end = endOfClips(clips);
  const last = clips.filter((clip) => isSamePlace(endOfClips([clip]), end));
  if (last.length === clips.length) return true;
  const second = Math.min(...clips.map(({ startBeat }) => startBeat)) + touchBeats();
  const later = clips.filter(({ startBeat }) => startBeat > second);
  const inRow = later.filter(
    ({ startBeat, audioState }) =>
      audioState?.sourceStartSeconds === 0 && !isOnGrid(startBeat) && !isSamePlace(startBeat, Math.round(startBeat)),
  );
  return inRow.length > later.length / 2 && last.some((clip) => inRow.includes(clip));
}

/** Copies take the cursor along at once. What gives way to them is seen with them. */
export function showingCopies(place: () => Promise<void>, reveal: (place: ArrangementCursor) => void): Promise<void> {
  const before = getAppView().arrangementCursor;
  const placed = place();
  const { arrangementCursor } = getAppView();
  if (arrangementCursor && arrangementCursor !== before) reveal(arrangementCursor);
  return placed;
}

/** Opens the first copy and picks all, at once: whoever presses the key again goes on from them. */
async function placeCopies(copies: readonly ClipCopy[]): Promise<void> {
  const view = getAppView();
  const before = readChosen();
  const { projectId, activeCompositionSettings } = view;
  const { ops, intent } = planClipCopies(listProjectClips(view), copies, {
    tempo: activeCompositionSettings.tempo,
    timeSignature: getActiveTimeSignature(view),
  });
  const submission = submitProjectOps(projectId, ops, intent, { history: { label: "arrangement" } });
  const [first] = copies as [ClipCopy];
  const { trackId } = first;
  batchAppViewUpdates(() => {
    selectTrack(trackId);
    openClip(first);
  });
  pickClips(new Set(copies.map(({ id }) => id)));
  const outcome = await submission;
  if (outcome.status !== "accepted" && getAppView().projectId === projectId) reopenInsteadOf(first, before);
  requireAcceptedChange(outcome);
  tellOfCoveredClips(
    ops,
    copies.map(({ id }) => id),
    view.entities.clips,
  );
}

/** The clip itself comes last. */
export const pickedClipIds = (clipId: string): readonly string[] =>
  pickedWith(clipId)
    .map(({ id }) => id)
    .toReversed();

function pickedWith(clipId: string): readonly ClipRecord[] {
  // A copy has what was just done to its clip.
  runWaitingAudioClipEdits();
  const clip = getAppView().entities.clips.get(clipId);
  return clip ? clipsPickedWith(clip) : [];
}

const rowOf = (trackId: string): number => getProjectView().trackOrder.indexOf(trackId);
