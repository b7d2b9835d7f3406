/*
 * Sends quits through `installQuitHandling` and reads from a log whether each was held or let
 * through. Event emitters and plain objects take the place of the app, the window and the page,
 * while the studio comes from `createStudio`. Time is faked: a test moves it to just before a
 * limit and then over it, and moving it by 0 lets waiting promises go on.
 */
import { EventEmitter } from "node:events";
import type { Desktop } from "@corvane/desktop";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { followFilesInWork } from "./filesInWork.ts";
import { requestRendererFlushPendingSync } from "./flushPendingSync.ts";
import { installQuitHandling } from "./shutdown.ts";
import { createStudio, SHUTDOWN_STEPS, type StudioProgram } from "./studio.ts";
import { BARE_SURROUNDINGS } from "./testing/bareSurroundings.ts";

const error = vi.spyOn(console, "error");
beforeEach(() => {
  vi.useFakeTimers();
  error.mockReturnValue();
});
afterEach(() => {
  vi.useRealTimers();
  vi.clearAllMocks();
});

/**
 * `quit` is both the user's press and the `app.quit()` that the handling calls at the end, so one
 * press leaves "held" and later "quit" in the log. The second call gets through because
 * `isShutdownPrepared` is set by then. Listeners run within `emit`, so `isHeld` is settled before
 * it is logged.
 */
function quittingStudio() {
  const log: string[] = [];
  const app = new EventEmitter();
  const message = vi.fn();
  const quit = (isAsked = true) => {
    let isHeld = false;
    app.emit("before-quit", { preventDefault: () => (isHeld = true) }, isAsked);
    log.push(isHeld ? "held" : "quit");
  };
  const messages = new EventEmitter();
  const requests = {
    onMessage: messages.on.bind(messages),
    offMessage: messages.off.bind(messages),
  };
  const desktop = { app: Object.assign(app, { quit }), requests, dialogs: { message }, focusedWindow: () => null };
  const studio = createStudio({ desktop: desktop as unknown as Desktop } as StudioProgram, BARE_SURROUNDINGS);
  installQuitHandling(studio);
  return { studio, log, quit, messages, message };
}

it("asks before it ends an import or an export, but not whoever ends the session", async () => {
  const { studio, log, quit, messages, message } = quittingStudio();
  followFilesInWork(studio);
  const page = Object.assign(new EventEmitter(), { send: vi.fn() });
  const mainWindow = Object.assign(new EventEmitter(), { isDestroyed: () => false, page });
  Object.assign(studio, { mainWindow, isPageRunning: true });
  messages.emit("app/files-in-work", {}, { isRunning: true });
  // With 0 the studio stays and no shutdown begins; the 1 further down lets it go.
  message.mockResolvedValueOnce(0);
  quit();
  await vi.advanceTimersByTimeAsync(0);
  expect([message.mock.calls.length, studio.shutdownInFlight, log]).toEqual([1, null, ["held"]]);
  // Another press asks once more.
  message.mockRejectedValueOnce(new Error("The question can't be shown"));
  // A question that fails counts as an answer to stay, and must not block the next press.
  quit();
  await vi.advanceTimersByTimeAsync(0);
  message.mockResolvedValueOnce(1);
  quit();
  await vi.advanceTimersByTimeAsync(0);
  expect(log).toEqual(["held", "held", "held", "quit"]);

  const other = quittingStudio();
  Object.assign(other.studio, { mainWindow, isPageRunning: true, hasFilesInWork: true });
  // Nobody is asked here, but the quit is still held until the studio has been taken down.
  other.quit(false);
  await vi.advanceTimersByTimeAsync(0);
  expect([other.message.mock.calls.length, other.log]).toEqual([0, ["held", "quit"]]);
});

