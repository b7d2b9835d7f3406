/*
 * Tests the bridge as a whole over a fake channel. Calls from the page end in the mocks of `road`,
 * and `push` plays the other side by running what `road.on` has put into `listeners`. The edges
 * are the real ones, so the channel names expected here are the shared ones. Mocks and listeners
 * are common to the tests, which is why each test begins with both cleared and with a new bridge.
 */
import * as edges from "@corvane/agent/channels";
import { createDiagnosticEvent, type DiagnosticEvent } from "@corvane/diagnostics";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { createDesktopBridge } from "./createDesktopBridge.ts";

const listeners = new Map<string, Set<(...payload: unknown[]) => void>>();
const road = {
  invoke: vi.fn(async (_channel: string, ..._args: unknown[]): Promise<unknown> => undefined),
  send: vi.fn(),
  callSync: vi.fn(),
  on(channel: string, run: (...payload: unknown[]) => void) {
    // A new function for each subscription, since the set would otherwise merge two subscriptions
    // of the same `run`.
    const listener = (...payload: unknown[]) => run(...payload);
    const known = listeners.get(channel) ?? new Set();
    listeners.set(channel, known.add(listener));
    // Deleting what is already gone does nothing, so this may be called twice, as `PageChannel`
    // promises.
    return () => void known.delete(listener);
  },
  filePath: () => "/dropped.wav",
};
const push = (channel: string, ...payload: unknown[]) => {
  for (const listener of listeners.get(channel) ?? []) listener(...payload);
};
let bridge: ReturnType<typeof createDesktopBridge>;

beforeEach(() => {
  // Forgets the recorded calls but not a lasting mocked answer; a test that sets one has to reset
  // it itself.
  vi.clearAllMocks();
  listeners.clear();
  bridge = createDesktopBridge(road, edges, {
    platform: "linux",
    featureFlagsOverride: "clips-view",
    addresses: {} as never,
  });
});

describe("channel families", () => {
  it("pass on what begins with their prefix", async () => {
    road.invoke.mockResolvedValueOnce({ ok: true });
    expect(await bridge.localProject.invoke("localproject/get", "id", 2)).toEqual({ ok: true });
    expect(road.invoke).toHaveBeenCalledWith("localproject/get", "id", 2);
    const handler = vi.fn();
    const stop = bridge.appMenu.on("appmenu/command", handler);
    // `familyEvents` hands on just the first payload, so "more" never reaches the handler.
    push("appmenu/command", { id: "edit.undo" }, "more");
    stop();
    stop();
    push("appmenu/command", {});
    expect(handler.mock.calls).toEqual([[{ id: "edit.undo" }]]);
  });

  // The prefix must match exactly: a capital letter, a missing letter or a leading space is enough
  // for a refusal, as is the name of another family.
  it.each([
    ["localProject", "localProject/get", "Not a local-project channel: "],
    ["localProject", "localprojec/get", "Not a local-project channel: "],
    ["appMenu", "updates/restart", "Not an app-menu channel: "],
    ["fileBrowser", "get-auth-token", "Not a file-browser channel: "],
    ["chatAttachments", " chatattachments/bind", "Not a chat-attachments channel: "],
  ] as const)("%s refuses %s", async (family, name, refusal) => {
    const answer = bridge[family].invoke(name);
    await expect(answer).rejects.toThrow(refusal + name);
    expect(road.invoke).not.toHaveBeenCalled();
  });

  it.each([
    ["localProject", "Not a local-project event: "],
    ["appMenu", "Not an app-menu event: "],
    ["fileBrowser", "Not a file-browser event: "],
  ] as const)("%s refuses a foreign event at once", (family, refusal) => {
    // Needs the arrow function, because `familyEvents` throws within the call itself, while the
    // async `invoke` above gives a rejected promise.
    expect(() => bridge[family].on("updates:event", () => {})).toThrow(`${refusal}updates:event`);
    expect(listeners.size).toBe(0);
  });
});

