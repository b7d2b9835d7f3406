/*
 * Runs the editing tools as a chat calls them, against an opened studio page, and checks both the
 * stored project and what the answer tells: warnings, refusals, clamped values. Before each test a
 * new project with three tracks, five clips and one volume lane is opened and a port is bound to
 * it, while the page itself is shared by the whole run. Tests send tool input through `call`, play
 * the user's part with `userEdits`, and read the outcome back from the port. Many of them are
 * sequences in which a step relies on the state and the versions that the steps before it left.
 */
import { getToolDefinition, type ToolName } from "@corvane/agent-contracts";
import { SCALES, TIME_SIGNATURE_OPTIONS } from "@corvane/editors/music";
import { getAppView } from "@corvane/page/appState";
import { memoryStorage } from "@corvane/page/appState/testing";
import { openProject, openStudioPage } from "@corvane/page/project/core/testing";
import { queueAgentRevert, toggleTrackRecordArm } from "@corvane/page/project/edit";
import { clickSelectTrack, resolvePrimaryInputTrackId } from "@corvane/page/project/read";
import { composeStoreSlices } from "@corvane/page/store";
import { transportSlice, transportStore } from "@corvane/playback/host";
import { instrumentInstallService } from "@corvane/playback/library";
import { resolveTrackSynthPatch } from "@corvane/playback/plans";
import type { ProjectOperation } from "@corvane/project-ops";
import { crossfadeTo, testAsset, testAudioClip, testAudioState } from "@corvane/project-ops/testing/audioClips.ts";
import { testLane } from "@corvane/project-ops/testing/lane.ts";
import { testClip, testSnapshot, testTrack, uuid } from "@corvane/project-ops/testing/project.ts";
import { DEFAULT_SYNTH_PATCH, normalizeSynthPatch, SYNTH_FACTORY_PRESET_CATALOG } from "@corvane/sound-catalog";
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { MutationQueue } from "../../session/mutationQueue.ts";
import { defaultProjectToolPort } from "../ports/localProjectToolPort.ts";
import { bindProjectToolPort } from "../ports/projectBoundToolPort.ts";
import type { ProjectToolPort } from "../ports/projectToolPort.ts";
import type { ToolResultEnvelope } from "../results/toolResultEnvelope.ts";
import { runClientToolCall, type ToolExecutionContext } from "../runClientToolCall.ts";
import { orderMoves } from "./arrangement/moveTogether.ts";
import { runEditArrangement } from "./editArrangement.ts";

/**
 * These ids have to agree with the numbers given to testTrack in beforeEach: 1 is the synth, 2 the
 * audio track, 3 the drums. Tests use them side by side with the names "Track 1" to "Track 3",
 * which the tools also accept.
 */
const [SYNTH, AUDIO, DRUMS] = [uuid("a", 1), uuid("a", 2), uuid("a", 3)];
const LANE = uuid("e", 1);
const USER_PRESET = uuid("d", 7);
/**
 * A master level of 0.9 sets this patch apart from the default one. Track 1 starts with it, and
 * the user library below returns it, so a test can tell whether a sound was kept, replaced or
 * restored.
 */
const LOUD_PATCH = normalizeSynthPatch({ ...DEFAULT_SYNTH_PATCH, masterLevel: 0.9 });
const AUDIO_CLIP = { trackId: AUDIO, startBeat: 0 };

let page: Awaited<ReturnType<typeof openStudioPage>>;
let port: ProjectToolPort;
let projects = 0;
let calls = 0;
/**
 * Bound once for the whole run and unbound in afterAll. The transport store therefore outlives a
 * single test, and a test that changes it has to put its state back.
 */
const unbindTransport = composeStoreSlices(transportSlice).bind();

beforeAll(async () => {
  page = await openStudioPage();
});
afterEach(() => {
  // Takes back the stubbed fetch and localStorage and the spies on the instrument service. Without
  // this, an isInstalled that always says true would reach the next test and hide its refusals.
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});
afterAll(async () => {
  await page.close();
  unbindTransport();
});

beforeEach(async () => {
  // Counts up so that every test opens a project of its own id. Whatever is remembered by project,
  // such as finished calls or lanes already read, then can't carry over.
  projects += 1;
  const projectId = uuid("f", projects);
  // The numbers matter to the tests below. Clip 3 begins at beat 0, clip 4 at beat 4, and a
  // crossfade of 0.5 seconds joins them. Clips 1, 2 and 5 lie on Track 1. The lane holds 0 at beat
  // 0 and -6 at beat 1, and drum pad 36 carries a sample of the user's own.
  const content = testSnapshot({
    tracks: [
      testTrack(1, {
        presetId: "Sine Wave",
        instrumentId: "Sine Wave",
        deviceKind: "synth",
        instrumentSource: { synthPatch: LOUD_PATCH },
        effects: { insertOrder: ["spectrum", "eq"] },
      }),
      testTrack(2, { trackKind: "audio" }),
      testTrack(3, {
        instrumentId: "Tr808",
        presetId: "Tr808:default",
        deviceKind: "drums",
        instrumentSource: { drumPads: { 36: { asset: testAsset, label: "My kick" } } },
      }),
    ],
    clips: [
      testClip(1, { ravoscript: "N: C4 @1:1 → 1" }),
      testClip(2),
      testAudioClip(3, crossfadeTo(4, 0.5), AUDIO_CLIP),
      testAudioClip(4, {}, { ...AUDIO_CLIP, startBeat: 4 }),
      testClip(5),
    ],
    automationLanes: [testLane(LANE, { kind: "track", trackId: SYNTH, param: "volume" }, 0, -6)],
  });
  // The project has to be open before a port is bound to its id. The id is set twice, on the
  // snapshot and on the project inside it, so that both name the same project.
  await openProject({ ...content, projectId, project: { ...content.project, id: projectId } });
  port = bindProjectToolPort(defaultProjectToolPort, projectId);
  // Keeps the library off the disk and the network: hydrate does nothing, and any fetch answers
  // with the small catalogue below. PRESETS may be declared further down because the function
  // reads it only when a fetch happens, long after the module has been evaluated.
  vi.spyOn(instrumentInstallService, "hydrate").mockResolvedValue();
  vi.stubGlobal("fetch", async () => Response.json({ version: 4, instruments: [], presets: PRESETS }));
});

/**
 * Four library instruments, with ids such as "Flute:default". The choice of names counts: "Sub
 * Bass" is also the name of a synthesizer sound, which lets a test ask which of the two wins, and
 * "Tr808" is the kit that Track 3 already plays.
 */
const PRESETS = ["Piano", "Flute", "Sub Bass", "Tr808"].map((name) => ({
  id: `${name}:default`,
  displayName: name,
  category: "piano",
  bank: 0,
  program: 0,
  zones: [],
}));

/** The call as a chat makes it. */
async function call(
  toolName: ToolName,
  input: object,
  {
    toolCallId = `call-${++calls}`,
    answerId = toolCallId,
    isCurrent = () => true,
    ...fields
  }: Record<string, unknown> = {},
): Promise<ToolResultEnvelope & { readonly data: never; readonly error: never }> {
  // Without further fields, a call gets a fresh toolCallId and uses it as its answerId, so it
  // stands for an answer of its own. Passing the same toolCallId twice plays a repeated call, and
  // passing the same answerId plays several calls written in one answer. The remaining fields are
  // spread last and so may add a runId or a clientContext.
  const context = {
    port,
    projectId: port.getSnapshot().projectId,
    mutationQueue: new MutationQueue(),
    invocation: { token: 1, chatId: "chat", answerId, cancelled: false, isCurrent },
    ...fields,
  } as unknown as ToolExecutionContext;
  const { output } = await runClientToolCall({ toolCallId: toolCallId as string, toolName, input }, context);
  return output as Awaited<ReturnType<typeof call>>;
}

/**
 * Read anew from the port at each use, because an edit replaces the snapshot and raises versions.
 * An entity kept from before an edit would show the old state. The exclamation mark is for the
 * types only: a missing id still gives undefined.
 */
const trackOf = (id: string) => port.getSnapshot().entities.tracks.get(id)!;
const clipOf = (number: number) => port.getSnapshot().entities.clips.get(uuid("c", number))!;
/**
 * Goes to the port directly and past the tools, as an edit by hand does. Tools that keep track of
 * what the agent has read or made therefore don't count it as the agent's own. The generation is
 * read right before the call, so the edit isn't taken for one based on an older state.
 */
const userEdits = (...operations: ProjectOperation[]) =>
  port.applyProjectOperations({ operations, expectedWorkingGeneration: port.getWorkingGeneration() });
/**
 * A string has to match the whole message, a pattern only a part of it. The code is compared only
 * if one was given, since spreading undefined adds no field to the expected object.
 */
const refusal = (message: string | RegExp, code?: string) => ({
  status: "failure",
  error: { message: typeof message === "string" ? message : expect.stringMatching(message), ...(code && { code }) },
});

it("edits automation lanes that the same batch has made, and tells a repeated call what the first one did", async () => {
  const lane = testLane(uuid("e", 2), { kind: "instrument", trackId: SYNTH, param: "filter.cutoffHz" }, 500);
  // Later steps rely on earlier ones. The new lane starts with 500 at beat 0, gets 900 at beat 8,
  // and that point then goes to beat 4. In the old lane, deleting beat 1 leaves the one at beat 0.
  const operations = [
    { op: "create_lane", lane },
    { op: "add_point", laneId: lane.id, point: { timeBeats: 8, value: 900 } },
    { op: "move_point", laneId: lane.id, timeBeats: 8, patch: { timeBeats: 4 } },
    { op: "delete_point", laneId: LANE, timeBeats: 1 },
    { op: "set_mode", trackId: SYNTH, mode: "touch" },
  ];
  const first = await call("edit_automation", { operations }, { toolCallId: "once" });
  expect(first).toMatchObject({ status: "success", data: { idempotent: false } });
  const { automationLanes } = port.getSnapshot().entities;
  expect(automationLanes.get(lane.id)!.points.map(({ timeBeats, value }) => [timeBeats, value])).toEqual([
    [0, 500],
    [4, 900],
  ]);
  expect(automationLanes.get(LANE)!.points).toHaveLength(1);
  // The same toolCallId again, as when an answer got lost on its way. A second run would fail on a
  // lane id that exists by now, so equal operationIds show that the first result was returned.
  expect(await call("edit_automation", { operations }, { toolCallId: "once" })).toMatchObject({
    status: "success",
    operationIds: first.operationIds,
  });
});

/**
 * Sets the track in both places that name it, the lane and its target. Tests pass "Track 3" as
 * well as an id, since names are resolved before the lane is stored.
 */
const volumeLane = (id: string, trackId: string, points: readonly object[]) => ({
  id,
  trackId,
  target: { kind: "track", trackId, param: "volume" },
  points,
});

/**
 * Builds a create_lane on the synth track under one fixed id. The given fields come after trackId,
 * so they add the kind and the parameter and could replace the track too. Because the id is fixed,
 * a test that uses this twice deletes the lane in between.
 */
const target = (fields: object) => ({
  op: "create_lane",
  lane: { id: uuid("e", 9), trackId: SYNTH, points: [], target: { trackId: SYNTH, ...fields } },
});
// Each row pairs one operation with a part of the message it has to cause. The texts are worth
// checking because they tell the agent what would work: the allowed range, the full parameter
// names, or the controllers there are.
it.each<[object, string]>([
  [{ op: "set_enabled", laneId: "gone", enabled: false }, "Automation lane not found: gone"],
  [{ op: "set_mode", trackId: uuid("a", 9), mode: "read" }, "Track not found: "],
  [{ op: "delete_point", laneId: LANE, timeBeats: 0.5 }, "Automation point not found at beat 0.5"],
  [
    { op: "add_point", laneId: LANE, point: { timeBeats: 2, value: 90 } },
    "add_point value 90 is outside ParamSpec range [-70, 6] for track.volume",
  ],
  [target({ kind: "instrument", param: "rateHz" }), '"rateHz" must be one of lfo1.rateHz, lfo2.rateHz'],
  [target({ kind: "effect", slot: 2, param: "wet" }), `slot 2 has no installed effect on track ${SYNTH}`],
  [target({ kind: "effectInstance", effectInstanceId: "delay", param: "wet" }), '"delay" is not installed on track'],
  [
    {
      op: "create_lane",
      lane: { ...target({}).lane, trackId: DRUMS, target: { kind: "midi", trackId: DRUMS, controller: 1 } },
    },
    "Instrument automation requires a synth or sampler track",
  ],
  [target({ kind: "midi", controller: 64 }), "the controllers are 1, 7 and 10"],
])("refuses the automation edit %j", async (operation, message) => {
  // The generation counts changes to the working project. Finding the same number after the
  // refusal shows that nothing was applied, which the message alone wouldn't prove.
  const generation = port.getWorkingGeneration();
  const { error } = await call("edit_automation", { operations: [operation] });
  expect((error as { message: string }).message).toContain(message);
  expect(port.getWorkingGeneration()).toBe(generation);
});

// The first four calls fail, so the chain is still spectrum and eq when the long batch begins.
it("follows a batch of effects step by step", async () => {
  const edit = (...operations: object[]) => call("edit_effect_chain", { trackId: SYNTH, operations });
  const params = { op: "set_params", effectInstanceId: "spectrum", params: { enabled: false } };
  expect(await edit(params)).toMatchObject(refusal(/^The dedicated Spectrum analyzer/, "VALIDATION_ERROR"));
  // With two effects installed, a new one can go to place 0, 1 or 2, and 3 lies beyond the end.
  expect(await edit({ op: "add", kind: "reverb", index: 3 })).toMatchObject(refusal("Invalid effect insert index 3"));
  expect(await edit({ op: "reorder", effectInstanceIds: ["eq"] })).toMatchObject(refusal(/exactly once$/));
  expect(await edit({ op: "add", kind: "eq" })).toMatchObject(refusal(/^Effect kind "eq" already exists/));
  // Adding an eq was refused a moment ago because one was there. Here it succeeds, as the removal
  // comes earlier in the same batch: a step is judged by the state that the steps before it leave.
  // The route and the reorder likewise name a reverb that didn't exist when the call began.
  expect(
    await edit(
      { op: "remove", effectInstanceId: "spectrum" },
      { op: "remove", effectInstanceId: "eq" },
      { op: "add", kind: "eq" },
      { op: "add", kind: "reverb" },
      { op: "set_route", effectInstanceId: "reverb", route: "send" },
      { op: "reorder", effectInstanceIds: ["reverb", "eq"] },
    ),
  ).toMatchObject({ status: "success" });
  expect(trackOf(SYNTH).effects).toMatchObject({ insertOrder: ["reverb", "eq"], reverb: { route: "send" } });
});

it("adds effects that are heard, by names in any letter case", async () => {
  const edit = (...operations: object[]) => call("edit_effect_chain", { trackId: SYNTH, operations });
  // Mind that the two values differ in kind: the first is only a set of parameters, the second a
  // whole operation. "Delay" and "ping pong" are spelled unlike the stored names on purpose.
  const [reverb, delay] = [{ decaySeconds: 4 }, { op: "add", kind: "Delay", presetId: "ping pong" }];
  const added = await edit({ op: "add", kind: "reverb", params: reverb }, delay);
  expect(added).toMatchObject({ status: "success" });
  expect((added as { data: object }).data).not.toHaveProperty("warnings");
  // The call gave no wet value, so 0.35 comes from the tool. A reverb that is added with just a
  // decay time is audible at once and needs no warning.
  expect(trackOf(SYNTH).effects).toMatchObject({ reverb: { decaySeconds: 4, wet: 0.35 }, delay: { mode: "pingPong" } });
  // Zero is a valid value and is stored, but the effect then does nothing, which the answer has to
  // say. The call succeeds, with a warning instead of a refusal.
  const dry = { op: "set_params", effectInstanceId: "Reverb", params: { Wet: 0 } };
  expect(await edit(dry)).toMatchObject({ data: { warnings: ["reverb makes no difference while its wet is 0."] } });
});

it("says that a value isn't heard where the tempo or the studio sets another one", async () => {
  const chain = (...operations: object[]) => call("edit_effect_chain", { trackId: SYNTH, operations });
  const patch = (lfo1: object) =>
    call("edit_device", { trackId: SYNTH, operations: [{ op: "apply_patch", patch: { lfo1 } }] });
  const setParams = (effectInstanceId: string, params: object) => chain({ op: "set_params", effectInstanceId, params });
  // Sets the stage for the warnings below: this delay takes its time from the tempo, and the
  // compressor works out its own makeup gain, so a value set by hand for either has no effect.
  const inTime = { op: "add", kind: "delay", params: { syncDivision: "1/8." } };
  const added = await chain(inTime, { op: "add", kind: "compressor", params: { autoMakeup: true } });
  // Gives lfo1 something to move. Otherwise its warnings would be about an LFO that is connected
  // to nothing, and the rate couldn't be tested alone.
  const modMatrix = [{ source: "lfo1", target: "ampLevel", depth: 0.3 }];
  await call("edit_device", { trackId: SYNTH, operations: [{ op: "apply_patch", patch: { modMatrix } }] });
  await patch({ enabled: true, rateMode: "sync", syncDivision: "1/4" });
  const unheard = (value: string) => ({ data: { warnings: [expect.stringContaining(`${value} isn't heard`)] } });
  expect(await setParams("delay", { timeSeconds: 0.5 })).toMatchObject(unheard("delay timeSeconds"));
  expect(await setParams("compressor", { makeupDb: 3 })).toMatchObject(unheard("compressor makeupDb"));
  expect(await patch({ rateHz: 6 })).toMatchObject(unheard("lfo1 rateHz"));
  const faster = target({ kind: "instrument", param: "lfo1.rateHz" });
  expect(await call("edit_automation", { operations: [faster] })).toMatchObject(unheard("lfo1 rateHz"));
  // The lane has to go before the patches that follow, or they would touch a value that is
  // automated and earn a warning of another kind.
  await call("edit_automation", { operations: [{ op: "delete_lane", laneId: uuid("e", 9) }] });
  const notInTime = { data: { warnings: [expect.stringContaining("lfo1 doesn't follow the tempo yet")] } };
  // "2 bars" isn't a division that the LFO can follow. The list below uses "2/1" for the same
  // length and gets no warning.
  expect(await patch({ syncDivision: "2 bars" })).toMatchObject(notInTime);
  const shorter = { op: "set_param", path: "instrument.drums.release", value: 0.1 };
  const drums = await call("edit_device", { trackId: DRUMS, operations: [shorter] });
  expect(drums).toMatchObject({ data: { warnings: [expect.stringContaining("release changes nothing")] } });
  // The elements are awaited from top to bottom, and each edit builds on the one before. A rate in
  // Hz together with a new division passes, as the division is what will be heard. In the last one
  // the rate counts itself, because the same patch sets the LFO free from the tempo.
  const heard = [
    added,
    await setParams("delay", { syncDivision: "1/4" }),
    await setParams("compressor", { makeupDb: 3, autoMakeup: false }),
    await patch({ syncDivision: "2/1" }),
    await patch({ rateHz: 6, syncDivision: "1/8" }),
    await patch({ rateHz: 6, rateMode: "free" }),
  ];
  for (const { status, data } of heard) {
    expect(status).toBe("success");
    expect(data).not.toHaveProperty("warnings");
  }
});