it.each(["the session ends", "the window is closed"])("waits for no answer about an export when %s", async (how) => {
  const { studio, log, quit, message } = quittingStudio();
  const mainWindow = Object.assign(new EventEmitter(), { isDestroyed: () => false });
  Object.assign(studio, { mainWindow, isPageRunning: true, hasFilesInWork: true });
  // Never answers by itself, and once withdrawn gives 0, to stay. The quit at the end can thus not
  // come from an answer.
  message.mockImplementation(
    (_box, _window, withdrawn?: AbortSignal) =>
      new Promise((resolve) => withdrawn?.addEventListener("abort", () => resolve(0))),
  );
  quit();
  // The first question still stands, so this press is held without a second one.
  quit();
  await vi.advanceTimersByTimeAsync(0);
  expect([message.mock.calls.length, log]).toEqual([1, ["held", "held"]]);
  if (how === "the session ends") quit(false);
  else {
    studio.mainWindow = null;
    mainWindow.emit("closed");
  }
  await vi.advanceTimersByTimeAsync(0);
  expect(log.at(-1)).toBe("quit");
});

it("takes the studio down once, in order, however often and badly it ends", async () => {
  const { studio, log, quit } = quittingStudio();
  // Put in backwards, so that the order can only come from `SHUTDOWN_STEPS`, not from the map.
  for (const step of [...SHUTDOWN_STEPS].reverse()) studio.shutdownWork.set(step, () => log.push(step));
  studio.shutdownWork.set("stop asset GC", () => {
    throw new Error("broken");
  });
  studio.shutdownWork.set("stop audio sidecar", () => new Promise(() => {}));
  quit();
  quit();
  // One millisecond short of the limit for the sidecar step, which never ends. The step that
  // throws has already been passed over.
  await vi.advanceTimersByTimeAsync(9_999);
  const steps = ["flush pending sync", "stop asset transfers", "stop generated-audio work"];
  expect(log.filter((entry) => entry !== "held")).toEqual(steps);
  await vi.advanceTimersByTimeAsync(1);
  // Two held presses and three steps come before it, five entries in all.
  expect(log.slice(5)).toEqual(["quit"]);
  expect(studio.isShutdownPrepared).toBe(true);
  expect(error.mock.calls).toEqual([
    ["[shutdown] Failed to stop asset GC cleanly:", new Error("broken")],
    ["[shutdown] stop audio sidecar did not finish within 10000 ms; continuing"],
  ]);
});

it("waits for what the page still holds, but not for ever, and not for a page that is gone", async () => {
  const { studio, messages } = quittingStudio();
  const ended = vi.fn();
  const flush = () => void requestRendererFlushPendingSync(studio).then(ended);
  flush();
  await vi.advanceTimersByTimeAsync(0);
  expect(ended).toHaveBeenCalledTimes(1);

  const send = vi.fn();
  const page = Object.assign(new EventEmitter(), { send });
  Object.assign(studio, { mainWindow: { isDestroyed: () => false, page }, isPageRunning: true });
  flush();
  expect(send).toHaveBeenCalledWith("app/flush-pending-sync");
  await vi.advanceTimersByTimeAsync(4_999);
  expect(ended).toHaveBeenCalledTimes(1);
  messages.emit("app/flush-pending-sync-done");
  await vi.advanceTimersByTimeAsync(0);
  expect(ended).toHaveBeenCalledTimes(2);

  // This time the page says nothing, and is given up after 5,000 ms.
  flush();
  await vi.advanceTimersByTimeAsync(5_000);
  expect(ended).toHaveBeenCalledTimes(3);

  flush();
  page.emit("gone");
  await vi.advanceTimersByTimeAsync(0);
  expect(ended).toHaveBeenCalledTimes(4);
  // Whether the page was done, silent or gone, the flush has to take its listeners off again.
  expect([messages.eventNames(), page.eventNames()]).toEqual([[], []]);
});

it("stays until the last of many edits is stored on a slow disk", async () => {
  const { studio, log, quit, messages } = quittingStudio();
  const page = Object.assign(new EventEmitter(), { send: vi.fn() });
  Object.assign(studio, { mainWindow: { isDestroyed: () => false, page }, isPageRunning: true });
  studio.shutdownWork.set("flush pending sync", () => requestRendererFlushPendingSync(studio));
  quit();
  // Twenty edits, 4,000 ms apart, make 80,000 ms. That is far over the 10,000 ms of the other
  // steps, but each edit comes within the 5,000 ms that a page may be silent.
  for (let edit = 0; edit < 20; edit += 1) {
    await vi.advanceTimersByTimeAsync(4_000);
    messages.emit("app/edit-stored");
  }
  expect(log).toEqual(["held"]);
  await vi.advanceTimersByTimeAsync(5_000);
  expect(log).toEqual(["held", "quit"]);
});
