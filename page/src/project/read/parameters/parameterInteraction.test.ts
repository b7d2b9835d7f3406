/*
 * Drives mixer, effect and device edits through a studio page and checks three things: what the
 * player is told, what the project stores and what the overlay shows. Each test opens a project
 * with one track, takes hold of a control or applies a single edit, often lets somebody else
 * change the same track in between, and then commits. The player is a set of mocks bound once for
 * all tests, so calls, overlays and interceptors are cleared after each test. The last tests turn
 * to the sidecar audio client, which passes project changes on and repeats a playback refresh that
 * was refused.
 */
import type { AutomationLaneRecord, ProjectOperation, TrackRecord } from "@corvane/project-ops";
import { defaultSynthPatchForPreset, SYNTH_WAVEFORM_VOICE_PARAMS, type SynthPatch } from "@corvane/sound-catalog";
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { getAppView } from "../../../appState/appView.ts";
import { composeStoreSlices } from "../../../store/composeStoreSlices.ts";
import { closeProjectProjection } from "../../core/adoption/publishProjection.ts";
import { beginHistoryGesture } from "../../core/history/historyGesture.ts";
import { currentHistory } from "../../core/history/undoHistory.ts";
import { submitProjectOps } from "../../core/mutations/submitProjectMutation.ts";
import { getWorkingAppView } from "../../core/projection/workingAppView.ts";
import { openProject, openStudioPage, type StudioPage } from "../../core/testing/openStudioPage.ts";
import { testId, testProject, testTrack } from "../../core/testing/projects.ts";
import type { ResolvedDevice } from "./instrumentChange.ts";
import {
  applyParameterEdit,
  beginParameterOverlay,
  cancelParameterOverlay,
  commitParameterInteraction,
  previewParameterInteraction,
  readTrackMixerValue,
} from "./parameterInteraction.ts";
import {
  getParameterOverlay,
  parameterInteractionSlice,
  parameterInteractionStore,
} from "./parameterInteractionSlice.ts";
import { type ParameterRuntime, parameterRuntime, playbackRefresh } from "./parameterRuntime.ts";
import { createSidecarAudioClient } from "./sidecarAudioClient.ts";

/**
 * Has to be the id that testTrack(1) gives its track in open(), or track() and the three targets
 * would point at nothing.
 */
const TRACK = testId(1);
/**
 * A plain map would give every target the union of the three domains. The cast gives each its own
 * literal domain, which is what ties the updates passed with it to the right type.
 */
const [mixer, effect, device] = (["mixer", "effect", "device"] as const).map((domain) => ({
  domain,
  trackId: TRACK,
})) as [
  { domain: "mixer"; trackId: string },
  { domain: "effect"; trackId: string },
  { domain: "device"; trackId: string },
];
/**
 * The device mock answers false unless a test queues a true. In the client tests below, that true
 * is what a playback refresh follows.
 */
const player = {
  applyMixerRuntime: vi.fn<ParameterRuntime["applyMixerRuntime"]>(),
  applyEffectRuntime: vi.fn<ParameterRuntime["applyEffectRuntime"]>(),
  applyDeviceRuntime: vi.fn<ParameterRuntime["applyDeviceRuntime"]>(async () => false),
};

let page: StudioPage;
let projectId: string;
/**
 * Counts up in open(), so that no two projects opened here share an id.
 */
let projectNumber = 200_000;

