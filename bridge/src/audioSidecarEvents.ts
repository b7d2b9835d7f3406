/*
 * Shares one channel subscription among a set of handlers. The first handler to come asks for the
 * events and starts the listening, and the last one to go ends both; `handlers` and
 * `stopListening` are shared by the subscriptions made through one returned function.
 */
import type { PlainEdges, SidecarEventLine } from "@corvane/agent";
import { createPlainClient, onPlainEvent, type PageChannel, type Unsubscribe } from "./pageChannel.ts";

type AudioSidecarEventHandler = (event: SidecarEventLine) => void;

/** The audio host's events come only while somebody listens, and once for everybody who does. */
export function audioSidecarEvents(road: PageChannel, edges: PlainEdges) {
  const { subscribeEvents, unsubscribeEvents } = createPlainClient(road, edges.audioSidecarSubscriptionEdge);
  const handlers = new Set<AudioSidecarEventHandler>();
  let stopListening: Unsubscribe | undefined;

  function deliver(event: SidecarEventLine): void {
    // Goes through a copy, so a handler may add or remove handlers meanwhile; the change counts
    // from the next event.
    for (const handler of [...handlers]) {
      try {
        handler(event);
      } catch (error) {
        console.error("[ravo-desktop] A listener of the audio host's events failed:", error);
      }
    }
  }

  return function subscribeAudioSidecarEvents(handler: AudioSidecarEventHandler): Unsubscribe {
    // A set holds the same function once, so either of its unsubscribes removes it.
    handlers.add(handler);
    if (!stopListening) {
      void subscribeEvents().catch(() => {});
      stopListening = onPlainEvent(road, edges.audioSidecarEvents.event, deliver);
    }
    return () => {
      handlers.delete(handler);
      // Also makes a repeated unsubscribe harmless: once the listening has ended, there is nothing
      // left to stop.
      if (handlers.size > 0 || !stopListening) return;
      stopListening();
      stopListening = undefined;
      void unsubscribeEvents().catch(() => {});
    };
  };
}
