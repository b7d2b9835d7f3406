/*
 * Collects usage events in a stored queue and sends them to the service in batches. `initialize`
 * opens a session and starts the timers and listeners, which all hang on one abort signal. From
 * then on events pass through `track`, and a flush follows when enough have gathered, at an
 * interval, or when the page is hidden. A failed batch returns to the front of the queue. Leaving
 * the page ends the session with a last request, and a beacon takes over if that fails.
 */
import { currentAgentApiService, getAgentApiService } from "../api/agentApiServiceHolder.ts";
import { onKeyObserved } from "../keyboard/index.ts";
import { errorMessageOf } from "../log/logText.ts";
import { pageLogger } from "../log/pageLogger.ts";
import { createTelemetryQueue } from "./telemetryQueue.ts";
import { HEARTBEAT_INTERVAL_MS, UsageClock } from "./usageClock.ts";

/**
 * Both the queue size that triggers a flush and the most that one flush takes.
 */
export const TELEMETRY_BATCH_SIZE = 10;
const FLUSH_INTERVAL_MS = 30_000;

const ANALYTICS_EVENT_TYPES = ["change_disposition", "agent_response_completed", "project_opened"];

/** Events that product analytics reads, and that must say where they come from. */
export const isAnalyticsEventType = (eventType: string): boolean => ANALYTICS_EVENT_TYPES.includes(eventType);

/** How the studio is used, told to the hosted service while somebody is signed in. */
export class TelemetryTracker {
  private readonly queue = createTelemetryQueue();
  private readonly clock = new UsageClock();
  private sessionId: string | null = null;
  /**
   * Keeps `session_end` single, though `beforeunload`, `pagehide` and `destroy` may all ask for
   * it.
   */
  private hasSessionEnded = false;
  /** Ends the timers and listeners; null while the tracker doesn't run. */
  private running: AbortController | null = null;

  initialize(): void {
    if (this.running) return;
    // Must be set before the session starts, since `track` drops events while this is null.
    this.running = new AbortController();
    // Must come before `session_start` is added: adding writes the queue to storage and would
    // overwrite what an earlier page left.
    this.queue.restore();
    this.startSession();
    this.startTimers(this.running.signal);
    this.listen(this.running.signal);
    pageLogger.debug("[Telemetry] Initialized");
  }

  track(eventType: string, projectId: string | null = null, metadata: object = {}): void {
    if (!this.running) {
      pageLogger.warn("[Telemetry] Not initialized, skipping event", eventType);
      return;
    }
    this.record(eventType, projectId, metadata);
    // Sends one batch even if more wait: twelve events leave two for a later flush.
    if (this.queue.size >= TELEMETRY_BATCH_SIZE) void this.flush();
  }

  /** Sends one batch. Answers whether it didn't come back to the queue. */
  async flush({ keepalive }: { readonly keepalive?: boolean } = {}): Promise<boolean> {
    if (this.queue.size === 0) return true;
    // Taken out before the request starts, so another flush in the meantime can't send the same
    // events.
    const batch = this.queue.take(TELEMETRY_BATCH_SIZE);
    const count = batch.events.length;
    try {
      await getAgentApiService().postEvents(batch.events, { keepalive });
      pageLogger.debug("[Telemetry] Flushed batch", count);
      return true;
    } catch (error) {
      // The queue was cleared meanwhile and the events are dropped on purpose. True keeps
      // `endSession` from trying the beacon.
      if (!batch.putBack()) return true;
      pageLogger.warn("[Telemetry] Flush failed, re-queued", errorMessageOf(error, "Unknown error"), count);
      return false;
    }
  }

  /** Hands all events to the browser, which sends them even when the page is gone. */
  flushSync(): void {
    const baseUrl = currentAgentApiService()?.getBaseUrl();
    // Checked before anything is taken, so the events stay queued when there is no way to hand
    // them over.
    if (this.queue.size === 0 || !baseUrl || typeof navigator.sendBeacon !== "function") return;
    // The whole queue and not one batch, as the page may get no further chance.
    const batch = this.queue.take(this.queue.size);
    try {
      const body = new Blob([JSON.stringify({ events: batch.events })], { type: "application/json" });
      if (navigator.sendBeacon(`${baseUrl}/agent/events`, body)) return;
    } catch (error) {
      pageLogger.debug("[Telemetry] The beacon failed", error);
    }
    // Reached when the browser refuses the beacon and when building or sending it throws.
    batch.putBack();
  }

