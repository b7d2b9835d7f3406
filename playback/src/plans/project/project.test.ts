/*
 * Checks how a stored project becomes what playback reads: which source wins for a value, which
 * defaults and limits apply, and which objects survive an edit. Most tests build a state with
 * projectState, pass it on with an owned state and look at the snapshot. The one on pinning binds
 * the real stores instead, since it reads them live. Checks with toBe are about identity, because
 * later work can be kept only while the same object comes back.
 */
import { type AppState, appStorePort, setProjectReplica } from "@corvane/page/appState";
import {
  buildAgentProjectSnapshot,
  type ParameterOverlay,
  parameterInteractionSlice,
  parameterInteractionStore,
} from "@corvane/page/project/read";
import { composeStoreSlices, type RootStore } from "@corvane/page/store";
import type { AutomationLaneRecord } from "@corvane/project-ops";
import { testAsset, testAudioClip } from "@corvane/project-ops/testing/audioClips.ts";
import { testClip, testTrack, uuid } from "@corvane/project-ops/testing/project.ts";
import { DEFAULT_SYNTH_PATCH, DEFAULT_TRACK_INSTRUMENT_SOURCE } from "@corvane/sound-catalog";
import { expect, it, onTestFinished } from "vitest";
import { transportSlice, transportStore } from "../../host/transport/transportSlice.ts";
import { ownedState, projectState } from "../testing/projectState.ts";
import { buildPlaybackProjectSnapshot } from "./buildPlaybackProjectSnapshot.ts";
import {
  DEFAULT_PLAYBACK_STATE_OWNERS,
  pinPlaybackStateOwners,
  readPlaybackStateOwners,
} from "./playbackStateOwners.ts";
import { buildPlaybackTracksById, instrumentChoicesByTrack, readDesiredPlaybackRuntime } from "./trackProjections.ts";

/**
 * The ids that testTrack(1) and testTrack(2) get, by which the snapshots are looked up.
 */
const [FIRST, SECOND] = [uuid("a", 1), uuid("a", 2)];

/**
 * The form in which a control's value lies in the overlays while it is held.
 */
const held = <Value>(value: Value) => ({ generation: 1, before: value, value });

it("lets what is held in a hand be heard in place of what is stored", () => {
  // A level of its own tells this patch from the default one, which would otherwise pass as well.
  const synthPatch = { ...DEFAULT_SYNTH_PATCH, masterLevel: 0.9 };
  const track = testTrack(1, {
    name: " ",
    presetId: "Saw Wave",
    instrumentSource: { synthPatch },
    volume: 0.2,
    effects: { eq: { enabled: true, lowDb: 3 } },
  });
  const state = projectState([track]);
  // The loop start of -1 and the master volume of 9 both lie outside the range, and each comes out
  // as 0.
  const stored = buildPlaybackProjectSnapshot(state, ownedState({ loopStart: -1, isLooping: true, masterVolumeDb: 9 }));
  expect(stored).toMatchObject({ audioGeneration: 7, loopStartBeat: 0, loopEndBeat: 16, loopEnabled: true });
  // The name is just a space, so the track goes by its id.
  expect(stored).toMatchObject({ masterVolumeDb: 0, tracksById: { [FIRST]: { name: FIRST, volume: 0.2, pan: 0 } } });
  // Nothing was installed.
  expect(stored.tracksById[FIRST]!.effects.insertOrder).toEqual([]);
  expect(stored.tracksById[FIRST]!.instrumentSource).toMatchObject({ synthPatch });

  const mixer = held({ volume: 0.6, pan: -1, muted: true, solo: false });
  // Only the preset is held, with no instrument source beside it.
  const device: ParameterOverlay<"device"> = held({ presetId: "GrandPiano" });
  const overlays = new Map([[FIRST, { mixer, device }]]);
  const dragged = buildPlaybackProjectSnapshot(state, ownedState({}, overlays)).tracksById[FIRST]!;
  expect(dragged).toMatchObject({ ...mixer.value, presetId: "GrandPiano:default" });
  // The stored patch belongs to the stored preset. Were it kept, the piano would be played with
  // the settings of Saw Wave.
  expect(dragged.instrumentSource).toEqual(DEFAULT_TRACK_INSTRUMENT_SOURCE);
  // The choices say null where the snapshot above fills in the default source.
  expect(instrumentChoicesByTrack(state, overlays)[FIRST]).toEqual({
    presetId: "GrandPiano:default",
    instrumentSource: null,
  });
});

