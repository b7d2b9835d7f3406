/*
 * Tells audio clips from others and refuses edits that a clip can't take, by throwing a
 * ProjectOpError.
 */
import {
  type ClipRecord,
  type EngineProjectSnapshot,
  findTrack,
  isAudioTrack,
  ProjectOpError,
} from "@corvane/project-ops";

export function isAudioClip(clip: ClipRecord, state: EngineProjectSnapshot): boolean {
  const track = findTrack(state, clip.trackId);
  // Any one sign is enough, so this is wider than isEditableAudioClip, which asks for both the
  // asset and the audio state.
  return Boolean(clip.asset || clip.audioState || (track && isAudioTrack(track)));
}

export const isEditableAudioClip = ({ asset, audioState }: ClipRecord): boolean => Boolean(asset && audioState);

export function requireEditableAudioClip(clip: ClipRecord, state: EngineProjectSnapshot): ClipRecord {
  if (isEditableAudioClip(clip)) return clip;
  const trackName = findTrack(state, clip.trackId)?.name;
  return refuseClipEdit(
    `Clip "${clip.name}" on track "${trackName}" is not an editable audio clip. Re-inspect after audio migration/import completes.`,
  );
}

/**
 * The declared never tells the type checker that the code after a call isn't reached, which
 * callers use to narrow values.
 */
export function refuseClipEdit(message: string): never {
  throw new ProjectOpError(message, "P0001");
}
