/*
 * Passes typed notes from whoever plays to whoever listens. A player acquires a source and
 * publishes through it, and the hub hands each event to the listeners for as long as that source
 * is held. The set of held sources decides both whether notes get through and whether the hub
 * counts as available.
 */
import { createRegistry } from "@corvane/page/store";
import { tellListeners } from "../tellListeners.ts";

/** Times are on the page's clock. */
export type LiveNoteEvent =
  | { readonly type: "note_on"; readonly pitch: number; readonly velocity: number; readonly timeStampMs: number }
  | { readonly type: "note_off"; readonly pitch: number; readonly timeStampMs: number };

export interface LiveNoteSource {
  publishNoteOn(pitch: number, velocity: number, timeStampMs: number): void;
  publishNoteOff(pitch: number, timeStampMs: number): void;
  /** Afterwards nothing more is published. */
  release(): void;
}

/** Where notes that are typed can be heard by whoever records them. */
export interface LiveNoteSourceHub {
  /** Whether anybody could play at this moment. */
  readonly available: boolean;
  acquireSource(): LiveNoteSource;
  subscribe(listener: (event: LiveNoteEvent) => void): () => void;
}

let shared: LiveNoteSourceHub | null = null;

export function getLiveNoteSourceHub(): LiveNoteSourceHub {
  // Made on first use, then the same for all callers, so players and listeners meet in one hub.
  shared ??= createLiveNoteSourceHub();
  return shared;
}

export function createLiveNoteSourceHub(): LiveNoteSourceHub {
  const sources = new Set<LiveNoteSource>();
  const listeners = createRegistry<(event: LiveNoteEvent) => void>();
  return {
    get available() {
      return sources.size > 0;
    },
    acquireSource() {
      const publish = (event: LiveNoteEvent) => {
        // After its release a source publishes into nothing, without an error. The event is frozen
        // because all listeners get the same object.
        if (sources.has(source)) tellListeners(listeners.snapshot(), Object.freeze(event));
      };
      const source: LiveNoteSource = Object.freeze({
        publishNoteOn: (pitch: number, velocity: number, timeStampMs: number) =>
          publish({ type: "note_on", pitch, velocity, timeStampMs }),
        publishNoteOff: (pitch: number, timeStampMs: number) => publish({ type: "note_off", pitch, timeStampMs }),
        // A second release changes nothing.
        release: () => void sources.delete(source),
      });
      sources.add(source);
      return source;
    },
    subscribe: listeners.add,
  };
}
