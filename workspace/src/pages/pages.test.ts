/*
 * Checks the instrument and settings pages through their plain functions, without rendering a
 * component. The install service is spied on method by method, while the audio host is replaced
 * for all tests here. Several tests hold a promise or a listener in hand, to look at the state
 * before the awaited thing happens and again after it. The device promise is shared by the module
 * and stays open until the test on stored audio settings resolves it.
 */
import { downloadOrTell, removeOrTell } from "@corvane/editors/instruments";
import {
  getInstrumentManifest,
  type InstrumentCatalogRow,
  type InstrumentInstallRecord,
  instrumentInstallService,
} from "@corvane/playback/library";
import { expect, it, onTestFinished, vi } from "vitest";
import { describeInstrument, instrumentRowState, listInstruments } from "./instruments/instrumentLists.ts";
import { prepareInstalls } from "./instruments/prepareInstalls.ts";
import { installStarterPack, readCatalogAgain } from "./instruments/useInstrumentManager.ts";
import { deriveSampleRateChoices, deviceOptions } from "./settings/audioDeviceChoices.ts";
import { midiInputTexts } from "./settings/midiInputTexts.ts";
import { readAudioIo } from "./settings/useAudioIoSettings.ts";

/**
 * The mocked host returns this very object as the stored preferences, so a test can compare with
 * it.
 */
const stored = {
  outputDeviceId: null,
  inputDeviceId: null,
  recordingOffsetMs: 12,
  bufferFrames: 512,
  sampleRate: null,
};
/**
 * Serves both device lists, so they stay pending together and arrive together.
 */
const devices = Promise.withResolvers<[]>();

// Vitest moves this call above the imports. That works because `stored` and `devices` are read
// only when the mocked functions are called, by which time both are set.
vi.mock("@corvane/playback/host", async (importOriginal) => ({
  ...(await importOriginal<object>()),
  // Without a bridge the preparation returns before the starter pack is seeded, and the first test
  // would see no call.
  hasAudioHostBridge: () => true,
  loadAudioIoPreferences: async () => stored,
  listAudioOutputDevices: () => devices.promise,
  listAudioInputDevices: () => devices.promise,
}));

it("downloads starter instruments again whose files are found to be lost", async () => {
  // Keeps the verification open until the test resolves it.
  const found = Promise.withResolvers<void>();
  vi.spyOn(instrumentInstallService, "hydrate").mockResolvedValue();
  vi.spyOn(instrumentInstallService, "verifyDownloadedInstalls").mockReturnValue(found.promise);
  const seed = vi.spyOn(instrumentInstallService, "seedStarterPackIfNeeded").mockResolvedValue();
  const prepared = prepareInstalls();
  // A timer runs after all waiting promise callbacks, so a preparation that didn't wait for the
  // verification would have seeded by now.
  await new Promise((resolve) => setTimeout(resolve));
  expect(seed).not.toHaveBeenCalled();
  found.resolve();
  await prepared;
  expect(seed).toHaveBeenCalled();
});

it("says when an instrument that was asked for doesn't come, and fetches it once more", async () => {
  vi.spyOn(console, "error").mockReturnValue();
  // Gets a result for one call at a time. A call without one prepared would run the real install.
  const install = vi.spyOn(instrumentInstallService, "install");
  const notify = vi.fn<Parameters<typeof downloadOrTell>[0]>();
  const ask = () => downloadOrTell(notify, { id: "Grand", displayName: "Grand Piano" }, { forceDownload: true });
  // An aborted install isn't a failure to report, so no message is expected.
  install.mockRejectedValueOnce(new DOMException("Install aborted", "AbortError"));
  await ask();
  expect(notify).not.toHaveBeenCalled();
  install.mockRejectedValueOnce(new Error("Failed to prefetch 12/12 samples for Grand"));
  await ask();
  const text = "“Grand Piano” couldn’t be downloaded. Check your connection and try again.";
  expect(notify).toHaveBeenCalledExactlyOnceWith("error", text, expect.anything());
  install.mockResolvedValueOnce();
  // Presses the action that came with the message, which is its third argument.
  notify.mock.lastCall![2]!.run();
  // Three calls by now: the aborted one, the failed one and the repeat. The repeat must carry the
  // same id and still force the download.
  expect(install.mock.calls).toEqual(Array(3).fill(["Grand", { forceDownload: true }]));
  // The text holds both a full disk and a failed fetch; the advice about the disk has to win.
  install.mockRejectedValueOnce(new Error("ENOSPC: Failed to prefetch 12/12 samples for Grand"));
  await ask();
  const fullText = "“Grand Piano” couldn’t be downloaded. Your disk is full. Make room on it, then try again.";
  expect(notify).toHaveBeenLastCalledWith("error", fullText, expect.anything());
});

