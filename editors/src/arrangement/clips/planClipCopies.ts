/*
 * Works out the operations that put copies of clips on tracks, and the preview that goes with
 * them. If sounds overlap already, it first tries to place the copies as at the slowest tempo; if
 * that isn't needed or has no room, it places them one by one at the current tempo. Both ways keep
 * a list of clips up to date while they go, so that each copy sees what the ones before it have
 * changed. Crossfades between copied clips are joined again at the end, when all the operations
 * are there.
 */
import { normalizeHistoryMeter, reencodeNotes } from "@corvane/agent";
import { normalizeRavoScript } from "@corvane/midi-shared";
import type { ClipboardClip } from "@corvane/page/appState";
import { clipCreateOp, type IntentPatch, previewClipPatchFromOps } from "@corvane/page/project/core";
import { applyClipOpsToList, copyOfClip } from "@corvane/page/project/edit";
import {
  atSlowestTempo,
  type ClipRecord,
  canPassSlowestTempo,
  type ProjectOperation,
  SLOWEST_TEMPO,
  sliceWindow,
  withoutGuardVersion,
  withSoundingLength,
} from "@corvane/project-ops";
import {
  type ClipMoveContext,
  clearSpanBetween,
  cutTo,
  haveOverlaps,
  joinRounded,
  keepTouching,
  playedBeats,
} from "./drag/planClipMoves.ts";

/**
 * The id is chosen by the caller and becomes that of the new clip, so it must not be in use yet.
 */
export interface ClipCopy {
  readonly id: string;
  readonly source: (ClipboardClip | ClipRecord) & Pick<ClipRecord, "id">;
  /** In which the source's notes are written. */
  readonly timeSignature: string;
  readonly trackId: string;
  readonly startBeat: number;
}

/** Places copies that keep their distance, and makes room for them. */
export function planClipCopies(
  allClips: Iterable<ClipRecord>,
  copies: readonly ClipCopy[],
  { tempo, timeSignature }: Omit<ClipMoveContext, "trackOrder">,
): { readonly ops: readonly ProjectOperation[]; readonly intent: IntentPatch } {
  const tracks = new Set(copies.map(({ trackId }) => trackId));
  // Each copy reads all of them: of a large song, only the tracks that something is copied to.
  let clips: readonly ClipRecord[] = [...allClips].filter(({ trackId }) => tracks.has(trackId));
  const ops: ProjectOperation[] = [];
  // Every operation has to go through here: it is both written down and applied to the list, which
  // the next copy's room and name are worked out from.
  const add = (operations: readonly ProjectOperation[]) => {
    ops.push(...operations.map(withoutGuardVersion));
    clips = applyClipOpsToList(clips, operations);
  };
  // Known before anything is placed, so that clearSpanBetween is told about the copies that are
  // still to come as well.
  const placed = new Set(copies.map(({ id }) => id));

  const spans = copies.map((copy) => ({ ...copy, lengthBeats: playedBeats(copy.source, tempo) }));
  // False where nothing overlaps and null where the slow way has no room: both go on to the usual
  // way below.
  const slowly =
    (haveOverlaps(clips) || haveOverlaps(joinRounded(spans))) && planSlowCopies(clips, spans, { tempo, timeSignature });
  if (slowly) return planOf(slowly, copies);
  for (const { id, source, timeSignature: writtenIn, behind, ...span } of keepTouching(spans)) {
    const { trackId, startBeat } = span;
    const ravoscript = notesIn(timeSignature, source, writtenIn);
    const place = (
      pieceId: string,
      piece: ClipCopy["source"],
      there: Pick<ClipRecord, "startBeat" | "lengthBeats">,
    ) => {
      // Room is made first and the names are read afterwards, so that they are those of the clips
      // that are still on the track, earlier copies included.
      add(clearSpanBetween(clips, placed, { trackId, ...there }, { tempo, timeSignature }));
      const namesThere = clips.filter((clip) => clip.trackId === trackId).map(({ name }) => name);
      const copyPlace = { id: pieceId, trackId, startBeat: there.startBeat, ravoscript };
      add([clipCreateOp(copyOfClip(piece, copyPlace, namesThere))]);
    };
    // The source is put at the copy's start before it is cut, as the lengths are counted from
    // there and not from where the source is.
    place(id, { ...source, ...cutTo(span.lengthBeats, { ...source, startBeat }, tempo) }, span);
    // What of a copy comes behind its first piece becomes clips of their own. They need new ids,
    // since the copy's id went to the first piece.
    for (const range of behind) {
      const window = sliceWindow({ ...source, startBeat }, range, tempo);
      place(crypto.randomUUID(), { ...source, ...window }, window);
    }
  }
  return planOf(ops, copies);
}

