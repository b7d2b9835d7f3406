import type { CommittedTake, TakeDestination } from "@corvane/agent";
import { clampTempoBpm } from "@corvane/page/api";
import { getAppView } from "@corvane/page/appState";
import { desktopBridge } from "@corvane/page/desktop";
import { pageLogger } from "@corvane/page/log";
import type { HistoryGesture } from "@corvane/page/project/core";
import {
  commitRecordedAudioClip,
  createAudioTrack,
  durationSecondsToBeats,
  findFreeClipStart,
  isRestoringHistory,
  noteUserPlace,
  type UserPlace,
} from "@corvane/page/project/edit";
import { listTrackClips } from "@corvane/page/project/read";
import { AUDIO_CLIP_BEAT_EPSILON, type ClipRecord, isAudioTrack, type TrackRecord } from "@corvane/project-ops";
import { readPeakCacheFromBridge } from "../../arrangement/waveform/peakCache.ts";
import type { Notify } from "../notify.ts";
import { isUserElsewhere } from "../takes/userElsewhere.ts";
import { unsavedTakeError } from "../unsavedTake.ts";
import { type AudioTakePlacement, findPlayedEnd, placeAudioTake } from "./audioTakePlacement.ts";
import { beginWithFirstHit } from "./firstHit.ts";
import { forgetTakeLine } from "./keptTakeLine.ts";
import { missingSound } from "./missingSound.ts";
import { silentTake } from "./silentTake.ts";
import type { TakeLine } from "./takeLine.ts";

interface StoppedAudioTake extends TakeDestination, CommittedTake, TakeLine {
  /**
   * It replaces nothing: it comes back later, when something else may have been recorded in its place, or its project is
   * about to be left, after which nothing can be undone.
   */
  readonly isLeftBehind?: boolean;
}

const STRAY =
  "The recording ended as it began. Its clip has all sound that there is, and lies where the track had room.";

/** Of a take that went over a loop, the clip plays one pass. The others are still in its sound. */
function tellOtherPasses({ earlierPassSeconds, hasLaterPass }: AudioTakePlacement): string | null {
  if (!earlierPassSeconds && !hasLaterPass) return null;
  const played = hasLaterPass
    ? "The clip plays the last pass over the loop that you finished. To get what you played after it, pull the clip's end."
    : "The clip plays the last pass over the loop.";
  if (!earlierPassSeconds) return played;
  // By hand, nobody slides the sound by just as long as the loop is.
  const seconds = Number(earlierPassSeconds.toFixed(3));
  return `${played} For the pass before, open the Inspector in its editor, and take ${seconds} s off Start.`;
}

function tellReplaced(whole: readonly ClipRecord[], cut: readonly ClipRecord[]): string {
  const nameAll = ([first, ...more]: readonly ClipRecord[], one = "", many = "") =>
    first ? [more.length > 0 ? `${many}${more.length + 1} clips` : `${one}“${first.name}”`] : [];
  const replaced = [...nameAll(whole), ...nameAll(cut, "a part of ", "parts of ")].join(" and ");
  return `The take has replaced ${replaced}. To keep what was there too, copy the take, undo, and paste it on another audio track.`;
}

/**
 * Makes the take's clip, and opens it for a user who is still where he was. Answers its track; null when its project has
 * been left: it waits until that is opened again.
 */
