import { defineStorePort } from "../store/storePort.ts";

export const HEARTBEAT_INTERVAL_MS = 15_000;
const MAX_COUNTED_MS = 30_000;
const INTERACTION_WINDOW_MS = 60_000;

/** What of the root store tells that somebody works without touching anything. */
interface TransportActivity {
  readonly isPlaying: boolean;
  readonly recordingStatus: string;
}

export const telemetryStorePort = defineStorePort<() => TransportActivity>("telemetryStore", "page/agentStore");

/** Counts the time in which somebody is at work, not that in which the page is merely open. */
export class UsageClock {
  activeMs = 0;
  private isFocused = true;
  private lastInteraction = Date.now();
  private lastHeartbeat: number | null = null;

  setFocused(isFocused: boolean): void {
    this.isFocused = isFocused;
  }

  interact(): void {
    this.lastInteraction = Date.now();
  }

  restart(): void {
    this.activeMs = 0;
    this.lastHeartbeat = null;
  }

  /** The time that this heartbeat adds; null while nobody is at work. */
  beat(): number | null {
    if (!this.isEngaged()) {
      this.lastHeartbeat = null;
      return null;
    }
    const now = Date.now();
    const sinceLast = this.lastHeartbeat === null ? HEARTBEAT_INTERVAL_MS : now - this.lastHeartbeat;
    const counted = Math.min(Math.max(0, sinceLast), MAX_COUNTED_MS);
    this.lastHeartbeat = now;
    this.activeMs += counted;
    return counted;
  }

  private isEngaged(): boolean {
    if (document.hidden) return false;
    const { isPlaying, recordingStatus } = telemetryStorePort.read()();
    if (isPlaying || recordingStatus !== "idle") return true;
    return this.isFocused && Date.now() - this.lastInteraction <= INTERACTION_WINDOW_MS;
  }
}
