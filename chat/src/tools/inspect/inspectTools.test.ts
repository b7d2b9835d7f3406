/*
 * Runs the inspect tools against one project that is opened in a studio page and reached through a
 * port bound to it. The project is opened once and shared, so an edit made by one test is there
 * for those after it; the last test turns on a solo and applies a tempo change, and anything added
 * below it would meet both. Spies and stubbed globals last for a single test. Each call gets its
 * context from `contextOf`, which can swap single methods of the port.
 */
import { resolveInstrumentPreset } from "@corvane/editors/instruments";
import { openProject, openStudioPage } from "@corvane/page/project/core/testing";
import { parameterInteractionSlice } from "@corvane/page/project/read";
import { composeStoreSlices } from "@corvane/page/store";
import { transportSlice } from "@corvane/playback/host";
import { instrumentInstallService } from "@corvane/playback/library";
import type { AutomationLaneRecord } from "@corvane/project-ops";
import { testLane } from "@corvane/project-ops/testing/lane.ts";
import { testClip, testSnapshot, testTrack, uuid } from "@corvane/project-ops/testing/project.ts";
import { DEFAULT_SYNTH_PATCH, getEffectPresetParams, SYNTH_FACTORY_PRESET_CATALOG } from "@corvane/sound-catalog";
import { afterAll, afterEach, beforeAll, expect, it, vi } from "vitest";
import { defaultProjectToolPort } from "../ports/localProjectToolPort.ts";
import { bindProjectToolPort } from "../ports/projectBoundToolPort.ts";
import type { ProjectToolPort } from "../ports/projectToolPort.ts";
import { runInspectAssets } from "./inspectAssets.ts";
import { runInspectAutomation } from "./inspectAutomation.ts";
import type { InspectToolContext } from "./inspectCall.ts";
import { runInspectDevice } from "./inspectDevice.ts";
import { runInspectEffectChain } from "./inspectEffectChain.ts";
import { runInspectExportReadiness } from "./inspectExportReadiness.ts";
import { runInspectProject } from "./inspectProject.ts";
import { runInspectTransport } from "./inspectTransport.ts";

/**
 * The numbers tie these ids to the tracks below: `testTrack(1)` is found under `uuid("a", 1)`.
 */
const SYNTH = uuid("a", 1);
const DRUMS = uuid("a", 2);
const AUDIO = uuid("a", 3);
const SAMPLER = uuid("a", 4);
const USER_PRESET = uuid("d", 1);
/**
 * The two values become two points, which the automation test reads back as a range from beat 0 to
 * 1.
 */
const volume = (id: string, trackId: string) => testLane(id, { kind: "track", trackId, param: "volume" }, 0, -6);
/**
 * Stored in the reverse of the expected order, with the master's lane first, so a tool that passed
 * the lanes on as they are stored would fail.
 */
const lanes: readonly AutomationLaneRecord[] = [
  testLane(uuid("e", 3), { kind: "master", param: "gain" }, 0),
  testLane(uuid("e", 2), { kind: "track", trackId: SYNTH, param: "pan" }),
  volume(uuid("e", 1), SYNTH),
];
const asset = { assetId: uuid("e", 9), contentHash: "a".repeat(64), byteLength: 10 };
/**
 * Each track stands for a case. The first has a user preset and three effects: a delay that is off
 * and sent to, a kind that is disabled, and an eq without settings. Then come drums, audio without
 * an instrument, and a sampler with the user's own sample. The fifth, “Keys”, has a clip and an
 * instrument that isn't downloaded, which is what holds up the export of sound.
 */
