/*
 * Checks how the library merges the list it fetches with what is installed and loaded, how decoded
 * samples are shared, and how key names are read. The tests of the library use a fetch whose
 * answers serve sets, and an install service of which two methods are replaced. Each test starts
 * with a new library, but the manifest cache belongs to the module and outlives it, so it has to
 * be cleared whenever the answers change.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { instrumentInstallService } from "./installs/instrumentInstallService.ts";
import { InstrumentLibrary } from "./instrumentLibrary.ts";
import { remoteInstrumentBaseUrl } from "./manifest/instrumentAddresses.ts";
import { clearManifestCache } from "./manifest/instrumentManifest.ts";
import { noteNameToMidi } from "./noteNames.ts";
import { onSampleLoadActivity } from "./samples/sampleLoadActivity.ts";
import { acquireSharedSampleBuffer } from "./samples/sharedSampleBuffers.ts";

const LIBRARY = remoteInstrumentBaseUrl();

const asked = vi.fn<typeof fetch>();
let library: InstrumentLibrary;

function serve(...ids: string[]) {
  clearManifestCache();
  const samples = [{ path: "C4.wav", noteName: "C4", midiNote: 60 }];
  const instruments = ids.map((id) => ({ id, category: "keys", samples: id === "Empty" ? [] : samples }));
  // Each request gets a new response, because a body can be read only once. The preset has no
  // samples, which a later test relies on.
  asked.mockImplementation(async () => Response.json({ version: 4, instruments, presets: [{ id: "Piano:default" }] }));
}

beforeEach(() => {
  library = new InstrumentLibrary();
  vi.stubGlobal("fetch", asked);
  for (const level of ["warn", "info", "debug", "error"] as const)
    vi.spyOn(console, level).mockImplementation(() => {});
  const record = { displayName: "Installed", category: "percussion", source: "downloaded" };
  // Everything counts as installed except the one name that the tests use for a refusal.
  vi.spyOn(instrumentInstallService, "isInstalled").mockImplementation((id) => id !== "Missing");
  vi.spyOn(instrumentInstallService, "getInstallRecord").mockReturnValue(record as never);
});
afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
  asked.mockReset();
});

it("follows the library's list, and keeps what is loaded", async () => {
  serve("Piano", "Bells");
  const changed = vi.fn();
  library.subscribe(changed);
  // Two calls at the same time share one load, so the listener hears of a single beginning and a
  // single end.
  await Promise.all([library.loadInstrument("Piano"), library.loadInstrument("Piano")]);
  expect(library.getInstrument("Piano")).toMatchObject({ displayName: "Installed", loaded: true, loading: false });
  // It began to load, and it had loaded.
  expect(changed).toHaveBeenCalledTimes(2);
  await library.ensureManifestInstruments();
  library.setRuntimeLoading("Bells", true);
  // The name now comes from the list and no longer from the install record, and the loaded state
  // has survived the change.
  expect(library.getInstrument("Piano")).toMatchObject({ displayName: "Piano", category: "piano", loaded: true });
  expect(library.getSamplerUrls("Piano")).toEqual({ C4: `${LIBRARY}C4.wav` });

  serve("Piano");
  await library.ensureManifestInstruments();
  expect(library.getAllInstruments().map(({ id }) => id)).toEqual(["Piano"]);
  // Bells has left the list, and its loading state must go with it.
  expect(library.isInstrumentRuntimeLoading("Bells")).toBe(false);

  clearManifestCache();
  // A list that can't be fetched is reported, but takes nothing away that was there before.
  asked.mockResolvedValue(new Response("", { status: 502 }));
  await library.ensureManifestInstruments();
  expect(library.getManifestError()).toBe(`Unable to load instrument manifest at ${LIBRARY}manifest.json (HTTP 502).`);
  expect(library.isInstrumentLoaded("Piano")).toBe(true);
});

it("loads only what is installed and has samples; the built-in kits have theirs", async () => {
  serve("Empty");
  await expect(library.loadInstrument("Missing")).rejects.toThrow("Instrument not installed: Missing");
  await expect(library.loadInstrument("Empty")).rejects.toThrow("Invalid sample set for Empty: No samples found");
  // A load that failed must not leave the instrument marked as loading.
  expect(library.isInstrumentLoading("Empty")).toBe(false);
  await expect(library.loadPreset("Nothing")).rejects.toThrow("Preset not found: Nothing");
  await expect(library.loadPreset("Piano:default")).rejects.toThrow(
    "Invalid preset sample set for Piano:default: No samples found",
  );
  // The served list doesn't have this kit, so its samples come from the built-in ones. Key 38 is
  // its snare.
  await library.loadInstrument("AcousticDrumKit");
  expect(library.getSampleForMidi("AcousticDrumKit", 38)?.url).toBe(
    `${LIBRARY}og-multisampled/AcousticDrumKit/Snare-1.wav`,
  );
});

it("decodes a sample once for all who hold it, and says while anything is loading", async () => {
  const activity: boolean[] = [];
  const stop = onSampleLoadActivity((isActive) => activity.push(isActive));
  const load = vi.fn(async () => ({}) as AudioBuffer);
  const acquire = () => acquireSharedSampleBuffer("Piano", "C4.wav", load);
  const [one, other] = [acquire(), acquire()];
  expect(await one.buffer).toBe(await other.buffer);
  one.release();
  // The second release of the same hold must not count. Otherwise it would end the other's hold,
  // and the next line would decode the sample again.
  one.release();
  acquire().release();
  expect(load).toHaveBeenCalledTimes(1);
  other.release();
  // The last hold has gone, so the next request loads anew and fails. The failure isn't kept
  // either: the request after it makes the third load.
  load.mockRejectedValueOnce(new Error("damaged"));
  await expect(acquire().buffer).rejects.toThrow("damaged");
  await acquire().buffer;
  expect(load).toHaveBeenCalledTimes(3);
  // One pair for each of the three loads. Sharing a buffer that is already there causes no
  // activity.
  expect(activity).toEqual([true, false, true, false, true, false]);
  stop();
});

it("reads the names of keys", () => {
  const names = ["C4", "A-1", "G9", "Cb4", "G#9", "c4", "C4 "];
  // C4 is (4 + 1) × 12 = 60, and A-1 is 0 + 9. G9 reaches 127, the highest key, so G#9 would be
  // 128 and is refused, as are flats, small letters and trailing spaces.
  expect(names.map(noteNameToMidi)).toEqual([60, 9, 127, undefined, undefined, undefined, undefined]);
});
