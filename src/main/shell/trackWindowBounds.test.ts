/*
 * Tests how a window's placement reaches its file and when a new window is first shown. Timers and
 * windows are fake and moved on by hand, while the files are real, in a new folder for each test.
 * Trackers sit in a set that the whole module shares, so a test that starts one also ends it, by a
 * close event or by stop.
 */
import { EventEmitter } from "node:events";
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { DesktopWindow } from "@corvane/desktop";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { presentWhenReady } from "./presentWindow.ts";
import { flushTrackedWindowStates, trackWindowBounds } from "./trackWindowBounds.ts";
import { readSavedWindowState } from "./windowStateFile.ts";

const START = { x: 100, y: 100, width: 1000, height: 700 };
const SCREEN = { x: 0, y: 0, width: 1920, height: 1080 };

let folder: string;
beforeEach(() => {
  vi.useFakeTimers();
  folder = mkdtempSync(join(tmpdir(), "window-state-"));
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true });
});

function fakeWindow() {
  const state = { frame: START, normal: START, maximized: false, shown: [] as boolean[] };
  const events = new EventEmitter();
  const window = Object.assign(events, {
    isDestroyed: () => false,
    isMaximized: () => state.maximized,
    isFullScreen: () => false,
    bounds: () => state.frame,
    normalBounds: () => state.normal,
    maximize: () => {},
    // Records whether the window was maximized at the moment it was shown, which the last test
    // compares.
    show: () => state.shown.push(state.maximized),
  }) as unknown as DesktopWindow;
  return { window, state, events };
}

it("keeps the restored frame of a maximized window, and writes once for a movement", () => {
  const file = join(folder, "window-state.json");
  // The record of the other window must survive each write. The 5 is no valid record and shows
  // below whether anything has been written yet.
  writeFileSync(
    file,
    `{"windows": {"other": {"x": 0, "y": 0, "width": 1, "height": 1, "maximized": false}, "main": 5}}`,
  );
  const { window, state, events } = fakeWindow();
  trackWindowBounds(window, file, "main", START);

  // This system reports the expanded frame as the restored one.
  Object.assign(state, { frame: SCREEN, normal: { ...SCREEN, width: 1918 }, maximized: true });
  // Three events at the same instant restart one timer of 200 ms: nothing is written at 199, and
  // the record is there at 200.
  for (const event of ["maximize", "resize", "move"]) events.emit(event);
  vi.advanceTimersByTime(199);
  expect(JSON.parse(readFileSync(file, "utf8")).windows.main).toBe(5);
  vi.advanceTimersByTime(1);
  // The widths 1918 and 1920 differ by 2, less than the tolerance of 4, so the reported frame
  // counts as the expanded one and START is kept.
  expect(readSavedWindowState(file, "main")).toEqual({ ...START, maximized: true });
  expect(Object.keys(JSON.parse(readFileSync(file, "utf8")).windows)).toEqual(["other", "main"]);

  const moved = { ...START, x: 250.4 };
  Object.assign(state, { frame: moved, normal: moved, maximized: false });
  // Writes at once, without a timer; 250.4 is rounded to 250.
  flushTrackedWindowStates();
  expect(JSON.parse(readFileSync(file, "utf8")).windows.main).toEqual({ ...START, x: 250, maximized: false });

  // Closing saves a last time and detaches the tracker. The move after it finds no listener and
  // the flush no tracker, so the x of 0 never reaches the file.
  events.emit("close");
  state.normal = SCREEN;
  events.emit("move");
  vi.runAllTimers();
  flushTrackedWindowStates();
  expect(readSavedWindowState(file, "main")?.x).toBe(250);
  expect(readdirSync(folder)).toEqual(["window-state.json"]);
});

it("starts without a file that can't be read, and goes on when the window can't be read or the file written", () => {
  const file = join(folder, "window-state.json");
  const log = vi.spyOn(console, "warn").mockReturnValue();
  writeFileSync(file, `{"windows": {"ma`);
  expect(readSavedWindowState(file, "main")).toBeNull();
  expect(log).toHaveBeenCalledWith("[ravo-desktop] Ignoring unreadable window state:", expect.any(SyntaxError));

  const failure = vi.spyOn(console, "error").mockReturnValue();
  const { window } = fakeWindow();
  // The path leads below an ordinary file, so the write has to fail.
  const tracker = trackWindowBounds(window, join(file, "below-a-file.json"), "main", START);
  tracker.flush();
  expect(failure).toHaveBeenLastCalledWith("[ravo-desktop] Failed to save window state:", expect.any(Error));
  window.normalBounds = () => {
    throw new Error("The window is gone");
  };
  // The failed read ends this flush before it writes, and stop writes nothing, which makes two
  // errors in all.
  tracker.flush();
  tracker.stop();
  expect(failure).toHaveBeenLastCalledWith("[ravo-desktop] Failed to read window bounds:", expect.any(Error));
  expect(failure).toHaveBeenCalledTimes(2);
});

it("first shows a maximized window maximized, or after half a second as it is", () => {
  const quick = fakeWindow();
  presentWhenReady(quick.window, true, false);
  quick.events.emit("ready-to-show");
  // The window is ready but not yet maximized, so it is held back. Running all timers afterwards
  // proves that it isn't shown a second time.
  vi.advanceTimersByTime(300);
  expect(quick.state.shown).toEqual([]);
  quick.state.maximized = true;
  quick.events.emit("maximize");
  vi.runAllTimers();
  expect(quick.state.shown).toEqual([true]);

  const slow = fakeWindow();
  presentWhenReady(slow.window, true, false);
  // No event comes at all here, and the window still appears at 1500 ms, unmaximized.
  vi.advanceTimersByTime(1499);
  expect(slow.state.shown).toEqual([]);
  vi.advanceTimersByTime(1);
  expect(slow.state.shown).toEqual([false]);

  const hidden = fakeWindow();
  presentWhenReady(hidden.window, false, true);
  vi.runAllTimers();
  expect(hidden.state.shown).toEqual([]);
});
