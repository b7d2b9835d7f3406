import { getActiveTimeSignature, type ProjectView, useAppViewSelector } from "@corvane/page/project/read";
import { useEffect } from "react";
import type { TrackRow } from "../layout/trackRows.ts";
import { readClipForPicture } from "./clipPicture.ts";

/** For the clip that is being read when something happens. */
const REST_MS = 2;

/** Reads all clips' notes while the page has nothing else to do, so that no scroll has to wait for it. */
export function useClipsReadAhead(
  rows: readonly TrackRow[],
  { clips, clipsByTrack }: Pick<ProjectView, "clips" | "clipsByTrack">,
): void {
  const timeSignature = useAppViewSelector(getActiveTimeSignature);
  useEffect(() => {
    const waiting = Iterator.from(rows).flatMap(({ trackId, clipLaneHeight }) =>
      (clipsByTrack.get(trackId) ?? []).map((clipId) => ({ clip: clips.get(clipId), clipLaneHeight })),
    );
    let request = requestIdleCallback(function readSome(idle) {
      while (idle.timeRemaining() > REST_MS) {
        const { done, value } = waiting.next();
        if (done) return;
        const { clip, clipLaneHeight } = value;
        if (clip) {
          readClipForPicture(clip, { clipLaneHeight, timeSignature });
        }
      }
      request = requestIdleCallback(readSome);
    });
    return () => cancelIdleCallback(request);
  }, [rows, clips, clipsByTrack, timeSignature]);
}