describe("the audio host's events", () => {
  const counts = () => road.invoke.mock.calls.map(([channel]) => channel);

  it("come from the first listener to the last, once for each", () => {
    // Keeps the one error that `deliver` logs for the failing handler out of the test's output.
    vi.spyOn(console, "error").mockReturnValueOnce();
    const failing = vi.fn(() => {
      throw new Error("mine");
    });
    const second = vi.fn();
    const stopFirst = bridge.audioSidecar.onEvent(failing);
    const stopSecond = bridge.audioSidecar.onEvent(second);
    // The same function again: the set still holds two handlers, so one event calls `second` once
    // and `stopSecond` alone is enough to remove it.
    bridge.audioSidecar.onEvent(second);
    push("audio-sidecar/event", { event: "diagnostics" });
    expect(failing).toHaveBeenCalledOnce();
    expect(second).toHaveBeenCalledExactlyOnceWith({ event: "diagnostics" });
    stopFirst();
    // One handler is left, so nothing has been unsubscribed yet.
    expect(counts()).toEqual(["audio-sidecar/subscribe-events"]);
    stopSecond();
    stopSecond();
    expect(counts()).toEqual(["audio-sidecar/subscribe-events", "audio-sidecar/unsubscribe-events"]);
    push("audio-sidecar/event", {});
    expect(second).toHaveBeenCalledOnce();
    // After the last handler has gone, a new one starts over, which makes the third call:
    // subscribe, unsubscribe, subscribe.
    bridge.audioSidecar.onEvent(second);
    expect(counts()).toHaveLength(3);
  });
});

describe("what is sent", () => {
  it("is a title that a window can have", () => {
    // Trimming only decides whether there is a title: "  " and 7 give way to the default, while "
    // Song " keeps its spaces.
    for (const title of ["  ", 7, " Song "]) void bridge.setWindowTitle(title as string);
    expect(road.invoke.mock.calls.map(([, title]) => title)).toEqual(["Corvane Studio", "Corvane Studio", " Song "]);
  });

  it("is only the part of the memory that a file takes up", async () => {
    // A view of two bytes, 2 and 3, on a buffer of four.
    const bytes = new Uint8Array([1, 2, 3, 4]).subarray(1, 3);
    await bridge.exportMidiFiles([{ fileName: "a", bytes }], { defaultFolderName: "Song" });
    bridge.dragMidiFileSync("a", bytes);
    const exported = road.invoke.mock.calls[0][1] as { files: { bytes: Uint8Array }[] };
    expect(exported).toMatchObject({ defaultFolderName: "Song", files: [{ fileName: "a" }] });
    for (const sent of [exported.files[0].bytes, road.callSync.mock.calls[0][1].bytes]) {
      // Reads the whole buffer behind what was sent; without the copy that the bridge makes, this
      // would be 1, 2, 3, 4.
      expect([...new Uint8Array(sent.buffer)]).toEqual([2, 3]);
    }
    await bridge.exportMidiFiles("none" as never);
    // The sent object also has `defaultFolderName: undefined`, which this comparison treats as
    // absent.
    expect(road.invoke).toHaveBeenLastCalledWith("export-midi-files", { files: [] });
  });

  it("is a valid diagnostic event, or nothing", () => {
    const event = createDiagnosticEvent({ event: "app.started", service: "ravo-agent" });
    bridge.diagnostics.emit(event);
    // The changed level makes the event fail its parse, so `send` sees only the first one.
    bridge.diagnostics.emit({ ...event, level: "error" } as unknown as DiagnosticEvent);
    expect(road.send.mock.calls).toEqual([["diagnostics/event", event]]);
  });

  it("is no more than the channel takes, when a member is used as an event handler", () => {
    const onClick: (event: unknown) => unknown = bridge.windowMinimize;
    // The client cuts the arguments down to the edge's `argCount`; otherwise the click event would
    // go along to the main process.
    onClick({ type: "click" });
    expect(road.invoke).toHaveBeenCalledWith("window/minimize");
  });
});