it("reads the transport and the controls at the moment, or as they were pinned", () => {
  const slices = composeStoreSlices(transportSlice, parameterInteractionSlice);
  // Binding returns what undoes it, so the stores are released when the test ends.
  onTestFinished(slices.bind());
  const state = projectState([testTrack(1)]);
  // readDesiredPlaybackRuntime takes no arguments, so the project has to be reachable through the
  // app's store and the replica.
  onTestFinished(appStorePort.bind({ getState: () => state as AppState } as RootStore<AppState>));
  setProjectReplica({ entities: state.entities, lists: state.lists });

  // Must come before the two changes below, or the pinned moment would already contain them.
  const pinned = pinPlaybackStateOwners(DEFAULT_PLAYBACK_STATE_OWNERS);
  const mix = { volume: 0.1, pan: 0, muted: false, solo: true };
  parameterInteractionStore.getState().setParameterOverlay(FIRST, "mixer", held(mix));
  transportStore.setState({ masterVolumeDb: -12 });
  // Without an owned state, the stores are read during the call and both changes show.
  expect(buildPlaybackProjectSnapshot(state)).toMatchObject({ masterVolumeDb: -12, tracksById: { [FIRST]: mix } });
  // The pinned owners still answer with the old transport and overlays, so the track has its
  // stored mix again.
  const before = buildPlaybackProjectSnapshot(state, readPlaybackStateOwners(pinned));
  expect(before).toMatchObject({ masterVolumeDb: 0, tracksById: { [FIRST]: { volume: 0.85, solo: false } } });

  const desired = readDesiredPlaybackRuntime();
  expect(desired).toMatchObject({ projectId: "song", masterVolumeDb: -12, tempoBpm: 120 });
  // The project has no second track, and asking for its parameters gives null instead of throwing.
  expect([desired.trackParams(FIRST), desired.trackParams(SECOND)]).toMatchObject([mix, null]);
});

it("takes the loop of an agent's project from the project", () => {
  const transport = { loopStart: 4, loopEnd: 8, isLooping: true, masterVolumeDb: -6 };
  // The transport goes into the agent's snapshot here, so the build below needs no owned state and
  // no bound store.
  const state = buildAgentProjectSnapshot(projectState([testTrack(1)], [testClip(1)]), transport);
  expect(buildPlaybackProjectSnapshot(state)).toMatchObject({
    loopStartBeat: 4,
    loopEndBeat: 8,
    loopEnabled: true,
    masterVolumeDb: -6,
    audioGeneration: 0,
    compositionLengthBars: 4,
    clipsByTrack: { [FIRST]: [{ clipId: uuid("c", 1) }] },
  });
  expect(buildPlaybackProjectSnapshot({ ...state, projectId: "" })).toMatchObject({ projectId: "local", trackIds: [] });
});

it("reads the clips anew when a track or a clip has changed, and not with every change of the view", () => {
  const state = projectState([testTrack(1), testTrack(2)], [testClip(1)]);
  const clipsIn = (view: typeof state) => buildPlaybackProjectSnapshot(view, ownedState()).clipsByTrack;
  // The view is a new object with another active clip, yet the map of clips must be the very same
  // one.
  expect(clipsIn({ ...state, activeClipId: uuid("c", 1) })).toBe(clipsIn(state));
  // The clips themselves are untouched here. Only the list of tracks differs, and that alone must
  // be enough to read anew.
  const lists = { ...state.lists, tracksByProject: new Map([["song", [SECOND]]]) };
  expect(clipsIn({ ...state, lists })).toEqual({ [SECOND]: [] });
});

it("keeps everything that an edit left alone", () => {
  const tracks = [testTrack(1), testTrack(2)];
  // Clips 1 and 2 lie on the first track, clip 3 on the second.
  const clips = [1, 2, 3].map((number) => testClip(number, { trackId: number === 3 ? SECOND : FIRST }));
  const before = buildPlaybackProjectSnapshot(projectState(tracks, clips), ownedState());
  // Makes a new array in which only the first clip is a new object, as an edit would leave it.
  const moved = clips.with(0, { ...clips[0]!, startBeat: 1 });
  const after = buildPlaybackProjectSnapshot(projectState([...tracks], moved), ownedState());
  expect(after.tracksById[FIRST]).toBe(before.tracksById[FIRST]);
  // The second track's list is rebuilt with the same records, so the earlier list is handed out
  // again.
  expect(after.clipsByTrack[SECOND]).toBe(before.clipsByTrack[SECOND]);
  // The list around it is new, as its first clip has moved, but the neighbour's record is kept.
  expect(after.clipsByTrack[FIRST]![1]).toBe(before.clipsByTrack[FIRST]![1]);
  expect(after.clipsByTrack[FIRST]!.map(({ startBeat }) => startBeat)).toEqual([1, 4]);
  expect(Object.isFrozen(after.clipsByTrack[FIRST])).toBe(true);
});

