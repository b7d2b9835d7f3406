import type { TelemetryEvent } from "../api/requestBodies.ts";
import { pageLogger } from "../log/pageLogger.ts";

const STORAGE_KEY = "ravo.telemetry.queue";

/** Events that wait to be sent, oldest first. They outlast a reload, and what couldn't be sent comes back to the front. */
interface TelemetryQueue {
  readonly size: number;
  /** Takes up what an earlier page has left. */
  restore(): void;
  add(event: TelemetryEvent): void;
  take(count: number): TelemetryBatch;
  /** Forgets all events, those that are being sent included. */
  clear(): void;
}

interface TelemetryBatch {
  readonly events: readonly TelemetryEvent[];
  /** False when the queue has been cleared since: then its events belong to a user who has gone. */
  putBack(): boolean;
}

export function createTelemetryQueue(): TelemetryQueue {
  let events: readonly TelemetryEvent[] = [];
  let owner = {};

  function change(next: readonly TelemetryEvent[]): void {
    events = next;
    try {
      localStorage.setItem(STORAGE_KEY, JSON.stringify(events));
    } catch (error) {
      pageLogger.debug("[Telemetry] Unable to store the queue", error);
    }
  }

  return {
    get size() {
      return events.length;
    },
    restore() {
      events = readStoredEvents() ?? events;
    },
    add: (event) => change([...events, event]),
    take(count) {
      const [taken, takenFrom] = [events.slice(0, count), owner];
      change(events.slice(count));
      return {
        events: taken,
        putBack() {
          if (takenFrom !== owner) return false;
          change([...taken, ...events]);
          return true;
        },
      };
    },
    clear() {
      owner = {};
      events = [];
      try {
        localStorage.removeItem(STORAGE_KEY);
      } catch (error) {
        pageLogger.debug("[Telemetry] Unable to remove the stored queue", error);
      }
    },
  };
}

function readStoredEvents(): TelemetryEvent[] | null {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(STORAGE_KEY) ?? "null");
    return Array.isArray(stored) ? stored : null;
  } catch (error) {
    pageLogger.debug("[Telemetry] Unable to read the stored queue", error);
    return null;
  }
}