export async function commitAudioTake(
  take: StoppedAudioTake,
  notify: Notify,
  isStillThere: UserPlace = noteUserPlace(),
  gesture?: HistoryGesture,
): Promise<string | null> {
  const { requestKey, importResult, capture, loop, endSeconds } = take;
  const picture = await readPeakCacheFromBridge(importResult.contentHash);
  // From here on nothing is waited for, or the take could get into another project.
  if (getAppView().projectId !== take.projectId) return null;
  const tempo = clampTempoBpm(getAppView().activeCompositionSettings.tempo);
  const { durationSeconds } = importResult;
  const placed = placeAudioTake({ ...take, tempo: clampTempoBpm(take.tempo), durationSeconds });
  const peaks = picture.ok ? picture.entry : null;
  const earliestBeat = loop && placed.startBeat >= loop.startBeats ? loop.startBeats : 0;
  const clipsBefore = listTrackClips(getAppView(), take.trackId);
  const clipStarts = clipsBefore.map((clip) => clip.startBeat);
  const placement = peaks
    ? beginWithFirstHit(placed, { peaks, durationSeconds, tempo, earliestBeat, clipStarts })
    : placed;
  const endBeat = findPlayedEnd(placed, take);
  const isPlaceTaken =
    take.isLeftBehind && !placed.isStray && clipsBefore.some((clip) => overlaps(clip, placement.startBeat, endBeat));
  const known = getAppView().entities.tracks.get(take.trackId);
  const hasTrack = known !== undefined && isAudioTrack(known);
  const inBackground = !isStillThere() || isUserElsewhere(take.trackId);
  let newTrack: TrackRecord | null = null;
  let trackId: string;
  try {
    if (isPlaceTaken || !hasTrack) newTrack = await createAudioTrack({ inBackground, gesture });
    trackId = newTrack?.id ?? take.trackId;
    const startBeat = placed.isStray ? findRoom(trackId, placed, tempo) : placement.startBeat;
    const place = { ...placement, startBeat, endBeat };
    const sound = { trackId, importResult, requestKey };
    await commitRecordedAudioClip({ kind: "take", inBackground, gesture, ...sound, ...place });
  } catch (cause) {
    throw unsavedTakeError(cause);
  }
  await forget(take);
  const { projectId, entities } = getAppView();
  // Who has undone the take meanwhile has it all back.
  const covered = projectId === take.projectId && !isRestoringHistory() ? clipsBefore : [];
  const replaced = covered.filter(({ id }) => !entities.clips.has(id));
  const cut = covered.filter(
    ({ id, lengthBeats }) =>
      (entities.clips.get(id)?.lengthBeats ?? lengthBeats) < lengthBeats - AUDIO_CLIP_BEAT_EPSILON,
  );
  if (newTrack) {
    const reason = hasTrack ? "Something else lies in your take's place." : "The track of your take was deleted.";
    notify("info", `${reason} The take is on the new track "${newTrack.name}".`);
  }
  if (placed.isStray) notify("info", STRAY);
  else if (endSeconds !== null) {
    notify(
      "info",
      "The song went on elsewhere, or at another tempo, during the recording. To get what was recorded later, pull the clip's end.",
    );
  } else {
    const otherPasses = tellOtherPasses(placed);
    if (otherPasses) notify("info", otherPasses);
  }
  if (replaced.length + cut.length > 0) notify("info", tellReplaced(replaced, cut));
  for (const remark of [missingSound(capture, placement.sourceOffsetSeconds), silentTake(peaks)]) {
    if (remark) notify("warn", remark);
  }
  return trackId;
}

const overlaps = ({ startBeat, lengthBeats }: ClipRecord, from: number, to: number): boolean =>
  startBeat < to - AUDIO_CLIP_BEAT_EPSILON && startBeat + lengthBeats > from + AUDIO_CLIP_BEAT_EPSILON;

const findRoom = (trackId: string, { startBeat, sourceDurationSeconds }: AudioTakePlacement, tempo: number): number =>
  findFreeClipStart({
    preferredStartBeat: startBeat,
    lengthBeats: durationSecondsToBeats(sourceDurationSeconds, tempo),
    existingClips: listTrackClips(getAppView(), trackId),
  });

/** A take that isn't forgotten is only looked at once more when its project opens: its clip is there already. */
async function forget(take: StoppedAudioTake): Promise<void> {
  const { requestKey } = take;
  forgetTakeLine(take);
  try {
    const answer = await desktopBridge()?.audioRecording?.forgetTake({ requestKey });
    if (answer && !answer.ok) throw new Error(answer.error);
  } catch (error) {
    pageLogger.warn("[recording] The file of a saved take couldn't be cleared away", error);
  }
}