// The lane is made and deleted again inside the helper, so the same creation can be tried before
// and after the wheel is connected. What comes back is the answer to the creation, not to the
// deletion.
it("says that a mod wheel moves nothing before it is connected", async () => {
  const wheel = async () => {
    const result = await call("edit_automation", { operations: [target({ kind: "midi", controller: 1 })] });
    await call("edit_automation", { operations: [{ op: "delete_lane", laneId: uuid("e", 9) }] });
    return result;
  };
  expect(await wheel()).toMatchObject({
    data: { warnings: [expect.stringMatching(/^The mod wheel.* moves nothing/)] },
  });
  // One row in the modulation matrix is the whole difference between the two attempts. The lane
  // itself is the same both times.
  const modMatrix = [{ source: "modWheel", target: "oscAPitch", depth: 0.3 }];
  await call("edit_device", { trackId: SYNTH, operations: [{ op: "apply_patch", patch: { modMatrix } }] });
  const connected = await wheel();
  expect(connected).toMatchObject({ status: "success" });
  expect((connected as { data: object }).data).not.toHaveProperty("warnings");
});

// In common MIDI use, controller 10 is the pan position. An agent that goes by that would expect
// the sound to move sideways, so a silent success would mislead it.
it("says that controller 10 is a level, and no pan position", async () => {
  const result = await call("edit_automation", { operations: [target({ kind: "midi", controller: 10 })] });
  expect(result).toMatchObject({ data: { warnings: [expect.stringContaining("Controller 10 is the expression")] } });
});

// The warning is compared as a whole, since it carries the exact edit that helps. It has to be the
// same whether the setting came through set_param, a patch or a new lane.
it("says which part of a synthesizer is off, when only its settings were changed", async () => {
  const edit = (...operations: object[]) => call("edit_device", { trackId: SYNTH, operations });
  const off =
    "filter is off and isn't heard: in edit_device, apply_patch { filter: { enabled: true } } switches it on.";
  const cutoff = { op: "set_param", path: "instrument.synth.filter.cutoffHz", value: 500 };
  expect(await edit(cutoff)).toMatchObject({ data: { warnings: [off] } });
  // This patch changes two parts, and only the filter is off. One warning shows that the check
  // goes by part and leaves the oscillator alone.
  expect(await edit({ op: "apply_patch", patch: { filter: { q: 2 }, oscA: { level: 1 } } })).toMatchObject({
    data: { warnings: [off] },
  });
  const lane = target({ kind: "instrument", param: "filter.cutoffHz" });
  expect(await call("edit_automation", { operations: [lane] })).toMatchObject({ data: { warnings: [off] } });
  // The filter is switched on by the first step and tuned by the second. No warning comes, so the
  // check looks at the state after the whole batch and not at the one before it.
  const on = await edit({ op: "apply_patch", patch: { filter: { enabled: true } } }, { ...cutoff, value: 900 });
  expect((on as { data: object }).data).not.toHaveProperty("warnings");
});

// Here the parts are enabled and still have no effect: oscB and the noise lack a level, lfo1 and
// env3 have no target, and detune or spread need more than one voice. The state grows from call to
// call, as no patch is taken back.
it("says which part of a synthesizer makes no difference yet, though it is on", async () => {
  const patch = (update: object) =>
    call("edit_device", { trackId: SYNTH, operations: [{ op: "apply_patch", patch: update }] });
  const warned = (text: string) => ({ data: { warnings: [expect.stringContaining(text)] } });
  const tremolo = { source: "lfo1", target: "ampLevel", depth: 0.3 };
  expect(await patch({ oscB: { enabled: true, octave: 1 } })).toMatchObject(warned("oscB isn't heard"));
  expect(await patch({ noise: { enabled: true } })).toMatchObject(warned("noise isn't heard"));
  expect(await patch({ lfo1: { enabled: true, rateHz: 6 } })).toMatchObject(warned("lfo1 moves nothing yet"));
  expect(await patch({ env3: { envelope: { attackMs: 900 } } })).toMatchObject(warned("env3 moves nothing yet"));
  expect(await patch({ oscA: { unison: { detuneCents: 20 } } })).toMatchObject(warned("oscA has a single voice"));
  expect(await patch({ oscA: { unison: { spread: 1 } } })).toMatchObject(warned("oscA has a single voice"));
  // The first update supplies what was missing, two levels and a target for lfo1, so the following
  // ones change parts that now work. Setting the noise level to 0 or the voices to 1 is a plain
  // wish to have it so, and nothing is told.
  for (const update of [
    { oscB: { level: 0.5 }, noise: { level: 0.1 }, modMatrix: [tremolo] },
    { oscB: { octave: 0 }, lfo1: { rateHz: 5 } },
    { noise: { level: 0 } },
    { oscA: { unison: { voices: 4 } } },
    { oscA: { unison: { voices: 1 } } },
  ]) {
    expect((await patch(update)).data).not.toHaveProperty("warnings");
  }
});

// The full path, the bare name in another letter case and the short path all have to end as
// "filter.cutoffHz". If the spelling were stored as given, a search for the lane of a parameter
// would miss some of them.
it("stores one name for a parameter, whichever clear one a lane was made with", async () => {
  const create = (fields: object) => call("edit_automation", { operations: [target(fields)] });
  const paramOf = () => port.getSnapshot().entities.automationLanes.get(uuid("e", 9))?.target;
  for (const param of ["instrument.synth.filter.cutoffHz", "CutoffHz", "filter.cutoffHz"]) {
    expect(await create({ kind: "instrument", param })).toMatchObject({ status: "success" });
    expect(paramOf()).toMatchObject({ param: "filter.cutoffHz" });
    // Frees both the lane id and the parameter for the next spelling.
    await call("edit_automation", { operations: [{ op: "delete_lane", laneId: uuid("e", 9) }] });
  }
  expect(await create({ kind: "track", param: "track.pan" })).toMatchObject({ status: "success" });
  expect(paramOf()).toMatchObject({ param: "pan" });
});

// The name is matched in any letter case and turned into the id before storing, as the lane's
// trackId shows. For an unknown name the refusal lists the tracks there are, so that the agent can
// correct itself without another look at the project.
it("takes a track's name where it asks for the id", async () => {
  const operations = [{ op: "add", kind: "reverb" }];
  expect(await call("edit_effect_chain", { trackId: "track 1", operations })).toMatchObject({ status: "success" });
  const lane = {
    id: "pan",
    trackId: "Track 1",
    target: { kind: "track", trackId: "Track 1", param: "pan" },
    points: [],
  };
  const create = { operations: [{ op: "create_lane", lane }] };
  expect(await call("edit_automation", create)).toMatchObject({ status: "success" });
  expect(port.getSnapshot().entities.automationLanes.get("pan")).toMatchObject({ trackId: SYNTH });
  // Such as the name that a track had until the call before.
  const refused = refusal(/There are: Track 1, Track 2, Track 3\./);
  expect(await call("edit_effect_chain", { trackId: "Old name", operations })).toMatchObject(refused);
  expect(await call("inspect_device", { trackId: "Old name" })).toMatchObject(refused);
});

// "Eb" is rewritten with a flat sign and found inside "D#/E♭". The lone "b" is the note B in small
// letters and no flat, because no letter stands before it.
it("knows a flat key also by its letter", async () => {
  for (const [key, known] of [
    ["Eb", "D#/E♭"],
    ["b", "B"],
  ]) {
    expect(await call("edit_project", { updates: { key } })).toMatchObject({ status: "success" });
    expect(await call("inspect_project", {})).toMatchObject({ data: { settings: { key: known } } });
  }
});

// A recording keeps its seconds while the beats get longer, so clip 4 no longer sits where clip 3
// ends. The formula in the warning places it again: with F at 0 and a start at beat 4, it is 0 + 4
// × 93/120 = 3.1. The crossfade is lost because the two recordings don't meet any more.
it("says which recordings a new tempo leaves behind, and which crossfades it ends", async () => {
  const warnings = [
    expect.stringMatching(
      /fit the beat at 93 BPM: "Clip 3" on Track 2, "Clip 4" on Track 2\. .+ leave the first clip .+ F \+ \(startBeat - F\) × 93\/120, .+ at another tempo than 120,/,
    ),
    'These crossfades are gone, also when the clips meet again: "Clip 3" to "Clip 4", 0.5 seconds.',
  ];
  expect(await call("edit_project", { updates: { tempo: 93 } })).toMatchObject({ data: { warnings } });
  // The tempo is 93 already. Naming it again changes nothing, and a warning would send the agent
  // to shift clips that are fine.
  expect((await call("edit_project", { updates: { tempo: 93, name: "Slow" } })).data).not.toHaveProperty("warnings");
});

it("says which automation meets other moments of a recording at a new tempo", async () => {
  // The points are laid relative to the recording on Track 2. The middle one drops to -70 one beat
  // in, like somebody muting a cough, and such a dip has to stay with its moment in the sound.
  const { startBeat } = clipOf(3);
  const points = [0, 1, 1.5].map((beat) => ({ timeBeats: startBeat + beat, value: beat === 1 ? -70 : 0 }));
  const target = { kind: "track", trackId: "Track 2", param: "volume" };
  const operations = [{ op: "create_lane", lane: { id: "cough", trackId: "Track 2", target, points } }];
  expect(await call("edit_automation", { operations })).toMatchObject({ status: "success" });
  // This lane has the value 0 at all three points. It is the same at any moment, so the warning
  // leaves it out: the pattern asks for "cough" and "fade" and a full stop right after them.
  const level = { id: "level", trackId: "Track 2", target: { ...target, param: "pan" } };
  const still = points.map((point) => ({ ...point, value: 0 }));
  await call("edit_automation", { operations: [{ op: "create_lane", lane: { ...level, points: still } }] });
  // A lane of the master is included, though it belongs to no track, since the recording sounds
  // through the master too.
  const fade = { id: "fade", trackId: null, target: { kind: "master", param: "gain" }, points };
  await call("edit_automation", { operations: [{ op: "create_lane", lane: fade }] });
  const told = expect.stringMatching(/^These lanes keep their beats.+: "cough", "fade"\. .+ × 90\/120 beats behind /);
  expect(await call("edit_project", { updates: { tempo: 90 } })).toMatchObject({
    data: { warnings: expect.arrayContaining([told]) },
  });
});

// The cut at beat 2 lies inside clip 3, which crossfades into clip 4. Its second part is the one
// that meets clip 4 now, so the crossfade moves over to "Part 2". Seen from clip 3 alone it would
// look lost, and the answer must not say so.
it("doesn't call a crossfade gone that a cut has handed on to the second part", async () => {
  const { version: expectedVersion } = clipOf(3);
  const cut = { op: "split", trackName: "Track 2", clipName: "Clip 3", expectedVersion, splitBeat: 2, name: "Part 2" };
  const { data } = await call("edit_arrangement", { operations: [cut] });
  expect(data).toMatchObject({ audioClips: [{}, { audioState: { crossfadeToNext: { nextClipName: "Clip 4" } } }] });
  expect(data).not.toHaveProperty("warnings");
});

it("says so when it has cut a recording inside a fade", async () => {
  // A function and not a constant, because setting the fade raises the version of the clip and the
  // cut has to name the new one.
  const on = () => ({ trackName: "Track 2", clipName: "Clip 4", expectedVersion: clipOf(4).version });
  // At 120 BPM, 1.5 seconds are 3 beats. The fade reaches back from the end of the clip over beat
  // 6, where the cut will fall.
  const fade = { op: "audio_set_fades", ...on(), fadeOutSeconds: 1.5 };
  expect((await call("edit_arrangement", { operations: [fade] })).data).not.toHaveProperty("warnings");
  const cut = { op: "split", ...on(), splitBeat: 6, name: "End" };
  expect(await call("edit_arrangement", { operations: [cut] })).toMatchObject({
    data: { warnings: [expect.stringMatching(/^Cut inside a fade, .+ "Clip 4"/)] },
  });
});

it("says that a fade is in dB when it goes from 1 to 0", async () => {
  const fadeTo = (value: number) => {
    // A line from 1 to 0 reads like a fade on a scale from full to silent. The lane counts in dB,
    // so it would go from slightly louder to the normal level and never fade at all.
    const points = [0, 4].map((timeBeats) => ({ timeBeats, value: timeBeats === 0 ? 1 : value }));
    const lane = { id: `to${value}`, trackId: null, target: { kind: "master", param: "gain" }, points };
    const operations = [{ op: "create_lane", lane }, ...(value ? [{ op: "delete_lane", laneId: "to0" }] : [])];
    // For the second lane the list is turned around, so that "to0" is deleted before "to-70" is
    // created for the same parameter. For a value of 0 there is just the creation.
    return call("edit_automation", { operations: operations.reverse() });
  };
  expect(await fadeTo(0)).toMatchObject({
    data: { warnings: ['Lane "to0" is in dB: 0 is the full level, and only -70 is silence.'] },
  });
  // The same start with an end at -70 is a real fade-out, so the remark has to be absent.
  expect(JSON.stringify((await fadeTo(-70)).data)).not.toContain("is in dB");
});

// Two rules meet here: an armed track that the agent chose is played, and whatever the user
// selects or arms afterwards goes first. The stubbed localStorage keeps the selection in memory.
it("lets the user play the track that it has armed, until they select or arm another one", async () => {
  vi.stubGlobal("localStorage", memoryStorage());
  const played = () => resolvePrimaryInputTrackId(getAppView());
  const armAudio = () =>
    call("edit_tracks", { operations: [{ op: "update", trackName: "Track 2", recordArmed: true }] });
  clickSelectTrack(SYNTH);
  await toggleTrackRecordArm(SYNTH);
  await armAudio();
  // The synth is selected and armed, and still the audio track is played, because the agent armed
  // it last.
  expect(played()).toBe(AUDIO);
  clickSelectTrack(SYNTH);
  expect(played()).toBe(SYNTH);
  // The drums aren't armed, so selecting them can't make them the track to record. The choice
  // falls back to the one armed by the agent.
  clickSelectTrack(DRUMS);
  expect(played()).toBe(AUDIO);
  clickSelectTrack(SYNTH);
  await armAudio();
  // Toggled twice, off and on again, so the synth ends up armed as before. What counts is that the
  // user has armed it after the agent armed the audio track.
  await toggleTrackRecordArm(SYNTH);
  await toggleTrackRecordArm(SYNTH);
  expect(played()).toBe(SYNTH);
});

it("says that a lane has taken the place of a fader or a pan that stood elsewhere", async () => {
  const update = { op: "update", trackName: "Track 3", volumeDb: -3, pan: -0.4 };
  await call("edit_tracks", { operations: [update] });
  // Draws three bars that hold their value, the middle one 5 dB lower. The start level also names
  // the lane. Only a level other than 0 deletes "from0" first, and the reversed list puts that
  // deletion before the creation.
  const softerBar = (level: number) => {
    const points = [level, level - 5, level].map((value, bar) => ({ timeBeats: 4 * bar, value, curveToNext: "step" }));
    const lane = volumeLane(`from${level}`, "Track 3", points);
    const operations = [{ op: "create_lane", lane }, ...(level ? [{ op: "delete_lane", laneId: "from0" }] : [])];
    return call("edit_automation", { operations: operations.reverse() });
  };
  // The lane begins at 0 while the fader stands at -3, so the track suddenly plays 3 dB louder
  // than the user had set it. The warning names the level that the points would need.
  const warning =
    'Lane "from0" has taken the place of the fader, which stands at -3 dB: where that is to stay, its points have to say -3.';
  expect(await softerBar(0)).toMatchObject({ data: { warnings: [warning] } });
  const switched = (enabled: boolean) => ({ op: "set_enabled", laneId: "from0", enabled });
  await call("edit_automation", { operations: [switched(false)] });
  // Switching a lane on again takes the fader's place just as creating it does, and so it gets the
  // same words.
  expect(await call("edit_automation", { operations: [switched(true)] })).toMatchObject({
    data: { warnings: [warning] },
  });
  // These points start at -3, right where the fader stands. The track sounds as before outside the
  // softer bar, and there is nothing to tell.
  expect((await softerBar(-3)).data).not.toHaveProperty("warnings");
  await call("edit_automation", { operations: [{ op: "delete_lane", laneId: "from-3" }] });
  await call("edit_tracks", { operations: [{ ...update, volumeDb: -70 }] });
  // Both places in the text change together, the level of the fader and the value for the points.
  expect(await softerBar(0)).toMatchObject({ data: { warnings: [warning.replaceAll("-3", "-70")] } });

  const target = { kind: "track", trackId: "Track 3", param: "pan" };
  const lane = { id: "wide", trackId: "Track 3", target, points: [{ timeBeats: 0, value: 0 }] };
  const panned = await call("edit_automation", { operations: [{ op: "create_lane", lane }] });
  expect(panned).toMatchObject({ data: { warnings: [expect.stringContaining("the pan, which stands at -0.4")] } });
});

it("says how a song goes on ducking where a lane has no room for more points", async () => {
  // One point more than a lane may have. The levels swing between -12 and 0 on every beat, as a
  // ducking effect does, and only the slices of this list are sent.
  const points = Array.from({ length: 513 }, (_, timeBeats) => ({ timeBeats, value: timeBeats % 2 ? 0 : -12 }));
  const target = { kind: "track", trackId: "Track 3", param: "volume" };
  const create = (count: number) => {
    const lane = { id: "pump", trackId: "Track 3", target, points: points.slice(0, count) };
    return call("edit_automation", { operations: [{ op: "create_lane", lane }] });
  };
  const refused = {
    error: { message: expect.stringContaining("divide the clips between the track and a copy of it") },
  };
  // 513 points are refused and 512 accepted, which pins the limit from both sides. Adding one more
  // point to the full lane then meets the same limit by another way.
  expect(await create(513)).toMatchObject(refused);
  expect(await create(512)).toMatchObject({ status: "success" });
  const add = { op: "add_point", laneId: "pump", point: points[512] };
  expect(await call("edit_automation", { operations: [add] })).toMatchObject(refused);

  // A copy of the track with half of the clips gets round the limit, but there is just one master.
  // The advice therefore has to differ: lanes on the tracks.
  const master = { id: "master-pump", trackId: null, target: { kind: "master", param: "gain" }, points };
  expect(await call("edit_automation", { operations: [{ op: "create_lane", lane: master }] })).toMatchObject({
    error: { message: expect.stringContaining("The master can't be copied: there, give the tracks lanes instead") },
  });
});