it("says when the starter pack that was asked for doesn't come", async () => {
  let isDownloading = true;
  // Receives the listener, so that the test can report changes by hand.
  let tell = () => {};
  vi.spyOn(instrumentInstallService, "seedStarterPackIfNeeded").mockResolvedValue();
  vi.spyOn(instrumentInstallService, "isStarterPackDownloading").mockImplementation(() => isDownloading);
  vi.spyOn(instrumentInstallService, "subscribe").mockImplementation((listener) => {
    tell = listener;
    return () => {};
  });
  // Applies to any id, so the whole pack counts as failed.
  const status = vi.spyOn(instrumentInstallService, "getStatus").mockReturnValue("failed");
  const notify = vi.fn<Parameters<typeof installStarterPack>[0]>();
  const asked = installStarterPack(notify);
  await new Promise((resolve) => setTimeout(resolve));
  // A change reported while the download still runs must not end the wait.
  tell();
  expect(notify).not.toHaveBeenCalled();
  isDownloading = false;
  tell();
  await asked;
  const text = "Not all of the starter pack could be downloaded. Check your connection and try again.";
  expect(notify).toHaveBeenCalledExactlyOnceWith("error", text, expect.anything());
  // Nothing is downloading any more, so the second run ends without a reported change. With no
  // failures it adds no message, and the count stays at one.
  status.mockReturnValue("installed");
  await installStarterPack(notify);
  expect(notify).toHaveBeenCalledOnce();
});

it("says when the catalog couldn't be refreshed", async () => {
  vi.spyOn(console, "error").mockReturnValue();
  vi.stubGlobal("fetch", async () => new Response(null, { status: 503 }));
  // Puts the real `fetch` back even if the test fails.
  onTestFinished(() => void vi.unstubAllGlobals());
  // Reads only the manifest, which meets the 503 above. The reading doesn't throw, which is why
  // the list is still shown below and the message comes from the recorded failure.
  vi.spyOn(instrumentInstallService, "refreshCatalogSnapshot").mockImplementation(
    async () => void (await getInstrumentManifest()),
  );
  const notify = vi.fn<Parameters<typeof readCatalogAgain>[0]>();
  const show = vi.fn<Parameters<typeof readCatalogAgain>[1]>();
  await readCatalogAgain(notify, show);
  const text = "The catalog couldn’t be refreshed. Check your connection and try again.";
  expect(notify).toHaveBeenCalledExactlyOnceWith("error", text, expect.anything());
  expect(show).toHaveBeenCalledOnce();
});

it("says when an instrument couldn't be removed", async () => {
  vi.spyOn(console, "error").mockReturnValue();
  vi.spyOn(instrumentInstallService, "uninstall").mockRejectedValueOnce(new Error("The file is in use"));
  const notify = vi.fn<Parameters<typeof removeOrTell>[0]>();
  await removeOrTell(notify, "Grand");
  // Expects exactly two arguments, so no action to try again is offered here, unlike with
  // downloads.
  expect(notify).toHaveBeenCalledExactlyOnceWith("error", "“Grand” couldn’t be removed. Try again.");
});

/**
 * The name equals the id, so a search finds a row by either. The cast allows install records with
 * just the fields a test needs.
 */
const instrument = (id: string, category?: string, install?: Partial<InstrumentInstallRecord>) =>
  ({ id, displayName: id, category, sampleCount: 12, deviceKind: "sampler", install }) as InstrumentCatalogRow;