describe("what comes back", () => {
  // An answer of the wrong type becomes undefined. The rows with an `Error` stand for a rejected
  // call, which these members also turn into undefined.
  it.each([
    ["getInstallationId", 7, undefined],
    ["getAppVersion", "1.2.3", "1.2.3"],
    ["getAppVersion", null, undefined],
    ["getAppVersion", new Error(), undefined],
    ["getSupportRuntimeInfo", { version: "1" }, { version: "1" }],
    ["getSupportRuntimeInfo", [], undefined],
    ["getSupportDiagnosticBundle", new Error(), undefined],
  ] as const)("%s makes %j into %j", async (member, answer, expected) => {
    if (answer instanceof Error) road.invoke.mockRejectedValueOnce(answer);
    else road.invoke.mockResolvedValueOnce(answer);
    expect(await bridge[member]()).toEqual(expected);
  });

  it("is a whole project bundle or none", async () => {
    const bundle = { fileName: "a.corbundle", contentBase64: "AA==", byteLength: 1, omittedAssetCount: 0 };
    // The extra field must not come through: the result is compared with the plain `bundle`.
    road.invoke.mockResolvedValueOnce({ ...bundle, more: 1 });
    expect(await bridge.getSupportProjectBundle({ projectId: 7 as never })).toEqual(bundle);
    // An id that isn't text, here 7, is sent as an empty one.
    expect(road.invoke).toHaveBeenCalledWith("support/project-bundle", { projectId: "" });
    // A fraction, a text, and a number one above the largest safe integer, 2 ** 53 - 1: each
    // spoils the whole bundle.
    for (const byteLength of [1.5, "1", 2 ** 53]) {
      road.invoke.mockResolvedValueOnce({ ...bundle, byteLength });
      expect(await bridge.getSupportProjectBundle({ projectId: "a" })).toBeUndefined();
    }
  });

  it("is a failure's text where files are concerned, and the failure itself elsewhere", async () => {
    // Lasts for more than one call, since both `exportMidiFiles` and `getInstallationId` must
    // fail.
    road.invoke.mockRejectedValue(new Error("no room"));
    // `callSync` fails by throwing at once, not by a rejected promise.
    road.callSync.mockImplementationOnce(() => {
      throw new Error("no room");
    });
    expect(await bridge.exportMidiFiles([])).toEqual({ success: false, error: "no room" });
    expect(bridge.dragMidiFileSync("a", new Uint8Array())).toEqual({ success: false, error: "no room" });
    await expect(bridge.getInstallationId()).rejects.toThrow("no room");
    // Without this, the rejection would stay in force for the tests that follow.
    road.invoke.mockReset();
  });
});

describe("what is pushed", () => {
  it("tells the window's state as true or false", () => {
    const handler = vi.fn();
    bridge.onFullscreenChange(handler);
    bridge.onMaximizedChange(handler);
    push("window/fullscreen", { isFullscreen: true });
    // A payload without the field, or none at all as below, counts as false.
    push("window/fullscreen", {});
    push("window/maximized");
    expect(handler.mock.calls).toEqual([[true], [false], [false]]);
  });

  it("has the end of the studio wait for the page, which may fail", async () => {
    const log = vi.spyOn(console, "error").mockReturnValueOnce();
    // Lets the test decide when the page's saving ends, and how.
    const saved = Promise.withResolvers<void>();
    const stop = bridge.onFlushPendingSync(() => saved.promise);
    push("app/flush-pending-sync");
    // Gives the handler a turn to run; while its promise is pending, the done message must not go
    // out.
    await Promise.resolve();
    expect(road.send).not.toHaveBeenCalled();
    saved.reject(new Error("offline"));
    // The message is sent even though the saving failed. `push` returns no promise to await, so
    // the test looks until the call is there.
    await vi.waitFor(() => expect(road.send).toHaveBeenCalledWith("app/flush-pending-sync-done"));
    expect(log).toHaveBeenCalledOnce();
    stop();
  });
});
