// What the studio page and the agent do to an audio clip's sound, as operations.

import { areAudioClipsAdjacent, maximumCenteredCrossfadeSeconds } from "./audioClip.ts";
import { AUDIO_CLIP_TIME_EPSILON_SECONDS, type AudioClipStateV1 } from "./audioClipState.ts";
import { clampAudioClipState, clampAudioGainDb, knownDuration } from "./audioSourceWindow.ts";
import { audioWindowLengthBeats, finiteOr, type ProjectTempo } from "./audioTime.ts";
import type { OperationOf } from "./operationForms.ts";
import type { ClipRecord } from "./records.ts";

/**
 * In decibels; the gain is this level minus the peak.
 */
const NORMALIZED_PEAK_DB = -1;

export function buildAudioClipGainOps(clip: ClipRecord, gainDb: number, tempo: ProjectTempo) {
  // The new gain is spread last, over the clamped state, so everything else is carried along, the
  // crossfade included.
  return audioClipUpdateOps(clip, { ...requireEditableAudioClip(clip), gainDb: clampAudioGainDb(gainDb) }, tempo);
}

/** The peak is the source's own, as it is without the clip's gain. Silence has none. */
export function normalizeAudioClipGain(clip: ClipRecord, samplePeakDb: number | null | undefined, tempo: ProjectTempo) {
  // Silence measures as minus infinity, which isn't finite, and so ends like a missing peak: with
  // an empty list instead of an endless gain.
  const peak = finiteOr(samplePeakDb, undefined);
  return peak === undefined ? [] : buildAudioClipGainOps(clip, NORMALIZED_PEAK_DB - peak, tempo);
}

export function buildAudioClipReverseOps(clip: ClipRecord, reversed: boolean, tempo: ProjectTempo) {
  // Reversing changes which hidden end of the source lies at the boundary, so a crossfade measured
  // for the old direction is not carried over.
  const { crossfadeToNext, ...state } = requireEditableAudioClip(clip);
  return audioClipUpdateOps(clip, { ...state, reversed }, tempo);
}

export function buildAudioClipFadeOps(
  clip: ClipRecord,
  fades: { readonly fadeInSeconds?: number; readonly fadeOutSeconds?: number },
  tempo: ProjectTempo,
) {
  const state = requireEditableAudioClip(clip);
  // A fade that is missing or not finite keeps its present length, so a caller can change one side
  // alone.
  const fadeInSeconds = finiteOr(fades.fadeInSeconds, state.fadeInSeconds);
  const fadeOutSeconds = finiteOr(fades.fadeOutSeconds, state.fadeOutSeconds);
  // Clamping comes after both fades are in, for it cuts them to the window: 5 seconds become 2 in
  // a clip that plays 2.
  return audioClipUpdateOps(clip, clampAudioClipState({ ...state, fadeInSeconds, fadeOutSeconds }, clip.asset), tempo);
}

/** Shows the whole source again. */
export function buildAudioClipResetSourceOps(clip: ClipRecord, tempo: ProjectTempo) {
  const { crossfadeToNext, ...state } = requireEditableAudioClip(clip);
  // When the asset's length isn't known, the window keeps its present length and only moves to the
  // start.
  const sourceDurationSeconds = knownDuration(clip.asset) ?? state.sourceDurationSeconds;
  const wholeSource = clampAudioClipState({ ...state, sourceStartSeconds: 0, sourceDurationSeconds }, clip.asset);
  return audioClipUpdateOps(clip, wholeSource, tempo);
}

/** As long as asked for, as far as both clips hide enough source; none at 0 seconds. */
export function setAudioClipCrossfade(clip: ClipRecord, nextClip: ClipRecord, seconds: number, tempo: ProjectTempo) {
  // The old crossfade is taken out first, so asking for 0 seconds removes it.
  const { crossfadeToNext, ...state } = requireEditableAudioClip(clip);
  // Called only for its error: the next clip must be editable too, but is not changed.
  requireEditableAudioClip(nextClip);
  // The left clip's end is worked out from its seconds, so a tempo other than the project's would
  // make touching clips look apart.
  if (!areAudioClipsAdjacent(clip, nextClip, tempo)) {
    throw new Error("Crossfade requires adjacent audio clips on the same track");
  }
  // NaN counts as 0, and 10 seconds become 4 where the two clips allow no more.
  const durationSeconds = Math.min(finiteOr(seconds, 0), maximumCenteredCrossfadeSeconds(clip, nextClip));
  const fades = durationSeconds > AUDIO_CLIP_TIME_EPSILON_SECONDS;
  return audioClipUpdateOps(
    clip,
    { ...state, ...(fades && { crossfadeToNext: { nextClipId: nextClip.id, durationSeconds } }) },
    tempo,
  );
}

/**
 * Gives the clamped state, not the stored one, so an edit also brings older values back within
 * their limits.
 */
export function requireEditableAudioClip({ name, asset, audioState }: ClipRecord): AudioClipStateV1 {
  if (!asset || !audioState) throw new Error(`Clip "${name}" is not an editable audio clip`);
  return clampAudioClipState(audioState, asset);
}

export function audioClipUpdateOps(
  clip: Pick<ClipRecord, "id" | "version">,
  audioState: AudioClipStateV1,
  tempo: ProjectTempo,
): OperationOf<"clip.update">[] {
  // The length in beats has to be sent along with the seconds it follows from: 2 seconds are 4
  // beats at tempo 120.
  const lengthBeats = audioWindowLengthBeats(audioState, tempo);
  // `expectedVersion` is the version the state was read from, which ties the update to that
  // reading.
  const patch = { expectedVersion: clip.version, lengthBeats, contentOffsetBeats: 0, audioState };
  return [{ type: "clip.update", clipId: clip.id, patch }];
}
