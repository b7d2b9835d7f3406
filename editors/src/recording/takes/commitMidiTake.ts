import { getAppView } from "@corvane/page/appState";
import { pageLogger } from "@corvane/page/log";
import { beginHistoryGesture, isNewestGesture, requireAcceptedChange } from "@corvane/page/project/core";
import {
  createMidiClip,
  createMidiTrack,
  deleteClip,
  goOnWithClip,
  reopenInsteadOf,
  trackLiveRecordingCommit,
  writeClipScript,
} from "@corvane/page/project/edit";
import {
  clipSourceNotes,
  clipToTimelineBeat,
  getActiveTimeSignature,
  listTrackClips,
  midiClipWindow,
  trackDeviceKind,
} from "@corvane/page/project/read";
import type { Notify } from "../notify.ts";
import { assembleMidiTake, type MidiTakeCommit } from "./assembleMidiTake.ts";
import { forgetMidiTake, type KeptMidiTake, keepMidiTake } from "./keptMidiTakes.ts";
import type { FinishedMidiTake } from "./midiTake.ts";
import { chosenBeforeTake } from "./openTakeClip.ts";
import { isBelowClips, RAISED_NOTES } from "./takeNotes.ts";
import { isUserElsewhere } from "./userElsewhere.ts";

const SAME_PLACE_BEATS = 0.02;
const BROKEN_OFF =
  "Notes held past the end of a clip stop there. To hear them whole, undo and record on another track.";
const ENDED_BY_KEY =
  "Held notes end where the same key is struck again. To hear them whole, undo and record on another track.";
const EMPTY_REPLACEMENT = "An empty take has replaced the notes in the loop. To get them back, undo.";

/** Writes the take into its project, as one step to undo. Until that has been done, it is kept outside. */
export async function commitMidiTake(take: FinishedMidiTake, notify: Notify, isLeftBehind = false): Promise<void> {
  if (take.notes.length > 0) keepMidiTake(take);
  // Another one may have been opened. The take then waits for its own.
  if (getAppView().projectId !== take.projectId) return;
  const hasTrack = getAppView().entities.tracks.has(take.trackId);
  const isElsewhere = isUserElsewhere(take.trackId);
  // Its project may be left in the next moment, so nothing is waited for that needn't be.
  const trackId = hasTrack || take.notes.length === 0 ? take.trackId : await createTakeTrack(isElsewhere, notify);
  const isClipGone = take.clipId !== null && !getAppView().entities.clips.has(take.clipId);
  if (hasTrack && isClipGone && take.notes.length > 0) {
    notify("info", "The clip of your take was deleted. The take has a clip of its own.");
  }
  // Nobody could get back what an empty take replaces as its project is left.
  const kept = isLeftBehind && take.notes.length === 0 ? { replaced: [] } : {};
  const commit = assembleMidiTake({ ...take.assembly, ...kept, clips: listTrackClips(getAppView(), trackId) });
  if (commit) {
    // As they will stand in the clip: whoever finds them later sees that they are there.
    if (take.notes.length > 0) keepMidiTake({ ...take, notes: commit.processed });
    await writeTake(take, trackId, commit, isElsewhere, notify);
    if (take.notes.length === 0) notify("info", EMPTY_REPLACEMENT);
  } else {
    await removeTakeClip(take);
  }
  forgetMidiTake(take.id);
}

/** Takes back the clip that was made for a take into which nothing came, unless something has been done since. */
export async function removeTakeClip({ clipId, opening }: Pick<FinishedMidiTake, "clipId" | "opening">): Promise<void> {
  const clip = getAppView().entities.clips.get(clipId ?? "");
  // Notes of the agent or of another device aren't in the user's history.
  if (!clip || clip.ravoscript.trim() || !opening || !isNewestGesture(opening)) return;
  const before = chosenBeforeTake.get(opening);
  try {
    const deleted = deleteClip(clip.id, opening);
    if (before) reopenInsteadOf(clip, before);
    await deleted;
  } catch (error) {
    // Nothing of the take is lost by that.
    pageLogger.warn("[commitMidiTake] The empty clip of a take stays", error);
  }
}