const content = testSnapshot({
  tracks: [
    testTrack(1, {
      presetId: USER_PRESET,
      instrumentId: USER_PRESET,
      deviceKind: "synth",
      automationMode: "touch",
      instrumentSource: { synthPatch: DEFAULT_SYNTH_PATCH },
      effects: {
        insertOrder: ["delay", "spectrum", "eq"],
        delay: { ...getEffectPresetParams("delay", "Ping Pong"), enabled: false, route: "send" },
      },
    }),
    testTrack(2, { instrumentId: "Tr808", deviceKind: "drums" }),
    testTrack(3, { trackKind: "audio" }),
    testTrack(4, {
      deviceKind: "sampler",
      presetId: "Piano:default",
      instrumentId: null,
      instrumentSource: { samplerSample: { asset, label: "My voice", rootMidiNote: 62 } },
    }),
    testTrack(5, { name: "Keys", presetId: "GrandPiano:default" }),
  ],
  clips: [1, 5].map((track) => testClip(track, { trackId: uuid("a", track), ravoscript: "N: C4 @1:1 → 1" })),
  automationLanes: lanes,
});

let page: Awaited<ReturnType<typeof openStudioPage>>;
/**
 * Binding needs only the project's id, so it can be done here, before `beforeAll` opens the
 * project.
 */
const port = bindProjectToolPort(defaultProjectToolPort, content.projectId);
const unbindTransport = composeStoreSlices(transportSlice, parameterInteractionSlice).bind();

/**
 * Both the source of the opened project and the expected answer of the first test, so the two
 * can't drift apart.
 */
const words = { description: "Late light on the water", tags: ["bridge missing"] };

beforeAll(async () => {
  page = await openStudioPage();
  await openProject({ ...content, project: { ...content.project, ...words } });
});
// Without this the stubbed `fetch` and the spies on the console and the install service would
// reach into the next test.
afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});
afterAll(async () => {
  await page.close();
  unbindTransport();
});

/**
 * The spread makes a new port for each context, so a replaced method doesn't touch the shared one.
 * The cast lets these three fields stand for a whole context.
 */
const contextOf = (fields: Partial<ProjectToolPort> = {}, clientContext?: object): InspectToolContext =>
  ({ port: { ...port, ...fields }, isCurrent: () => true, clientContext }) as InspectToolContext;

it("reads the words that are kept with the song", () => {
  expect(runInspectProject({}, contextOf()).data).toMatchObject(words);
});

it("tells the effects in their order, with the preset that they match", () => {
  const options = { includeParams: true, includeParamSpecs: true };
  // The spaces around the id check that the lookup trims it.
  const { data, warnings } = runInspectEffectChain({ trackId: ` ${SYNTH} `, ...options }, contextOf());
  const { effects } = data as { effects: { key: string; paramSpecs: { targetId: string }[] }[] };
  // The delay matches “Ping Pong” although it is off and sent to, because `enabled` and `route`
  // are no part of a preset. The eq has nothing stored, so its defaults are compared, and they
  // match “Flat”.
  expect(effects).toMatchObject([
    { key: "delay", order: 0, enabled: false, bypassed: true, route: "send", matchedPresetId: "Ping Pong" },
    { key: "spectrum", order: 1, paramSpecs: [] },
    { key: "eq", order: 2, matchedPresetId: "Flat" },
  ]);
  // The delay is sent to, so its send level is offered and its wet level isn't.
  const levels = effects.flatMap(({ paramSpecs }) => paramSpecs.map(({ targetId }) => targetId));
  expect(levels).toContain("effect.delay.sendLevel");
  expect(levels).not.toContain("effect.delay.wet");
  // This is the sorted order, not the order of pushing: the warning about disabled kinds is pushed
  // first and comes out last.
  expect(warnings?.map(({ message }) => message)).toEqual([
    "ParamSpec expansion omitted unavailable specs for: spectrum.",
    expect.stringMatching(/effect chain uses the flat TrackEffects/),
    expect.stringMatching(/effect kinds without ParamSpecs: spectrum\.$/),
    expect.stringMatching(/has disabled effect kind\(s\) spectrum\. The dedicated Spectrum/),
  ]);

  // The drum track has no effects object, so asking for parameters succeeds with an empty chain
  // and an omission.
  const bare = runInspectEffectChain({ trackId: DRUMS, includeParams: true }, contextOf());
  expect(bare.data).toMatchObject({ effects: [], omissions: [{ field: "effects.params" }] });
  // A blank id counts as no id, so its message differs from that for a track that doesn't exist.
  for (const [trackId, message] of [
    ["gone", "Track not found: gone"],
    [" ", "trackId is required."],
  ] as const) {
    expect(runInspectEffectChain({ trackId }, contextOf()).error).toMatchObject({ message });
  }
});