beforeAll(async () => {
  page = await openStudioPage();
  composeStoreSlices(parameterInteractionSlice).bind();
  parameterRuntime.bind(player);
});
afterAll(() => page.close());
beforeEach(() => open());
afterEach(() => {
  page.intercept(null);
  // The overlays live in a store that outlasts a test, and some tests end with a control still
  // held. As the track id is the same everywhere, the next beginParameterOverlay would join that
  // old hold instead of starting from the new project's value.
  parameterInteractionStore.getState().clearParameterOverlays();
  closeProjectProjection(projectId, { wasActive: true });
  vi.clearAllMocks();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

async function open(fields: Partial<TrackRecord> = {}, automationLanes: readonly AutomationLaneRecord[] = []) {
  projectNumber += 1;
  projectId = testId(projectNumber);
  await openProject({ ...testProject(projectId, [testTrack(1, fields)], []), automationLanes });
}

const track = () => getAppView().entities.tracks.get(TRACK)!;
/** What somebody else does to the track meanwhile. */
const others = (...ops: ProjectOperation[]) => submitProjectOps(projectId, ops, undefined);
const update = (updates: object): ProjectOperation => ({ type: "track.update", trackId: TRACK, updates });

// Both steps are made before a picture can be drawn, so the second is merged into the waiting
// first. Each is a function of the device it meets: the level goes from 0 to 1 and then to 2. Were
// the later update simply to replace the earlier one, the result would be 1.
it("lets two steps within one picture be two steps", async () => {
  await applyParameterEdit(device, { presetId: "Piano" });
  const generation = beginParameterOverlay(device);
  const louder = { instrumentSource: (now: ResolvedDevice) => ({ levelDb: (now.instrumentSource.levelDb ?? 0) + 1 }) };
  previewParameterInteraction(device, generation, louder);
  previewParameterInteraction(device, generation, louder);
  expect(await commitParameterInteraction(device, generation)).toBe("committed");
  expect(track().instrumentSource).toMatchObject({ levelDb: 2 });
});

it("lets a fader be heard once a picture, and writes it once", async () => {
  // Frames are collected and not run, so the test decides when a picture is drawn. One waiting
  // frame after ten steps shows that the steps share it.
  const frames: FrameRequestCallback[] = [];
  vi.stubGlobal("requestAnimationFrame", (frame: FrameRequestCallback) => frames.push(frame));
  vi.stubGlobal("cancelAnimationFrame", () => {});
  const gesture = beginHistoryGesture("mixer");
  const generation = beginParameterOverlay(mixer);
  // Taking hold of a control that is already held gives the same generation back, so both holders
  // write into one overlay.
  expect(beginParameterOverlay(mixer)).toBe(generation);
  for (let step = 1; step <= 10; step++) previewParameterInteraction(mixer, generation, { volume: step / 20 });
  previewParameterInteraction(mixer, generation, { pan: 0.5 });
  expect([frames.length, player.applyMixerRuntime.mock.calls.length]).toEqual([1, 0]);
  frames[0]?.(0);
  const mix = { volume: 0.5, pan: 0.5, muted: false, solo: false };
  expect(player.applyMixerRuntime.mock.calls).toEqual([[TRACK, mix]]);
  // The overlay alone has the new mix at this point. The track record still has no volume, because
  // nothing is stored before the commit.
  expect([readTrackMixerValue(TRACK), track().volume]).toEqual([mix, undefined]);

  // What hasn't been drawn yet belongs to it, and so does a value that is typed meanwhile.
  expect(await applyParameterEdit(mixer, { volume: 0.6 })).toBe("superseded");
  // Counted after the typed value has joined the drag, so the single call that follows is the
  // commit, which carries both the volume of 0.6 and the pan of 0.5.
  const calls = page.calls.length;
  expect(await commitParameterInteraction(mixer, generation, gesture)).toBe("committed");
  gesture.seal();
  expect(page.calls.slice(calls)).toEqual(["apply-local-mutation"]);
  expect(track()).toMatchObject({ volume: 0.6, pan: 0.5 });
  // A field that nobody moved must stay absent from the record, and not be written with the
  // default that the mix shows for it.
  expect(track().muted).toBeUndefined();
  expect(getParameterOverlay(mixer)).toBeUndefined();
  expect(player.applyMixerRuntime).toHaveBeenLastCalledWith(TRACK, { ...mix, volume: 0.6 });
  expect(currentHistory()?.undo).toMatchObject([{ label: "mixer", steps: [{ status: "accepted" }] }]);
});

// The overlay remembers the mix from when the drag began, and only the volume differs from that at
// the end. The mute and the pan that arrived meanwhile are therefore not part of the write.
it("leaves what others did to the track during a drag", async () => {
  const generation = beginParameterOverlay(mixer);
  previewParameterInteraction(mixer, generation, { volume: 0.3 });
  await others(update({ muted: true, pan: 1 }));
  expect(await commitParameterInteraction(mixer, generation)).toBe("committed");
  expect(track()).toMatchObject({ volume: 0.3, muted: true, pan: 1 });

  // A drag that ends where it began writes nothing, and lets the others' value be heard.
  const back = beginParameterOverlay(mixer);
  // Pan is 1 when this drag begins, goes to -1 and returns to 1, so before and value agree and
  // there are no operations. The commit still counts as done, and letting go plays the stored 0.25
  // in place of the dragged value.
  previewParameterInteraction(mixer, back, { pan: -1 });
  previewParameterInteraction(mixer, back, { pan: 1 });
  await others(update({ pan: 0.25 }));
  const calls = page.calls.length;
  expect(await commitParameterInteraction(mixer, back)).toBe("committed");
  expect([page.calls.length, track().pan]).toEqual([calls, 0.25]);
  expect(player.applyMixerRuntime.mock.lastCall?.[1].pan).toBe(0.25);
});

it("leaves the effects that others added, removed and set during a drag", async () => {
  await applyParameterEdit(effect, { delay: { enabled: true, wet: 0.2 }, eq: { enabled: true } });
  const generation = beginParameterOverlay(effect);
  previewParameterInteraction(effect, generation, { delay: { wet: 0.7 }, chorus: { enabled: true } });
  // These three touch the same effects as the held overlay, which still knows the eq and has no
  // reverb. Writing the overlay as a whole would bring the eq back, drop the reverb and lose the
  // feedback.
  await others(
    { type: "effect.add", trackId: TRACK, kind: "reverb", effectInstanceId: "reverb", index: 0 },
    { type: "effect.setParams", trackId: TRACK, effectInstanceId: "delay", params: { feedback: 0.1 } },
    { type: "effect.remove", trackId: TRACK, effectInstanceId: "eq" },
  );
  expect(await commitParameterInteraction(effect, generation)).toBe("committed");
  expect(track().effects?.insertOrder).toEqual(["reverb", "delay", "chorus"]);
  expect(track().effects).toMatchObject({ delay: { wet: 0.7, feedback: 0.1 }, chorus: { enabled: true } });
});

it("never brings an instrument back that others have replaced", async () => {
  await applyParameterEdit(device, { presetId: "Sine Wave" });
  const generation = beginParameterOverlay(device);
  previewParameterInteraction(device, generation, {
    instrumentSource: { levelDb: -6, synthPatch: { filter: { cutoffHz: 900 } } },
  });
  // The drag began on a synthesizer, but its commit meets a piano. The level of -6 still reaches
  // the track, while the filter setting of the former sound is left out.
  await others({ type: "device.assign", trackId: TRACK, instrumentId: "Piano", presetId: "Piano:default" });
  expect(await commitParameterInteraction(device, generation)).toBe("committed");
  expect(track()).toMatchObject({ presetId: "Piano:default", instrumentSource: { levelDb: -6 } });
  expect(track().instrumentSource?.synthPatch).toBeUndefined();
});

// A synthesizer that was reset has a voice, and a patch as soon as a knob of it is turned.
it.each([
  ["Sine Wave", {}, 0],
  ["Piano:default", { synthPatch: { filter: { q: 3 } } }, -3],
])("gives the track %s alone after a synthesizer with a voice", async (presetId, turned, level) => {
  // The voice is present in both rows and the patch in the second only. In
  // resolveInstrumentChange, a preset asked for without settings of its own sets both to null when
  // the track had a sound of its own, which is why both are expected to be undefined. The level
  // goes from -3 to 0 for the new synthesizer and stays at -3 for the piano.
  const instrumentSource = { levelDb: -3, synthVoice: SYNTH_WAVEFORM_VOICE_PARAMS.saw, ...turned };
  await open({ presetId: "Saw Wave", instrumentId: "Saw Wave", deviceKind: "synth", instrumentSource });
  expect(await applyParameterEdit(device, { presetId })).toBe("committed");
  const { levelDb, synthVoice, synthPatch } = track().instrumentSource!;
  expect([track().presetId, levelDb, synthVoice, synthPatch]).toEqual([presetId, level, undefined, undefined]);
});

it.each([
  ["Sine Wave", "synth", { levelDb: 0 }],
  ["ravo.synth.factory.bass.02", "synth", { levelDb: 0 }],
  ["Tr808:default", "drums", { levelDb: 0, attack: 0.5 }],
])("plays %s as it is after a sampler that was turned down", async (presetId, deviceKind, instrumentSource) => {
  // Both values differ from what the rows expect, so a setting that was carried over would show.
  // Only the drum row names the attack, which goes from 0.7 to 0.5; for the synthesizers,
  // toMatchObject leaves it unchecked.
  const turnedDown = { instrumentSource: { levelDb: -11, attack: 0.7 } };
  await open({ presetId: "Piano:default", instrumentId: "Piano", deviceKind: "sampler", ...turnedDown });
  expect(await applyParameterEdit(device, { presetId })).toBe("committed");
  expect(track()).toMatchObject({ presetId, deviceKind, instrumentSource });
});

it("sends of an oscillator only what was turned", async () => {
  await open({ presetId: "Saw Wave", instrumentId: "Saw Wave", deviceKind: "synth" });
  const sent: unknown[] = [];
  // Notes the operations of each local mutation and sends every call on, so that the second round
  // builds on what the first has stored.
  page.intercept((channel, args, send) => {
    if (channel.endsWith("apply-local-mutation")) sent.push((args[0] as { ops: unknown }).ops);
    return send();
  });
  const played = defaultSynthPatchForPreset("Saw Wave").oscA;
  for (const turned of [{ fineCents: 12 }, { octave: 1 }]) {
    // Each round passes a complete oscillator: the preset's values, then what the track has
    // stored, then the one knob. In the second round a fineCents of 12 comes along from the first,
    // and must not be sent again since it hasn't changed.
    const oscA = { ...played, ...(track().instrumentSource?.synthPatch as Partial<SynthPatch>)?.oscA, ...turned };
    await applyParameterEdit(device, { instrumentSource: { synthPatch: { oscA } } });
  }
  const set = (name: string, value: number) => [
    { type: "device.setParam", trackId: TRACK, path: `instrument.synth.oscA.${name}`, value },
  ];
  expect(sent).toEqual([set("fineCents", 12), set("octave", 1)]);
});

it("leaves the first knob that others turn at a new sound while another one is held", async () => {
  await open({ presetId: "Sine Wave", deviceKind: "synth" });
  const generation = beginParameterOverlay(device);
  // The track has no patch of its own yet, so the held oscillator carries the preset's value for
  // every other knob. If the commit wrote it whole, the 27 that others store as the track's first
  // setting would be overwritten.
  const oscA = { ...defaultSynthPatchForPreset("Sine Wave").oscA, octave: 1 };
  previewParameterInteraction(device, generation, { instrumentSource: { synthPatch: { oscA } } });
  await others({ type: "device.setParam", trackId: TRACK, path: "instrument.synth.oscA.fineCents", value: 27 });
  expect(await commitParameterInteraction(device, generation)).toBe("committed");
  expect(track().instrumentSource?.synthPatch).toMatchObject({ oscA: { octave: 1, fineCents: 27 } });
});

it("takes the automation of a synthesizer away with it", async () => {
  const lane = (number: number, target: object) =>
    ({ id: testId(number), trackId: TRACK, target, points: [], enabled: true }) as unknown as AutomationLaneRecord;
  await open({ presetId: "Sine Wave", instrumentId: "Sine Wave", deviceKind: "synth" }, [
    lane(31, { kind: "instrument", trackId: TRACK, param: "filter.cutoffHz" }),
    lane(32, { kind: "mixer", trackId: TRACK, param: "volume" }),
  ]);
  playbackRefresh.bind(async () => ({ ok: true }));
  player.applyDeviceRuntime.mockResolvedValueOnce(true);
  expect(await applyParameterEdit(device, { presetId: "Strings" })).toBe("committed");
  // The short name is completed to "Strings:default" as the preset, while the instrument id keeps
  // the part before the colon.
  expect(track()).toMatchObject({ presetId: "Strings:default", instrumentId: "Strings", deviceKind: "sampler" });
  // Lane 31 moves a filter that a sampler doesn't have, and goes. Lane 32 moves the volume, which
  // the track keeps whatever it plays.
  expect([...getAppView().entities.automationLanes.keys()]).toEqual([testId(32)]);
});

it("takes the automation of an effect away with it, and leaves that of the others", async () => {
  const lane = (number: number, effectInstanceId: string, param: string) =>
    ({
      id: testId(number),
      trackId: TRACK,
      points: [],
      enabled: true,
      target: { kind: "effectInstance", trackId: TRACK, effectInstanceId, param, slot: 0 },
    }) as AutomationLaneRecord;
  await open({ effects: { insertOrder: ["eq", "delay"], eq: { enabled: true }, delay: { enabled: true } } }, [
    lane(31, "eq", "lowDb"),
    lane(32, "delay", "wet"),
  ]);
  // An insert order without the eq removes it, so lane 31 has nothing left to move. The delay
  // keeps both its place and its lane.
  expect(await applyParameterEdit(effect, { insertOrder: ["delay"] })).toBe("committed");
  expect(track().effects?.insertOrder).toEqual(["delay"]);
  expect([...getAppView().entities.automationLanes.keys()]).toEqual([testId(32)]);
});

it("belongs to whoever touched the control last", async () => {
  const first = beginParameterOverlay(mixer);
  previewParameterInteraction(mixer, first, { volume: 0.3 });
  // Deliberately not awaited: the overlay is marked as being committed before the call returns, so
  // the next hold starts a generation of its own instead of joining this one.
  const commit = commitParameterInteraction(mixer, first);
  const second = beginParameterOverlay(mixer);
  expect(second).toBeGreaterThan(first);
  previewParameterInteraction(mixer, second, { volume: 0.4 });
  expect(await commit).toBe("committed");
  expect(readTrackMixerValue(TRACK)?.volume).toBe(0.4);
  // One call for 0.3, flushed by the commit, and one for 0.4 from the second hold. A third would
  // mean that the finished commit had played the stored value over the hand that is now on the
  // control.
  expect(player.applyMixerRuntime).toHaveBeenCalledTimes(2);
  // An outdated generation can do no harm: the cancel returns without touching the overlay, and
  // the commit reports that it was superseded.
  cancelParameterOverlay(mixer, first);
  expect(await commitParameterInteraction(mixer, first)).toBe("superseded");

  cancelParameterOverlay(mixer, second);
  expect(readTrackMixerValue(TRACK)?.volume).toBe(0.3);
  expect(player.applyMixerRuntime.mock.lastCall?.[1].volume).toBe(0.3);
});

it("goes back to the project's value when the store refuses", async () => {
  const error = vi.spyOn(console, "error").mockImplementation(() => {});
  const refused = { ok: false, error: { code: "REFUSED", message: "No" } };
  let isReadable = false;
  // Reads isReadable at each call. While it is false even reading is refused, so nobody can find
  // out whether the edit arrived, and the result is "unknown". Once reading works and only the
  // apply calls are refused, the same edit is known to have failed.
  page.intercept(async (name, _, send) => (isReadable && !name.includes("apply-") ? send() : refused));
  expect(await applyParameterEdit(mixer, { volume: 0.2 })).toBe("unknown");
  isReadable = true;
  expect(await applyParameterEdit(mixer, { volume: 0.2 })).toMatchObject({ status: "failed" });
  expect(error.mock.calls.join()).toContain("[ParameterInteraction] Mixer commit failed");
  const message = "Your disk is full, so this couldn’t be saved.";
  page.intercept(async () => ({ ok: false, error: { code: "INVALID_REQUEST", message, issues: [] } }));
  // Only the user can help.
  expect(await applyParameterEdit(mixer, { volume: 0.2 })).toMatchObject({ status: "failed", error: { message } });
  const refuse = () => {
    throw new Error("No track may play this");
  };
  // The update itself throws, before anything is sent. The overlay has to be gone afterwards, or
  // the control would stay held and later edits would join an interaction that nobody ends.
  expect(await applyParameterEdit(device, { instrumentSource: refuse })).toMatchObject({ status: "failed" });
  expect(getParameterOverlay(device)).toBeUndefined();
  // This track has no volume stored, and 0.85 is what its mix then shows. Both the value read and
  // the last one played must be back there after the refused 0.2.
  expect([readTrackMixerValue(TRACK)?.volume, player.applyMixerRuntime.mock.lastCall?.[1].volume]).toEqual([
    0.85, 0.85,
  ]);
});

it("lets the sound follow a new instrument once the store has it, when that came too late for the plan", async () => {
  // The first refresh is refused and later ones succeed. Storing "Bass" repeats the refused one,
  // and storing "Lead" causes none, which makes two in all.
  const refreshes = vi.fn(async () => ({ ok: true })).mockResolvedValueOnce({ ok: false });
  playbackRefresh.bind(refreshes);
  player.applyDeviceRuntime.mockResolvedValueOnce(true);
  const client = createSidecarAudioClient();
  client.resyncTracks();
  await client.idle();
  expect(refreshes).toHaveBeenCalledTimes(1);
  await others(update({ name: "Bass" }));
  await others(update({ name: "Lead" }));
  expect(refreshes).toHaveBeenCalledTimes(2);
});

it("waits with that for the edit itself, not for one that is stored before it", async () => {
  const planned: unknown[] = [];
  playbackRefresh.bind(async () => {
    planned.push(getWorkingAppView().entities.tracks.get(TRACK)?.presetId);
    // Refuses the first refresh and accepts the second, so a repeat that came too early would be
    // accepted and leave the old preset in the list.
    return { ok: planned.length > 1 };
  });
  const late = Promise.withResolvers<void>();
  // Holds back every call to the store until late is resolved, so both edits are still on their
  // way when the client first asks for a refresh.
  page.intercept((_name, _args, send) => late.promise.then(send));
  const presetId = "Piano:default";
  const edits = [
    others(update({ name: "Bass" })),
    submitProjectOps(projectId, [update({ presetId })], { tracks: { [TRACK]: { presetId } } }),
  ];
  const client = createSidecarAudioClient();
  player.applyDeviceRuntime.mockResolvedValueOnce(true);
  client.resyncTracks();
  await client.idle();
  late.resolve();
  await Promise.all(edits);
  // The rename is stored before the preset. A repeat right after the rename would note "Sine Wave"
  // twice. Waiting is needed because the repeat isn't part of the promises of the two edits.
  await vi.waitFor(() => expect(planned).toEqual(["Sine Wave", presetId]));
});

it("hands the project's changes on to the player, but for what a hand is on", async () => {
  const refreshes = vi.fn(async () => ({ ok: true }));
  playbackRefresh.bind(refreshes);
  const onEffectsApplied = vi.fn();
  const client = createSidecarAudioClient(onEffectsApplied);
  // Holds the mixer for the rest of the test. The change below names this track under params, yet
  // applyMixerRuntime must not be called, since that would play the stored mix over the held one.
  beginParameterOverlay(mixer);
  const { session } = currentHistory()!;
  const change = {
    stamp: { ...session, workingGeneration: 1, audioGeneration: 1 },
    geometry: null,
    instrument: [TRACK],
    params: [TRACK],
    effects: [],
    automation: true,
    transport: { tempo: false, meter: false, loop: false },
  } as unknown as Parameters<typeof client.apply>[0];
  // Same change, but stamped with another session than the open project's, so the client has to
  // ignore it.
  client.apply({ ...change, stamp: { ...change.stamp, sessionId: "another" } });
  expect(player.applyEffectRuntime).not.toHaveBeenCalled();

  player.applyDeviceRuntime.mockResolvedValueOnce(true);
  client.apply(change);
  client.apply({ ...change, instrument: [], params: [], transport: { ...change.transport, meter: true } });
  await client.idle();
  expect(player.applyMixerRuntime).not.toHaveBeenCalled();
  expect(player.applyEffectRuntime).toHaveBeenCalledTimes(1);
  expect(onEffectsApplied).toHaveBeenCalledTimes(1);
  // Both changes ask for automation, but one such refresh is made for the two. The altered meter
  // arrives as geometry, and the refresh for the new instrument comes last although its change was
  // applied first.
  expect(refreshes.mock.calls.flat()).toEqual([
    { reason: "automation", instrumentTrackIds: [] },
    { reason: "adoption", instrumentTrackIds: [], geometry: true },
    { reason: "adoption", instrumentTrackIds: [TRACK] },
  ]);
});