/** For a take whose page has gone. Notes that had got into the project by then aren't written twice. */
export async function commitKeptMidiTake(take: KeptMidiTake, notify: Notify): Promise<string | null> {
  const written = listTrackClips(getAppView(), take.trackId).flatMap((clip) => {
    const window = midiClipWindow(clip);
    return clipSourceNotes(getAppView(), clip.id).map(({ pitch, startBeats }) => ({
      pitch,
      startBeats: clipToTimelineBeat(window, startBeats),
    }));
  });
  const isMissing = ({ pitch, startBeats }: KeptMidiTake["notes"][number]) =>
    !written.some((note) => note.pitch === pitch && Math.abs(note.startBeats - startBeats) < SAME_PLACE_BEATS);
  const notes = take.notes.filter(isMissing);
  if (notes.length === 0) {
    forgetMidiTake(take.id);
    return null;
  }
  const meter = getActiveTimeSignature(getAppView());
  const hasTrack = getAppView().entities.tracks.has(take.trackId);
  const isElsewhere = isUserElsewhere(take.trackId);
  const trackId = hasTrack ? take.trackId : await createTakeTrack(isElsewhere, notify);
  const commit = assembleMidiTake({
    buffered: notes,
    startBeat: take.startBeat,
    quantize: false,
    quantization: 0,
    meter,
    // By a take that nobody hears now.
    replaced: [],
    replacedClipId: null,
    clips: listTrackClips(getAppView(), trackId),
  });
  if (commit) await writeTake(take, trackId, commit, isElsewhere, notify);
  forgetMidiTake(take.id);
  return trackId;
}

async function createTakeTrack(inBackground: boolean, notify: Notify): Promise<string> {
  const track = await createMidiTrack(undefined, { inBackground });
  notify("info", `The track of your take was deleted. The take is on the new track "${track.name}".`);
  return track.id;
}

async function writeTake(
  take: KeptMidiTake | FinishedMidiTake,
  trackId: string,
  { edits, newClips, endsHeldNotes }: MidiTakeCommit,
  isElsewhere: boolean,
  notify: Notify,
): Promise<void> {
  const { projectId, activeClipId } = getAppView();
  const created = newClips.map((clip) => ({ ...clip, requestKey: crypto.randomUUID() }));
  const clipId = edits[0]?.clip.id ?? created[0]?.requestKey ?? null;
  const opening = "opening" in take ? take.opening : null;
  const gesture = opening && isNewestGesture(opening) ? opening : beginHistoryGesture("note-edit", { clipId, trackId });
  // Who has opened another clip meanwhile goes on in that one.
  const isWatched =
    !isElsewhere &&
    (activeClipId === null || activeClipId === take.clipId || !getAppView().entities.clips.has(activeClipId));
  const writes = [
    ...edits.map(async ({ clip, script, lengthBeats: minimumLengthBeats }) => {
      const outcome = await writeClipScript(clip.id, script, { minimumLengthBeats, gesture });
      if (outcome) requireAcceptedChange(outcome);
    }),
    ...created.map(({ startBeat, lengthBeats, ravoscript, requestKey }, index) => {
      const inBackground = !isWatched || edits.length > 0 || index > 0;
      const place = { startBeat, lengthBeats, ravoscript };
      return createMidiClip(trackId, place, { gesture, requestKey, inBackground });
    }),
  ];
  gesture.seal();
  const outcomes = await Promise.allSettled(writes);
  const failure = outcomes.find((outcome) => outcome.status === "rejected");
  if (failure) throw failure.reason;
  if (isWatched && edits[0]) goOnWithClip(edits[0].clip.id);
  if (take.notes.some(isBelowClips)) {
    notify("info", RAISED_NOTES);
  }
  const track = getAppView().entities.tracks.get(trackId);
  // A drum sounds to its end, however short its note.
  if (track && trackDeviceKind(track) !== "drums") {
    if ([...edits, ...newClips].some(({ isBrokenOff }) => isBrokenOff)) notify("info", BROKEN_OFF);
    if (endsHeldNotes) notify("info", ENDED_BY_KEY);
  }

  for (const { clip, script, addedCount, removedCount } of edits) {
    trackLiveRecordingCommit({
      beforeScript: clip.ravoscript,
      afterScript: script,
      projectId,
      trackId,
      clipId: clip.id,
      operation: removedCount > 0 ? "replace" : "insert",
      addedNoteCount: addedCount,
      removedNoteCount: removedCount,
      extraMetadata: takeMetadata(take),
    });
  }
  for (const { ravoscript, requestKey, addedCount } of created) {
    trackLiveRecordingCommit({
      beforeScript: "",
      afterScript: ravoscript,
      projectId,
      trackId,
      clipId: requestKey,
      operation: "insert",
      addedNoteCount: addedCount,
      removedNoteCount: 0,
      extraMetadata: takeMetadata(take),
    });
  }
}

function takeMetadata(take: KeptMidiTake | FinishedMidiTake): Readonly<Record<string, unknown>> {
  if (!("assembly" in take)) return { recovered: true };
  const { loopRecordMode, looping } = take;
  const { quantize, quantization } = take.assembly;
  return { quantize, quantization: quantize ? quantization : 0, loopRecordMode, looping };
}
