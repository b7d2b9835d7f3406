/*
 * Builds the operations that free a span on a track for a clip. The clips standing on the track
 * are read once, for the builder and for keepFadeOut, which goes over each operation afterwards
 * and may put a fade-out back.
 */
import {
  audioWindowLengthBeats,
  buildClearSpanOps,
  type ClearSpanOptions,
  type ClipRecord,
  withFittingFades,
} from "@corvane/project-ops";
import { inActiveMeter, savedTempo, trackClips } from "./clipEditContext.ts";
import { EARLIEST_HIT_SECONDS } from "./earlyHit.ts";

type PlacedClip = Pick<ClipRecord, "id" | "trackId" | "name" | "startBeat" | "lengthBeats" | "audioState">;

/** Makes room for a clip: what lies where it will be is cut, split or deleted. */
export function clearSpanOps(
  { id, trackId, name, startBeat, lengthBeats, audioState }: PlacedClip,
  { tempo = savedTempo(), ...options }: Partial<Pick<ClearSpanOptions, "tempo" | "isSlow" | "formerSpan">> = {},
) {
  // A sound's beats follow from its seconds and the tempo, so the stored length counts only for a
  // clip without audio.
  const span = {
    trackId,
    startBeat,
    lengthBeats: audioState ? audioWindowLengthBeats(audioState, tempo) : lengthBeats,
  };
  const standing = trackClips(trackId);
  return buildClearSpanOps(standing, span, {
    ...options,
    tempo,
    normalize: inActiveMeter,
    createClipId: () => crypto.randomUUID(),
    excludeClipId: id,
    reservedNames: [name],
  }).map((operation) => keepFadeOut(operation, standing));
}

type ClearSpanOperation = ReturnType<typeof buildClearSpanOps>[number];

/** A sound that only gives way to the next one's early first hit still fades out. */
export function keepFadeOut(operation: ClearSpanOperation, standing: readonly ClipRecord[]): ClearSpanOperation {
  if (operation.type !== "clip.update") return operation;
  const { clipId, patch } = operation;
  const clip = standing.find((each) => each.id === clipId);
  // A patch with another start beat doesn't just shorten the end, so its fades stay as they were
  // built.
  if (!clip?.audioState || !patch.audioState || patch.startBeat !== clip.startBeat) return operation;
  const { sourceDurationSeconds, fadeOutSeconds } = clip.audioState;
  if (sourceDurationSeconds - patch.audioState.sourceDurationSeconds > EARLIEST_HIT_SECONDS) return operation;
  // The old fade-out may be longer than what is left of the sound, so it is fitted again.
  const audioState = withFittingFades({ ...patch.audioState, fadeOutSeconds });
  return { ...operation, patch: { ...patch, audioState } };
}
