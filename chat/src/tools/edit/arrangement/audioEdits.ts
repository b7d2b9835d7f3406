/*
 * Turns one audio edit of a clip into project operations, without applying them. Most of the work
 * lies in the builders it passes the edit to; what is done here is to check the partner of a
 * crossfade, to keep a trim on the right clear of the next clip, and to measure the peak before
 * normalizing. That measurement is asynchronous, and the call may be canceled while it runs.
 */
import type { EditArrangementOperation } from "@corvane/agent-contracts";
import { setAudioSourceStartOps, trimAudioClipLeftOps, trimAudioClipRightOps } from "@corvane/page/project/edit";
import {
  areAudioClipsAdjacent,
  buildAudioClipFadeOps,
  buildAudioClipGainOps,
  buildAudioClipReverseOps,
  type ClipRecord,
  type EngineProjectSnapshot,
  normalizeAudioClipGain,
  ProjectOpError,
  type ProjectOperation,
  type ProjectTempo,
  resolveClipByName,
  secondsToAudioBeats,
  setAudioClipCrossfade,
  unwrapNameResolution,
} from "@corvane/project-ops";
import { throwIfToolCancelled } from "../../toolCancellation.ts";
import { isEditableAudioClip, refuseClipEdit } from "./audioClips.ts";
import { withoutRoundedEnd } from "./roundedEnds.ts";

/**
 * Takes in each operation of the contract whose name begins with "audio_", so a new one there also
 * needs a case in the switch below.
 */
export type AudioEdit = Extract<EditArrangementOperation, { op: `audio_${string}` }>;

/** The highest sample of what the clip plays of its source, in dBFS, without the clip's own gain; null for silence. */
export type MeasurePeak = (clip: ClipRecord) => Promise<number | null>;

export interface AudioEditOptions {
  /**
   * Without it, peak normalizing is refused; the other edits don't need it.
   */
  readonly measurePeak?: MeasurePeak;
  readonly isCurrent?: () => boolean;
}

/**
 * Peak normalizing gives a promise and the other edits a plain list, and a crossfade can be
 * refused by a direct throw. A caller that awaits the call inside its own try block covers all of
 * these.
 */
export function audioEditToOperations(
  edit: AudioEdit,
  clip: ClipRecord,
  state: EngineProjectSnapshot,
  options: AudioEditOptions,
): readonly ProjectOperation[] | Promise<readonly ProjectOperation[]> {
  const { tempo } = state.project;
  switch (edit.op) {
    case "audio_trim_left":
      return trimAudioClipLeftOps(clip, edit.sourceDurationSeconds, tempo);
    case "audio_trim_right":
      return trimAudioClipRightOps(clip, secondsBeforeNext(clip, edit.sourceDurationSeconds, state), tempo);
    case "audio_slip":
      return setAudioSourceStartOps(clip, edit.sourceStartSeconds, tempo);
    case "audio_set_gain":
      return buildAudioClipGainOps(clip, edit.gainDb, tempo);
    case "audio_set_reverse":
      return buildAudioClipReverseOps(clip, edit.reversed, tempo);
    case "audio_set_fades":
      return buildAudioClipFadeOps(clip, edit, tempo);
    case "audio_set_crossfade": {
      // The next clip is looked up on the track that the edit names, in the state passed in.
      const names = { trackName: edit.trackName, clipName: edit.nextClipName };
      const { entity: next } = unwrapNameResolution(resolveClipByName(state.tracks, state.clips, names));
      if (!isEditableAudioClip(next)) {
        refuseClipEdit(`Crossfade target "${edit.nextClipName}" is not an editable audio clip.`);
      }
      // Two editable clips aren't enough: they also have to meet.
      if (!areAudioClipsAdjacent(clip, next, tempo)) {
        refuseClipEdit("Crossfade requires the named next clip to be adjacent on the same audio track.");
      }
      return setAudioClipCrossfade(clip, next, edit.durationSeconds, tempo);
    }
    case "audio_peak_normalize":
      return peakNormalizeOperations(clip, tempo, options);
  }
}

/**
 * Tries the requested length on a copy of the clip and asks withoutRoundedEnd about the clips on
 * the same track. The first shortened window it gives sets the duration; if there is none, the
 * request stands.
 */
function secondsBeforeNext(clip: ClipRecord, seconds: number, { clips, project }: EngineProjectSnapshot): number {
  if (!clip.audioState) return seconds;
  const audioState = { ...clip.audioState, sourceDurationSeconds: seconds };
  // The length in beats and the duration in seconds have to change together, or the copy would
  // contradict itself.
  const longer = { ...clip, lengthBeats: secondsToAudioBeats(seconds, project.tempo), audioState };
  const shortened = clips
    .filter(({ trackId }) => trackId === clip.trackId)
    .map((next) => withoutRoundedEnd(longer, next, project.tempo))
    .find((window) => window !== undefined);
  return shortened?.audioState?.sourceDurationSeconds ?? seconds;
}

async function peakNormalizeOperations(
  clip: ClipRecord,
  tempo: ProjectTempo,
  { measurePeak, isCurrent }: AudioEditOptions,
): Promise<readonly ProjectOperation[]> {
  if (!measurePeak) {
    throw new ProjectOpError(
      "Peak Normalize is unavailable because no selected-source peak analyzer is connected. No audio was heard or changed.",
      "FEATURE_UNAVAILABLE",
    );
  }
  let peak: number | null;
  try {
    peak = await measurePeak(clip);
  } finally {
    // Once nobody waits for the call, it has been canceled, whatever became of the measurement.
    throwIfToolCancelled(isCurrent);
  }
  // Has to come before the check for finite numbers: negative infinity stands for silence, and
  // would otherwise be called an invalid peak. What is left for that check is NaN and positive
  // infinity.
  if (peak === null || peak === Number.NEGATIVE_INFINITY) {
    refuseClipEdit("Peak Normalize made no change because the selected source range is silent.");
  }
  if (!Number.isFinite(peak)) refuseClipEdit("Peak Normalize analysis returned an invalid sample peak.");
  return normalizeAudioClipGain(clip, peak, tempo);
}