it("lists the frames that a recording's clip plays, at the tempo", () => {
  const asset = { ...testAsset, sampleRate: 44_100 };
  // Without an audio state, the range follows from the beats: it runs from beat 2 of the content
  // to beat 6.
  const inBeats = testAudioClip(1, {}, { asset, audioState: null, contentOffsetBeats: 2, lengthBeats: 4 });
  // Its asset tells no sample rate, so its region is null at either tempo.
  const unknownRate = testAudioClip(2);
  const state = projectState([testTrack(1, { trackKind: "audio" })], [inBeats, unknownRate]);
  const regionsAt = (tempo: number) => {
    const activeCompositionSettings = { ...state.activeCompositionSettings, tempo };
    const snapshot = buildPlaybackProjectSnapshot({ ...state, activeCompositionSettings }, ownedState());
    return snapshot.clipsByTrack[FIRST]!.map(({ assetRegion }) => assetRegion);
  };
  const { assetId, contentHash, sampleRate } = asset;
  // At 120 bpm, beats 2 and 6 are seconds 1 and 3, times 44,100 frames.
  const region = { assetId, contentHash, sampleRate, sourceStartFrame: 44_100, sourceEndFrame: 132_300 };
  expect(regionsAt(120)).toEqual([region, null]);
  // At half the tempo the same beats are seconds 2 and 6, so both frames double.
  expect(regionsAt(60)).toEqual([{ ...region, sourceStartFrame: 88_200, sourceEndFrame: 264_600 }, null]);
});

it("lists the lanes of tracks in their order, then the master's", () => {
  // Owner and target are the same track unless a third argument sets them apart.
  const lane = (id: string, trackId: string | null, targetTrackId = trackId): AutomationLaneRecord => ({
    id,
    trackId,
    target: targetTrackId ? { kind: "track", trackId: targetTrackId, param: "pan" } : { kind: "master", param: "gain" },
    points: [],
  });
  // Lane "c" belongs to the first track but aims at the second, and it is missing from the
  // expected list. Lane "a" would come first by its id, yet it is the master's and goes last.
  const lanes = [lane("a", null), lane("z", SECOND), lane("y", FIRST), lane("B", FIRST), lane("c", FIRST, SECOND)];
  // The second track stands first in the project, which puts its "z" ahead of "B" and "y".
  const state = projectState([testTrack(2), testTrack(1)], [], lanes);
  const { automationLanes } = buildPlaybackProjectSnapshot(state, ownedState());
  expect(automationLanes.map(({ laneId }) => laneId)).toEqual(["z", "B", "y", "a"]);
  // None of the lanes says whether it is enabled.
  expect(automationLanes.every(({ enabled }) => enabled)).toBe(true);
});

it("plays the rest of a patch with a sample that the project doesn't have", () => {
  const sampleRef = { kind: "embedded", contentHash: "0".repeat(64), byteLength: 9, mediaType: "audio/wav" } as const;
  const source = { mode: "sample", sampleRef, rootMidiNote: 60, pitchTracking: true } as const;
  // The second oscillator is switched on and depends on the sample, while the first needs none.
  const synthPatch = { ...DEFAULT_SYNTH_PATCH, oscB: { ...DEFAULT_SYNTH_PATCH.oscB, enabled: true, source } };
  // The maps are sparse on purpose: whatever a track lacks in them has to come from a default.
  const tracks = buildPlaybackTracksById({
    trackIds: [FIRST, SECOND],
    isAudioTrackById: { [SECOND]: true },
    instrumentsByTrack: {},
    mixerByTrack: { [SECOND]: { name: "Voice", pan: 0.5 } },
    instrumentSourceByTrack: { [FIRST]: { synthPatch } },
    effectsByTrack: {},
  });
  // Only the oscillator with the sample falls silent; the other one still plays.
  expect(tracks[FIRST]).toMatchObject({
    presetId: "Sine Wave",
    instrumentSource: { synthPatch: { oscA: { enabled: true }, oscB: { enabled: false } } },
  });
  // The name and pan that were given stay, and the volume and the mute are filled in beside them.
  expect(tracks[SECOND]).toMatchObject({ presetId: "Audio", name: "Voice", volume: 0.85, pan: 0.5, muted: false });
});
