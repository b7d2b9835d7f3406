/*
 * Runs a real `TelemetryTracker` with its queue and clock against a stubbed browser, fake time and
 * a spied service. Calls and window events go in; the tests then read the stored queue, the posted
 * batches and the beacon. Each test gets a new tracker and empty storage, while the service and
 * the bound transport port are shared by the whole module. Failing posts are used to keep events
 * in the queue, where they can be counted.
 */
import { afterEach, beforeEach, expect, it, type MockInstance, vi } from "vitest";
import { createAgentApiService } from "../api/agentApiServiceHolder.ts";
import type { TelemetryEvent } from "../api/requestBodies.ts";
import { memoryStorage } from "../appState/testing/memoryStorage.ts";
import { keyboardRouterState } from "../keyboard/index.ts";
import { TelemetryTracker } from "./telemetryTracker.ts";
import { telemetryStorePort } from "./usageClock.ts";

const KEY = "ravo.telemetry.queue";
const service = createAgentApiService("http://service.invalid", () => null);
let transport = { isPlaying: false, recordingStatus: "idle" };
// Bound as a function, so assigning another `transport` in a test is seen at the next heartbeat.
telemetryStorePort.bind(() => transport);

let post: MockInstance<typeof service.postEvents>;
let storage: ReturnType<typeof memoryStorage>;
const sendBeacon = vi.fn<(url: string, body: Blob) => boolean>();
let tracker: TelemetryTracker;

beforeEach(() => {
  // Comes before the tracker is made, because its clock takes the current time as the last
  // interaction.
  vi.useFakeTimers();
  vi.spyOn(console, "warn").mockReturnValue();
  vi.spyOn(console, "debug").mockReturnValue();
  post = vi.spyOn(service, "postEvents").mockResolvedValue({ success: true, stored: 1 });
  storage = memoryStorage();
  vi.stubGlobal("localStorage", storage);
  vi.stubGlobal("window", new EventTarget());
  vi.stubGlobal("Element", class {});
  vi.stubGlobal("document", Object.assign(new EventTarget(), { hidden: false, documentElement: { dataset: {} } }));
  vi.stubGlobal("navigator", { userAgent: "test", sendBeacon });
  transport = { isPlaying: false, recordingStatus: "idle" };
  tracker = new TelemetryTracker();
});
afterEach(() => {
  tracker.dispose();
  keyboardRouterState.uninstall?.();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

const types = (events: readonly TelemetryEvent[]) => events.map(({ eventType }) => eventType);
const queued = (): TelemetryEvent[] => JSON.parse(storage.getItem(KEY) ?? "[]");
/**
 * Lets pending promises finish without moving time, so no heartbeat or timed flush joins in.
 */
const settle = () => vi.advanceTimersByTimeAsync(0);
const trackMany = (count: number) => {
  for (let number = 1; number <= count; number++) tracker.track(`event ${number}`);
};

it("sends ten events at a time, and puts those that fail back before the later ones", async () => {
  tracker.track("too early");
  // Valid JSON but no list, so the tracker starts with an empty queue.
  storage.setItem(KEY, '{"no":"list"}');
  tracker.initialize();
  const failing = Promise.withResolvers<never>();
  post.mockReturnValueOnce(failing.promise);
  // With `session_start` these make ten, so "event 9" starts the request that is held open.
  trackMany(9);
  tracker.track("project_opened", "song", { surface: "menu" });
  failing.reject(new Error("offline"));
  await settle();
  // The ten that failed, followed by `project_opened`, which was queued while they were under way.
  expect(queued()).toHaveLength(11);
  expect(types(queued()).slice(0, 2)).toEqual(["session_start", "event 1"]);
  expect(queued()[10]).toMatchObject({
    projectId: "song",
    metadata: { platform: "desktop", surface: "menu", projectId: "song", sessionId: queued()[0].sessionId },
  });

  tracker.dispose();
  tracker = new TelemetryTracker();
  tracker.initialize();
  Object.assign(document, { hidden: true });
  // Eleven restored and a new `session_start` make twelve; ten are sent at once and two wait.
  expect(queued()).toHaveLength(2);
  document.dispatchEvent(new Event("visibilitychange"));
  await settle();
  expect(queued()).toEqual([]);
  expect(post.mock.calls.flatMap(([events]) => types(events))).toContain("project_opened");
});

it("leaves nothing of a user for the next one, not even a batch that fails after they have signed out", async () => {
  tracker.initialize();
  const failing = Promise.withResolvers<never>();
  post.mockReturnValueOnce(failing.promise);
  tracker.destroy({ clearQueue: true });
  // `session_start` and `session_end` went out together before the queue was cleared.
  expect(post).toHaveBeenCalledExactlyOnceWith(expect.anything(), { keepalive: true });
  tracker.initialize();
  // The old batch fails only when the next session has begun. It may neither return to the queue
  // nor go out as a beacon.
  failing.reject(new Error("offline"));
  await settle();
  expect(types(queued())).toEqual(["session_start"]);
  expect(sendBeacon).not.toHaveBeenCalled();
});

it("hands the browser what couldn't be sent when the page goes, and keeps what it refuses", async () => {
  tracker.initialize();
  trackMany(8);
  post.mockRejectedValue(new Error("offline"));
  for (const accepted of [false, true]) {
    sendBeacon.mockReturnValueOnce(accepted);
    window.dispatchEvent(new Event("pagehide"));
    // A second sign of leaving must not end the session again, or there would be eleven events.
    window.dispatchEvent(new Event("beforeunload"));
    await settle();
    // `session_start`, eight events and `session_end` make ten. A refused beacon puts them all
    // back; an accepted one empties the queue.
    expect(queued()).toHaveLength(accepted ? 0 : 10);
    tracker.dispose();
    // A new session starts, so that the next round can end one again.
    tracker.initialize();
  }
  const [url, body] = sendBeacon.mock.calls[0];
  expect([url, body.type]).toEqual(["http://service.invalid/agent/events", "application/json"]);
  expect(types(JSON.parse(await body.text()).events).at(-1)).toBe("session_end");
});

it("counts the time in which somebody is at work", async () => {
  tracker.initialize();
  const counted = async (ms: number) => {
    const before = queued().length;
    await vi.advanceTimersByTimeAsync(ms);
    return queued()
      .slice(before)
      .map(({ metadata }) => (metadata as { deltaMs: number }).deltaMs);
  };
  post.mockRejectedValue(new Error("offline"));
  // The last interaction is at 0, and the limit of 60,000 ms is inclusive, so the fourth beat
  // still counts.
  expect(await counted(60_000)).toEqual([15_000, 15_000, 15_000, 15_000]);
  expect(await counted(30_000)).toEqual([]);
  window.dispatchEvent(new Event("keydown"));
  // After a pause the first beat counts one full interval, not the whole time since the beat
  // before the pause.
  expect(await counted(15_000)).toEqual([15_000]);
  window.dispatchEvent(new Event("blur"));
  expect(await counted(15_000)).toEqual([]);
  transport = { isPlaying: false, recordingStatus: "recording" };
  // Recording counts as work even though the window has lost focus.
  expect(await counted(30_000)).toEqual([15_000, 15_000]);
  Object.assign(document, { hidden: true });
  // A hidden page counts nothing, even while recording goes on.
  expect(await counted(15_000)).toEqual([]);
});
