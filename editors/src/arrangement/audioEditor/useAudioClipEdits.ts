import { getAppView } from "@corvane/page/appState";
import { applyClipUpdate } from "@corvane/page/project/edit";
import { useCallback, useState } from "react";
import { type AudioClipEdit, AudioClipEditQueue } from "../clips/AudioClipEditQueue.ts";
import { useWarning } from "../useWarning.ts";

/** Ends when the edit is stored or refused; the user has been told then. */
export type RunAudioClipEdit = (clipId: string, edit: AudioClipEdit, failure: string) => Promise<void>;

/** The edits of the clip's editor. Unlike those in the arrangement, they never take the place of another clip. */
export function useAudioClipEdits(): RunAudioClipEdit {
  const warn = useWarning();
  const [queue] = useState(
    () =>
      new AudioClipEditQueue({
        readClips: () => getAppView().entities.clips,
        updateClip: applyClipUpdate,
      }),
  );
  return useCallback(
    (clipId, edit, failure) => queue.enqueue(clipId, edit).catch((error) => warn(error, failure)),
    [queue, warn],
  );
}
