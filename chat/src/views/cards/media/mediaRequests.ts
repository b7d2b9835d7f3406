import type { MediaActionLifecyclePhase, RequestMediaActionPublicAction } from "@corvane/agent-contracts";
import { createContext, useContext, useEffect, useState } from "react";

export type MediaRequestGesture = "open_picker" | "start" | "stop_accept" | "discard" | "cancel";

/** What a card needs to know of a request that waits for the user. */
export interface MediaRequestSnapshot {
  readonly action: RequestMediaActionPublicAction;
  readonly phase: MediaActionLifecyclePhase;
  readonly trackName?: string;
  readonly interactive: boolean;
  readonly availableGestures: readonly MediaRequestGesture[];
}

/** The requests for media that the agent's calls have open. */
export interface MediaRequests {
  getPublicSnapshot(toolCallId: string): MediaRequestSnapshot | null;
  subscribe(listener: () => void): () => void;
  getByToolCallId(toolCallId: string): { handleGesture(gesture: MediaRequestGesture): unknown } | null;
}

const NO_REQUESTS: MediaRequests = {
  getPublicSnapshot: () => null,
  subscribe: () => () => {},
  getByToolCallId: () => null,
};

export const MediaRequestsContext = createContext(NO_REQUESTS);

export const useMediaRequests = (): MediaRequests => useContext(MediaRequestsContext);

/** Every reading makes a new snapshot, so it is read only when something has changed. */
export function useMediaRequestSnapshot(toolCallId: string): MediaRequestSnapshot | null {
  const requests = useMediaRequests();
  const [snapshot, setSnapshot] = useState(() => requests.getPublicSnapshot(toolCallId));
  useEffect(() => {
    const read = () => setSnapshot(requests.getPublicSnapshot(toolCallId));
    const unsubscribe = requests.subscribe(read);
    read();
    return unsubscribe;
  }, [requests, toolCallId]);
  return snapshot;
}