// A lane holds the value of its first point backwards to the start of the song. The clip "Verse"
// at beat 32 gives it something to spoil there, as the drum track has no clip of its own yet.
it("says that a lane for a later part of the song also changes what plays before it", async () => {
  const clip = { op: "create", trackName: "Track 3", clipName: "Verse", startBeat: 32, lengthBeats: 4 };
  await call("edit_arrangement", { operations: [clip] });
  const soften = (id: string, ...beats: number[]) => {
    const points = beats.map((timeBeats) => ({ timeBeats, value: timeBeats === 60 ? 0 : -9, curveToNext: "step" }));
    const lane = volumeLane(id, "Track 3", points);
    return call("edit_automation", { operations: [{ op: "create_lane", lane }] });
  };
  // The first point is at beat 64 and says -9, so the verse at 32 drops from 0 to -9 too. The
  // warning has to name both the beat and the former level, as a point with that level before beat
  // 64 would repair it.
  const early = /^Lane "break" also holds -9 before its first point, .* to beat 64, where it was 0\./;
  expect(await soften("break", 64, 80)).toMatchObject({ data: { warnings: [expect.stringMatching(early)] } });
  await call("edit_automation", { operations: [{ op: "delete_lane", laneId: "break" }] });
  // The clip begins a touch before its beat, as a take does.
  expect((await soften("take", 32.2)).data).not.toHaveProperty("warnings");
  await call("edit_automation", { operations: [{ op: "delete_lane", laneId: "take" }] });
  // The point at 60 has the value 0, which equals the fader. It keeps the verse at its old level
  // until the drop at 64, and this is the pattern that the warning recommends.
  expect((await soften("held", 60, 64)).data).not.toHaveProperty("warnings");
  // Now beat 48 becomes the start of the lane. What was held before it changes from 0 to -5, so an
  // edit of an existing lane can cause the same surprise as a new one.
  const point = { timeBeats: 48, value: -5, curveToNext: "step" };
  expect(await call("edit_automation", { operations: [{ op: "add_point", laneId: "held", point }] })).toMatchObject({
    data: { warnings: [expect.stringMatching(/^Lane "held" also holds -5 .* to beat 48, where it was 0\./)] },
  });
  // The beat stays, only the value changes, and the comparison is with what the lane itself held
  // before, -5, and no longer with the fader.
  const deeper = { op: "move_point", laneId: "held", timeBeats: 48, patch: { value: -9 } };
  expect(await call("edit_automation", { operations: [deeper] })).toMatchObject({
    data: { warnings: [expect.stringMatching(/^Lane "held" also holds -9 .* to beat 48, where it was -5\./)] },
  });

  // An effect parameter has no fader to compare with. For the cutoff, the warning tells the value
  // at which the filter isn't heard, to be set before the first point.
  const operations = [{ op: "add", kind: "filter" }];
  await call("edit_effect_chain", { trackId: "Track 3", operations });
  const target = { kind: "effectInstance", trackId: "Track 3", effectInstanceId: "filter", param: "cutoffHz" };
  const lane = { id: "dull", trackId: "Track 3", target, points: [{ timeBeats: 64, value: 500 }] };
  expect(await call("edit_automation", { operations: [{ op: "create_lane", lane }] })).toMatchObject({
    data: { warnings: [expect.stringMatching(/^Lane "dull" also holds 500 .* at which it isn't heard\.$/)] },
  });
  // A mix of 0 already means that the effect is silent before its entry. The lane does hold this
  // value backwards, but that is what one wants, so the advice is to leave it.
  const throwIn = { ...lane, id: "throw", target: { ...target, param: "mix" }, points: [{ timeBeats: 64, value: 0 }] };
  expect(await call("edit_automation", { operations: [{ op: "create_lane", lane: throwIn }] })).toMatchObject({
    data: { warnings: [expect.stringMatching(/^Lane "throw" also holds 0 .* leave it so\.$/)] },
  });
  const setEnabled = (enabled: boolean) =>
    call("edit_automation", { operations: [{ op: "set_enabled", laneId: "dull", enabled }] });
  await setEnabled(false);
  // Switching the lane off and on brings back a state that was told before, and saying it again
  // would be noise.
  expect((await setEnabled(true)).data).not.toHaveProperty("warnings");
});

// Runs with -70 and with -50, because a level of -50 dB also counts as unheard here. The fade lies
// on the master, between beats 100 and 104.
it.each([-70, -50])("says that a clip was put behind a fade-out to %i dB, where nothing is heard", async (end) => {
  const points = [0, end].map((value, index) => ({ timeBeats: 100 + 4 * index, value }));
  const lane = { id: "fade", trackId: null, target: { kind: "master", param: "gain" }, points };
  await call("edit_automation", { operations: [{ op: "create_lane", lane }] });
  const create = async (clipName: string, startBeat: number) => {
    const operations = [{ op: "create", trackName: "Track 1", clipName, startBeat, lengthBeats: 4 }];
    return (await call("edit_arrangement", { operations })).data;
  };
  // This clip covers the fade itself and is heard while it goes down. The next one starts at 104,
  // where the last value is held to the end of the song.
  expect(await create("Heard", 100)).not.toHaveProperty("warnings");
  expect(await create("Encore", 104)).toMatchObject({
    warnings: [expect.stringContaining('Lane "fade" is silent where "Encore" now lies')],
  });
  const names = { trackName: "Track 1", clipName: "Encore" };
  const { version: expectedVersion } = (await call("inspect_clip", names)).data;
  // Cutting a clip puts nothing new into the silent stretch. The agent was told when it made the
  // clip, so the word doesn't come twice.
  const cut = await call("edit_arrangement", {
    operations: [{ op: "split", ...names, expectedVersion, splitBeat: 106 }],
  });
  expect(cut.status).toBe("success");
  expect(JSON.stringify(cut.data)).not.toContain("is silent");
});

it("says which later clips a fade-out silences, and how they come back", async () => {
  const track = { trackName: "Track 1" };
  // The clip stands eight beats after the end of the fade, so it was audible until the lane
  // arrived.
  const create = { op: "create", ...track, clipName: "Return", startBeat: 120, lengthBeats: 4 };
  await call("edit_arrangement", { operations: [create] });
  // The fade starts from -6 at beat 108, passes -30 and ends at 112. The level to return to is
  // therefore -6, the one before the descent, and neither the -3 from further back nor the -30 on
  // the way.
  const points = [
    { timeBeats: 100, value: -3, curveToNext: "step" },
    { timeBeats: 108, value: -6 },
    { timeBeats: 111, value: -30 },
    { timeBeats: 112, value: -70 },
  ];
  const lane = volumeLane("fade", "Track 1", points);
  const edit = async (...operations: object[]) => (await call("edit_automation", { operations })).data;
  const told = expect.stringMatching(
    /^Lane "fade" stays .+: "Return"\. .+ timeBeats 112 .+ timeBeats 120 and value -6\.$/,
  );
  // The old volume lane of the track is deleted in the same call, as the new one takes over the
  // same parameter.
  expect(await edit({ op: "delete_lane", laneId: LANE }, { op: "create_lane", lane })).toMatchObject({
    warnings: expect.arrayContaining([told]),
  });
  // Both steps are needed. With the point at 120 alone, the lane would climb evenly from -70 to -6
  // between 112 and 120, so the end of the fade has to hold its value first.
  const hold = { op: "move_point", laneId: "fade", timeBeats: 112, patch: { curveToNext: "step" } };
  expect(
    await edit(hold, { op: "add_point", laneId: "fade", point: { timeBeats: 120, value: -6 } }),
  ).not.toHaveProperty("warnings");
});

it("says that a fade-out silences the rest of a long take, but not of one that it ends", async () => {
  // A clip from beat 120 to 160. A fade that ends at 156 closes it, with 4 beats of rest, while
  // one that ends at 128 leaves 32 beats of it unheard.
  const create = { op: "create", trackName: "Track 1", clipName: "Long", startBeat: 120, lengthBeats: 40 };
  await call("edit_arrangement", { operations: [create] });
  const fadeAt = async (timeBeats: number) => {
    const points = [
      { timeBeats: timeBeats - 4, value: 0 },
      { timeBeats, value: -70 },
    ];
    const lane = volumeLane(`to${timeBeats}`, "Track 1", points);
    // The first round removes the project's own lane, the second the one from the round before, so
    // that the volume of the track has a single lane each time.
    const operations = [
      { op: "delete_lane", laneId: timeBeats === 156 ? LANE : "to156" },
      { op: "create_lane", lane },
    ];
    return JSON.stringify((await call("edit_automation", { operations })).data);
  };
  expect(await fadeAt(156)).not.toContain("stays silent");
  // The way back is offered right at the end of the fade, at beat 128 with the level 0 from which
  // it came down.
  expect(await fadeAt(128)).toMatch(/no longer heard there: .+Long.+ add_point with timeBeats 128 and value 0/);
});

it("says what a recording loses that is moved or copied to a track of its own", async () => {
  // Gives Track 2 a sound that differs from a new track in three ways: level, pan and equalizer.
  // All three have to be listed, as the agent has to set them on the other track one by one.
  await call("edit_tracks", { operations: [{ op: "update", trackName: "Track 2", volumeDb: -9, pan: -0.3 }] });
  await call("edit_effect_chain", { trackId: "Track 2", operations: [{ op: "add", kind: "eq", presetId: "Bright" }] });
  await call("edit_tracks", { operations: [{ op: "create", trackName: "Chorus", trackKind: "audio" }] });
  const names = { trackName: "Track 2", clipName: "Clip 4", destinationTrackName: "Chorus" };
  const told = expect.stringMatching(/"Track 2" sounds different on "Chorus"\. .+ volumeDb -9, pan -0\.3, eq: /);
  // The copy is made first, because the retarget takes the original away from Track 2. The version
  // is read inside the loop, for the same clip after each step.
  for (const form of [{ op: "duplicate", startBeat: 90, name: "Copy" }, { op: "retarget" }]) {
    const operations = [{ ...form, ...names, expectedVersion: clipOf(4).version }];
    expect(await call("edit_arrangement", { operations })).toMatchObject({
      data: { warnings: expect.arrayContaining([told]) },
    });
  }
  const back = { op: "retarget", trackName: "Chorus", clipName: "Clip 4", destinationTrackName: "Track 2" };
  const operations = [{ ...back, expectedVersion: clipOf(4).version }];
  // On its way back the recording regains the sound it had, and the plain track it leaves has
  // nothing to miss.
  expect(JSON.stringify(await call("edit_arrangement", { operations }))).not.toContain("sounds different");

  // A fader that is all the way down is a special case: the recording may have been silent there
  // and be heard now. It is still told like another level.
  await call("edit_tracks", { operations: [{ op: "update", trackName: "Track 2", volumeDb: -70 }] });
  const away = { op: "retarget", ...names, expectedVersion: clipOf(4).version };
  expect(await call("edit_arrangement", { operations: [away] })).toMatchObject({
    data: { warnings: expect.arrayContaining([expect.stringContaining("There it had volumeDb -70,")]) },
  });
});

it("says that a copy lies on a track that is muted, turned down or outside the solo, but not that a clip there was cut", async () => {
  const names = { trackName: "Track 1", clipName: "Clip 1" };
  const run = async (input: object) => {
    // Reads the version right before each edit, since the tests cut the same clip in between. The
    // given fields come last and may bring any operation.
    const { version } = (await call("inspect_clip", names)).data;
    const operations = [{ ...names, expectedVersion: version, ...input }];
    return (await call("edit_arrangement", { operations })).data;
  };
  const set = (updates: object) => call("edit_tracks", { operations: [{ op: "update", ...updates }] });
  await set({ trackName: "Track 1", muted: true });
  // Putting a new clip on a muted track is likely to surprise, so it is told. The cut that follows
  // changes a clip that was silent anyway, and no such line may appear.
  expect(await run({ op: "duplicate", startBeat: 200, name: "Again" })).toMatchObject({
    warnings: expect.arrayContaining(['Not heard, as "Track 1" is muted: "Again".']),
  });
  expect(JSON.stringify(await run({ op: "split", splitBeat: 2 }))).not.toContain("Not heard");
  await set({ trackName: "Track 1", muted: false });
  // Track 1 isn't muted any longer, but a solo elsewhere silences it just the same. The text has
  // to give this other reason, because unmuting wouldn't help.
  await set({ trackName: "Track 3", solo: true });
  expect(await run({ op: "duplicate", startBeat: 240, name: "Once more" })).toMatchObject({
    warnings: expect.arrayContaining(['Not heard, as another track than "Track 1" is soloed: "Once more".']),
  });
  await set({ trackName: "Track 3", solo: false, volumeDb: -70 });
  // A lane without points moves nothing, so the fader at -70 still rules. If its mere presence
  // counted as automation, the warning would be missing.
  const lane = volumeLane("empty", "Track 3", []);
  await call("edit_automation", { operations: [{ op: "create_lane", lane }] });
  const created = { trackName: "Track 3", clipName: "Down", startBeat: 280, lengthBeats: 4 };
  expect(await call("edit_arrangement", { operations: [{ op: "create", ...created }] })).toMatchObject({
    data: { warnings: ['Not heard, as the fader of "Track 3" is all the way down: "Down".'] },
  });
  const again = { trackName: "Track 1", clipName: "Again" };
  const { version: expectedVersion } = (await call("inspect_clip", again)).data;
  // The piece "End" comes into being in the first step and is moved to the silent track in the
  // second. It is named in the warning though it didn't exist when the call started, and it goes
  // by the version of the clip it was cut from.
  const operations = [
    { op: "split", ...again, expectedVersion, splitBeat: 202, name: "End" },
    { op: "retarget", trackName: "Track 1", clipName: "End", expectedVersion, destinationTrackName: "Track 3" },
  ];
  expect(await call("edit_arrangement", { operations })).toMatchObject({
    data: { warnings: expect.arrayContaining(['Not heard, as the fader of "Track 3" is all the way down: "End".']) },
  });
});

it("says that notes were written behind a fade-out, but not that those there have changed", async () => {
  const names = { trackName: "Track 1", clipName: "Song" };
  await call("edit_arrangement", { operations: [{ op: "create", ...names, startBeat: 96, lengthBeats: 8 }] });
  // The clip runs from beat 96 to 104, and the master fades out between 100 and 104. Notes inside
  // the clip are thus heard, if ever more softly.
  const points = [0, -70].map((value, index) => ({ timeBeats: 100 + 4 * index, value }));
  const lane = { id: "fade", trackId: null, target: { kind: "master", param: "gain" }, points };
  await call("edit_automation", { operations: [{ op: "create_lane", lane }] });
  // The tool wants the text it is replacing, so each write first reads the clip and passes its
  // baseSnapshot on.
  const write = async (...lines: string[]) => {
    const { baseSnapshot } = (await call("inspect_clip", { ...names, includeRavoscript: true })).data;
    const operations = [{ op: "replace_all", text: lines.join("\n") }];
    return (await call("edit_ravoscript", { ...names, baseSnapshot, operations })).data;
  };
  // Bar 2, beat 4 is 7 beats into the clip, beat 103 of the song, just before the silence.
  expect(await write("N: C4 @1:1 → 1", "N: C4 @2:4 → 1")).not.toHaveProperty("warnings");
  // In 4/4, bar 3 begins 8 beats in, at 96 + 8 = 104, where the fade has ended. Two of the notes
  // lie there. The clip also had to grow to hold them, which is a warning of its own and comes
  // first.
  expect(await write("N: C4 @1:1 → 1", "N: C4 @3:1 → 1", "N: E4 @3:2 → 1")).toMatchObject({
    warnings: [
      expect.stringContaining("has grown"),
      expect.stringMatching(/^Lane "fade" is silent where 2 of the new/),
    ],
  });
  // Same places, other pitches. The agent already knows that nothing is heard there, so changed
  // notes aren't counted as new.
  expect(await write("N: D4 @1:1 → 1", "N: D4 @3:1 → 1", "N: F4 @3:2 → 1")).not.toHaveProperty("warnings");
});

// The two ways to draw a recording out mirror each other. To the right, the lane goes from 0 to
// -70, to the left from -70 to 0: the expression -70 - first gives the opposite end in both cases.
it.each([
  ["audio_trim_right", 0],
  ["audio_trim_left", -70],
])("says that a recording was drawn out again by %s where a fade is silent", async (op, first) => {
  const trim = async (sourceDurationSeconds: number) => {
    const on = { trackName: "Track 2", clipName: "Clip 4", expectedVersion: clipOf(4).version };
    return (await call("edit_arrangement", { operations: [{ op, ...on, sourceDurationSeconds }] })).data;
  };
  const whole = clipOf(4).audioState!.sourceDurationSeconds;
  // Half of the recording is hidden before the lane is drawn, so the fade spans just the visible
  // half. Start and length are read after this trim, as trimming the left edge also moves the
  // start.
  await trim(whole / 2);
  const { startBeat, lengthBeats } = clipOf(4);
  const points = [first, -70 - first].map((value, index) => ({ timeBeats: startBeat + index * lengthBeats, value }));
  const lane = { id: "fade", trackId: null, target: { kind: "master", param: "gain" }, points };
  await call("edit_automation", { operations: [{ op: "create_lane", lane }] });
  const told = expect.stringMatching(/^Lane "fade" is silent where "Clip 4" is longer now/);
  // Down to a quarter and back to the half: the clip grows, but only inside the stretch where the
  // fade is still under way. The full length alone reaches the part where -70 is held.
  for (const seconds of [whole / 4, whole / 2]) {
    expect(JSON.stringify(await trim(seconds))).not.toContain("is longer now");
  }
  expect(await trim(whole)).toMatchObject({ warnings: [told] });
});

// The clip covers 96 to 100, and the fade is silent from 100 on. Eight beats of length add just
// the silent half.
it("says the same of notes that a longer clip plays again", async () => {
  const names = { trackName: "Track 1", clipName: "Song" };
  const edit = async (op: object) => {
    const { data } = await call("edit_arrangement", { operations: [{ ...names, ...op }] });
    return JSON.stringify(data);
  };
  await edit({ op: "create", startBeat: 96, lengthBeats: 4 });
  const points = [0, -70].map((value, index) => ({ timeBeats: 96 + 4 * index, value }));
  const lane = { id: "fade", trackId: null, target: { kind: "master", param: "gain" }, points };
  await call("edit_automation", { operations: [{ op: "create_lane", lane }] });
  const { version: expectedVersion } = (await call("inspect_clip", names)).data;
  // The data was turned into JSON, where quotation marks are escaped. Hence the backslashes in the
  // expected text.
  expect(await edit({ op: "resize", expectedVersion, lengthBeats: 8 })).toContain('where \\"Song\\" is longer now');
});

it("says which lane keeps a value from changing", async () => {
  // Reading the points is needed for later: replace_points is refused for a lane that the agent
  // hasn't read.
  await call("inspect_automation", { includePoints: true });
  const { data } = await call("edit_tracks", { operations: [{ op: "update", trackName: "Track 1", volumeDb: -12 }] });
  // The fader does change, but the lane decides what is heard. The warning names the lane, so that
  // the agent can edit its points instead.
  expect(data).toMatchObject({ warnings: [expect.stringContaining(`edit the points of lane "${LANE}"`)] });
  const free = [
    { op: "set_enabled", laneId: LANE, enabled: false },
    { op: "set_enabled", laneId: LANE, enabled: true },
    { op: "replace_points", laneId: LANE, points: [] },
  ];
  // Two ways to set the fader free. First the lane is switched off, then it is switched on again
  // and emptied in one batch. Neither an inactive lane nor one without points stands in the way of
  // the volume.
  for (const operations of [free.slice(0, 1), free.slice(1)]) {
    expect(await call("edit_automation", { operations })).toMatchObject({ status: "success" });
    const again = await call("edit_tracks", { operations: [{ op: "update", trackName: "Track 1", volumeDb: -6 }] });
    expect(again).toMatchObject({ status: "success" });
    expect(again.data).not.toHaveProperty("warnings");
  }
});

it("changes a lane's points only as the agent has read them", async () => {
  const laneId = uuid("e", 9);
  const lane = testLane(laneId, { kind: "track", trackId: DRUMS, param: "volume" }, 0, -6);
  // The lane is made by the user, so the agent has neither written nor read it. One made by its
  // own call would count as known.
  await userEdits({ type: "automation.lane.create", lane });
  const edit = (op: string, fields: object = {}, answer = {}) =>
    call("edit_automation", { operations: [{ op, laneId, ...fields }] }, answer);
  const read = (answer = {}) => call("inspect_automation", { laneId, includePoints: true }, answer);
  const flat = { points: [0, 4].map((timeBeats) => ({ timeBeats, value: -6 })) };
  const own = { point: { timeBeats: 12, value: -6 } };
  const unread = refusal(/^You haven't read lane/, "SNAPSHOT_STALE");
  expect(await edit("replace_points", flat)).toMatchObject(unread);
  // Both calls share an answer, which means that the agent wrote the replacement before it could
  // see what the reading returned. The second is refused although the reading came first.
  const together = { answerId: "read-and-replace" };
  await read(together);
  expect(await edit("replace_points", flat, together)).toMatchObject(unread);
  const drawn = { timeBeats: 6, value: -30 };
  // The user draws a point after the agent's reading. From here on that reading is out of date.
  await userEdits({ type: "automation.point.add", laneId, point: drawn });
  // Adding a point destroys nothing, so it needs no reading. Replacing the points, deleting one or
  // deleting the lane could wipe out what the user drew, and these are refused until the lane is
  // read again.
  expect(await edit("add_point", own)).toMatchObject({ status: "success" });
  expect(await edit("replace_points", flat)).toMatchObject(unread);
  expect(await edit("delete_point", { timeBeats: 0 })).toMatchObject(unread);
  expect(await edit("delete_lane")).toMatchObject(unread);
  expect(port.getSnapshot().entities.automationLanes.get(laneId)!.points).toContainEqual(drawn);

  await read();
  expect(await edit("replace_points", flat)).toMatchObject({ status: "success" });
  // The agent's own point doesn't make its knowledge stale, since it knows what it added. The
  // replacement after it passes without another reading.
  expect(await edit("add_point", own)).toMatchObject({ status: "success" });
  expect(await edit("replace_points", flat)).toMatchObject({ status: "success" });
});

it("says at which level a track plays once its lane is gone", async () => {
  // Stored behind the lane and not heard yet. It is the value that comes forth once the lane is
  // gone.
  await call("edit_tracks", { operations: [{ op: "update", trackName: "Track 1", volumeDb: -3 }] });
  const copied = await call("edit_tracks", { operations: [{ op: "duplicate", trackName: "Track 1", name: "Copy" }] });
  expect(copied).toMatchObject({ status: "success" });
  // The copy brings its lane along and sounds like the original, so there is nothing to warn of.
  expect(copied.data).not.toHaveProperty("warnings");
  const deletion = { op: "delete_lane", laneId: LANE };
  await call("inspect_automation", { includePoints: true });
  // Deleting the lane lets the fader take over at -3. The level of the track changes without any
  // edit of its volume, and the answer has to tell the new one.
  expect(await call("edit_automation", { operations: [deletion] })).toMatchObject({
    data: { warnings: [expect.stringMatching(/is heard again: -3, in the lane's unit/)] },
  });
});

it("moves points of a lane to where others were, and each keeps its value", async () => {
  const target = { kind: "track", trackId: "Track 3", param: "volume" };
  // The values 0, -20, 0, -10, 0 stand at beats 0, 4, 8, 12 and 16. As 0 occurs three times, the
  // two dips show whether a point took its value along.
  const values = [0, -20, 0, -10, 0];
  const points = values.map((value, bar) => ({ timeBeats: 4 * bar, value, curveToNext: "step" }));
  await call("edit_automation", {
    operations: [{ op: "create_lane", lane: { id: "holes", trackId: "Track 3", target, points } }],
  });
  const moveBy = async (beats: number, from: readonly number[], ...others: object[]) => {
    const moves = from.map((timeBeats) => {
      return { op: "move_point", laneId: "holes", timeBeats, patch: { timeBeats: timeBeats + beats } };
    });
    const operations = [...moves, ...others];
    expect(await call("edit_automation", { operations })).toMatchObject({ status: "success" });
    const { automationLanes } = port.getSnapshot().entities;
    return automationLanes.get("holes")!.points.map(({ timeBeats, value }) => [timeBeats, value]);
  };
  const later = [0, 8, 12, 16, 20].map((timeBeats, index) => [timeBeats, values[index]]);
  // The points go 4 beats later in rising order, so the first lands on beat 8 while another still
  // stands there. If a beat were looked up in the changed lane, the next move would find two
  // points and could take the same one again.
  expect(await moveBy(4, [4, 8, 12, 16])).toEqual(later);
  expect(await moveBy(-4, [20, 16, 12, 8])).toEqual(values.map((value, bar) => [4 * bar, value]));
  const deleted = { op: "delete_point", laneId: "holes", timeBeats: 12 };
  // The point at 12 is deleted by its beat as the agent read it, though the one from beat 4 has
  // just arrived there. The value -20 at beat 12 proves that the right one went.
  expect(await moveBy(8, [4], deleted)).toEqual([0, 8, 12, 16].map((beat) => [beat, beat === 12 ? -20 : 0]));
});

it("edits a lane's points as the agent has read them, whatever else the call brings to their beats", async () => {
  const laneId = "as-read";
  const target = { kind: "track", trackId: "Track 3", param: "volume" };
  const step = { curveToNext: "step" };
  // Beat 8 has two points, -2 and -3, which makes it a jump. Beats alone don't tell them apart, so
  // their order has to.
  const points = [-1, -2, -3, -4].map((value, index) => ({ timeBeats: [0, 8, 8, 16][index], value, ...step }));
  await call("edit_automation", {
    operations: [{ op: "create_lane", lane: { id: laneId, trackId: "Track 3", target, points } }],
  });
  const add = (timeBeats: number, value: number) => ({ op: "add_point", point: { timeBeats, value, ...step } });
  const remove = (timeBeats: number) => ({ op: "delete_point", timeBeats });
  const move = (timeBeats: number, patch: object) => ({ op: "move_point", timeBeats, patch });
  // The rows build on one another: a row starts from the lane that the row above left. In the
  // first, the point -9 is added at beat 0 and beat 0 is then removed, which takes the old -1 and
  // not the newcomer. In the second, two moves of beat 8 reach its first and its second point.
  for (const [edits, expected] of [
    [[add(0, -9), remove(0)], "0:-9 8:-2 8:-3 16:-4"],
    [[move(8, { value: -5 }), move(8, { value: -6 })], "0:-9 8:-5 8:-6 16:-4"],
    [[move(16, { timeBeats: 0 }), move(0, { timeBeats: 16 })], "0:-4 8:-5 8:-6 16:-9"],
    [[move(8, { value: -7 }), move(8, { timeBeats: 12 }), move(16, { timeBeats: 12 })], "0:-4 8:-7 12:-6 12:-9"],
    [[add(16, -8), move(16, { value: -10 })], "0:-4 8:-7 12:-6 12:-9 16:-10"],
    [[move(12, { timeBeats: 14 }), remove(12)], "0:-4 8:-7 14:-6 16:-10"],
  ] as const) {
    // The lane id is added here to keep the table short. The strings compared below list beat and
    // value in stored order, so a swapped pair at one beat would show.
    const result = await call("edit_automation", { operations: edits.map((edit) => ({ ...edit, laneId })) });
    expect(result).toMatchObject({ status: "success" });
    expect(JSON.stringify(result)).not.toMatch(/has lost|took all/);
    const lane = port.getSnapshot().entities.automationLanes.get(laneId)!;
    expect(lane.points.map(({ timeBeats, value }) => `${timeBeats}:${value}`).join(" ")).toBe(expected);
  }
});

it("moves both points of a jump to a later or an earlier beat, and they keep their order", async () => {
  const target = { kind: "track", trackId: "Track 3", param: "volume" };
  // Two jumps, at beat 8 from 0 to -9 and at beat 16 from -12 to -9. The order inside a pair is
  // what makes the jump, so it has to survive the move.
  const points = [
    { timeBeats: 0, value: -6 },
    { timeBeats: 8, value: 0, curveToNext: "step" },
    { timeBeats: 8, value: -9, curveToNext: "step" },
    { timeBeats: 16, value: -12, curveToNext: "step" },
    { timeBeats: 16, value: -9 },
  ];
  await call("edit_automation", {
    operations: [{ op: "create_lane", lane: { id: "swell", trackId: "Track 3", target, points } }],
  });
  // The first number is the distance, the rest are the beats to move from. Going later, the pair
  // from 8 lands on 16 while the other pair is still there. The way back uses the falling order.
  for (const [beats, ...from] of [
    [8, 8, 8, 16, 16],
    [-8, 24, 24, 16, 16],
  ] as const) {
    const operations = from.map((timeBeats) => {
      return { op: "move_point", laneId: "swell", timeBeats, patch: { timeBeats: timeBeats + beats } };
    });
    expect(JSON.stringify(await call("edit_automation", { operations }))).not.toContain("is still there");
    // After the first round the points behind beat 0 stand 8 beats later. After the second they
    // are back, so the original list is expected unchanged.
    expect(port.getSnapshot().entities.automationLanes.get("swell")?.points).toMatchObject(
      points.map((point) => ({ ...point, timeBeats: point.timeBeats + (point.timeBeats > 0 && beats > 0 ? 8 : 0) })),
    );
  }
  // One deletion takes both points of the beat. The agent may have thought of a single one, so the
  // answer tells how many went.
  const deleted = { op: "delete_point", laneId: "swell", timeBeats: 16 };
  expect(await call("edit_automation", { operations: [deleted] })).toMatchObject({
    data: { warnings: [expect.stringMatching(/^Lane "swell" had 2 points at beat 16, .+ took all of them\./)] },
  });
  // One move takes only the first of the two, 0, to beat 12, and -9 stays behind. The warning
  // offers the add_point that would complete the jump at its new place.
  const first = { op: "move_point", laneId: "swell", timeBeats: 8, patch: { timeBeats: 12 } };
  expect(await call("edit_automation", { operations: [first] })).toMatchObject({
    data: {
      warnings: [
        expect.stringMatching(
          /^Lane "swell" had 2 points at beat 8, .+ -9 is still there\. .+ add_point {"timeBeats":12,/,
        ),
      ],
    },
  });
});

it("says when a new point slides to where a lane that was held jumps", async () => {
  const target = { kind: "track", trackId: "Track 3", param: "volume" };
  const held = { curveToNext: "step" };
  // The lane holds 0 until beat 24, cuts to silence and returns at 28. The hold is set on the
  // points, so a new point without one turns the cut after it into a long slide.
  const points = [
    { timeBeats: 0, value: 0, ...held },
    { timeBeats: 24, value: -70, ...held },
    { timeBeats: 28, value: 0 },
  ];
  const edit = (...operations: object[]) => call("edit_automation", { operations });
  await edit({ op: "create_lane", lane: { id: "stop", trackId: "Track 3", target, points } });
  const add = (timeBeats: number, value: number, curve = {}) => {
    return { op: "add_point", laneId: "stop", point: { timeBeats, value, ...curve } };
  };
  expect((await edit(add(2, 0), add(3, -4, held))).data).not.toHaveProperty("warnings");
  // The point at 8 has no curve, and the lane now sinks from -9 to -70 over 16 beats where it used
  // to stand still. The step from 7 to 8 is a wanted change between two new points.
  expect(await edit(add(7, -4), add(8, -9))).toMatchObject({
    data: {
      warnings: [expect.stringMatching(/ moves evenly from -9 at beat 8 to -70 at beat 24\./)],
    },
  });
  // Follows the advice: the new point holds its value, and the cut at beat 24 is sharp again. This
  // also clears the way for the next case.
  await edit({ op: "move_point", laneId: "stop", timeBeats: 8, patch: held });
  expect(await edit(add(12, -12, held), add(16, -9))).toMatchObject({
    data: { warnings: [expect.stringMatching(/ from -9 at beat 16 to -70 at beat 24\./)] },
  });
  await edit({ op: "move_point", laneId: "stop", timeBeats: 16, patch: held });
  // From beat 20 the slide lasts 4 beats. It goes untold, unlike the ones above that lasted 16 and
  // 8.
  expect((await edit(add(20, -9))).data).not.toHaveProperty("warnings");

  // The same with a pan lane of a single point, which held 1 from the start of the song. A point
  // at beat 0 makes it travel from 0 to 1 on the way there.
  const pan = { trackId: "Track 3", target: { ...target, param: "pan" }, points: [{ timeBeats: 16, value: 1 }] };
  await edit({ op: "create_lane", lane: { id: "side", ...pan } });
  expect(await edit({ op: "add_point", laneId: "side", point: { timeBeats: 0, value: 0 } })).toMatchObject({
    data: { warnings: [expect.stringMatching(/ moves evenly from 0 at beat 0 to 1 at beat 16\./)] },
  });
});

it("says when a new or a moved point makes a lane move that stayed level before it", async () => {
  // The counterpart of the test above: the old last point is the one without a hold. While nothing
  // came after it, this didn't matter, and a new point far behind it makes the lane move.
  const target = { kind: "track", trackId: "Track 3", param: "volume" };
  const points = [
    { timeBeats: 0, value: -70, curveToNext: "step" },
    { timeBeats: 4, value: 0 },
  ];
  const edit = (...operations: object[]) => call("edit_automation", { operations });
  await edit({ op: "create_lane", lane: { id: "drops", trackId: "Track 3", target, points } });
  const add = (timeBeats: number, value: number) => {
    return { op: "add_point", laneId: "drops", point: { timeBeats, value, curveToNext: "step" } };
  };
  const moves = /^Lane "drops" stayed at 0 from beat 4 on, and now moves evenly from there to -70 at beat 31\./;
  // Meant as a short gap from beat 31 to 32. Since the point at beat 4 has no step, the level
  // sinks for 27 beats on the way to it.
  expect(await edit(add(31, -70), add(32, 0))).toMatchObject({ data: { warnings: [expect.stringMatching(moves)] } });
  await call("inspect_automation", { includePoints: true });
  const held = await edit({ op: "move_point", laneId: "drops", timeBeats: 4, patch: { curveToNext: "step" } });
  expect(held).toMatchObject({ status: "success" });
  // The last point is now the one at 32, and the helper gave it a step. The second gap is as short
  // as it was meant to be.
  expect((await edit(add(47, -70), add(48, 0))).data).not.toHaveProperty("warnings");
  await edit({ op: "move_point", laneId: "drops", timeBeats: 48, patch: { curveToNext: "linear" } }, add(60, 0));
  // The point at 60 had the same value as the one at 48, so the line between them was level.
  // Lowering it to -70 creates the slide without any new point.
  const lowered = await edit({ op: "move_point", laneId: "drops", timeBeats: 60, patch: { value: -70 } });
  expect(lowered).toMatchObject({ data: { warnings: [expect.stringMatching(/ from beat 48 on.+ -70 at beat 60\./)] } });

  const soft = [
    { timeBeats: 0, value: 0, curveToNext: "step" },
    { timeBeats: 8, value: -12 },
  ];
  // The track has to be given in both the lane and its target, because the spread target still
  // names Track 3.
  const other = { trackId: "Track 2", target: { ...target, trackId: "Track 2" } };
  await edit({ op: "create_lane", lane: { id: "soft", ...other, points: soft } });
  expect(await edit({ op: "add_point", laneId: "soft", point: { timeBeats: 16, value: -1 } })).toMatchObject({
    data: { warnings: [expect.stringMatching(/ stayed at -12 from beat 8 on, .+ to -1 at beat 16\./)] },
  });

  const pan = (timeBeats: number, value: number) => ({ timeBeats, value });
  const turn = { id: "turn", trackId: "Track 3", target: { ...target, param: "pan" }, points: [pan(0, -1), pan(8, 0)] };
  await edit({ op: "create_lane", lane: turn });
  const addAll = (...added: object[]) => edit(...added.map((point) => ({ op: "add_point", laneId: "turn", point })));
  // The first new point pulls the lane away from the 0 that it held since beat 8. The move from 16
  // to 24 is between two new points and isn't told.
  expect(await addAll(pan(16, -1), pan(24, 0))).toMatchObject({
    data: { warnings: [expect.stringMatching(/ stayed at 0 from beat 8 on, .+ to -1 at beat 16\./)] },
  });
  expect(await addAll(pan(40, 0.5), pan(41, 1))).toMatchObject({
    data: { warnings: [expect.stringMatching(/ stayed at 0 from beat 24 on, .+ to 0\.5 at beat 40\./)] },
  });
  await call("inspect_automation", { includePoints: true });
  // The whole list is sent again with two points at the end. Only those are new, so the warning
  // speaks of the stretch from beat 41 to 60 and not of the older slopes.
  const again = [pan(0, -1), pan(8, 0), pan(16, -1), pan(24, 0), pan(40, 0.5), pan(41, 1), pan(60, -1), pan(68, 1)];
  expect(await edit({ op: "replace_points", laneId: "turn", points: again })).toMatchObject({
    data: { warnings: [expect.stringMatching(/ stayed at 1 from beat 41 on, .+ to -1 at beat 60\./)] },
  });
});

it("says when points that hold their value bend a slope before them, or keep it from going on", async () => {
  const target = { kind: "track", trackId: "Track 3", param: "volume" };
  // A straight rise from -32 at beat 0 to 0 at beat 32, one dB per beat. The value that the slope
  // has at a beat is therefore the beat minus 32.
  const points = [0, 32].map((timeBeats) => ({ timeBeats, value: timeBeats - 32 }));
  const edit = (...operations: object[]) => call("edit_automation", { operations });
  await edit({ op: "create_lane", lane: { id: "swell", trackId: "Track 3", target, points } });
  const add = (timeBeats: number, value: number, curveToNext = "step") => {
    return { op: "add_point", laneId: "swell", point: { timeBeats, value, curveToNext } };
  };
  // Two different effects. At beat 8 the slope stands at -24, and a point of -30 bends everything
  // before it, unless one at 7.99 holds the old line. At beat 16 the value -16 lies on the slope,
  // but its step stops the rise until beat 32.
  expect(await edit(add(8, -30), add(16, -16))).toMatchObject({
    data: {
      warnings: [
        expect.stringMatching(
          / from -32 at beat 0 to 0 at beat 32, and at -24 at beat 8\. .+ 7\.99 and value -24 keeps/,
        ),
        expect.stringMatching(/ and at -16 at beat 16\. It now stays at -16 until beat 32: /),
      ],
    },
  });
  // Carries out both remedies from the warning, and the answer is free of remarks.
  const goesOn = { op: "move_point", laneId: "swell", timeBeats: 16, patch: { curveToNext: "linear" } };
  expect((await edit(goesOn, add(7.99, -24, "linear"))).data).not.toHaveProperty("warnings");
  // A dip that is drawn with care: the slope is kept up to 19.99, the drop holds from 20 to 24,
  // and at 24 the line is met again at -8.
  const dip = [add(19.99, -12, "linear"), add(20, -30), add(24, -8, "linear")];
  expect((await edit(...dip)).data).not.toHaveProperty("warnings");

  const rise = [0, 32].map((timeBeats) => ({ timeBeats, value: timeBeats / 32 }));
  const stairs = { id: "stairs", trackId: "Track 3", target: { ...target, param: "pan" }, points: rise };
  await edit({ op: "create_lane", lane: stairs });
  const stair = (timeBeats: number, value: number) => ({ ...add(timeBeats, value), laneId: "stairs" });
  // The first point is set to hold in the same batch as the stairs are built. The slope is given
  // up on purpose then, so nobody has to be told that it is gone.
  const level = { op: "move_point", laneId: "stairs", timeBeats: 0, patch: { curveToNext: "step" } };
  expect((await edit(level, stair(8, 0.3), stair(16, 0.6))).data).not.toHaveProperty("warnings");
});

it("says when a lane has two points at one beat, of which only the last is heard from there on", async () => {
  const edit = (...operations: object[]) => call("edit_automation", { operations });
  const add = { op: "add_point", laneId: LANE, point: { timeBeats: 1, value: -9 } };
  // Only its way to the next point is another one.
  const held = await edit({ ...add, point: { timeBeats: 1, value: -6, curveToNext: "step" } });
  expect(held.data).not.toHaveProperty("warnings");
  const lowered = await edit(add);
  // Three points share the beat by now. The lane passes through all their values at once and goes
  // on from the last, so the list in the warning is in stored order.
  expect(lowered).toMatchObject({ data: { warnings: [expect.stringMatching(/3 points at beat 1, .+ -6, -6, -9: /)] } });
  // Changes the first of the three. It isn't heard from there on, because -9 is still the last.
  const move = { op: "move_point", laneId: LANE, timeBeats: 1, patch: { value: -8 } };
  expect(await edit(move)).toMatchObject({ data: { warnings: [expect.stringMatching(/ -8, -6, -9: /)] } });
  const twice = await edit(add, { ...add, point: { timeBeats: 1, value: -7 } });
  // Two points are added to the same beat in one call, and one warning covers both.
  expect(twice.data).toMatchObject({ warnings: [expect.stringMatching(/ points at beat 1, /)] });
  // Deleting the beat first and adding one point leaves a single value there, which is the clean
  // way to change it.
  const replaced = await edit({ op: "delete_point", laneId: LANE, timeBeats: 1 }, add);
  expect(replaced).toMatchObject({ status: "success" });
  expect(replaced.data).not.toHaveProperty("warnings");
});

it("says which lanes stay behind when clips are copied or move away from their points", async () => {
  const { version: expectedVersion, startBeat, name: clipName } = clipOf(2);
  const target = { kind: "track", trackId: "Track 1", param: "pan" };
  // The pan turns to 0.5 one beat after the clip begins, so the turn belongs to a moment inside
  // the clip.
  const points = [0, startBeat + 1].map((timeBeats) => ({ timeBeats, value: timeBeats ? 0.5 : 0 }));
  await call("edit_automation", {
    operations: [{ op: "create_lane", lane: { id: "turn", trackId: "Track 1", target, points } }],
  });
  const moveTo = (beat: number, version: number) => {
    const names = { trackName: "Track 1", clipName, expectedVersion: version };
    return call("edit_arrangement", { operations: [{ op: "move", ...names, startBeat: beat }] });
  };
  const told = expect.stringMatching(/^Automation stays in its place .*: "turn"\. Unless/);
  const copy = { op: "duplicate", trackName: "Track 1", clipName, expectedVersion, startBeat: startBeat + 80 };
  expect(await call("edit_arrangement", { operations: [copy] })).toMatchObject({ data: { warnings: [told] } });
  // To another track and back again. A retarget raises the version by one, and the copy made
  // before left the original's version alone, hence the sums here and below.
  for (const [version, trackName, destinationTrackName] of [
    [expectedVersion, "Track 1", "Track 3"],
    [expectedVersion + 1, "Track 3", "Track 1"],
  ] as const) {
    const edit = { op: "retarget", trackName, clipName, expectedVersion: version, destinationTrackName };
    expect(await call("edit_arrangement", { operations: [edit] })).toMatchObject({ data: { warnings: [told] } });
  }
  expect(await moveTo(startBeat + 40, expectedVersion + 2)).toMatchObject({ data: { warnings: [told] } });
  // The clip lies 40 beats away from the turn already. Moving it further leaves nothing behind
  // that it still had.
  expect((await moveTo(startBeat + 60, expectedVersion + 3)).data).not.toHaveProperty("warnings");
  // A copy gets what was drawn for its place.
  const back = { ...copy, expectedVersion: expectedVersion + 4, startBeat };
  expect(await call("edit_arrangement", { operations: [back] })).toMatchObject({ data: { warnings: [told] } });
});

it("speaks of a rise that stays behind also when it begins and ends with its clip", async () => {
  const { startBeat, lengthBeats, version: expectedVersion } = clipOf(3);
  // The two points stand on the very edges of the clip and none inside it. A search for points
  // strictly between the edges would overlook this rise.
  const points = [0, lengthBeats].map((beat) => ({ timeBeats: startBeat + beat, value: beat ? 0 : -40 }));
  const lane = volumeLane("rise", "Track 2", points);
  await call("edit_automation", { operations: [{ op: "create_lane", lane }] });
  const copy = {
    op: "duplicate",
    trackName: "Track 2",
    clipName: "Clip 3",
    expectedVersion,
    startBeat: startBeat + 80,
  };
  const left = expect.stringMatching(/^Automation stays in its place .*: "rise"\. Unless/);
  expect(await call("edit_arrangement", { operations: [copy] })).toMatchObject({ data: { warnings: [left] } });
  // A new tempo changes how long the recording lasts in beats, so the end of the rise misses the
  // end of the sound.
  const warnings = expect.arrayContaining([expect.stringMatching(/^These lanes keep their beats.+: "rise"\./)]);
  expect(await call("edit_project", { updates: { tempo: 90 } })).toMatchObject({ data: { warnings } });
});

it("speaks of automation that stays behind also when one call cuts a part out, and not when a clip is trimmed", async () => {
  const lanes = ["Track 1", "Track 2"].map((trackId) => {
    const points = [0, 1].map((timeBeats) => ({ timeBeats, value: timeBeats / 4 }));
    return { id: `pan-${trackId.at(-1)}`, trackId, target: { kind: "track", trackId, param: "pan" }, points };
  });
  await call("edit_automation", { operations: lanes.map((lane) => ({ op: "create_lane", lane })) });
  const warned = async (...operations: object[]) => {
    // Keeps just the remarks about automation, as these edits may cause others. Without any
    // warning at all the result is undefined, which the check of the cut below allows for.
    const { data } = await call("edit_arrangement", { operations });
    return (data as { readonly warnings?: readonly string[] }).warnings?.filter((text) =>
      text.startsWith("Automation"),
    );
  };
  const recording = { trackName: "Track 2", clipName: "Clip 3", expectedVersion: clipOf(3).version };
  // Trimming the left edge leaves the remaining sound at its place in the song, and the points
  // still meet the same moments.
  expect(await warned({ op: "audio_trim_left", ...recording, sourceDurationSeconds: 1 })).toEqual([]);
  // A cough that is muted is heard as soon as the recording is moved a little.
  const { startBeat, version } = clipOf(3);
  const cough = { op: "add_point", laneId: "pan-2", point: { timeBeats: startBeat + 0.5, value: 0.5 } };
  await call("edit_automation", { operations: [cough] });
  // A shift of 0.3 beats is enough to matter for a point half a beat into the recording. The
  // version given here replaces the older one that `recording` still carries.
  const earlier = { op: "move", ...recording, expectedVersion: version, startBeat: startBeat - 0.3 };
  expect(await warned(earlier)).toEqual([expect.stringContaining('"pan-2".')]);
  // So it is when it plays another part of its sound. A cut leaves all in its place.
  for (const change of [
    { op: "audio_set_reverse", reversed: true },
    { op: "audio_set_reverse", reversed: false },
    { op: "audio_slip", sourceStartSeconds: 4.8 },
  ]) {
    const edit = { ...recording, expectedVersion: clipOf(3).version, ...change };
    expect(await warned(edit)).toEqual([expect.stringContaining('"pan-2".')]);
  }
  const cut = { op: "split", ...recording, expectedVersion: clipOf(3).version, name: "End" };
  expect((await warned({ ...cut, splitBeat: 2 })) ?? []).toEqual([]);
  const [trackName, expectedVersion] = ["Track 1", clipOf(1).version];
  // A cut to beat 1, one to 2.5, the middle part deleted and the rest pulled up to beat 1. Every
  // step alone looks harmless or names a clip that is new, but the notes from 2.5 on end up 1.5
  // beats earlier than the pan lane expects.
  expect(
    await warned(
      { op: "split", trackName, clipName: "Clip 1", expectedVersion, splitBeat: 1, name: "Hook" },
      { op: "split", trackName, clipName: "Hook", expectedVersion, splitBeat: 2.5, name: "Verse" },
      { op: "delete", trackName, clipName: "Hook", expectedVersion },
      { op: "move", trackName, clipName: "Verse", expectedVersion, startBeat: 1 },
    ),
  ).toEqual([expect.stringContaining('"pan-1".')]);
});

it("says which points a lane has lost, and that another meter moves no note", async () => {
  // The values are -2 at beat 8 and -3 at beat 12, and the outer points at 0 and 32 are those that
  // the replacement leaves out.
  const points = [0, 8, 12, 32].map((timeBeats) => ({ timeBeats, value: -timeBeats / 4 }));
  const lane = volumeLane("dips", "Track 3", points);
  await call("edit_automation", { operations: [{ op: "create_lane", lane }] });
  const replace = (laneId: string) => ({ op: "replace_points", laneId, points: points.slice(1, 3) });
  // The lost points are written out as JSON in the warning, so that they can be put back. The
  // brackets would have a meaning of their own in a pattern, so the text is escaped.
  const lost = JSON.stringify([points[0], points[3]]);
  expect(await call("edit_automation", { operations: [replace("dips")] })).toMatchObject({
    data: { warnings: [expect.stringMatching(`^Lane "dips" has lost 2 points .*${RegExp.escape(lost)}$`)] },
  });
  const again = [points[0], points[3]].map((point) => ({ op: "add_point", laneId: "dips", point }));
  // Whoever adds the missing points again in the same call has lost nothing. The first round
  // starts from the shortened lane, the second from the complete one.
  for (const operations of [
    [replace("dips"), ...again],
    [replace("dips"), ...again],
  ]) {
    expect(JSON.stringify(await call("edit_automation", { operations }))).not.toContain("has lost");
  }
  const another = { op: "add_point", laneId: "dips", point: { timeBeats: 10, value: 0 } };
  // The count is two and not three: the point at beat 10 was added by this very call, and only
  // what the lane had before it can be lost.
  const result = await call("edit_automation", { operations: [another, replace("dips")] });
  expect(JSON.stringify(result)).toContain("has lost 2 points");

  // A new meter moves the bar lines and leaves the notes at their beats. Key, scale and
  // quantization don't touch notes either, and an agent might believe that its call has transposed
  // the song. A new name raises no such expectation.
  expect(await call("edit_project", { updates: { timeSignature: "3/4" } })).toMatchObject({
    data: { warnings: [expect.stringMatching(/^Only the bar lines have moved.* still goes in 4\/4\./)] },
  });
  const named = {
    data: { warnings: [expect.stringMatching(/^Key, scale and quantization .+ every note stays as it is\./)] },
  };
  expect(await call("edit_project", { updates: { key: "G" } })).toMatchObject(named);
  expect(await call("edit_project", { updates: { scale: "Minor" } })).toMatchObject(named);
  expect(await call("edit_project", { updates: { quantization: 0.5 } })).toMatchObject(named);
  expect((await call("edit_project", { updates: { name: "In G" } })).data).not.toHaveProperty("warnings");
});

it("says that a loop stays behind when its clips move on", async () => {
  const { startBeat, lengthBeats } = clipOf(5);
  const transport = transportStore.getState();
  // The transport store isn't part of the project that beforeEach replaces, so its former state is
  // put back by hand.
  onTestFinished(() => transportStore.setState(transport));
  // The loop is one beat longer than the clip. Moving the clip by 1 keeps it inside, and the next
  // 4 beats take it out.
  transportStore.setState({ isLooping: true, loopStart: startBeat, loopEnd: startBeat + lengthBeats + 1 });
  const moveBy = async (beats: number) => {
    const { name: clipName, version: expectedVersion, startBeat: from } = clipOf(5);
    const move = { op: "move", trackName: "Track 1", clipName, expectedVersion, startBeat: from + beats };
    return (await call("edit_arrangement", { operations: [move] })).data;
  };
  expect(await moveBy(1)).not.toHaveProperty("warnings");
  expect(await moveBy(4)).toMatchObject({ warnings: [expect.stringContaining('which "Clip 5" has left')] });
  // The clip was outside the loop before this move, so it can't leave it again.
  expect(await moveBy(4)).not.toHaveProperty("warnings");
});

it("says when a clip that is moved plays another part of its notes", async () => {
  const ravoscript = ["C4 @1:1", "D4 @2:1"].map((note) => `N: ${note} → 1`).join("\n");
  // The text has C4 in the first bar and D4 in the second. An offset of 4 beats makes the clip
  // play only the second bar.
  const patch = { ravoscript, lengthBeats: 4, contentOffsetBeats: 4 };
  await userEdits({ type: "clip.update", clipId: clipOf(5).id, patch });
  const move = async (fields: object) => {
    const { name: clipName, version: expectedVersion, startBeat } = clipOf(5);
    const to = { startBeat: startBeat + 2, ...fields };
    const operations = [{ op: "move", trackName: "Track 1", clipName, expectedVersion, ...to }];
    return (await call("edit_arrangement", { operations })).data;
  };
  expect(await move({ contentOffsetBeats: 4 })).not.toHaveProperty("warnings");
  // The move resets the offset to 0, and the clip plays C4 where D4 was heard. It may easily
  // happen by accident, since the offset is just one more field of the move.
  expect(await move({ contentOffsetBeats: 0 })).toMatchObject({
    warnings: [expect.stringContaining("another part of its notes: from their beat 0 on, and no longer from 4")],
  });
});

it("says when a cut strikes held notes again, and not for those that were played a little early", async () => {
  // C4 sounds from beat 0 to 2.5. E4 begins at 2.95, a touch before the third beat is over, and
  // lasts until 3.45.
  const ravoscript = ["C4 @1:1 → 2.5", "E4 @1:3.95 → 0.5"].map((note) => `N: ${note}`).join("\n");
  await userEdits({ type: "clip.update", clipId: clipOf(5).id, patch: { ravoscript, lengthBeats: 4 } });
  const cut = async (beat: number, name: string) => {
    const { name: clipName, version: expectedVersion, startBeat } = clipOf(5);
    const split = { op: "split", trackName: "Track 1", clipName, expectedVersion, splitBeat: startBeat + beat, name };
    return (await call("edit_arrangement", { operations: [split] })).data;
  };
  // E4 does cross the cut at beat 3, but it started only 0.05 beats earlier and was surely meant
  // for it. Striking it at the cut is no loss.
  expect(await cut(3, "End")).not.toHaveProperty("warnings");
  // At beat 2, C4 is in the middle of its sound. The second part strikes it anew at 1:3, the place
  // that the warning names.
  expect(await cut(2, "Middle")).toMatchObject({
    warnings: [
      expect.stringMatching(/^Notes that are held over the cut .+ at the start of "Middle" \(1:3 in its text\)\./),
    ],
  });
  const copy = { op: "duplicate", trackName: "Track 1" };
  // Copying the track copies parts that were cut before, and no note is cut by it.
  expect((await call("edit_tracks", { operations: [copy] })).data).not.toHaveProperty("warnings");
  const { name: clipName, version: expectedVersion } = clipOf(5);
  const own = { trackName: "Track 1", clipName, expectedVersion };
  // Setting the offset to 1 cuts from the left without a split. C4 is already sounding there and
  // is struck again at 1:2. The shorter length adds a second remark, whose text doesn't matter
  // here.
  const later = { op: "resize", ...own, lengthBeats: 1, contentOffsetBeats: 1 };
  expect((await call("edit_arrangement", { operations: [later] })).data).toMatchObject({
    warnings: [expect.stringContaining(`at the start of "${clipName}" (1:2 in its text).`), expect.anything()],
  });
});

it("says how many notes a new length of their clip brings back or cuts off", async () => {
  // The notes begin at beats 0, 2 and 4. In its first length the clip doesn't reach the third, so
  // a longer clip brings one back.
  const ravoscript = ["1:1", "1:3", "2:1"].map((place) => `N: C4 @${place} → 1`).join("\n");
  await userEdits({ type: "clip.update", clipId: clipOf(5).id, patch: { ravoscript } });
  const resize = (lengthBeats: number) => {
    const { name: clipName, version: expectedVersion } = clipOf(5);
    const operations = [{ op: "resize", trackName: "Track 1", clipName, expectedVersion, lengthBeats }];
    return call("edit_arrangement", { operations });
  };
  expect(await resize(8)).toMatchObject({
    data: { warnings: ['"Clip 5" plays 1 of its notes again, which had been cut off.'] },
  });
  // From 8 to 16 beats no further note appears. Who makes a clip longer often expects it to loop,
  // hence the remark that it doesn't repeat.
  expect(await resize(16)).toMatchObject({
    data: { warnings: [expect.stringMatching(/^"Clip 5" is longer, .+ a clip doesn't repeat its notes\./)] },
  });
  // With 2 beats, the notes at 2 and 4 lie outside. The one that begins exactly at the edge counts
  // as cut off.
  expect(await resize(2)).toMatchObject({
    data: { warnings: ['"Clip 5" no longer plays 2 of its notes, which lie beyond its edges now.'] },
  });
  expect(await resize(16)).toMatchObject({
    data: {
      warnings: [expect.stringMatching(/ plays 2 of its notes again/), expect.stringMatching(/ends in silence/)],
    },
  });
  // All three notes play at 5 beats as well as at 6, and one beat more isn't worth a word.
  await resize(5);
  expect((await resize(6)).data).not.toHaveProperty("warnings");
  await resize(2);
  // From 2 beats to 1, the note at 0 stays and the others were gone before. Only a change in what
  // is played is told.
  expect((await resize(1)).data).not.toHaveProperty("warnings");
});

it("says which values of a preset or a patch stay as their lanes have them", async () => {
  const targets = [
    { kind: "instrument", trackId: SYNTH, param: "filter.cutoffHz" },
    { kind: "effectInstance", trackId: SYNTH, effectInstanceId: "reverb", param: "wet" },
  ] as const;
  await call("edit_effect_chain", { trackId: SYNTH, operations: [{ op: "add", kind: "reverb" }] });
  for (const target of targets) {
    // The lanes get their kind as id, which is why the warnings below name "instrument" and
    // "effectInstance".
    await userEdits({
      type: "automation.lane.create",
      lane: testLane(target.kind, target, target.kind === "instrument" ? 500 : 0.5),
    });
  }
  // The preset brings a wet value of its own. It is stored, but the lane goes on deciding what is
  // heard.
  const operations = [{ op: "apply_preset", effectInstanceId: "reverb", presetId: "Hall" }];
  expect(await call("edit_effect_chain", { trackId: SYNTH, operations })).toMatchObject({
    data: { warnings: [expect.stringMatching(/^reverb wet is automated.* lane "effectInstance"\.$/)] },
  });
  const filter = { enabled: true, cutoffHz: 500 };
  // The patch sets the cutoff to 500, the value that the lane has too. The filter is enabled as
  // well, so the remark about a part that is off doesn't mix in.
  expect(await device([{ op: "apply_patch", patch: { filter } }])).toMatchObject({
    data: { warnings: [expect.stringMatching(/^filter.cutoffHz is automated.* lane "instrument"\.$/)] },
  });
  // A parameter two levels deep. The patch is nested while the lane has a path with dots, and the
  // two have to be brought together.
  const attack = { kind: "instrument", trackId: SYNTH, param: "amp.envelope.attackMs" } as const;
  await userEdits({ type: "automation.lane.create", lane: testLane("attack", attack, 8) });
  expect(await device([{ op: "apply_patch", patch: { amp: { envelope: { attackMs: 900 } } } }])).toMatchObject({
    data: { warnings: [expect.stringMatching(/^amp.envelope.attackMs is automated/)] },
  });
});

it("says that nobody hears what was changed while it is switched off", async () => {
  const chain = (...operations: object[]) => call("edit_effect_chain", { trackId: SYNTH, operations });
  const bypass = (bypassed: boolean) => ({ op: "set_bypass", effectInstanceId: "reverb", bypassed });
  const turn = { op: "set_params", effectInstanceId: "reverb", params: { wet: 0.8 } };
  const preset = { op: "apply_preset", effectInstanceId: "reverb", presetId: "Hall" };
  // Adding an effect and bypassing it in one call is a clear intention, and so isn't commented on.
  // Changing its sound later, while it is still off, is.
  expect((await chain({ op: "add", kind: "reverb" }, bypass(true))).data).not.toHaveProperty("warnings");
  const sweep = target({ kind: "effectInstance", effectInstanceId: "reverb", param: "wet" });
  const isBypassed = { data: { warnings: [expect.stringMatching(/^reverb is bypassed/)] } };
  expect(await chain(turn)).toMatchObject(isBypassed);
  expect(await chain(preset)).toMatchObject(isBypassed);
  // The lane would move a parameter of an effect that nobody hears, so it gets the same words as
  // an edit of the effect.
  expect(await call("edit_automation", { operations: [sweep] })).toMatchObject(isBypassed);
  await call("edit_automation", { operations: [{ op: "delete_lane", laneId: sweep.lane.id }] });
  // The bypass ends in the first step, so the new value is audible when the batch is over.
  expect((await chain(bypass(false), turn)).data).not.toHaveProperty("warnings");

  const point = { op: "add_point", laneId: LANE, point: { timeBeats: 2, value: -3 } };
  // Switching the lane off is fine in itself. The edit of its points afterwards is the one without
  // effect.
  await call("edit_automation", { operations: [{ op: "set_enabled", laneId: LANE, enabled: false }] });
  expect(await call("edit_automation", { operations: [point] })).toMatchObject({
    data: { warnings: [`Lane "${LANE}" is off and moves nothing: set_enabled switches it on.`] },
  });
});

it("says that there is no synth whose changes it could clear", async () => {
  const clear = (trackId: string) => call("edit_device", { trackId, operations: [{ op: "clear_patch" }] });
  // The drum track has no synthesizer patch to clear. The call still succeeds and says that it did
  // nothing, while on the synth, with its own patch, it does its work.
  expect(await clear(DRUMS)).toMatchObject({ data: { warnings: [expect.stringContaining("nothing has changed")] } });
  expect((await clear(SYNTH)).data).not.toHaveProperty("warnings");
});

it("gives a new track a colour, and tells its id", async () => {
  const { data } = await call("edit_tracks", { operations: [{ op: "create", trackName: "Lead" }] });
  const { newTracks } = data as { newTracks: { trackName: string; trackId: string }[] };
  expect(newTracks).toEqual([{ trackName: "Lead", trackId: expect.any(String) }]);
  // An index above 0 shows that a colour was picked and the field not just left at its start
  // value. The id is told because other tools can use it to address the track for certain.
  expect(trackOf(newTracks[0]!.trackId).colorIndex).toBeGreaterThan(0);
});

it("doesn't go on with another person's track or clip that has got the name of its own one", async () => {
  // The calls share a runId, under which the names that the agent used stay tied to the entities
  // they meant. Each call is still an answer of its own unless an answerId is given.
  const turn = { runId: "run" };
  const tracks = (...operations: object[]) => call("edit_tracks", { operations }, turn);
  const clips = (op: object) => call("edit_arrangement", { operations: [{ trackName: "Strings", ...op }] }, turn);
  const bridge = { op: "create", clipName: "Bridge" };
  const inspect = (clipName: string) => call("inspect_clip", { trackName: "Strings", clipName }, turn);
  const idOf = (name: string) => {
    const { clips, tracks } = port.getSnapshot().entities;
    return [...clips.values(), ...tracks.values()].find((each) => each.name === name)!.id;
  };
  await tracks({ op: "create", trackName: "Strings" });
  await clips({ ...bridge, startBeat: 0 });

  const clip = { id: uuid("c", 8), trackId: idOf("Strings"), name: "Bridge", startBeat: 40, ravoscript: "" };
  // The user renames the agent's clip and creates another with the old name. "Bridge" now leads to
  // a stranger's clip, which a plain search by name wouldn't notice.
  await userEdits(
    { type: "clip.update", clipId: idOf("Bridge"), patch: { name: "Bridge 2" } },
    { type: "clip.create", clip },
  );
  const together = { ...turn, answerId: "two-renames" };
  const rename = { op: "rename", trackName: "Strings", clipName: "Bridge", name: "Middle" };
  // Both renames come from one answer and were written before the refusal could be read. So the
  // second is refused like the first, and a mere repetition doesn't slip through.
  for (const operations of [[rename], [rename]]) {
    expect(await call("edit_arrangement", { operations }, together)).toMatchObject(
      refusal(/"Bridge" that you know is called "Bridge 2" on "Strings" now/),
    );
  }
  // A later answer has seen the refusal. It may use the name again, and it then means the clip at
  // beat 40.
  expect(await inspect("Bridge")).toMatchObject({ status: "success", data: { startBeat: 40 } });

  // The same again with the clip that the name stands for by now: the user moves it to Track 1 and
  // puts a third one in its place. The message has to tell the track, as the name is unchanged.
  await userEdits(
    { type: "clip.update", clipId: clip.id, patch: { trackId: SYNTH } },
    { type: "clip.create", clip: { ...clip, id: uuid("c", 9) } },
  );
  expect(await inspect("Bridge")).toMatchObject(refusal(/is called "Bridge" on "Track 1" now/));

  await userEdits(
    { type: "track.update", trackId: idOf("Strings"), updates: { name: "Strings 2" } },
    { type: "track.create", track: { id: uuid("a", 8), name: "Strings" } },
  );
  const verse = { op: "create", clipName: "Verse", startBeat: 80 };
  // Now the track itself was replaced. The first attempt is refused, and the second, in an answer
  // of its own, is taken as a choice made with knowledge of it.
  expect(await clips(verse)).toMatchObject(refusal(/"Strings" that you know is called "Strings 2" now/));
  expect(await clips(verse)).toMatchObject({ status: "success" });
});

it("leaves a track alone when the same answer failed to make a new one of its name", async () => {
  const run = (answerId: string) => ({ runId: "run", answerId });
  const create = { op: "create", trackName: "Track 1" };
  // Meant for the new track. As its creation failed, the name leads to the user's old track
  // instead, and the assignment would change the wrong sound.
  const choose = { trackId: "Track 1", operations: [{ op: "assign", instrumentId: "Sub Bass" }] };
  // Three ways in which a creation fails: the name is taken, an earlier step of the batch fails,
  // or the input itself isn't valid. The later call has to be held back in all three.
  const failing: [object[], RegExp][] = [
    [[create], /^Display name already exists/],
    [[{ op: "delete", trackName: "Nobody" }, create], /Nobody/],
    [[{ ...create, trackKind: "strings" }], /trackKind/],
  ];
  for (const [index, [operations, reason]] of failing.entries()) {
    expect(await call("edit_tracks", { operations }, run(`new-${index}`))).toMatchObject(refusal(reason));
    expect(await call("edit_device", choose, run(`new-${index}`))).toMatchObject(
      refusal(/^Nothing was done: "Track 1" may/),
    );
  }
  expect(trackOf(SYNTH).instrumentId).toBe("Sine Wave");

  // Fails as well, but this batch only updates the existing track. Its name can't have meant a new
  // one, so the next call goes on.
  const update = { op: "update", trackName: "Track 1", name: "Track 1", pan: 0 };
  const operations = [update, { op: "delete", trackName: "Nobody" }];
  expect(await call("edit_tracks", { operations }, run("next"))).toMatchObject(refusal(/Nobody/));
  expect(await call("edit_device", choose, run("next"))).toMatchObject({ status: "success" });

  // The first creation fails for its kind and the second succeeds. The name stands for a real new
  // track by then, and the earlier failure no longer counts.
  for (const trackKind of ["strings", "midi"]) {
    await call("edit_tracks", { operations: [{ op: "create", trackName: "New", trackKind }] }, run("again"));
  }
  expect(await call("edit_device", { ...choose, trackId: "New" }, run("again"))).toMatchObject({ status: "success" });
});

it("goes on with a copy of its clip on a new track that has got the name of the old one", async () => {
  const turn = { runId: "run" };
  const tracks = (...operations: object[]) => call("edit_tracks", { operations }, turn);
  const clips = (op: object) => call("edit_arrangement", { operations: [op] }, turn);
  const verse = { trackName: "Choir", clipName: "Verse" };
  await tracks({ op: "create", trackName: "Choir" });
  await clips({ op: "create", ...verse, startBeat: 0 });
  // After this, the track with the clip is "Low choir", and a new, empty one has the name "Choir".
  // The agent did both itself.
  await tracks({ op: "update", trackName: "Choir", name: "Low choir" }, { op: "create", trackName: "Choir" });
  const copy = {
    trackName: "Low choir",
    clipName: "Verse",
    destinationTrackName: "Choir",
    name: "Verse",
    startBeat: 8,
  };
  expect(await clips({ op: "duplicate", ...copy, expectedVersion: 1 })).toMatchObject({ status: "success" });
  // "Verse" on "Choir" meant the clip at beat 0 at first. The copy has taken over that pair of
  // names, and the agent knows it, so the answer shows the one at beat 8 and no refusal.
  expect(await call("inspect_clip", verse, turn)).toMatchObject({ status: "success", data: { startBeat: 8 } });
});

it("edits a track more than once in a batch, by the version that the agent has seen", async () => {
  const expectedVersion = trackOf(SYNTH).version;
  // The same version is used for three steps, though the first already raises it. Inside a batch,
  // the version is held against what the agent saw before the call.
  const seen = { trackName: "Track 1", expectedVersion };
  const { data } = await call("edit_tracks", {
    operations: [
      { op: "update", ...seen, volumeDb: 0, pan: -0.5 },
      { op: "reorder", ...seen, toIndex: 2 },
      { op: "duplicate", ...seen, name: "Copy" },
      { op: "create", trackName: "Bass" },
      { op: "update", trackName: "bass", muted: true },
    ],
  });
  expect(data).toMatchObject({ trackNames: expect.arrayContaining(["Track 1", "Copy", "Bass"]) });
  // A fader at 0 dB is stored as 0.85, since the project keeps the position of the fader and not
  // its decibels.
  expect(trackOf(SYNTH)).toMatchObject({ volume: 0.85, pan: -0.5, orderIndex: 2 });
  const { entities } = port.getSnapshot();
  const [copy, bass] = ["Copy", "Bass"].map((wanted) => entities.tracks.values().find(({ name }) => name === wanted)!);
  // Track 1 has the clips 1, 2 and 5 and one lane, and the copy has to bring them all along.
  expect([...entities.clips.values()].filter(({ trackId }) => trackId === copy!.id)).toHaveLength(3);
  expect([...entities.automationLanes.values()].filter(({ trackId }) => trackId === copy!.id)).toHaveLength(1);

  const cutoff = { op: "set_param", path: "instrument.synth.filter.cutoffHz", value: 500 };
  expect(await device([cutoff], {}, bass!.id)).toMatchObject({ status: "success" });

  // The same version in a call of its own is out of date, and the deletion is refused. The
  // allowance above is for steps of one batch.
  const stale = { op: "delete", ...seen };
  expect(await call("edit_tracks", { operations: [stale] })).toMatchObject(refusal(/^track version conflict/, "P0001"));
});

it("says of a deleted track that it can be brought back, as the review does", async () => {
  // The ids in `revert` are the handle for undoing the call. They are passed on as they are, so
  // the test also proves that they are the right kind.
  const { revert } = await call("edit_tracks", { operations: [{ op: "delete", trackName: "Track 3" }] });
  expect(revert).toEqual({ supported: true, operationIds: [expect.any(String)] });
  const { projectId } = port.getSnapshot();
  const receiptReferences = revert!.operationIds!;
  // The guarded mode without force is the careful one. It can succeed here because nothing else
  // was changed in between.
  const { status } = await queueAgentRevert({ projectId, receiptReferences, mode: "guarded", forceOnConflict: false });
  expect([status, trackOf(DRUMS).name]).toEqual(["reverted", "Track 3"]);
});

it("edits a clip more than once in a batch, also when its crossfade ends on the way", async () => {
  // The versions are taken once, before the batch, and spread into many steps below.
  const [first, second] = [clipOf(3), clipOf(4)].map(({ name: clipName, version: expectedVersion }) => ({
    trackName: "Track 2",
    clipName,
    expectedVersion,
  }));
  const notes = { trackName: "Track 1", clipName: "Clip 1", expectedVersion: clipOf(1).version };
  // Moving clip 4 away ends the crossfade, and that changes clip 3 as a side effect. The steps for
  // clip 3 still have to pass with the version from before. Then the clip returns to beat 4 and a
  // new crossfade is made, and the piece "Tail" goes by the version of the clip it was cut from.
  const result = await call("edit_arrangement", {
    operations: [
      { op: "move", ...second, startBeat: 12 },
      { op: "audio_set_gain", ...first, gainDb: -3 },
      { op: "audio_set_fades", ...first, fadeInSeconds: 0.1 },
      { op: "move", ...second, startBeat: 4 },
      { op: "audio_set_crossfade", ...first, nextClipName: "Clip 4", durationSeconds: 60 },
      { op: "split", ...notes, splitBeat: 2, name: "Tail" },
      { op: "rename", ...notes, name: "Head" },
      { op: "resize", ...notes, clipName: "Tail", lengthBeats: 1 },
    ],
  });
  // Read from the project, not written down: the 60 seconds asked for are cut to what the
  // recordings allow, and the answer has to report that same number.
  const durationSeconds = clipOf(3).audioState!.crossfadeToNext!.durationSeconds;
  expect(result.data).toMatchObject({
    clipNames: expect.arrayContaining(["Head", "Tail", "Clip 3", "Clip 4"]),
    audioClips: expect.arrayContaining([
      expect.objectContaining({
        clipName: "Clip 3",
        version: clipOf(3).version,
        audioState: expect.objectContaining({
          gainDb: -3,
          fadeInSeconds: 0.1,
          crossfadeToNext: { nextClipName: "Clip 4", durationSeconds },
        }),
      }),
    ]),
    crossfadeAdjustments: [
      { status: "clamped", requestedDurationSeconds: 60, appliedDurationSeconds: durationSeconds },
    ],
    heardAudio: false,
  });

  const stale = { op: "audio_set_gain", ...first, gainDb: 0 };
  const conflict = `clip version conflict: expected ${first!.expectedVersion}, found ${clipOf(3).version}.`;
  expect(await call("edit_arrangement", { operations: [stale] })).toMatchObject(refusal(conflict, "P0001"));

  const fresh = { ...second, expectedVersion: clipOf(4).version };
  const rename = { op: "rename", ...fresh, name: "Other" };
  // With more than one operation, the message tells which was refused and that the others weren't
  // done either. Otherwise the agent might believe that the rename before it had worked.
  const which = 'Refused was "audio_set_gain" for clip "Clip 3" on track "Track 2"; none of the 2 operations was done.';
  expect(await call("edit_arrangement", { operations: [rename, stale] })).toMatchObject(
    refusal(`${conflict} ${which}`, "P0001"),
  );
  // The clip in the way is called "Other" only since the first step of this batch. The message
  // uses that name, because it describes the state in which the step failed.
  const onIt = { op: "duplicate", ...first, expectedVersion: clipOf(3).version, startBeat: clipOf(4).startBeat };
  expect(await call("edit_arrangement", { operations: [rename, onIt] })).toMatchObject(
    refusal(
      /^Clip overlaps .* Refused was "duplicate" for clip "Clip 3".* In the way is "Other" on track "Track 2", from beat/,
      "P0001",
    ),
  );
  const named = { op: "rename", ...first, expectedVersion: clipOf(3).version, name: "Other" };
  expect(await call("edit_arrangement", { operations: [rename, named] })).toMatchObject(
    refusal(/^Display name already exists: Other.* none of the 2 operations was done\.$/, "NAME_COLLISION"),
  );

  // The slip moves clip 4 to the very start of its recording. No sound is left before its
  // beginning that could be blended in, so the crossfade is reported as removed and the call still
  // succeeds.
  const crossing = { ...first, expectedVersion: clipOf(3).version, nextClipName: "Clip 4", durationSeconds: 1 };
  const { data } = await call("edit_arrangement", {
    operations: [
      { op: "audio_slip", ...fresh, sourceStartSeconds: 0 },
      { op: "audio_set_crossfade", ...crossing },
    ],
  });
  expect(data).toMatchObject({
    crossfadeAdjustments: [{ status: "removed", reason: expect.stringMatching(/^There is no crossfade/) }],
  });
});

// The crossfade joins the end of clip 3 to the start of clip 4. A fade on either of these two
// edges is stored but overruled, while the outer edges work as usual.
it("says that a fade isn't heard where a crossfade takes its place", async () => {
  const fade = (number: number, fades: object) => {
    const { name: clipName, version: expectedVersion } = clipOf(number);
    const operation = { op: "audio_set_fades", trackName: "Track 2", clipName, expectedVersion, ...fades };
    return call("edit_arrangement", { operations: [operation] });
  };
  const told = (which: string) => ({ data: { warnings: [expect.stringContaining(`The ${which} isn't heard`)] } });
  expect(await fade(3, { fadeInSeconds: 0.1 })).not.toHaveProperty("data.warnings");
  expect(await fade(3, { fadeOutSeconds: 0.1 })).toMatchObject(told('fade-out of "Clip 3"'));
  expect(await fade(4, { fadeInSeconds: 0.1 })).toMatchObject(told('fade-in of "Clip 4"'));
  expect(await fade(4, { fadeOutSeconds: 0.1 })).not.toHaveProperty("data.warnings");
});

it("keeps the crossfade between recordings that are copied together, and with their track", async () => {
  const { durationSeconds } = clipOf(3).audioState!.crossfadeToNext!;
  const copyTo = (clipName: string, startBeat: number) => {
    // The last character of "Clip 3" or "Clip 4" is the number that clipOf wants.
    const { version: expectedVersion } = clipOf(Number(clipName.at(-1)));
    return { op: "duplicate", trackName: "Track 2", clipName, expectedVersion, startBeat, name: `At ${startBeat}` };
  };
  // Both copies of clip 3 come before those of clip 4, so neighbours in the list don't belong
  // together. The right pairs are found by place: 20 with 24 and 40 with 44, four beats apart like
  // the originals.
  const copies = [copyTo("Clip 3", 20), copyTo("Clip 3", 40), copyTo("Clip 4", 24), copyTo("Clip 4", 44)];
  // Copies of copies within the same call: 80 is made from "At 20" and 84 from "At 24". These have
  // existed for a few steps only and go by version 1.
  const again = [80, 84].map((startBeat) => {
    const made = { trackName: "Track 2", clipName: `At ${startBeat - 60}`, expectedVersion: 1 };
    return { op: "duplicate", ...made, startBeat, name: `At ${startBeat}` };
  });
  const { data } = await call("edit_arrangement", { operations: [...copies, copyTo("Clip 3", 60), ...again] });
  const crossfadeTo = (nextClipName: string) => ({ crossfadeToNext: { nextClipName, durationSeconds } });
  const told = (data as { audioClips: { clipName: string; audioState: object }[] }).audioClips;
  expect(Object.fromEntries(told.map(({ clipName, audioState }) => [clipName, audioState]))).toMatchObject({
    "At 20": crossfadeTo("At 24"),
    "At 40": crossfadeTo("At 44"),
    "At 60": expect.not.objectContaining({ crossfadeToNext: expect.anything() }),
    "At 80": crossfadeTo("At 84"),
  });

  await call("edit_tracks", { operations: [{ op: "duplicate", trackName: "Track 2", name: "Copy" }] });
  const { clips, tracks } = port.getSnapshot().entities;
  const copied = [...clips.values()].filter(({ trackId }) => tracks.get(trackId)!.name === "Copy");
  // Four pairs are on the track by now: the originals and those at 20, 40 and 80. In the copied
  // track each has to point to its own new neighbour.
  expect(copied.filter(({ audioState }) => audioState?.crossfadeToNext)).toHaveLength(4);
});

it("moves clips to each other's places, and refuses what has no room in the end", async () => {
  // Kept for their ids and names only. Start and version are read from the port each time, since
  // every round changes them.
  const clips = [1, 2, 5].map((number) => clipOf(number));
  const starts = () => clips.map(({ id }) => port.getSnapshot().entities.clips.get(id)!.startBeat);
  const moveTo = (...beats: number[]) => {
    const versions = clips.map(({ id }) => port.getSnapshot().entities.clips.get(id)!.version);
    const operations = beats.map((startBeat, index) => ({
      op: "move",
      trackName: "Track 1",
      clipName: clips[index]!.name,
      expectedVersion: versions[index],
      startBeat,
    }));
    return call("edit_arrangement", { operations });
  };
  const [first, second, third] = starts() as [number, number, number];
  // The first round shifts all by 4 beats, the second shifts them back, and the third passes the
  // places round in a ring. Done one by one, a clip would meet another that is about to leave.
  for (const places of [
    [first + 4, second + 4, third + 4],
    [first, second, third],
    [second, third, first],
  ]) {
    expect(await moveTo(...places)).toMatchObject({ status: "success" });
    expect(starts()).toEqual(places);
  }
  // The third clip would begin one beat after the second, and both stay there. Only the final
  // arrangement is judged, and this one has no room.
  expect(await moveTo(first, second, second + 1)).toMatchObject(refusal(/^Clip overlaps an existing clip/, "P0001"));
});

it("puts parts of a recording side by side, though a rounding lays them over one another", async () => {
  // A plain recording of 10 seconds, at 79 BPM a little over 13 beats, which is enough for the
  // cuts at 4 and 8.
  const audioState = testAudioState({ sourceStartSeconds: 0, sourceDurationSeconds: 10 });
  await userEdits(
    { type: "project.update", updates: { tempo: 79 } },
    { type: "clip.delete", clipId: clipOf(3).id },
    { type: "clip.update", clipId: clipOf(4).id, patch: { startBeat: 0, audioState } },
  );
  const on = (clipName: string, expectedVersion = 1) => ({ trackName: "Track 2", clipName, expectedVersion });
  const whole = on("Clip 4", clipOf(4).version);
  // Cuts the take into three, drops the first part and moves the others to the front. A length of
  // 3.038 seconds is 3.038 × 79/60, about 4.00003 beats, and would reach over the next clip by
  // that trace. Such a difference comes from rounding and may not cause a refusal.
  const operations = [
    { op: "split", ...whole, splitBeat: 4, name: "B" },
    { op: "split", ...on("B"), splitBeat: 8, name: "C" },
    { op: "delete", ...whole },
    { op: "move", ...on("B"), startBeat: 0 },
    { op: "move", ...on("C"), startBeat: 4 },
    // Four beats are 3.03797 seconds.
    { op: "audio_trim_right", ...on("C"), sourceDurationSeconds: 3.038 },
    { op: "duplicate", ...on("C"), startBeat: 8, name: "D" },
    { op: "audio_trim_right", ...on("C"), sourceDurationSeconds: 2 },
    { op: "audio_trim_right", ...on("C"), sourceDurationSeconds: 3.038 },
  ];
  const { status, data } = await call("edit_arrangement", { operations });
  expect(status).toBe("success");
  // The tiny correction isn't reported either. The agent got what it asked for, as far as it could
  // write it down.
  expect(data).not.toHaveProperty("clampedValues");
  const clips = [...port.getSnapshot().entities.clips.values()].filter(({ trackId }) => trackId === AUDIO);
  expect(clips.map(({ name, startBeat }) => [name, startBeat])).toEqual([
    ["B", 0],
    ["C", 4],
    ["D", 8],
  ]);
});

it("keeps a crossfade when its recordings are copied or moved to beats that are rounded up", async () => {
  const between = [clipOf(3), clipOf(4)] as const;
  // Two seconds are 4.6666… beats.
  await userEdits(
    { type: "project.update", updates: { tempo: 140 } },
    { type: "clip.move", clipId: between[1].id, startBeat: 14 / 3 },
  );
  const on = (number: number) => {
    const { name: clipName, version: expectedVersion } = clipOf(number);
    return { trackName: "Track 2", clipName, expectedVersion };
  };
  const crossfade = { op: "audio_set_crossfade", ...on(3), nextClipName: between[1].name, durationSeconds: 0.5 };
  expect(await call("edit_arrangement", { operations: [crossfade] })).toMatchObject({ status: "success" });
  const both = (op: string, first: number, second: number) =>
    call("edit_arrangement", {
      operations: [
        { op, ...on(3), startBeat: first },
        { op, ...on(4), startBeat: second },
      ],
    });
  const kept = { data: { audioClips: [{ audioState: { crossfadeToNext: { durationSeconds: 0.5 } } }, {}] } };
  // The agent writes three decimals, so the distance is 4.667 and leaves a gap of about 0.0003
  // beats. Taken literally, the clips wouldn't touch, and the crossfade would end.
  expect(await both("duplicate", 32, 36.667)).toMatchObject(kept);
  expect(await both("move", 64, 68.667)).toMatchObject(kept);
  // Close to six decimals, which 68.667 itself wouldn't pass. The clip is thus put exactly at the
  // end of the one before it.
  expect(clipOf(4).startBeat).toBeCloseTo(64 + 14 / 3, 6);
});

it("tells the way out where a faster tempo has laid recordings over one another", async () => {
  const audioState = testAudioState({ sourceStartSeconds: 0, sourceDurationSeconds: 2 });
  // Three loops of 2 seconds, 4 beats each at 120 BPM, without a gap. At 126 they last 4.2 beats
  // and reach 0.2 beats into one another.
  const loops = [0, 4, 8].map((startBeat, index): ProjectOperation => {
    const clip = { id: uuid("c", 11 + index), trackId: AUDIO, name: `Loop ${index + 1}`, startBeat };
    return { type: "clip.create", clip: { ...clip, asset: testAsset, audioState } };
  });
  await userEdits(
    ...[3, 4].map((number): ProjectOperation => ({ type: "clip.delete", clipId: clipOf(number).id })),
    { type: "project.update", updates: { tempo: 120 } },
    ...loops,
    { type: "project.update", updates: { tempo: 126 } },
  );
  const trim = (sourceDurationSeconds: number, ...names: string[]) => {
    const clips = [...port.getSnapshot().entities.clips.values()].filter(({ name }) => names.includes(name));
    const edit = { op: "audio_trim_right", trackName: "Track 2", sourceDurationSeconds };
    const operations = clips.map(({ name, version }) => ({ ...edit, clipName: name, expectedVersion: version }));
    return call("edit_arrangement", { operations });
  };
  const wayOut = /In the way is "Loop 1".+First trim each of them .+ from the first to the last/;
  // Shortening "Loop 2" doesn't help, as its start still lies under the end of "Loop 1". The
  // refusal explains the whole way: trim them one after the other from the first to the last.
  expect(await trim(1, "Loop 2")).toMatchObject(refusal(wayOut));
  // Onto another clip, it finds no room for the usual reason.
  const { version: expectedVersion } = clipOf(13);
  const onto = { op: "move", trackName: "Track 2", clipName: "Loop 3", expectedVersion, startBeat: 1 };
  const refused = await call("edit_arrangement", { operations: [onto] });
  // The pattern ends after the beats, so the advice on trimming must be missing. This overlap
  // comes from the move and not from the tempo.
  expect(refused).toMatchObject(refusal(/In the way is "Loop 1" on track "Track 2", from beat \S+ to \S+\.$/));
  // A bar is 1.90476 seconds now.
  expect(await trim(1.905, "Loop 1", "Loop 2", "Loop 3")).toMatchObject({ status: "success" });
  expect(await trim(1, "Loop 2")).toMatchObject({ status: "success" });
});

it("lets the pieces of a take run on as they were played after a faster tempo", async () => {
  const audioState = testAudioState({ sourceStartSeconds: 0, sourceDurationSeconds: 8 });
  // Three pieces of 8 seconds, which are 16 beats at 120 BPM, so they follow one another from beat
  // 4 on.
  const pieces = [4, 20, 36].map((startBeat, index): ProjectOperation => {
    const clip = { id: uuid("c", 11 + index), trackId: AUDIO, name: `Piece ${index + 1}`, startBeat };
    return { type: "clip.create", clip: { ...clip, asset: testAsset, audioState } };
  });
  await userEdits(
    ...[3, 4].map((number): ProjectOperation => ({ type: "clip.delete", clipId: clipOf(number).id })),
    { type: "project.update", updates: { tempo: 120 } },
    ...pieces,
  );
  await call("edit_project", { updates: { tempo: 140 } });
  // The same seconds at 140 BPM: 2 seconds are 4.667 beats, 10 are 23.333 and 18 are 42. Each
  // piece lasts 18.667 beats now, so the first ones reach over the old place of the next until the
  // whole batch is done.
  const operations = [4.667, 23.333, 42].map((startBeat, index) => {
    const { name: clipName, version: expectedVersion } = clipOf(11 + index);
    return { op: "move", trackName: "Track 2", clipName, expectedVersion, startBeat };
  });
  expect(await call("edit_arrangement", { operations })).toMatchObject({ status: "success" });
  const placed = [11, 12, 13].map((number) => clipOf(number));
  for (const [index, { startBeat, lengthBeats }] of placed.entries()) {
    // Back in seconds, the starts are 2, 10 and 18, as they were played. The length is held to six
    // decimals, which shows that no piece was shortened to make it fit.
    expect(startBeat / (140 / 60)).toBeCloseTo(2 + 8 * index, 2);
    expect(lengthBeats / (140 / 60)).toBeCloseTo(8, 6);
  }
});

it("lets clips of two tracks trade places, also when they have the same name", async () => {
  // Looked up by id throughout, because the two clips have the same name and change their tracks.
  const clipAt = (id: string) => port.getSnapshot().entities.clips.get(id)!;
  const { id: first, name: clipName, startBeat } = clipOf(1);
  const trackName = port.getSnapshot().entities.tracks.get(DRUMS)!.name;
  // Puts a clip of the same name at the same beat on the drum track, so name, place and track
  // clash as soon as one of them moves.
  const copy = { op: "duplicate", trackName: "Track 1", clipName, destinationTrackName: trackName, name: clipName };
  await call("edit_arrangement", { operations: [{ ...copy, startBeat, expectedVersion: clipAt(first).version }] });
  const second = [...port.getSnapshot().entities.clips.values()].find(({ trackId }) => trackId === DRUMS)!.id;
  // After the first step, two clips called the same would lie on the drum track. The second step
  // still has to mean the one that was there before the call, as its track name was written with
  // that in mind.
  const operations = [
    { trackName: "Track 1", destinationTrackName: trackName, expectedVersion: clipAt(first).version },
    { trackName, destinationTrackName: "Track 1", expectedVersion: clipAt(second).version },
  ].map((edit) => ({ op: "retarget", clipName, ...edit }));
  expect(await call("edit_arrangement", { operations })).toMatchObject({ status: "success" });
  expect([clipAt(first), clipAt(second)]).toMatchObject([
    { trackId: DRUMS, name: clipName, startBeat },
    { trackId: SYNTH, name: clipName, startBeat },
  ]);
});

it("lets a clip that lies on another one stay there when it gets a new name", () => {
  // Calls the ordering directly, with two clips that overlap by one beat. A rename changes no
  // place, so the overlap is none of its business and the operation has to come back as it was.
  const clips = [testClip(1), testClip(2, { startBeat: testClip(1).startBeat + 1 })];
  const rename = { type: "clip.update", clipId: clips[0]!.id, patch: { name: "Verse" } } as const;
  expect(orderMoves([rename], testSnapshot({ clips }))).toEqual([rename]);
});

// These edits count in beats or need a clip made of notes, while a recording is measured in
// seconds. The last row names clip 3 as the next one, though it lies before clip 4.
it.each<[object, RegExp]>([
  [{ op: "create", clipName: "New", startBeat: 40 }, /^Cannot create clips on audio tracks/],
  [{ op: "resize", lengthBeats: 2 }, /^Audio clips cannot be resized in beats/],
  [{ op: "move", startBeat: 40, contentOffsetBeats: 1 }, /^Audio source edits use explicit seconds/],
  [{ op: "audio_set_crossfade", nextClipName: "Clip 3", durationSeconds: 1 }, /^Crossfade requires the named next/],
])("refuses %j on an audio track", async (operation, message) => {
  const { version: expectedVersion } = clipOf(4);
  // The row that creates a clip brings a name of its own and has no version, as nothing exists
  // yet. The others are about clip 4 and need one.
  const names = { trackName: "Track 2", clipName: "Clip 4", ...("clipName" in operation ? {} : { expectedVersion }) };
  expect(await call("edit_arrangement", { operations: [{ ...names, ...operation }] })).toMatchObject(refusal(message));
});

it("sets a clip's peak by its source, measured again when the user has edited meanwhile", async () => {
  const { name: clipName, version: expectedVersion } = clipOf(4);
  const operations = [{ op: "audio_peak_normalize", trackName: "Track 2", clipName, expectedVersion }];
  // The first measurement is disturbed by an edit of the user's, so its result belongs to an older
  // state and a second one has to follow. The function may ask for its own call count, because it
  // runs only after the constant has been set.
  const measurePeak = vi.fn(async () => {
    if (measurePeak.mock.calls.length === 1) await userEdits({ type: "project.update", updates: { name: "Renamed" } });
    return -7;
  });
  const clientOpId = `call-${++calls}`;
  const { extras } = await runEditArrangement({ operations }, port, { clientOpId, measurePeak });
  expect(extras).toMatchObject({ analyzedAudio: true, heardAudio: false });
  // The source peaks at -7 dB, and a gain of 6 brings it to -1. The gain is worked out from the
  // source, so an older gain on the clip doesn't add to it.
  expect(clipOf(4).audioState!.gainDb).toBe(6);
  expect(measurePeak).toHaveBeenCalledTimes(2);
  // The same clientOpId again. The count stays at two, so the finished result is used and the
  // recording isn't measured a third time.
  await runEditArrangement({ operations }, port, { clientOpId, measurePeak });
  expect(measurePeak).toHaveBeenCalledTimes(2);

  expect(extras).not.toHaveProperty("unreachedPeaks");

  const again = () => ({ operations: [{ ...operations[0], expectedVersion: clipOf(4).version }] });
  // A peak of -40 would need a gain of 39, and 24 is as far as it goes, as the next test shows.
  // The clip is still set, and the answer names it as one that didn't get there.
  const quiet = await runEditArrangement(again(), port, { measurePeak: async () => -40 });
  expect(quiet.extras).toMatchObject({ unreachedPeaks: [{ clipName }] });
  // Null stands for silence. No gain could bring that to a level, so this is refused.
  const silent = runEditArrangement(again(), port, { measurePeak: async () => null });
  await expect(silent).rejects.toThrow("the selected source range is silent");
  let isCurrent = true;
  const stopped = runEditArrangement(again(), port, {
    isCurrent: () => isCurrent,
    async measurePeak() {
      // The work is called off while the measurement is running, and the host then fails with
      // words of its own. What the caller sees has to be the cancellation and not that error.
      isCurrent = false;
      throw new Error("Canceled in the host");
    },
  });
  await expect(stopped).rejects.toThrow("Tool invocation cancelled");
});

it("says which values a clip couldn't take as they were asked for", async () => {
  const { name: clipName } = clipOf(4);
  const edit = (...edits: object[]) => {
    const audio = { trackName: "Track 2", clipName, expectedVersion: clipOf(4).version };
    return call("edit_arrangement", { operations: edits.map((each) => ({ ...audio, ...each })) });
  };
  const trim = (sourceDurationSeconds: number) => ({ op: "audio_trim_right", sourceDurationSeconds });
  // Both values are too large and are taken as far as possible. The answer gives the value that
  // was used, the one that was asked for, and the reason.
  expect(await edit(trim(500), { op: "audio_set_gain", gainDb: 80 })).toMatchObject({
    data: {
      clampedValues: [
        expect.stringMatching(/sourceDurationSeconds \S+ and not 500: the recording has no more/),
        expect.stringMatching(/gainDb 24 and not 80/),
      ],
    },
  });
  const slip = { op: "audio_slip", sourceStartSeconds: 0.1 };
  // Three changes that each fit. The length after the last one, 2.5 seconds, is what the next
  // steps rely on.
  const shortened = await edit(trim(3), slip, { op: "audio_trim_left", sourceDurationSeconds: 2.5 });
  expect(shortened.data).not.toHaveProperty("clampedValues");
  // Clip 3 has to go first, since it occupies beat 0.
  const first = { op: "delete", clipName: clipOf(3).name, expectedVersion: clipOf(3).version };
  expect(await edit(first, { op: "move", startBeat: 0 })).toMatchObject({ status: "success" });
  // Drawing out the left edge by 0.3 seconds would start the clip before beat 0. The sound would
  // be there, so the text has to give the song as the reason and not the recording.
  expect(await edit({ op: "audio_trim_left", sourceDurationSeconds: 2.8 })).toMatchObject({
    data: { clampedValues: [expect.stringMatching(/not 2.8: the recording has more, but the song begins at beat 0/)] },
  });
  // The clip plays 2.5 seconds, and 7.5 + 2.5 = 10, the end of the recording. The slip stops there
  // instead of shortening the clip.
  expect(await edit({ op: "audio_slip", sourceStartSeconds: 8 })).toMatchObject({
    data: {
      clampedValues: [expect.stringMatching(/sourceStartSeconds 7.5 and not 8: from there, the recording is shorter/)],
    },
  });
  const fade = { op: "audio_set_fades", fadeOutSeconds: 0.1 };
  const split = { op: "split", splitBeat: clipOf(4).startBeat + 0.5 };
  // The first trim is overruled by the second, and the split leaves the clip shorter than both
  // said. These differences come from the agent's own steps and not from a limit, so none is
  // reported.
  const { data } = await edit(trim(2), trim(1), { op: "audio_set_gain", gainDb: -3 }, fade, split);
  expect(data).not.toHaveProperty("clampedValues");
});

/**
 * Two situations of the studio: in one, certain presets are installed and nothing may be fetched,
 * in the other the agent may download. Tests further up use `device` as well, which works because
 * their bodies run after the whole module was read.
 */
const installed = { clientContext: { installedPresetIds: ["Sine Wave", "Flute:default"] } };
const downloads = { clientContext: { agentCanDownloadInstruments: true } };
const device = (operations: object[], context?: Record<string, unknown>, trackId = SYNTH) =>
  call("edit_device", { trackId, operations }, context);

it("tells the agent which scales and meters there are before it takes one that there isn't", () => {
  const { description } = getToolDefinition("edit_project")!;
  const settings = [...SCALES.map(({ name }) => name), ...TIME_SIGNATURE_OPTIONS];
  // Collects the names that the description lacks, so a failure shows which ones they are instead
  // of a bare false.
  expect(settings.filter((name) => !(description as string).includes(name))).toEqual([]);
});

it("gives a kit its own sounds back by way of another instrument, keeps the user's samples otherwise, and names its pads", async () => {
  vi.spyOn(instrumentInstallService, "isInstalled").mockReturnValue(true);
  const context = { clientContext: { installedPresetIds: ["Tr808:default"] } };
  // The kit that the track already has. Assigning it again isn't a change of instrument, so the
  // user's sample on pad 36 stays, even with clear_patch behind it.
  const kit = { op: "assign", instrumentId: "Tr808" };
  const another = { op: "assign", instrumentId: SYNTH_FACTORY_PRESET_CATALOG[0]!.id };
  const samples = trackOf(DRUMS).instrumentSource;
  expect(await device([kit, { op: "clear_patch" }], context, DRUMS)).toMatchObject({ status: "success" });
  expect(trackOf(DRUMS).instrumentSource).toMatchObject(samples!);
  // Over another instrument and back, the kit starts afresh. The sample is gone then, and the
  // answer names its pad and label. The note map tells which sound lies on which note, for an
  // agent that is about to write a rhythm.
  expect(await device([another, kit], context, DRUMS)).toMatchObject({
    status: "success",
    data: {
      clearedDrumPads: [{ midiNote: 36, label: "My kick" }],
      noteMap: expect.arrayContaining([{ label: "Cowbell", midiNotes: [56] }]),
    },
  });
  expect(trackOf(DRUMS)).toMatchObject({ instrumentId: "Tr808", deviceKind: "drums" });
});

it("gives a track another instrument, and judges the later edits by it", async () => {
  vi.spyOn(instrumentInstallService, "isInstalled").mockReturnValue(true);
  const flute = { op: "assign", presetId: "flute" };
  const cutoff = { op: "set_param", path: "instrument.synth.filter.cutoffHz", value: 500 };
  // The flute is a sampler, so the second step has no synthesizer filter to turn. It is judged by
  // the instrument from the first step, though the track still has a synth when the call begins.
  expect(await device([flute, cutoff], installed)).toMatchObject(refusal(/^Wrong device family/, "VALIDATION_ERROR"));
  expect(await device([{ ...flute, deviceKind: "drums" }], installed)).toMatchObject(
    refusal('Preset "Flute:default" resolves to deviceKind "sampler", not "drums"'),
  );
  // The library knows the piano, but it isn't installed and the agent may not download here. The
  // refusal names what can be had instead.
  expect(await device([{ op: "assign", instrumentId: "Piano" }], installed)).toMatchObject(
    refusal(/^Piano is not installed\. Open "Manage instruments" .* others: Flute/, "INVALID_INPUT"),
  );
  expect(await device([{ op: "assign", instrumentId: "Flutes" }], installed)).toMatchObject(
    refusal(/^Unknown instrument: Flutes\. Try one of: Flute/, "INVALID_INPUT"),
  );
  // Its next call then learns that this one has to be downloaded first.
  expect(await device([{ op: "assign", instrumentId: "Pianos" }], installed)).toMatchObject(
    refusal(/^Unknown instrument: Pianos\. Try one of: Piano/, "INVALID_INPUT"),
  );
  expect(await device([flute], installed, AUDIO)).toMatchObject(refusal(/^Audio tracks do not support instrument/));
  expect(await device([flute], installed, DRUMS)).toMatchObject({
    status: "success",
    data: { clearedDrumPads: [{ midiNote: 36, label: "My kick" }] },
  });
  expect(trackOf(DRUMS)).toMatchObject({ presetId: "Flute:default", instrumentId: "Flute", deviceKind: "sampler" });

  // The synthesizer's own sounds need no download, and are heard whatever the track sounded like.
  const { id, patch } = SYNTH_FACTORY_PRESET_CATALOG[0]!;
  expect(await device([{ op: "assign", instrumentId: id }, cutoff], installed)).toMatchObject({ status: "success" });
  // Track 1 came with a master level of 0.9. The expected sound is the factory patch with nothing
  // but the new cutoff, so a leftover of the old patch would show.
  const heard = resolveTrackSynthPatch(id, trackOf(SYNTH).instrumentSource);
  expect(heard).toEqual({ ...normalizeSynthPatch(patch), filter: { ...patch.filter, cutoffHz: 500 } });
});

it("leaves an instrument alone that the user has chosen since it looked, until it looks again", async () => {
  const run = { runId: "sounds" };
  // From this look on, the run knows which sound the track had, and later edits are held against
  // it.
  await call("inspect_device", { trackId: SYNTH }, run);
  const factoryBass = "ravo.synth.factory.bass.02";
  const chosen = { presetId: factoryBass, instrumentId: factoryBass };
  await userEdits({ type: "device.assign", trackId: SYNTH, deviceKind: "synth", ...chosen });
  const operations = [{ op: "set_param", path: "instrument.synth.filter.cutoffHz", value: 300 }];
  const edit = (answer = run) => call("edit_device", { trackId: SYNTH, operations }, answer);
  const refused = refusal(/ plays "Warm Bass" now, no longer "Init"/);
  // Two calls in separate answers, and both are refused. Having been told once isn't enough here:
  // the agent has to look at the new sound before it changes it.
  expect([await edit(), await edit()]).toMatchObject([refused, refused]);
  const together = { ...run, answerId: "look-and-edit" };
  await call("inspect_device", { trackId: SYNTH }, together);
  // Look and edit come from the same answer, so the edit was written without knowing what the look
  // would show. The next answer has it, and its edit passes.
  expect(await edit(together)).toMatchObject(refused);
  expect(await edit()).toMatchObject({ status: "success" });
  await userEdits({ type: "device.assign", trackId: SYNTH, deviceKind: "synth", presetId: "Sine Wave" });
  // Saving over a preset or generating a sample for an oscillator also depends on the sound that
  // the agent has in mind, so both are stopped in the same way.
  const overwriting = { op: "overwrite", id: USER_PRESET, trackId: SYNTH };
  expect(await call("edit_user_preset", overwriting, run)).toMatchObject(refusal(/ plays "Init" now/));
  const request = { prompt: "A click", category: "pluck", durationMs: 1000 };
  const workflow = { action: "generate_one_shot", trackId: SYNTH, oscillator: "oscB", request };
  expect(await call("edit_device", { workflow }, run)).toMatchObject(refusal(/ plays "Init" now/));

  // A fixed toolCallId, to send the same assignment twice. In between, the user picks another
  // sound.
  const lost = { ...run, toolCallId: "answer-was-lost" };
  const assign = { trackId: SYNTH, operations: [{ op: "assign", deviceKind: "synth", presetId: "Saw Wave" }] };
  await call("inspect_device", { trackId: SYNTH }, run);
  expect(await call("edit_device", assign, lost)).toMatchObject({ status: "success" });
  await userEdits({ type: "device.assign", trackId: SYNTH, deviceKind: "synth", presetId: "Sine Wave" });
  // The repeated call returns the old result and changes nothing. It must not count as knowledge
  // of the present sound either, which the refused edit after it proves.
  expect(await call("edit_device", assign, lost)).toMatchObject({ data: { idempotent: true } });
  expect(await edit()).toMatchObject(refusal(/ plays "Init" now/));
});

// The third column is what gets lost. For the synth only the level is named, for the kit the tone
// as well.
it.each([
  ["Sub Bass", "synth", "levelDb -11"],
  ["Tr808", "drums", "levelDb -11, tone 0.25"],
])(
  "gives %s its own level on a track whose sampler was turned down, and says what that was",
  async (instrumentId, deviceKind, lost) => {
    vi.spyOn(instrumentInstallService, "isInstalled").mockReturnValue(true);
    const context = { clientContext: { installedPresetIds: ["Tr808:default"] } };
    // A sampler turned down by 11 dB. If the level stayed, the new instrument would be far too
    // soft, and nobody would know why.
    const updates = {
      deviceKind: "sampler",
      instrumentId: "Flute",
      presetId: "Flute:default",
      instrumentSource: { levelDb: -11, tone: 0.25 },
    } as const;
    await userEdits({ type: "track.update", trackId: SYNTH, updates });
    expect(await device([{ op: "assign", instrumentId }], context)).toMatchObject({
      data: { warnings: [`Gone with the former instrument, and to be set again if that one comes back: ${lost}.`] },
    });
    expect(trackOf(SYNTH)).toMatchObject({ deviceKind, instrumentSource: { levelDb: 0 } });
  },
);

it("says what another instrument has taken along of the former sound, and which of its lanes go on", async () => {
  vi.spyOn(instrumentInstallService, "isInstalled").mockReturnValue(true);
  // Two ready assignments, of which the first is used twice.
  const [bass, flute] = ["Sub Bass", "Flute"].map((instrumentId) => ({ op: "assign", instrumentId }));
  const lane = testLane("sweep", { kind: "instrument", trackId: SYNTH, param: "filter.cutoffHz" }, 500);
  await userEdits({ type: "automation.lane.create", lane });
  const changes = "Whatever was changed in the former sound is gone, and only undo brings it back.";
  const sweep = expect.stringMatching(/automation goes on .*: filter\.cutoffHz \(lane "sweep"\)\.$/);
  // The track's patch differs from its preset in the master level, so a change is really lost. The
  // lane is named because it fits the new synth too and goes on moving its filter.
  expect(await device([bass!], installed)).toMatchObject({ data: { warnings: [changes, sweep] } });
  // The same sound again, unchanged this time. There is nothing to lose any more, and only the
  // lane remains to be told.
  expect(await device([bass!], installed)).toMatchObject({ data: { warnings: [sweep] } });

  await userEdits({ type: "automation.lane.delete", laneId: "sweep" });
  // A recording by the user in place of a library sound. Its label is named in the warning, since
  // choosing an instrument again wouldn't bring it back.
  const samplerSample = { asset: testAsset, label: "My voice", rootMidiNote: 60 };
  const updates = { deviceKind: "sampler", instrumentSource: { samplerSample } } as const;
  await userEdits({ type: "track.update", trackId: SYNTH, updates });
  expect(await device([flute!], installed)).toMatchObject({
    data: { warnings: ['The user\'s sample "My voice" is gone, and only undo brings it back.'] },
  });
});

// "Sub Bass" exists in the synthesizer and in the library. The synth's own sound needs no download
// and so is the default, in any letter case, and a deviceKind of "sampler" asks for the other one.
it.each([
  [{ instrumentId: "Sub Bass" }, "synth"],
  [{ instrumentId: "sub bass" }, "synth"],
  [{ instrumentId: "Sub Bass", deviceKind: "sampler" }, "sampler"],
])("gives the synth's sound of a name that the library has, too, unless that one is meant: %o", async (meant, kind) => {
  vi.spyOn(instrumentInstallService, "isInstalled").mockReturnValue(true);
  expect(await device([{ op: "assign", ...meant }], downloads)).toMatchObject({ status: "success" });
  expect(trackOf(SYNTH).deviceKind).toBe(kind);
});

it("waits for a download only as long as the agent works, and edits the track as it is then", async () => {
  const piano = [{ op: "assign", instrumentId: "Piano" }];
  const install = vi.spyOn(instrumentInstallService, "install");
  let signal: AbortSignal | undefined;
  let isCurrent = true;
  // The download never ends, and the agent is stopped as soon as it has begun. The promise that
  // stays open shows that the tool gives up by itself and doesn't wait for it.
  install.mockImplementationOnce((_id, options) => {
    signal = options?.signal;
    isCurrent = false;
    return new Promise(() => {});
  });
  const stopped = await device(piano, { ...downloads, isCurrent: () => isCurrent });
  expect(stopped).toMatchObject({ status: "canceled" });
  // The signal is aborted too, so the host can end its download.
  expect(signal?.aborted).toBe(true);

  install.mockRejectedValueOnce(new Error("No space left"));
  expect(await device(piano, downloads)).toMatchObject(refusal("Failed to download instrument: No space left"));
  // The user deletes the track while the download runs. Had the tool kept the track from before,
  // it would edit something that is gone.
  install.mockImplementationOnce(async () => void (await userEdits({ type: "track.delete", trackId: SYNTH })));
  expect(await device(piano, downloads)).toMatchObject(refusal(`Track not found: ${SYNTH}`, "ENTITY_NOT_FOUND"));
});

it("awaits an instrument that is on its way, and downloads no other unasked", async () => {
  const install = vi.spyOn(instrumentInstallService, "install").mockResolvedValue(undefined as never);
  const flute = [{ op: "assign", instrumentId: "Flute" }];
  // Without leave to download, the missing flute is refused, and install isn't even tried.
  expect(await device(flute, installed)).toMatchObject(refusal(/^Flute is not installed\./, "INVALID_INPUT"));
  expect(install).not.toHaveBeenCalled();
  // Now the flute is being installed already, by somebody else's wish. Waiting for it isn't a
  // download of the agent's own, so the assignment may go on.
  vi.spyOn(instrumentInstallService, "isOnItsWay").mockReturnValue(true);
  expect(await device(flute, installed)).toMatchObject({ status: "success" });
  expect(install).toHaveBeenCalledWith("Flute", expect.anything());
});

/**
 * A preset as the desktop app hands it over. The payload and the file path are there to be left
 * out: the test of the library compares the answers with an object that has neither.
 */
const envelope = (fields: object = {}) => ({
  id: USER_PRESET,
  name: "My Bass",
  deviceKind: "synth",
  schemaVersion: 1,
  category: "bass",
  payload: { patch: LOUD_PATCH },
  lineage: { factoryPresetId: "ravo.synth.factory.bass.01" },
  filePath: "/home/jo/x",
  ...fields,
});

function userLibrary(...presets: object[]) {
  // Makes functions that answer in the form of the desktop bridge, with `ok` and a value. Being
  // mocks, they also let a test count the calls and read what they were given.
  const ok = (value?: unknown) => async () => ({ ok: true, value });
  const bridge = {
    list: vi.fn(ok(presets)),
    get: vi.fn(ok(presets[0])),
    save: vi.fn(ok(envelope())),
    overwrite: vi.fn(ok(envelope())),
    delete: vi.fn(ok()),
    materializeForProject: vi.fn(ok(LOUD_PATCH)),
  };
  // Written onto the existing desktop object and not stubbed, so the cleanup after a test doesn't
  // remove it. A test that needs other presets calls this function again.
  Object.assign(globalThis.corvaneDesktop!, { userPresets: bridge });
  return bridge;
}

it("gives a track the sound of a user preset, once, after the last assignment", async () => {
  const { materializeForProject } = userLibrary(envelope());
  const volume = { op: "set_param", path: "instrument.synth.masterLevel", value: 0.2 };
  const result = await device([
    { op: "assign", instrumentId: "my  bass" },
    { op: "assign", presetId: USER_PRESET },
    volume,
  ]);
  expect(result).toMatchObject({ status: "success" });
  // The sound is fetched once for two assignments, since only the last of them decides what the
  // track plays.
  expect(materializeForProject).toHaveBeenCalledOnce();
  // The volume step comes after the assignments and works on the fetched patch, so 0.2 has
  // replaced its 0.9.
  expect(trackOf(SYNTH)).toMatchObject({
    presetId: USER_PRESET,
    instrumentSource: { synthPatch: { masterLevel: 0.2 } },
  });
  // With two presets of the same name, a guess could give the track the wrong sound. The refusal
  // points to the id, which is unique.
  userLibrary(envelope(), envelope({ id: uuid("d", 8) }));
  expect(await device([{ op: "assign", instrumentId: "My Bass" }])).toMatchObject(
    refusal('Multiple user presets are named "My Bass". Assign by id instead.'),
  );
});

it("takes back what was changed in a user preset, and keeps its sound", async () => {
  const { materializeForProject } = userLibrary(envelope());
  const volume = { op: "set_param", path: "instrument.synth.masterLevel", value: 0.2 };
  await device([{ op: "assign", presetId: USER_PRESET }]);
  const patch = () => trackOf(SYNTH).instrumentSource?.synthPatch;
  // The patch as the preset gave it, kept for the comparisons that follow.
  const own = patch();
  await device([volume]);
  expect(patch()).not.toEqual(own);
  // For a user preset, clearing can't just drop the patch, because the patch is where its sound
  // lives in the project. It is fetched from the library again.
  expect(await device([{ op: "clear_patch" }])).toMatchObject({ status: "success" });
  expect(patch()).toEqual(own);
  materializeForProject.mockResolvedValue({ ok: true, value: undefined });
  // The library no longer has the sound. The volume step before it would have worked, but the
  // batch fails as a whole, and the patch stays as it was.
  expect(await device([volume, { op: "clear_patch" }])).toMatchObject({ status: "failure" });
  expect(patch()).toEqual(own);
});

it("manages the user's presets, and tells nothing of the library but their names", async () => {
  const library = userLibrary(envelope());
  const preset = { id: USER_PRESET, name: "My Bass", deviceKind: "synth", schemaVersion: 1, category: "bass" };
  const edit = (input: object) => call("edit_user_preset", input);
  expect(await edit({ op: "list" })).toMatchObject({ data: { op: "list", presets: [preset] } });
  await userEdits({ type: "device.assign", trackId: SYNTH, presetId: USER_PRESET, instrumentId: USER_PRESET });
  // Compared with toEqual, so an extra field such as the path or the payload would fail the test.
  // The name in the answer is the one that the mocked save returns, not " Copy ".
  expect((await edit({ op: "save", trackId: SYNTH, name: " Copy " })).data).toEqual({ op: "save", preset });
  // The track plays a user preset, so the copy remembers this one and the factory sound from which
  // it came. The spaces around the name are gone by the time it is saved.
  const lineage = { copiedFromUserPresetId: USER_PRESET, factoryPresetId: "ravo.synth.factory.bass.01" };
  expect(library.save).toHaveBeenCalledWith({ name: "Copy", patch: LOUD_PATCH, lineage });
  await edit({ op: "overwrite", id: USER_PRESET, trackId: SYNTH });
  // Overwriting gives a new sound only. Name and category are taken over from the preset that is
  // there.
  const overwritten = expect.objectContaining({ name: "My Bass", category: "bass" });
  expect(library.overwrite).toHaveBeenCalledWith(USER_PRESET, overwritten);
  expect((await edit({ op: "delete", id: USER_PRESET })).data).toEqual({ op: "delete", id: USER_PRESET });
  expect(await edit({ op: "save", trackId: DRUMS, name: "Kit" })).toMatchObject(
    refusal("User preset save requires a MIDI synth track.", "INVALID_INPUT"),
  );
  // Stands for the studio in a browser, where the desktop object offers no library. The refusal
  // has a code of its own, as no other input would help.
  Object.assign(globalThis.corvaneDesktop!, { userPresets: undefined });
  expect(await edit({ op: "list" })).toMatchObject(
    refusal("User presets require the desktop app.", "UNSUPPORTED_DEVICE"),
  );
});