it("tells the lanes track by track and the master's last, and what else can be automated", () => {
  const { data } = runInspectAutomation({ includeTargets: true, includePoints: true }, contextOf());
  // An empty object matches any object, but the arrays must have the full length: three lanes, two
  // points on the first, and one mode for each of the five tracks. Only the first track sets a
  // mode; the second shows that "read" is told where none is set.
  expect(data).toMatchObject({
    lanes: [
      { laneId: uuid("e", 1), beatRange: { startBeat: 0, endBeat: 1 }, unit: "dB", mode: "touch", points: [{}, {}] },
      { laneId: uuid("e", 2), targetId: "track.pan", pointCount: 0 },
      { laneId: uuid("e", 3), trackId: null, targetId: "master.gain" },
    ],
    trackModes: [{ mode: "touch" }, { mode: "read" }, {}, {}, {}],
  });
  const { targets } = data as { targets: { targetId: string; trackId: string | null }[] };
  // Targets without a track belong to the master, so `offeredTo(null)` lists those.
  const offeredTo = (track: string | null) =>
    targets.filter(({ trackId }) => trackId === track).map(({ targetId }) => targetId);
  expect(offeredTo(null)).toEqual(["master.gain"]);
  // Without an instrument, an audio track leaves only its own pan and volume to automate.
  expect(offeredTo(AUDIO)).toEqual(["track.pan", "track.volume"]);
  expect(offeredTo(SYNTH)).toContain("instrument.synth.filter.cutoffHz");

  // The lane exists but is the master's, so asking for it on the synth track finds nothing.
  expect(runInspectAutomation({ trackId: SYNTH, laneId: uuid("e", 3) }, contextOf())).toMatchObject({
    data: { lanes: [], mode: "touch" },
    warnings: [{ message: `Automation lane not found: ${uuid("e", 3)}` }],
  });
  // An unknown track is only a warning here and the call succeeds, unlike the effect chain, which
  // answers with an error.
  expect(runInspectAutomation({ trackId: "gone" }, contextOf())).toMatchObject({
    status: "success",
    data: { lanes: [], trackModes: [] },
    warnings: [{ message: "Track not found: gone" }],
  });
});

it("tells a synthesizer's preset by its name, and whether it still sounds like it", async () => {
  const get = vi.fn<() => Promise<object>>();
  // The preset holds the same patch as the track, so the device counts as not modified.
  get.mockResolvedValue({ ok: true, value: { name: "My Bass", payload: { patch: DEFAULT_SYNTH_PATCH } } });
  // Assigning onto the existing object adds `userPresets` and keeps its other members; the object
  // itself has to be there already.
  Object.assign(globalThis.corvaneDesktop!, { userPresets: { get } });
  const input = { trackId: SYNTH, includePatch: true, includeParamSpecs: true, includeAutomationTargets: true };
  const { data } = await runInspectDevice(input, contextOf());
  expect(data).toMatchObject({
    assigned: { deviceKind: "synth", presetName: "My Bass", origin: "user", modified: false },
    patch: { oscA: {} },
    modMatrix: expect.stringMatching(/^modMatrix sources: lfo1/),
  });
  const { automationTargets } = data as { automationTargets: { targetId: string }[] };
  expect(automationTargets.every(({ targetId }) => targetId.startsWith("instrument.synth."))).toBe(true);

  // From here on the preset can't be read. The name falls back to the id, and with no patch to
  // compare the track counts as modified.
  get.mockResolvedValue({ ok: false, code: "CORRUPT", message: "The preset can't be read." });
  expect((await runInspectDevice(input, contextOf())).data).toMatchObject({
    assigned: { presetName: USER_PRESET, modified: true },
  });
});