it("leads the search to a category that has what was searched for", () => {
  const catalog = [instrument("Grand", "piano"), instrument("Upright Bass", "bass"), instrument("Odd")];
  // Returns the counts per category, the selected category and the listed ids, each as one text.
  const show = (text: string, chosen: Parameters<typeof listInstruments>[2] = "piano") => {
    const { categories, selected, rows } = listInstruments(catalog, text, chosen);
    return [categories.map(({ matchCount }) => matchCount).join(), selected, rows.map(({ id }) => id).join()];
  };
  expect(show("")).toEqual(["1,1,1", "piano", "Grand"]);
  // The catalog has no organ, so the first category with rows is shown.
  expect(show("", "organ")).toEqual(["1,1,1", "piano", "Grand"]);
  // Blanks around the text and capitals make no difference.
  expect(show(" UPRIGHT ")).toEqual(["0,1,0", "bass", "Upright Bass"]);
  // With no hits at all the choice stays. "Odd" has no category and is filed under "misc", which
  // is why that one can be selected.
  expect(show("nothing", "misc")).toEqual(["0,0,0", "misc", ""]);
});

it("offers what can be done with an instrument", () => {
  // The row is always "x", so an empty `installingId` marks nothing and "x" marks it.
  const state = (install: Partial<InstrumentInstallRecord> | undefined, usesBundled = false, installingId = "") => {
    const row = instrument("x", "piano", install);
    const { status, canDownload, canRemove } = instrumentRowState(row, { installingId, removingId: null }, usesBundled);
    return [status, canDownload, canRemove];
  };
  expect(state(undefined)).toEqual(["missing", true, false]);
  expect(state({ status: "failed", source: "downloaded" })).toEqual(["broken", true, true]);
  // The same failed record as before, but now being fetched: the mark outranks the failure and
  // removal is withdrawn.
  expect(state({ status: "failed", source: "downloaded" }, false, "x")).toEqual(["installing", true, false]);
  expect(state({ status: "installed", source: "bundled" }, true)).toEqual(["installed", false, false]);
  expect(state({ status: "installed", source: "bundled" })).toEqual(["installed", false, true]);
  // 1,572,864 divided by 1,048,576 is 1.5.
  const sized = instrument("x", "piano", { source: "bundled", bytesStored: 1_572_864 });
  expect(describeInstrument(sized, true)).toBe("12 samples · bundled · 1.5 MB");
});

it("shows a device and a rate that aren't there any more, and says so", () => {
  const device = {
    id: "usb",
    name: "Box",
    isDefault: true,
    supportedSampleRates: [44100, 48000],
    currentSampleRate: 44100,
  };
  const choices = (outputDeviceId: string | null, sampleRate: number | null, loaded = true) =>
    deriveSampleRateChoices({ outputDevices: [device], outputDeviceId, sampleRate, loaded });
  // No device is chosen, so the default one counts: its current 44100 appears in the label, and
  // 96000 isn't among its rates.
  expect(choices(null, 96000)).toEqual({
    supportedSampleRates: [44100, 48000],
    matchDeviceLabel: "Match device (44.1 kHz)",
    sampleRateUnsupported: true,
  });
  expect(choices("gone", null)).toMatchObject({ supportedSampleRates: [], matchDeviceLabel: "Match device" });
  // Before the devices are loaded nothing can be said about a rate, so it isn't called
  // unsupported.
  expect(choices(null, 96000, false).sampleRateUnsupported).toBe(false);
  // A stored device that is gone is still listed, under its id for want of a name.
  expect(deviceOptions([device], "gone").map(({ label }) => label)).toEqual([
    "System Default",
    "gone",
    "Box (Default)",
  ]);
});

it("shows the stored audio settings while the devices are still looked for", async () => {
  const show = vi.fn();
  const read = readAudioIo(show);
  // The device lists are still pending here, so this call can't have waited for them. They are
  // resolved afterwards to let the read finish.
  await vi.waitFor(() => expect(show).toHaveBeenCalledExactlyOnceWith(stored));
  devices.resolve([]);
  await read;
});

it("tells to allow MIDI only where it is blocked", () => {
  expect(midiInputTexts(true, true)).toMatchObject({ nothing: "MIDI Blocked" });
  // The second flag alone differs from the call above, so it decides between "blocked" and "none".
  const { description, nothing } = midiInputTexts(true, false);
  expect(nothing).toBe("No MIDI");
  expect(description).not.toContain("Allow");
});