function planOf(placing: readonly ProjectOperation[], copies: readonly ClipCopy[]) {
  // The fades are set before the preview is made from the operations, so that both show the same.
  const ops = withCrossfades(placing, copies);
  return { ops, intent: { clips: previewClipPatchFromOps(ops) } };
}

/** What fades into a clip that is copied with it fades into that one's copy. The store drops a fade that has no room there. */
function withCrossfades(ops: readonly ProjectOperation[], copies: readonly ClipCopy[]): readonly ProjectOperation[] {
  // From the source to its copy: if A fades into B and they are copied as C and D, C gets a fade
  // into D. If one source is copied several times, the last copy is the one that is found.
  const copyIds = new Map(copies.map(({ id, source }) => [source.id, id]));
  const fades = new Map(copies.map(({ id, source }) => [id, source.audioState?.crossfadeToNext]));
  return ops.map((op) => {
    if (op.type !== "clip.create" || !op.clip.audioState) return op;
    // Pieces with a new id aren't in this map and stay as they are, and so do copies whose source
    // has no crossfade.
    const fade = fades.get(op.clip.id);
    const nextClipId = fade && copyIds.get(fade.nextClipId);
    if (!nextClipId) return op;
    const audioState = { ...op.clip.audioState, crossfadeToNext: { ...fade, nextClipId } };
    return { ...op, clip: { ...op.clip, audioState } };
  });
}

type Span = ClipCopy & Pick<ClipRecord, "lengthBeats">;

/**
 * Where a faster tempo has laid sounds over one another, their copies are placed as if it had been set afterwards: nothing of them
 * is cut off. Null where the copies would have no room even then.
 */
function planSlowCopies(
  before: readonly ClipRecord[],
  spans: readonly Span[],
  context: Omit<ClipMoveContext, "trackOrder">,
): readonly ProjectOperation[] | null {
  const { tempo, timeSignature } = context;
  // Null sends the caller on to the usual way. Nothing has been changed by then, as the list and
  // the operations here are separate from the caller's.
  if (!canPassSlowestTempo(tempo)) return null;
  const placed = new Set(spans.map(({ id }) => id));
  const ops: ProjectOperation[] = [];
  let clips = before;
  for (const { id, source, timeSignature: writtenIn, trackId, startBeat, lengthBeats } of joinRounded(spans)) {
    // Unlike in the usual way, the whole source is copied and not cut to what is played; isSlow
    // has the room measured to match.
    const room = clearSpanBetween(clips, placed, { trackId, startBeat, lengthBeats }, { ...context, isSlow: true });
    clips = applyClipOpsToList(clips, room);
    const namesThere = clips.filter((clip) => clip.trackId === trackId).map(({ name }) => name);
    const place = { id, trackId, startBeat, ravoscript: notesIn(timeSignature, source, writtenIn) };
    const copy = clipCreateOp(copyOfClip(source, place, namesThere));
    clips = applyClipOpsToList(clips, [copy]);
    ops.push(...room.map(withoutGuardVersion), copy);
  }
  // Checked once all copies are in, over all clips on these tracks: one pair that still overlaps
  // at the slowest tempo rejects the whole plan, not just that copy.
  const areApart = !haveOverlaps(clips.map((clip) => withSoundingLength(clip, SLOWEST_TEMPO)));
  return areApart ? atSlowestTempo(ops, tempo) : null;
}

/**
 * The notes are rewritten from the meter they were written in to the project's, and only then
 * normalized, because that step reads them in the new meter.
 */
function notesIn(timeSignature: string, { ravoscript }: ClipCopy["source"], writtenIn: string): string {
  const notes = reencodeNotes(ravoscript, normalizeHistoryMeter(writtenIn), timeSignature);
  return normalizeRavoScript(notes, timeSignature);
}