  /** The queue and the session stay. */
  dispose(): void {
    this.running?.abort();
    this.running = null;
  }

  /** With `clearQueue`, nothing of this user is left for the next one. */
  destroy({ clearQueue = false }: { readonly clearQueue?: boolean } = {}): void {
    // Goes before the clearing: `flush` runs as far as its request at once, so `session_end` is on
    // its way when the queue is emptied.
    if (this.running) this.endSession();
    this.dispose();
    if (!clearQueue) return;
    // Also stops a batch still under way from coming back if it fails later.
    this.queue.clear();
    this.sessionId = null;
    this.hasSessionEnded = false;
    this.clock.restart();
  }

  private record(eventType: string, projectId: string | null, metadata: object): void {
    const { sessionId } = this;
    const isStandard = eventType === "project_played" || isAnalyticsEventType(eventType);
    const standard = isStandard ? { platform: "desktop", surface: "studio", sessionId, projectId } : {};
    // The caller's metadata is spread last and wins: `project_opened` with surface "menu" keeps
    // platform "desktop" but replaces "studio".
    this.queue.add({
      eventType,
      projectId,
      metadata: { ...standard, ...metadata },
      sessionId,
      timestamp: new Date().toISOString(),
    });
  }

  private startSession(): void {
    this.sessionId = crypto.randomUUID();
    this.hasSessionEnded = false;
    // Sets the active time to zero, so `session_end` reports this session alone.
    this.clock.restart();
    this.track("session_start", null, { userAgent: navigator.userAgent });
  }

  private endSession(): void {
    if (!this.sessionId || this.hasSessionEnded) return;
    this.hasSessionEnded = true;
    // Not tracked: that might start a request which ends with the page.
    this.record("session_end", null, { durationMs: this.clock.activeMs });
    // The beacon is tried only after the batch is back in the queue, so it carries those events
    // too.
    void this.flush({ keepalive: true }).then((isSent) => {
      if (!isSent) this.flushSync();
    });
  }

  private maybeHeartbeat(): void {
    const deltaMs = this.clock.beat();
    // Null means nobody is at work, and no event is recorded.
    if (deltaMs !== null) this.track("session_heartbeat", null, { deltaMs });
  }

  private startTimers(stopped: AbortSignal): void {
    const timers = [
      setInterval(() => void this.flush(), FLUSH_INTERVAL_MS),
      setInterval(() => this.maybeHeartbeat(), HEARTBEAT_INTERVAL_MS),
    ];
    // A signal removes event listeners by itself but not intervals, so these are cleared by hand.
    stopped.addEventListener("abort", () => timers.forEach(clearInterval));
  }

  private listen(signal: AbortSignal): void {
    const { clock } = this;
    for (const leaving of ["beforeunload", "pagehide"]) {
      window.addEventListener(leaving, () => this.endSession(), { signal });
    }
    // Acts only on hiding; coming back into view sends nothing.
    document.addEventListener("visibilitychange", () => document.hidden && void this.flush(), { signal });
    window.addEventListener("focus", () => clock.setFocused(true), { signal });
    window.addEventListener("blur", () => clock.setFocused(false), { signal });
    // Capturing, since an editor may keep what it has handled to itself.
    for (const activity of ["pointerdown", "mousemove", "wheel", "touchstart"]) {
      window.addEventListener(activity, () => clock.interact(), { signal, passive: true, capture: true });
    }
    // Takes no signal, so its own stop function is tied to the abort.
    const stopObservingKeys = onKeyObserved(() => clock.interact());
    signal.addEventListener("abort", stopObservingKeys);
  }
}

/**
 * The instance the page shares. It drops events with a warning until `initialize` has run.
 */
export const telemetryTracker = new TelemetryTracker();