it("tells what the other kinds of track have, and what they lack", async () => {
  const everything = { includePatch: true, includeParamSpecs: true, includeAutomationTargets: true };
  const drums = await runInspectDevice({ trackId: DRUMS, ...everything }, contextOf());
  // The track has no preset of its own, so the instrument's id serves as the name. Drums offer
  // nothing to automate, which is told by an empty list together with an omission.
  expect(drums.data).toMatchObject({
    assigned: { instrumentId: "Tr808", presetName: "Tr808" },
    noteMap: expect.arrayContaining([{ label: expect.any(String), midiNotes: [36] }]),
    patch: { levelDb: 0, tone: 0.5 },
    automationTargets: [],
    omissions: [{ field: "automationTargets" }],
  });
  // Asking an audio track for everything is no error: the assignment is left out and the gaps come
  // as warnings.
  const audio = await runInspectDevice({ trackId: AUDIO, ...everything }, contextOf());
  expect(audio.data).not.toHaveProperty("assigned");
  expect(audio.warnings).toHaveLength(4);
  const sampler = await runInspectDevice({ trackId: SAMPLER }, contextOf());
  const userSample = { label: "My voice", rootMidiNote: 62 };
  // Spreading the answer into the expectation lets its other fields match themselves, while
  // `assigned` is compared in full. The track's `presetId` or the sample's asset turning up there
  // would fail the test.
  expect(sampler.data).toEqual({ ...sampler.data, assigned: { deviceKind: "sampler", userSample } });
  expect(sampler.warnings).toBeUndefined();
});

it("lists the instruments by names that can be assigned", async () => {
  // Two presets share the name “Grand Piano”, so only one can be listed by it and the other goes
  // by its id, "Piano:bright". “Wide Pad” is also the name of a built-in synth, so there the
  // labels have to tell the two apart.
  const presets = [
    { id: "Piano:default", displayName: "Grand Piano" },
    { id: "Piano:bright", displayName: "Grand Piano" },
    { id: "Flute:default", displayName: "Flute" },
    { id: "WidePad:default", displayName: "Wide Pad" },
  ].map((preset) => ({ ...preset, category: "piano", bank: 0, program: 0, zones: [] }));
  // Stands in for the catalogue that would be fetched, so the list depends only on the presets
  // above.
  vi.stubGlobal("fetch", async () => Response.json({ version: 4, instruments: [], presets }));
  vi.spyOn(console, "debug").mockImplementation(() => {});
  const listed = async (clientContext: object) => {
    const input = { trackId: DRUMS, includeInstrumentCatalog: true };
    const { data } = await runInspectDevice(input, contextOf({}, clientContext));
    return (data as { instrumentCatalog: { name: string; label?: string }[] }).instrumentCatalog;
  };
  const catalog = await listed({ agentCanDownloadInstruments: true });
  expect(catalog.filter(({ label }) => label?.startsWith("Wide Pad"))).toEqual([
    { name: expect.stringContaining("synth"), label: "Wide Pad" },
    { name: "WidePad:default", label: "Wide Pad, sampled" },
  ]);
  const all = catalog.map(({ name }) => name);
  expect(all).toEqual(expect.arrayContaining(["Sine Wave", "Grand Piano", "Piano:bright", "Flute"]));
  // Each listed name is resolved as an assignment would be. None may end in the fallback, and as
  // many presets as names must come out, so no two names lead to the same one.
  const found = await Promise.all(all.map((name) => resolveInstrumentPreset(name)));
  expect(found.filter(({ matchedBy }) => matchedBy === "fallback")).toEqual([]);
  expect(new Set(found.map(({ presetId }) => presetId)).size).toBe(all.length);
  const builtIn = SYNTH_FACTORY_PRESET_CATALOG.map(({ id }) => id);
  // Without leave to download, only the installed presets are listed beside the built-in ones:
  // “Grand Piano” is gone, and "Flute:default" appears by its name.
  const installed = await listed({ installedPresetIds: ["Sine Wave", "Flute:default"] });
  expect(installed.map(({ name }) => name)).toEqual(["Sine Wave", ...builtIn, "Flute"]);
});

