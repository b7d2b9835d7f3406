/*
 * Checks how raw MIDI bytes are cut into messages, and how devices are asked for, waited for and
 * listened to. The device tests run against fake devices behind a stubbed `navigator`, and on fake
 * timers, so that waits of many seconds pass at once. Each of them creates its own access, but
 * what followMidiInput finds out goes into the shared `midiStore`, whose slice is bound before
 * each test and unbound after it. Advancing the timers by 0 lets the pending promises settle
 * before anything is expected.
 */
import { composeStoreSlices } from "@corvane/page/store";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { createFakeMidiDevices } from "../testing/fakeMidiDevices.ts";
import { followMidiInput } from "./followMidiInput.ts";
import { createMidiInputAccess } from "./midiInputAccess.ts";
import { midiSlice, midiStore } from "./midiSlice.ts";
import { parseMidiMessages } from "./parseMidiMessages.ts";
import { waitForMidiInputs } from "./waitForMidiInputs.ts";

// Each row has a name, the bytes that come in and the messages expected. In the first, 0x3e 0x64
// has no status of its own and takes over 0x90. A clock tick comes out ahead of the note that it
// interrupts. After an exclusive message the earlier 0x90 no longer holds, so 3 and 4 are dropped.
test.each([
  [
    "running status",
    [0x90, 0x3c, 0x64, 0x3e, 0x64],
    [
      [0x90, 0x3c, 0x64],
      [0x90, 0x3e, 0x64],
    ],
  ],
  ["a clock tick inside a note", [0x90, 0x3c, 0xf8, 0x64], [[0xf8], [0x90, 0x3c, 0x64]]],
  ["one exclusive message that is broken off", [0xf0, 0x7e, 0x01, 0x90], []],
  [
    "one exclusive message, after which no status runs",
    [0x90, 1, 2, 0xf0, 0x7e, 0xf7, 3, 4],
    [
      [0x90, 1, 2],
      [0xf0, 0x7e, 0xf7],
    ],
  ],
  ["messages of other lengths", [0xc0, 5, 0xf2, 1, 2, 0xf6], [[0xc0, 5], [0xf2, 1, 2], [0xf6]]],
])("bytes with %s", (_, bytes, messages) => {
  expect(parseMidiMessages(bytes).map((message) => [...message])).toEqual(messages);
});

