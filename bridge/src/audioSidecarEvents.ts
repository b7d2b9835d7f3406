import type { SidecarEventLine } from "@corvane/agent";
import type { PageChannel, Unsubscribe } from "./pageChannel.ts";

export type AudioSidecarEventHandler = (event: SidecarEventLine) => void;

/** The audio host's events come only while somebody listens, and once for everybody who does. */
export function audioSidecarEvents(road: PageChannel) {
  const handlers = new Set<AudioSidecarEventHandler>();
  let stopListening: Unsubscribe | undefined;

  function deliver(event: unknown): void {
    for (const handler of [...handlers]) {
      try {
        handler(event as SidecarEventLine);
      } catch (error) {
        console.error("[ravo-desktop] A listener of the audio host's events failed:", error);
      }
    }
  }

  return function subscribeAudioSidecarEvents(handler: AudioSidecarEventHandler): Unsubscribe {
    handlers.add(handler);
    if (!stopListening) {
      void road.invoke("audio-sidecar/subscribe-events").catch(() => {});
      stopListening = road.on("audio-sidecar/event", deliver);
    }
    return () => {
      handlers.delete(handler);
      if (handlers.size > 0 || !stopListening) return;
      stopListening();
      stopListening = undefined;
      void road.invoke("audio-sidecar/unsubscribe-events").catch(() => {});
    };
  };
}