it("reads the transport, the assets and the export's readiness for one state of the project", async () => {
  // Node has no database for downloaded instruments.
  vi.spyOn(instrumentInstallService, "hydrate").mockResolvedValue();
  expect(await runInspectTransport({}, contextOf())).toMatchObject({
    status: "success",
    data: { projectId: content.projectId, recordingStatus: "idle", heardAudio: false },
  });
  expect(await runInspectAssets({ assetId: "gone" }, contextOf())).toMatchObject({
    data: { assets: [], omissions: [{ field: "assets", reason: "Registered asset not found: gone" }] },
  });
  // Ready although the instrument of “Keys” isn't downloaded, since the instruments are looked up
  // for a mix or stems only.
  expect((await runInspectExportReadiness({ formatHint: "midi" }, contextOf())).data).toMatchObject({
    ready: true,
    hasRenderableContent: true,
    blockers: [],
  });
  // The capitals of "MP3" check that the hint is lowercased before it is compared.
  for (const [formatHint, formatHintSupported] of [["MP3", true] as const, ["ogg", false] as const]) {
    const { data } = await runInspectExportReadiness({ formatHint }, contextOf());
    expect(data).toMatchObject({ formatHintSupported });
  }

  const message = expect.stringMatching(/isn't downloaded, so “Keys” can't be exported/);
  const missing = { code: "INSTRUMENT_NOT_DOWNLOADED", message };
  // No format hint is given, and the missing instrument blocks all the same, so the default is an
  // export of sound.
  const sound = await runInspectExportReadiness({}, contextOf());
  expect(sound.data).toMatchObject({ ready: false, blockers: expect.arrayContaining([missing]) });
  // The same instrument now counts as being fetched, so it moves from the blockers to the
  // warnings. The spy stays in force until the test ends.
  vi.spyOn(instrumentInstallService, "isOnItsWay").mockReturnValue(true);
  const awaiting = await runInspectExportReadiness({}, contextOf());
  expect(awaiting.data).toMatchObject({ blockers: expect.not.arrayContaining([missing]) });
  expect(awaiting.warnings).toMatchObject([{ code: "INSTRUMENT_DOWNLOADING" }]);

  const solo = { type: "track.update" as const, trackId: uuid("a", 5), updates: { solo: true } };
  // The generation is read right before the edit, so that the edit is accepted. The solo stays on
  // for the rest of the test.
  await port.applyProjectOperations({ operations: [solo], expectedWorkingGeneration: port.getWorkingGeneration() });
  const soloed = { code: "TRACKS_SOLOED", message: expect.stringContaining("Solo is on for “Keys”") };
  const warningsOf = async (formatHint: string) =>
    (await runInspectExportReadiness({ formatHint }, contextOf())).warnings;
  // The download warning is still there because of the spy above, so the solo is looked for among
  // others. MIDI gets neither, and an answer without warnings has no `warnings` field at all.
  expect(await warningsOf("wav")).toMatchObject(expect.arrayContaining([soloed]));
  expect(await warningsOf("midi")).toBeUndefined();

  // The edit lands after the readiness was made but before it is returned, so its generation is
  // out of date by the time of the answer, and the tool reports a conflict instead of stale data.
  const slow = contextOf({
    async getExportReadiness(query) {
      const readiness = await port.getExportReadiness(query);
      const operations = [{ type: "project.update" as const, updates: { tempo: 99 } }];
      await port.applyProjectOperations({ operations, expectedWorkingGeneration: port.getWorkingGeneration() });
      return readiness;
    },
  });
  expect((await runInspectExportReadiness({}, slow)).error).toMatchObject({ code: "REVISION_CONFLICT" });

  vi.spyOn(console, "error").mockImplementation(() => {});
  // The error carries a path from the user's disk; the agent must get the tool's own message in
  // its place, marked as worth a retry.
  const broken = contextOf({ listRegisteredAssets: () => Promise.reject(new Error("/home/jo: no such folder")) });
  expect(await runInspectAssets({}, broken)).toMatchObject({
    error: { code: "PORT_READ_FAILED", message: "Asset catalog inspection failed", retryable: true },
    warnings: [{ code: "ASSET_CATALOG_PARTIAL" }],
  });
});
