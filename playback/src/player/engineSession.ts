import type { PlaybackBridge } from "../bridge/index.ts";
import type { EngineHealth } from "../host/index.ts";
import type { TrackInstrumentSnapshot } from "./trackRewire.ts";

/** The live engine, and what has been prepared in it. */
interface EngineSession {
  bridge: PlaybackBridge | null;
  /** The last that the page has heard of. */
  health: EngineHealth | null;
  /** Why a change isn't heard in the song that plays; the engine itself is well. */
  refusal: EngineHealth | null;
  /** With which instruments the engine's tracks were last wired for the whole project. */
  wiredInstruments: TrackInstrumentSnapshot | null;
  /** Tracks have been wired, if only for hands. */
  hasWiredTracks: boolean;
  /** The next wiring is to begin from nothing. */
  isFullWireDue: boolean;
  /** Rises whenever a track that was ready for hands may no longer be. */
  monitorGeneration: number;
  /** Tracks that have got another instrument since they were wired, with the generation that this began. */
  readonly reassignedTracks: Map<string, number>;
  /** Before the next note by hand, the engine has to show that it still runs. */
  isMonitorPathCold: boolean;
}

export const session: EngineSession = {
  bridge: null,
  health: null,
  refusal: null,
  wiredInstruments: null,
  hasWiredTracks: false,
  isFullWireDue: false,
  monitorGeneration: 0,
  reassignedTracks: new Map(),
  isMonitorPathCold: false,
};

/** For an engine that is about to lose its tracks. */
export function forgetWiring(): void {
  session.health = null;
  session.refusal = null;
  session.wiredInstruments = null;
  session.hasWiredTracks = false;
  session.isFullWireDue = false;
  session.reassignedTracks.clear();
  session.monitorGeneration += 1;
  session.isMonitorPathCold = false;
}

/** Null before the engine was first needed, and while it is being replaced. */
export const getPlaybackBridge = (): PlaybackBridge | null => session.bridge;

export const getAudioEngineHealth = (): EngineHealth | null => session.health;

/** For when the page has slept, or its network has: the engine may have gone meanwhile. */
export function markMonitorPathCold(): void {
  session.isMonitorPathCold = true;
}

/** Lets the next preparation begin from nothing. */
export function requestForcedWire(): void {
  session.isFullWireDue = true;
}