describe("the computer's devices", () => {
  let devices: ReturnType<typeof createFakeMidiDevices>;
  let unbind: () => void;

  beforeEach(() => {
    vi.useFakeTimers();
    devices = createFakeMidiDevices();
    // The mock passes calls on to the fake devices. It is there to count them, and to let one be
    // refused.
    vi.stubGlobal("navigator", { requestMIDIAccess: vi.fn(devices.requestMIDIAccess) });
    unbind = composeStoreSlices(midiSlice).bind();
  });
  afterEach(() => {
    unbind();
    vi.unstubAllGlobals();
    vi.useRealTimers();
  });

  test("after a refusal, the next request asks again", async () => {
    const midi = createMidiInputAccess();
    vi.mocked(navigator.requestMIDIAccess).mockRejectedValueOnce(new Error("Permission was refused"));
    expect(await midi.requestAccess()).toEqual({
      ok: false,
      code: "PERMISSION_DENIED",
      message: "Permission was refused",
    });
    // Two requests at the same time share one call to the browser. With the refused one before,
    // that makes two calls, not three.
    expect(await Promise.all([midi.requestAccess(), midi.requestAccess()])).toEqual([
      { ok: true, deviceCount: 0 },
      { ok: true, deviceCount: 0 },
    ]);
    expect(navigator.requestMIDIAccess).toHaveBeenCalledTimes(2);
    expect(midi.permission).toBe("granted");
  });

  test("in the desktop application, devices that nobody reports are looked for", async () => {
    vi.stubGlobal("corvaneDesktop", { isDesktop: true });
    const midi = createMidiInputAccess();
    await midi.requestAccess();
    const seen = vi.fn();
    midi.subscribeState(seen);
    await vi.advanceTimersByTimeAsync(2500);
    expect(seen).toHaveBeenCalledTimes(1 + 3 + 2);
    await vi.advanceTimersByTimeAsync(60_000);
    // 19 calls in all, so only 13 came in the last 60 seconds, after 6 in the first 2.5. The
    // search doesn't go on at its first pace.
    expect(seen).toHaveBeenCalledTimes(1 + 3 + 15);
  });

  test("whoever waits for a device gets the one that is plugged in, an end, or the abort", async () => {
    const midi = createMidiInputAccess();
    await midi.requestAccess();
    const aborted = new AbortController();
    // Both waits are begun before the abort. One ends with an answer and the other with a
    // rejection, which is why they are gathered with `allSettled`.
    const waits = Promise.allSettled([
      waitForMidiInputs(midi, new AbortController().signal),
      waitForMidiInputs(midi, aborted.signal),
    ]);
    aborted.abort();
    await vi.advanceTimersByTimeAsync(15_000);
    expect(await waits).toMatchObject([
      { value: { ok: false, code: "DEVICE_UNAVAILABLE", message: "No MIDI input devices are connected" } },
      { reason: { name: "AbortError", message: "MIDI permission wait aborted" } },
    ]);
    const waiting = waitForMidiInputs(midi, new AbortController().signal);
    devices.plugIn("Keys");
    expect(await waiting).toEqual({ ok: true });
    // A wait that has succeeded must not leave its timeout behind.
    expect(vi.getTimerCount()).toBe(0);
  });

  test("all devices are heard until one is chosen, and what is held on one ends when it goes or is left", async () => {
    const heard: string[] = [];
    const stop = followMidiInput(createMidiInputAccess(), ({ data }, { name }) => heard.push(`${name} ${data}`));
    await vi.advanceTimersByTimeAsync(0);
    expect(midiStore.getState()).toMatchObject({ midiPermissionStatus: "granted", isMidiEnabled: true });
    expect(midiStore.getState().isMidiReady()).toBe(false);

    devices.plugIn("Midi Through");
    const keys = devices.plugIn("Keys");
    const pads = devices.plugIn("Pads");
    expect(midiStore.getState().isMidiReady()).toBe(true);
    // One status byte serves two notes here. Only 60 is let go in the next line, so 62 stays held
    // until "Keys" is unplugged.
    keys.send(0x91, 60, 100, 62, 100);
    keys.send(0x81, 60, 0);
    pads.send(0x90, 36, 127);
    expect(heard.splice(0)).toEqual(["Keys 145,60,100", "Keys 145,62,100", "Keys 129,60,0", "Pads 144,36,127"]);

    // Choosing "Keys" leaves "Pads" with 36 down, so its note-off is made up: 128 is 0x80 on the
    // same channel, with the release velocity 64. The held 62 isn't touched.
    midiStore.getState().selectInput("Keys");
    expect(heard.splice(0)).toEqual(["Pads 128,36,64"]);
    // A new device changes the list, but neither ends what "Keys" holds nor takes its place as the
    // chosen one.
    devices.plugIn("Organ");
    pads.send(0x90, 36, 127);
    expect(heard.splice(0)).toEqual([]);

    keys.send(0xe1, 0, 127);
    heard.length = 0;
    keys.unplug();
    // 62 ends on its own channel, 0x81 or 129, and the turned wheel goes back to its middle,
    // 225,0,64. Nothing comes for 60, which was let go before.
    expect(heard.splice(0)).toEqual(["Keys 129,62,64", "Keys 225,0,64"]);
    // With "Keys" gone nothing is chosen, so "Pads" is heard again without being selected.
    pads.send(0x90, 36, 127);
    midiStore.getState().selectInput("Organ");
    expect(heard.splice(0)).toEqual(["Pads 144,36,127", "Pads 128,36,64"]);

    midiStore.getState().selectInput("Pads");
    stop();
    pads.send(0x90, 36, 127);
    expect(heard).toEqual([]);
  });

  test("a view that goes away while access is being asked for hears nothing", async () => {
    const onMessage = vi.fn();
    // The stop is called at once, while the request is still pending. Its answer must then neither
    // fill the device lists nor begin to listen.
    followMidiInput(createMidiInputAccess(), onMessage)();
    await vi.advanceTimersByTimeAsync(0);
    devices.plugIn("Keys").send(0x90, 60, 100);
    expect(onMessage).not.toHaveBeenCalled();
    expect(midiStore.getState().availableInputs).toEqual([]);
  });

  test("without MIDI the page says so, and goes on", async () => {
    vi.stubGlobal("navigator", {});
    followMidiInput(createMidiInputAccess(), () => {});
    await vi.advanceTimersByTimeAsync(0);
    expect(midiStore.getState()).toMatchObject({ midiPermissionStatus: "denied", isMidiEnabled: false });
  });
});
