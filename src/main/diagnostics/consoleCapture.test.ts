/*
 * Tests the two ways console output reaches the diagnostics: the main process's own console, and
 * the console events of a page. The first group sets up one store and a replaced console for all
 * its cases, so lines pile up and the case that expects a single line must run first. The second
 * group starts each case with a new emitter and an empty list, and moves a fake clock to reach the
 * end of a second.
 */
import { EventEmitter } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { DesktopPage, PageEvents } from "@corvane/desktop";
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import type { ConsoleLogEntry } from "./consoleLogTail.ts";
import { attachRendererConsoleCapture } from "./rendererConsoleCapture.ts";
import {
  appendStudioConsoleLog,
  emitStudioDiagnostic,
  getStudioDiagnostics,
  initStudioDiagnostics,
} from "./studioDiagnostics.ts";

describe("the main process's console", () => {
  const printed = { debug: vi.fn(), error: vi.fn() };
  // A copy of the methods as they were, since both the mocks and the capture replace them on the
  // console itself.
  const original = { ...console };
  let folder: string;

  beforeAll(() => {
    // Sent before there is a store, these two must neither throw nor turn up later: the first case
    // finds one line, and the last finds only its own event.
    emitStudioDiagnostic({ event: "app.started", service: "ravo-desktop" });
    appendStudioConsoleLog({ source: "main", level: "info", message: "too early" });
    folder = mkdtempSync(join(tmpdir(), "diagnostics-"));
    // Has to precede the initialization, so that the capture prints through the mocks and they can
    // be counted.
    Object.assign(console, printed);
    initStudioDiagnostics(join(folder, "logs"), null);
    // The second call must change nothing. Capturing twice would show up as a second line in the
    // first case.
    initStudioDiagnostics(join(folder, "logs"), null);
  });
  afterAll(() => {
    Object.assign(console, original);
    rmSync(folder, { recursive: true });
  });

  const tail = () => getStudioDiagnostics()!.store.getBundle().consoleTail;

  it("is kept once, and still printed", () => {
    const error = new TypeError("no\nsound");
    console.error("Failed:", error, { a: { b: { c: {} } }, text: "x".repeat(401) });
    expect(printed.error).toHaveBeenCalledExactlyOnceWith("Failed:", error, expect.anything());
    // The line break inside the error's message is flattened to a space, so one call stays one
    // line.
    expect(tail().split("\n")).toHaveLength(1);
    expect(tail()).toContain("[main/error] Failed: TypeError: no sound TypeError: no sound at ");
    // Strings are cut after 400 characters, so 401 leave "1 more character". The nested objects
    // are still written out in full, and debug is recorded as verbose.
    console.debug({ a: { b: { c: {} } }, text: "x".repeat(401) });
    expect(tail()).toContain(`[main/verbose] { a: { b: { c: {} } }, text: '${"x".repeat(400)}'... 1 more character }`);
  });

  it("doesn't capture its own failures", () => {
    printed.debug.mockClear();
    const lines = tail();
    // A stack that throws when turned into text makes the capture itself fail. The error must
    // still be printed, with one debug call about the failure and nothing added to the tail.
    const spoilt = Object.assign(new Error("x"), {
      stack: {
        toString: () => {
          throw new Error("spoilt");
        },
      },
    });
    console.error(spoilt);
    expect(printed.error).toHaveBeenLastCalledWith(spoilt);
    expect(printed.debug).toHaveBeenCalledOnce();
    expect(tail()).toBe(lines);
  });

  it("says why an event wasn't recorded, and goes on", () => {
    printed.debug.mockClear();
    // The cast gets an unknown service past the type check, so that it is refused while running.
    emitStudioDiagnostic({ event: "app.started", service: "nobody" as "studio" });
    expect(printed.debug).toHaveBeenCalledOnce();
    emitStudioDiagnostic({ event: "audio.host.spawned", service: "ravo-desktop", attributes: { generation: 1 } });
    expect(
      getStudioDiagnostics()!
        .store.getBundle()
        .events.map(({ event }) => event),
    ).toEqual(["audio.host.spawned"]);
  });
});

describe("a page's console", () => {
  let page: EventEmitter;
  let heard: ConsoleLogEntry[];
  let detach: () => void;

  beforeEach(() => {
    // Only the named timers and performance are faked; Date goes on as usual.
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "performance"] });
    page = new EventEmitter();
    heard = [];
    detach = attachRendererConsoleCapture(page as unknown as DesktopPage, (entry) => heard.push(entry));
  });
  afterEach(() => vi.useRealTimers());

  function say(text: string, members: Partial<PageEvents["console"][0]> = {}): void {
    page.emit("console", { level: "info", text, source: "corvaneapp://app/a.js", line: 7, ...members });
  }
  const texts = () => heard.map(({ message }) => message);

  it("becomes entries with level and place", () => {
    say("a", { level: "verbose" });
    // A blank source leaves out the whole location, line number included.
    say("b", { level: "error", source: " " });
    expect(heard).toEqual([
      { source: "renderer", level: "verbose", message: "a", location: "corvaneapp://app/a.js:7" },
      { source: "renderer", level: "error", message: "b" },
    ]);
  });

  it("folds repeats, and counts anew after each second", () => {
    // The first of the 30 is passed on at once; the other 29 are only counted, and told in one
    // entry when the second is over.
    for (let count = 0; count < 30; count += 1) say("again");
    expect(texts()).toEqual(["again"]);
    vi.advanceTimersByTime(1000);
    expect(texts()).toEqual(["again", "again [repeated 29 more times]"]);
    say("again");
    say("again");
    // Another line number makes it a different message, which settles the one waiting repeat
    // before it is passed on itself.
    say("again", { line: 8 });
    expect(texts().slice(2)).toEqual(["again", "again [repeated 1 more times]", "again"]);
    expect(vi.getTimerCount()).toBe(1);
  });

  it("keeps 50 lines and 20 errors a second and says what it dropped", () => {
    // Errors have a limit of their own: 50 of the 60 lines and 20 of the 21 errors get through, 70
    // in all, which leaves 10 and 1 to report as dropped.
    for (let count = 0; count < 60; count += 1) say(`line ${count}`);
    for (let count = 0; count < 21; count += 1) say(`error ${count}`, { level: "error" });
    expect(heard).toHaveLength(70);
    vi.advanceTimersByTime(1000);
    say("next");
    expect(texts().slice(70)).toEqual([
      "[console capture] dropped 10 renderer console lines over 50/s",
      "[console capture] dropped 1 renderer console errors over 20/s",
      "next",
    ]);
  });

  it("is settled and left alone after detaching", () => {
    say("a");
    say("a");
    // Detaching tells of the waiting repeat straight away and clears the timer, and "b" is no
    // longer heard.
    detach();
    say("b");
    expect(texts()).toEqual(["a", "a [repeated 1 more times]"]);
    expect(vi.getTimerCount()).toBe(0);
  });
});
