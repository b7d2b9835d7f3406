/*
 * Checks the manifest code from fetching and caching to reading samples and presets out of it. A
 * mocked `fetch` stands for the library and fake timers for the clock, so minutes of caching and
 * waiting pass at once. The manifest cache lives in module variables, which is why it is cleared
 * before each test.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { relativeSamplePath, remoteInstrumentBaseUrl } from "./instrumentAddresses.ts";
import { clearManifestCache, getInstrumentManifest, getLastManifestFailure } from "./instrumentManifest.ts";
import { readManifest } from "./manifestFile.ts";
import { getInstrumentSampleEntries, getManifestPresetDefinition, getPresetSampleEntries } from "./sampleEntries.ts";
import { toSampleEntry } from "./sampleEntry.ts";
import { validateSampleSet } from "./validateSampleSet.ts";

/**
 * Taken from the code under test, so expected addresses hold whatever base the build settings
 * give.
 */
const LIBRARY = remoteInstrumentBaseUrl();

const asked = vi.fn<typeof fetch>();
/**
 * Builds a new response per call, because a response body can be read only once.
 */
const serve = (manifest: object) => asked.mockImplementation(async () => Response.json(manifest));

beforeEach(() => {
  clearManifestCache();
  vi.useFakeTimers();
  vi.stubGlobal("fetch", asked);
  for (const level of ["warn", "debug"] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
  // `asked` is shared by the tests, so its call count and answers still queued must not reach the
  // next one.
  asked.mockReset();
});

it("asks for the list once in five minutes, and at once again after a failure", async () => {
  asked.mockResolvedValueOnce(new Response("", { status: 503 }));
  expect(await getInstrumentManifest()).toBeUndefined();
  expect(getLastManifestFailure()).toMatchObject({ reason: "http_error", status: 503, baseUrl: LIBRARY });
  // The status is fine but the text isn't JSON; the parse error lands in the same `catch` as a
  // lost connection and is reported as "network_error".
  asked.mockResolvedValueOnce(new Response("not a list"));
  expect(await getInstrumentManifest()).toBeUndefined();
  expect(getLastManifestFailure()?.reason).toBe("network_error");

  serve({ instruments: [] });
  // Both calls start before an answer is there and share one request: with the two failures
  // before, that makes three.
  const [one, other] = await Promise.all([getInstrumentManifest(), getInstrumentManifest()]);
  vi.advanceTimersByTime(299_000);
  expect([other, await getInstrumentManifest()]).toEqual([one, one]);
  expect([asked.mock.calls.length, getLastManifestFailure()]).toEqual([3, null]);
  // 299 seconds were still within the 300 the list stays fresh; these two more make 301.
  vi.advanceTimersByTime(2000);
  // What was known still serves while the library is away.
  asked.mockRejectedValueOnce(new TypeError("offline"));
  // The fourth request fails and the known list is returned, the very same object. It is
  // remembered with no fresh time at all, so the next call asks a fifth time and gets a new
  // object.
  expect(await getInstrumentManifest()).toBe(one);
  expect(await getInstrumentManifest()).not.toBe(one);
  expect(asked).toHaveBeenCalledTimes(5);
});

it("gives up a library that accepts the request and never answers it, and asks it anew", async () => {
  // Settles only through the abort signal, as a real `fetch` does when it is cancelled.
  asked.mockImplementation(
    (_, { signal } = {}) => new Promise((_, reject) => signal?.addEventListener("abort", () => reject(signal.reason))),
  );
  const list = getInstrumentManifest();
  await vi.advanceTimersByTimeAsync(30_000);
  // A list still pending would lose this race to "waiting", so undefined proves that the call
  // ended at 30 seconds. The 4 seconds of patience don't end it, as there is no earlier list to
  // fall back on.
  expect(await Promise.race([list, Promise.resolve("waiting")])).toBeUndefined();
  expect(getLastManifestFailure()?.reason).toBe("network_error");
  serve({ instruments: [] });
  expect(await getInstrumentManifest()).toMatchObject({ instruments: [] });
});

it("waits for a library that doesn't answer only when nothing is known of it", async () => {
  const answers: ((response: Response) => void)[] = [];
  asked.mockImplementation(() => new Promise((resolve) => answers.push(resolve)));
  const first = getInstrumentManifest();
  await vi.advanceTimersByTimeAsync(20_000);
  answers[0](Response.json({ instruments: [] }));
  const known = await first;
  // The list arrived at 20 seconds and is fresh for 300, so it has just expired here.
  await vi.advanceTimersByTimeAsync(300_000);
  const second = getInstrumentManifest();
  await vi.advanceTimersByTimeAsync(4000);
  // After 4 seconds without an answer the known list serves and counts as fresh for 30 more. The
  // third call therefore sends nothing, and two requests remain.
  expect([await second, await getInstrumentManifest(), answers.length]).toEqual([known, known, 2]);
  // The late answer isn't lost: it replaces the known list when it comes, and the next call gets
  // version 4 without a new request.
  answers[1](Response.json({ instruments: [], version: 4 }));
  await vi.advanceTimersByTimeAsync(0);
  expect((await getInstrumentManifest())?.version).toBe(4);
});

it("gives the instruments of the first libraries a preset each", () => {
  const piano = { id: "Piano", category: "piano", samples: [] };
  // The entry without an id and the null are dropped, not refused together with the whole file.
  const upgraded = readManifest({ instruments: [piano, { displayName: "no id" }, null] });
  expect(upgraded).toMatchObject({
    version: 2,
    instruments: [{ id: "Piano", displayName: "Piano" }],
    presets: [{ id: "Piano:default", category: "piano", zones: [{ instrumentId: "Piano", keyLow: 0, keyHigh: 127 }] }],
  });
  // Presets in the file win even below version 2: nothing is made up and the version stays 1.
  const presets = [{ id: "Piano:soft" }];
  expect(readManifest({ version: 1, instruments: [piano], presets })).toMatchObject({ version: 1, presets });
  expect([readManifest({ presets }), readManifest(null), readManifest([])]).toEqual([undefined, undefined, undefined]);
});

// The same number can mean different values by version: a cutoff of 8 stays 8 in version 3 but
// becomes 8000 in version 2, and an attenuation of 5 becomes 50 in version 3. Pan 250 becomes 0.5,
// while 900 stops at 1. A value given as a string is dropped, and a sample left with no usable
// generator has none at all. The precision of -1 allows a difference of less than 5.
it.each([
  [4, { initialAttenuation: 65636, pan: 250 }, { initialAttenuation: 100, pan: 0.5 }],
  [4, { initialAttenuation: 40000, pan: -0.3, fineTune: "3" }, { initialAttenuation: 0, pan: -0.3 }],
  [4, { initialAttenuation: -5, pan: 900, volEnvSustain: 30 }, { initialAttenuation: -5, pan: 1, volEnvSustain: 30 }],
  [3, { initialAttenuation: 5, volEnvSustain: 3 }, { initialAttenuation: 50, volEnvSustain: 30 }],
  [3, { filterCutoffHz: 8 }, { filterCutoffHz: 8 }],
  [2, { filterCutoffHz: 8 }, { filterCutoffHz: 8000 }],
  [2, { filterCutoffHz: 13600 }, { filterCutoffHz: expect.closeTo(21097, -1) }],
  [2, { filterCutoffHz: 0 }, undefined],
])("reads a sample's generators in the units of version %i", (version, sample, generators) => {
  const manifest = readManifest({ version, generatorUnits: { filterCutoffHz: "hz" }, instruments: [] })!;
  expect(toSampleEntry(LIBRARY, sample, manifest).generators).toEqual(generators);
});

it("finds a preset's samples, or those of all presets of an instrument", async () => {
  const sample = (presetId: string, path: string) => ({ presetId, path, midiNote: 60 });
  // The presets are interleaved on purpose: asking for "Piano" gives the samples grouped by
  // preset, in the order in which the presets first appear.
  const samples = [sample("Piano:b", "1.wav"), sample("Piano:a", "2.wav"), sample("Piano:b", "3.wav")];
  // A `keyLow` that isn't a number is left out of the entry, and the left channel's file serves as
  // the main address.
  const split = { leftPath: "l.wav", rightPath: "r.wav", channelLayout: "stereoSplit", midiNote: 48, keyLow: "no" };
  const presets = [{ id: "Tr808:default", zones: [] }];
  serve({
    version: 4,
    instruments: [
      { id: "Piano", samples },
      { id: "Split", samples: [split] },
    ],
    presets,
  });

  const filesOf = async (id: string) => (await getPresetSampleEntries(id)).map(({ url }) => url.slice(LIBRARY.length));
  expect(await filesOf("Piano:b")).toEqual(["1.wav", "3.wav"]);
  expect(await filesOf("Piano")).toEqual(["1.wav", "3.wav", "2.wav"]);
  // Part of an instrument's id matches nothing.
  expect(await filesOf("Pian")).toEqual([]);
  expect(await getInstrumentSampleEntries("Split")).toEqual([
    {
      url: `${LIBRARY}l.wav`,
      midiNote: 48,
      channelLayout: "stereoSplit",
      leftUrl: `${LIBRARY}l.wav`,
      rightUrl: `${LIBRARY}r.wav`,
    },
  ]);
  // The preset states neither category nor device kind; "drums" follows from the "Tr808" before
  // the colon.
  expect((await getManifestPresetDefinition("Tr808:default"))?.deviceKind).toBe("drums");
});

it("knows where in the library an address leads", () => {
  // A foreign host counts by its path alone and escapes such as "%20" are kept. An empty address
  // and the bare base have no path to give.
  const urls = [
    `${LIBRARY}Piano/C4.wav`,
    "https://else.test/instruments/Piano/C4.wav",
    "/instruments/a%20b.wav",
    "",
    LIBRARY,
  ];
  expect(urls.map(relativeSamplePath)).toEqual(["Piano/C4.wav", "Piano/C4.wav", "a%20b.wav", undefined, undefined]);
});

it("warns of instruments with few samples, and refuses only those without any", () => {
  const warningsOf = (...notes: number[]) => validateSampleSet(notes.map((midiNote) => ({ midiNote }))).warnings;
  // The notes come unsorted; in order they are 48, 60 and 72, two gaps of 12.
  expect(warningsOf(72, 48, 60)).toEqual(["Large gaps between samples: average 12.0 semitones"]);
  expect(warningsOf(60)).toEqual(["Limited range: only 0 semitones covered", "Very few samples: only 1 found"]);
  expect(validateSampleSet([])).toMatchObject({ isValid: false, warnings: ["No samples found"] });
});
