import { createContext, useContext, useEffect, useState } from "react";
import type { MediaRequestGesture } from "../../../tools/media/requests/mediaAction.ts";
import type { MediaRequestSnapshot as RequestSnapshot } from "../../../tools/media/requests/mediaRequest.ts";
import { getMediaRequestRegistry } from "../../../tools/media/requests/mediaRequestRegistry.ts";

export type { MediaRequestGesture };

/** What a card needs to know of a request that waits for the user. */
export type MediaRequestSnapshot = Pick<
  RequestSnapshot,
  "action" | "phase" | "trackName" | "interactive" | "availableGestures"
>;

/** The requests for media that the agent's calls have open. */
export interface MediaRequests {
  getPublicSnapshot(toolCallId: string): MediaRequestSnapshot | null;
  subscribe(listener: () => void): () => void;
  getByToolCallId(toolCallId: string): { handleGesture(gesture: MediaRequestGesture): unknown } | null;
}

export const MediaRequestsContext = createContext<MediaRequests>(getMediaRequestRegistry());

export const useMediaRequests = (): MediaRequests => useContext(MediaRequestsContext);

/** The result of a request that has ended takes a moment to arrive. */
const RESULT_WAIT_MS = 1000;

/** Every reading makes a new snapshot, so it is read only when something has changed. */
export function useMediaRequestSnapshot(toolCallId: string): MediaRequestSnapshot | null {
  const requests = useMediaRequests();
  const [snapshot, setSnapshot] = useState(() => requests.getPublicSnapshot(toolCallId));
  useEffect(() => {
    let forgetting: ReturnType<typeof setTimeout> | undefined;
    const read = () => {
      clearTimeout(forgetting);
      const current = requests.getPublicSnapshot(toolCallId);
      setSnapshot((last) => current ?? (last && { ...last, interactive: false, availableGestures: [] }));
      if (!current) forgetting = setTimeout(() => setSnapshot(null), RESULT_WAIT_MS);
    };
    const unsubscribe = requests.subscribe(read);
    read();
    return () => {
      clearTimeout(forgetting);
      unsubscribe();
    };
  }, [requests, toolCallId]);
  return snapshot;
}
