import type { ClipRecord } from "@corvane/project-ops";
import { pickDefined } from "@corvane/sound-catalog";

/** How a clip plays its recording. The clip itself names the next one by its id, which the agent doesn't know. */
export function audioStateDigest(
  { audioState, trackId }: Pick<ClipRecord, "audioState" | "trackId">,
  findClip: (clipId: string) => ClipRecord | undefined,
) {
  if (!audioState) return undefined;
  const { crossfadeToNext: crossfade, ...state } = audioState;
  const next = crossfade && findClip(crossfade.nextClipId);
  const crossfadeToNext =
    crossfade && next?.trackId === trackId
      ? { nextClipName: next.name, durationSeconds: crossfade.durationSeconds }
      : undefined;
  return { ...state, ...pickDefined({ crossfadeToNext }) };
}
