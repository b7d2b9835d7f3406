import { type HistoryRestoreRequest, reencodeNotes, takeBackBesideOthers } from "@corvane/agent";
import {
  type ClipRecord,
  type EngineProjectSnapshot,
  findClip,
  MIN_CLIP_LENGTH_BEATS,
  type ProjectTempo,
  valuesEqual,
  withFittingFades,
} from "@corvane/project-ops";
import { loadPendingOperationsForFold } from "../operationLog.ts";
import type { LocalProjectStore } from "../store.ts";
import { contentEnd, contentStart, isAt, lengthOf } from "../sync/carriedCuts.ts";
import { allConfirmedPieces, piecesIn, piecesOf } from "../sync/cutPieces.ts";
import { withSound } from "../sync/heardSounds.ts";

/**
 * The step with each end where it is by now: others have cut the clip since, and it is their piece's, or they have joined the
 * piece to its clip again. What was changed there is taken back there.
 */
export function withEndsElsewhere<Request extends HistoryRestoreRequest>(
  store: LocalProjectStore,
  live: EngineProjectSnapshot,
  request: Request,
): Request {
  const [basis] = request.bases;
  if (!basis) return request;
  const { tempo } = live.project;
  const isUndo = request.direction === "undo";
  const [from, to] = isUndo ? [basis.after, basis.before] : [basis.before, basis.after];
  // Moved, a clip still ends with the same notes or sound; slipped or turned around, it ends at the same beat.
  const hasSameEnd = (clip: ClipRecord, other: ClipRecord) =>
    isAt(contentEnd(clip, tempo), contentEnd(other, tempo)) || isAt(endOf(clip), endOf(other));
  const moved = Object.values(from.clips).filter((clip) => {
    const present = findClip(live, clip.id);
    return to.clips[clip.id] && !(present && hasSameEnd(present, clip));
  });
  if (moved.length === 0) return request;

  const pieces = [
    ...allConfirmedPieces(store, live.projectId),
    ...piecesIn(loadPendingOperationsForFold(store, live.projectId).flatMap(({ ops }) => ops)),
  ];
  const isCutOff = (clip: ClipRecord, piece: ClipRecord) => piecesOf(clip.id, pieces).includes(piece.id);
  const [left, reached] = [{ ...from.clips }, { ...to.clips }];
  const { before: first = "", after: last = "" } = basis.meter ?? {};
  const meters = isUndo ? ([last, first] as const) : ([first, last] as const);
  /** The step may lead to another meter, and the piece's notes are to stay where they are. */
  const inMeter = (clip: ClipRecord) => ({ ...clip, ravoscript: reencodeNotes(clip.ravoscript, ...meters) });
  for (const clip of moved) {
    const target = to.clips[clip.id]!;
    const holder = live.clips.find((each) => hasSameEnd(each, clip) && (isCutOff(clip, each) || isCutOff(each, clip)));
    if (!holder) continue;
    const isJoined = !findClip(live, clip.id);
    const [was, is] = [left[holder.id], reached[holder.id]];
    const isEndFree = was?.lengthBeats === is?.lengthBeats && was?.startBeat === is?.startBeat;
    const ended =
      isEndFree && isOnlyEndSet(clip, target, tempo) && withEndSet(withSettingsOf(is, holder), clip, target);
    if (ended) {
      left[holder.id] = { ...(left[holder.id] ?? holder), ...placeOf(holder) };
      reached[holder.id] = { ...(reached[holder.id] ?? inMeter(holder)), ...placeOf(ended) };
      reached[clip.id] = { ...target, ...placeOf(withSettingsOf(target, clip)) };
      // What was written only in the piece is in its clip since they are one again.
      if (isJoined && !was) {
        const { ravoscript } = reached[holder.id]!;
        const written = takeBackBesideOthers(target.ravoscript, inMeter(clip).ravoscript, ravoscript, meters[1]);
        reached[holder.id] = { ...reached[holder.id]!, ravoscript: written };
      }
    }
    // All else that was done to the piece was done to its clip as well.
    if (isJoined && left[holder.id]) {
      delete left[clip.id];
      delete reached[clip.id];
    }
  }
  const [before, after] = isUndo ? [reached, left] : [left, reached];
  const step = { ...basis, before: { ...basis.before, clips: before }, after: { ...basis.after, clips: after } };
  return { ...request, bases: [step] };
}

const endOf = ({ startBeat, lengthBeats }: ClipRecord) => startBeat + lengthBeats;

const placeOf = (clip: ClipRecord | undefined) =>
  clip && { startBeat: clip.startBeat, lengthBeats: clip.lengthBeats, audioState: clip.audioState };

/** What is set of its sound besides its end. */
const withSettingsOf = (set: ClipRecord | undefined, clip: ClipRecord): ClipRecord =>
  set?.audioState
    ? withSound(clip, { gainDb: set.audioState.gainDb, fadeInSeconds: set.audioState.fadeInSeconds })
    : clip;

const fadeOutOf = ({ audioState }: ClipRecord) => audioState?.fadeOutSeconds;

/** Whether the clip only ends elsewhere, or fades out over another time. */
function isOnlyEndSet(from: ClipRecord, to: ClipRecord, tempo: ProjectTempo): boolean {
  const isSet = !isAt(lengthOf(from, tempo), lengthOf(to, tempo)) || fadeOutOf(from) !== fadeOutOf(to);
  return isSet && from.startBeat === to.startBeat && isAt(contentStart(from, tempo), contentStart(to, tempo));
}

/** The same done to what has the end now. Undefined where nothing would be left of it. */
function withEndSet(holder: ClipRecord, from: ClipRecord, to: ClipRecord): ClipRecord | undefined {
  const lengthBeats = holder.lengthBeats + to.lengthBeats - from.lengthBeats;
  const state = holder.audioState;
  if (!state) return lengthBeats < MIN_CLIP_LENGTH_BEATS ? undefined : { ...holder, lengthBeats };
  const seconds = to.audioState!.sourceDurationSeconds - from.audioState!.sourceDurationSeconds;
  const sourceDurationSeconds = state.sourceDurationSeconds + seconds;
  if (sourceDurationSeconds <= 0) return undefined;
  const sourceStartSeconds = state.sourceStartSeconds - (state.reversed ? seconds : 0);
  const isFadeAsSet = valuesEqual(fadeOutOf(holder), fadeOutOf(from));
  const fadeOutSeconds = isFadeAsSet ? to.audioState!.fadeOutSeconds : state.fadeOutSeconds;
  const audioState = { ...state, sourceStartSeconds, sourceDurationSeconds, fadeOutSeconds };
  return { ...holder, lengthBeats, audioState: withFittingFades(audioState) };
}
