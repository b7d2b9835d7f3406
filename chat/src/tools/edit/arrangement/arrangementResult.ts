/*
 * Builds the part of an edit's result that tells the agent which tracks and clips were touched and
 * where the outcome differs from the request. Names and audio digests come from the receipt, while
 * the notes on crossfades, peaks and clamped values come from going through the edits again. For
 * those, findEdited leads from the names in an edit to the clip as it is after the batch, and the
 * values found there are held against the ones asked for.
 */
import type { EditArrangementOperation } from "@corvane/agent-contracts";
import type { ProjectMutationReceipt } from "@corvane/page/project/core";
import {
  AUDIO_CLIP_GAIN_MAX_DB,
  AUDIO_CLIP_TIME_EPSILON_SECONDS,
  type ClipRecord,
  type EngineProjectSnapshot,
  findClip,
  findTrack,
  resolveClipByName,
} from "@corvane/project-ops";
import { audioStateDigest } from "../../results/audioStateDigest.ts";
import { receiptEntityNames } from "../../results/receiptNames.ts";
import { clampedValues } from "./clampedValues.ts";

/**
 * Applies to each limited list by itself: of 70 clips touched, the first 64 are told.
 */
const ARRANGEMENT_RESULT_LIST_LIMIT = 64;

type State = EngineProjectSnapshot;

/** What the agent learns of a change to the arrangement: enough to go on, however many clips it touched. */
export function arrangementResultExtras(
  edits: readonly EditArrangementOperation[],
  receipt: ProjectMutationReceipt,
  after: State,
  before: State,
) {
  const { trackNames, clipNames, clipSelectors } = receiptEntityNames(receipt, after, before);
  // The receipt may name a clip twice, and the set keeps one of each. Clips without a digest drop
  // out, since flatMap adds nothing for an empty list.
  const audioClips = [...new Set(receipt.affected.clipIds)].flatMap((id) => audioClipDigest(id, after));
  const crossfadeAdjustments = edits.flatMap((edit) =>
    edit.op === "audio_set_crossfade" ? crossfadeAdjustment(edit, after, before) : [],
  );
  const unreachedPeaks = edits.flatMap((edit) =>
    edit.op === "audio_peak_normalize" ? unreachedPeak(edit, after, before) : [],
  );
  // A repeated call is told how the project is by now, where others may have changed the same.
  const clamped = after === before ? [] : clampedValues(edits, (edit) => findEdited(edit, after, before).clip);
  return {
    trackNames: limited(trackNames),
    clipNames: limited(clipNames),
    clipSelectors: limited(clipSelectors),
    audioClips: limited(audioClips),
    crossfadeAdjustments: limited(crossfadeAdjustments),
    ...(edits.some(({ op }) => op === "audio_peak_normalize") && { analyzedAudio: true }),
    ...(unreachedPeaks.length > 0 && { unreachedPeaks }),
    ...(clamped.length > 0 && { clampedValues: clamped }),
    heardAudio: false,
  };
}

const limited = <Entry>(list: readonly Entry[]) => list.slice(0, ARRANGEMENT_RESULT_LIST_LIMIT);

function audioClipDigest(clipId: string, state: State) {
  const clip = findClip(state, clipId);
  const track = clip && findTrack(state, clip.trackId);
  const audioState = clip && audioStateOf(clip, state);
  // A clip that is no longer in the state, or has no audio state to tell of, yields an empty list.
  return track && audioState ? [{ trackName: track.name, clipName: clip.name, version: clip.version, audioState }] : [];
}

const audioStateOf = (clip: ClipRecord, state: State) => audioStateDigest(clip, (id) => findClip(state, id));

/** A crossfade can't be longer than what both clips hide of their sources. */
function crossfadeAdjustment(
  edit: Extract<EditArrangementOperation, { op: "audio_set_crossfade" }>,
  after: State,
  before: State,
) {
  const { clip, track } = findEdited(edit, after, before);
  if (!clip || !track) return [];

  const requestedDurationSeconds = edit.durationSeconds;
  // No crossfade on the clip counts as a length of 0.
  const appliedDurationSeconds = clip.audioState?.crossfadeToNext?.durationSeconds ?? 0;
  const isRemoved = requestedDurationSeconds === 0 || appliedDurationSeconds === 0;
  const difference = Math.abs(requestedDurationSeconds - appliedDurationSeconds);
  // A request met within the tolerance needs no note, but a removal is told even when it was asked
  // for. Asked for 2 seconds, a clip with 0.5 is "clamped" and one with none is "removed", with
  // the reason. Asked for 0, it is "removed" without a reason.
  if (!isRemoved && difference <= AUDIO_CLIP_TIME_EPSILON_SECONDS) return [];
  return [
    {
      trackName: track.name,
      clipName: clip.name,
      nextClipName: audioStateOf(clip, after)?.crossfadeToNext?.nextClipName ?? edit.nextClipName,
      status: isRemoved ? "removed" : "clamped",
      requestedDurationSeconds,
      appliedDurationSeconds,
      ...(isRemoved && requestedDurationSeconds > 0 && { reason: NOTHING_TO_CROSS }),
    },
  ];
}

const NOTHING_TO_CROSS =
  "There is no crossfade. It needs clips that meet, and recordings that both go on beyond the edge where they do.";

/** The recording is so quiet that the peak lies below what it was to be. */
function unreachedPeak(edit: ClipNames, after: State, before: State) {
  const { clip, track } = findEdited(edit, after, before);
  // A gain at its upper limit is taken as the sign that more would have been needed; below it,
  // there is nothing to tell.
  if (!track || clip?.audioState?.gainDb !== AUDIO_CLIP_GAIN_MAX_DB) return [];
  const reason = `A clip's gain ends at +${AUDIO_CLIP_GAIN_MAX_DB} dB, so its peak stays below -1 dBFS.`;
  return [{ trackName: track.name, clipName: clip.name, reason }];
}

type ClipNames = Parameters<typeof resolveClipByName>[2];

/** The batch may have given it another name. */
function findEdited(names: ClipNames, after: State, before: State) {
  // The names are tried on the new state first and on the old one after that. If a batch renames
  // "Lead" to "Hook", an edit that says "Lead" finds the clip in the old state, and its id leads
  // to "Hook" in the new one.
  const [found] = [after, before].map(({ tracks, clips }) => resolveClipByName(tracks, clips, names)).filter(isFound);
  const clip = found && findClip(after, found.entity.id);
  // Both come from the new state, so a clip that the batch has removed yields no clip and no
  // track, and the callers skip it.
  return { clip, track: clip && findTrack(after, clip.trackId) };
}

const isFound = <Resolution extends { readonly ok: boolean }>(
  resolution: Resolution,
): resolution is Extract<Resolution, { ok: true }> => resolution.ok;
