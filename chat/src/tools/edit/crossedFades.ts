/*
 * Compares the clips that a mutation touched with their former state and returns a sentence for
 * each newly set fade that a crossfade covers. A fade-in is covered by the crossfade of the clip
 * that names this one as its next, a fade-out by the clip's own.
 */
import type { ProjectMutationReceipt } from "@corvane/page/project/core";
import { type EngineProjectSnapshot, findClip } from "@corvane/project-ops";

/** Fades that an edit has set where a crossfade takes their place: nothing is heard of them. */
export function crossedFades(
  { affected }: ProjectMutationReceipt,
  after: EngineProjectSnapshot,
  before: EngineProjectSnapshot,
): string[] {
  return [...new Set(affected.clipIds)].flatMap((id) => {
    const clip = findClip(after, id);
    const state = clip?.audioState;
    const former = findClip(before, id)?.audioState;
    if (!state || !former) return [];
    const previous = after.clips.find(({ audioState }) => audioState?.crossfadeToNext?.nextClipId === id);
    // A fade of 0.5 that was 0.5 before gives no sentence, nor does one set to 0.
    const isSet = (fade: "fadeInSeconds" | "fadeOutSeconds") => state[fade] > 0 && state[fade] !== former[fade];
    const crossed = [
      ...(previous && isSet("fadeInSeconds") ? [["fade-in", previous.name] as const] : []),
      ...(state.crossfadeToNext && isSet("fadeOutSeconds") ? [["fade-out", clip.name] as const] : []),
    ];
    return crossed.map(
      ([fade, first]) =>
        `The ${fade} of "${clip.name}" isn't heard, since a crossfade takes its place: audio_set_crossfade on "${first}" with durationSeconds 0 removes that.`,
    );
  });
}
