import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it } from "vitest";
import { getAppView } from "../../../appState/appView.ts";
import { chosenClipIdOf, selectionStore } from "../../../appState/selectionSlice.ts";
import { shellStore } from "../../../appState/shellSlice.ts";
import { closeProjectProjection } from "../../core/adoption/publishProjection.ts";
import { discardProjectSettingDraft, stageProjectSettingDraft } from "../../core/commands/projectSettingDrafts.ts";
import { queueProjectMetadataUpdate } from "../../core/commands/queueProjectMetadataUpdate.ts";
import { currentHistory } from "../../core/history/undoHistory.ts";
import { requireLocalProjectBridge } from "../../core/store/localProjectBridge.ts";
import { openProject, openStudioPage, type StudioPage } from "../../core/testing/openStudioPage.ts";
import { testClip, testId, testProject, testTrack } from "../../core/testing/projects.ts";
import { getSelectedTrackIds, selectTrack } from "../../read/selectors/trackListSelection.ts";
import { createMidiTrack } from "../tracks/createTrack.ts";
import { redoLastChange, undoLastChange } from "../undoRedo.ts";
import { commitRecordedAudioClip } from "./commitRecordedAudioClip.ts";
import { toClipAssetReference } from "./importedContent.ts";
import { importMidiParts, importTracksAndClips } from "./runImportPlan.ts";

const [BASS, VOICE] = [1, 2].map(testId);
const [VERSE, CHORUS] = [11, 12].map(testId);
const recording = (durationSeconds: number) => ({
  assetId: testId(50),
  contentHash: "a".repeat(64),
  byteLength: 1000,
  mediaType: "audio/wav",
  durationSeconds,
  channels: 1,
  sampleRate: 48_000,
  clipName: "Take",
});
const sung = {
  asset: toClipAssetReference(recording(4)),
  audioState: {
    version: 1,
    sourceStartSeconds: 0,
    sourceDurationSeconds: 4,
    gainDb: 0,
    reversed: false,
    fadeInSeconds: 0,
    fadeOutSeconds: 0,
  },
  lengthBeats: 8,
} as const;
const part = (name: string, ravoscript = "N: C4 @1:1 → 1") => ({ name, ravoscript });

let page: StudioPage;
let projectId: string;
let projectNumber = 720_000;

beforeAll(async () => {
  page = await openStudioPage();
});
afterAll(() => page.close());
beforeEach(async () => {
  projectNumber += 1;
  projectId = testId(projectNumber);
  const tracks = [
    testTrack(1, { name: "Bass", orderIndex: 0 }),
    testTrack(2, { name: "Voice", orderIndex: 1, trackKind: "audio" }),
  ];
  const clips = [
    testClip(11, 1, { name: "Verse", ravoscript: "N: C4 @2:1 → 1", lengthBeats: 8 }),
    testClip(12, 1, { name: "Chorus", startBeat: 8 }),
    // The store knows the sound by it.
    testClip(13, 2, { name: "Song", startBeat: 100, ...sung }),
  ];
  await openProject(testProject(projectId, tracks, clips, { loopStart: 4, loopEnd: 8 }));
  page.calls.length = 0;
});
afterEach(() => {
  page.intercept(null);
  closeProjectProjection(projectId, { wasActive: true });
});

const clip = (id: string) => getAppView().entities.clips.get(id);
function arrangement() {
  const { entities, lists } = getAppView();
  return lists.tracksByProject
    .get(projectId)!
    .map((id) => [entities.tracks.get(id)!.name, ...(lists.clipsByTrack.get(id) ?? []).map(placeOf)]);
}
const placeOf = (id: string) => {
  const { name, startBeat, lengthBeats } = clip(id)!;
  return `${name} ${startBeat}+${lengthBeats}`;
};
const SONG = "Song 100+8";
const UNTOUCHED = [
  ["Bass", "Verse 0+8", "Chorus 8+4"],
  ["Voice", SONG],
];

describe("MIDI parts", () => {
  it("come into a track, with the others on new ones below, and go together", async () => {
    selectionStore.getState().setArrangementCursor({ trackId: VOICE, beat: 100 });
    shellStore.getState().setSelectedContextArea("tracks");
    const { trackIds, clipId } = await importMidiParts({
      parts: [part("Piano"), part("Bass")],
      destination: { kind: "into-track", trackId: BASS },
      startBeat: 2,
      timing: { tempo: 120, timeSignature: "4/4" },
    });
    expect(arrangement()).toEqual([
      ["Bass", "Verse 0+2", "Piano 2+4", "Verse 2 6+2", "Chorus 8+4"],
      ["Bass 2", "Bass 2 2+4"],
      ["Voice", SONG],
    ]);
    const { activeClipId, arrangementCursor } = getAppView();
    expect([trackIds[0], activeClipId, page.calls]).toEqual([BASS, clipId, ["apply-local-mutation"]]);
    // There the next paste begins.
    expect(arrangementCursor).toMatchObject({ trackId: BASS, beat: 2 });
    expect(shellStore.getState().areTracksMeant).toBe(false);
    await undoLastChange();
    expect(arrangement()).toEqual(UNTOUCHED);
  });

  it("of one file stay together, and the files in their order", async () => {
    selectTrack(BASS);
    const importBelow = (belowTrackId: string, ...names: string[]) =>
      importMidiParts({
        parts: names.map((name) => part(name)),
        destination: { kind: "new-track", belowTrackId },
        timing: null,
      });
    await importBelow(BASS, "Piano", "Strings");
    await importBelow(getAppView().trackId, "Horn", "Flute");
    // As the agent does while the user stays there.
    await importBelow(BASS, "Harp");
    const names = arrangement().map(([name]) => name);
    expect(names).toEqual(["Bass", "Piano", "Strings", "Horn", "Flute", "Harp", "Voice"]);
  });

  it("leave the user where he has gone meanwhile", async () => {
    selectTrack(BASS);
    const request = {
      parts: [part("Piano")],
      destination: { kind: "into-track", trackId: BASS },
      timing: null,
    } as const;
    const [imported] = [importMidiParts({ ...request, startBeat: 20 }), selectTrack(VOICE)];
    await imported;
    expect([getAppView().trackId, getSelectedTrackIds()]).toEqual([VOICE, [VOICE]]);
    const other = importMidiParts({ ...request, startBeat: 30 });
    selectionStore.getState().switchClip(CHORUS);
    await other;
    expect(getAppView().activeClipId).toBe(CHORUS);
    // On the same track, too, what he points at is where the next paste goes.
    const last = importMidiParts({ ...request, startBeat: 40 });
    selectionStore.getState().setArrangementCursor({ trackId: BASS, beat: 60 });
    await last;
    expect(getAppView().arrangementCursor).toEqual({ trackId: BASS, beat: 60 });
  });

  it("take the place of a track's content, and its name", async () => {
    await importMidiParts({
      parts: [part("BASS")],
      destination: { kind: "overwrite", trackId: BASS },
      timing: null,
    });
    expect(arrangement()[0]).toEqual(["BASS", "BASS 0+4"]);
  });

  it("bring their sound to tracks that have none", async () => {
    const device = { instrumentId: "GrandPiano", presetId: "GrandPiano:default", deviceKind: "sampler" } as const;
    const soundOf = (id: string) => getAppView().entities.tracks.get(id)!.presetId;
    const importTo = (trackId: string) =>
      importMidiParts({
        parts: [part("Piano"), part("Other")].map((each) => ({ ...each, device })),
        destination: { kind: "overwrite", trackId },
        timing: null,
      });
    // Its sound is what the user heard there.
    const { trackIds } = await importTo(BASS);
    expect(trackIds.map(soundOf)).toEqual(["Sine Wave", device.presetId]);
    const { id } = await createMidiTrack();
    expect((await importTo(id)).trackIds.map(soundOf)).toEqual([device.presetId, device.presetId]);
    await undoLastChange();
    expect(soundOf(id)).toBe("Sine Wave");
  });

  it("bring their meter and tempo for everything that is there", async () => {
    await importMidiParts({
      parts: [part("Waltz", "N: C4 @2:1 → 1")],
      encodedMeter: "3/4",
      destination: { kind: "new-track", belowTrackId: BASS },
      timing: { tempo: 90, timeSignature: "3/4" },
    });
    const { activeCompositionSettings: settings, activeClipId } = getAppView();
    expect([settings.tempo, settings.timeSignature]).toEqual([90, "3/4"]);
    expect(clip(VERSE)?.ravoscript).toBe("N: C4 @2:2 → 1");
    expect(clip(activeClipId!)).toMatchObject({ ravoscript: "N: C4 @2:1 → 1", lengthBeats: 6 });
    expect(arrangement().map(([name]) => name)).toEqual(["Bass", "Waltz", "Voice"]);
  });

  it("cut what has just got another tempo and meter", async () => {
    await importTracksAndClips(() => ({
      timing: { tempo: 60, timeSignature: "3/4" },
      newTracks: [],
      clips: [
        { track: { kind: "existing", trackId: BASS }, startBeat: 6, content: { kind: "midi", ...part("Waltz") } },
        {
          track: { kind: "existing", trackId: VOICE },
          startBeat: 102,
          content: { kind: "audio", asset: recording(1) },
        },
      ],
    }));
    // The song lasts its four seconds, which are fewer beats now.
    expect(arrangement()).toEqual([
      ["Bass", "Verse 0+6", "Waltz 6+3", "Chorus 9+3"],
      ["Voice", "Song 100+2", "Take 102+1", "Song 2 103+1"],
    ]);
  });

  it("are worked out anew when the project has changed meanwhile, and never come by halves", async () => {
    const others = { type: "clip.update", clipId: CHORUS, patch: { startBeat: 10 } } as const;
    const change = { projectId, ops: [others], clientOpId: crypto.randomUUID(), guardPolicy: "latest" } as const;
    page.intercept(async (_, __, send) => {
      page.intercept(null);
      await requireLocalProjectBridge().applyLocalMutation(change);
      return send();
    });
    const request = { destination: { kind: "into-track", trackId: BASS }, timing: null } as const;
    const { trackIds } = await importMidiParts({ ...request, parts: [part("Piano")], startBeat: 12 });
    expect([trackIds, arrangement()[0]]).toEqual([[BASS], ["Bass", "Verse 0+8", "Chorus 10+2", "Piano 12+4"]]);

    const plan = (track: { kind: "new"; key: string } | { kind: "existing"; trackId: string }) =>
      importTracksAndClips(() => ({
        newTracks: [{ key: "a", trackKind: "midi", name: "New" }],
        clips: [{ track, startBeat: 0, content: { kind: "midi", ...part("X") } }],
      }));
    await expect(plan({ kind: "new", key: "b" })).rejects.toThrow("refers to a track that is not in the import");
    await expect(plan({ kind: "existing", trackId: VOICE })).rejects.toThrow("Cannot place midi on a audio track");
    await expect(importTracksAndClips(() => ({ newTracks: [], clips: [] }))).rejects.toThrow("Nothing to import");
    const endless = importMidiParts({ ...request, parts: [part("Piano"), part("Drone", "N: C4 @20000:1 → 1")] });
    await expect(endless).rejects.toThrow("“Drone” is too long to be played");
    expect(arrangement()).toHaveLength(2);
  });
});

describe("a recorded take", () => {
  const take = (fields: object) =>
    commitRecordedAudioClip({ kind: "take", trackId: VOICE, importResult: recording(4), ...fields });

  it("makes room for itself, from its start on, and an undo brings back what was there", async () => {
    const { clipId: first } = await take({});
    const second = await take({ startBeat: 7.9, sourceOffsetSeconds: 1, sourceDurationSeconds: 2 });
    expect(arrangement()[1]).toEqual(["Voice", "Take 0+7.9", "Take 2 7.9+4", SONG]);
    expect(clip(second.clipId)?.audioState).toMatchObject({ sourceStartSeconds: 1, sourceDurationSeconds: 2 });
    expect(getAppView()).toMatchObject({ trackId: VOICE, activeClipId: second.clipId });
    await undoLastChange();
    expect([arrangement()[1], clip(first)?.audioState?.sourceDurationSeconds]).toEqual([
      ["Voice", "Take 0+8", SONG],
      4,
    ]);
  });

  it("takes no more room than it was played over, and lies on the next clip as if the tempo had been set later", async () => {
    await take({ startBeat: 6 });
    const { clipId } = await take({ endBeat: 4 });
    expect(arrangement()[1]).toEqual(["Voice", "Take 2 0+8", "Take 6+8", SONG]);
    await queueProjectMetadataUpdate(projectId, { tempo: 60 }, { history: { label: "project" } });
    expect(arrangement()[1]).toEqual(["Voice", "Take 2 0+4", "Take 6+4", "Song 100+4"]);
    await undoLastChange();
    await undoLastChange();
    expect([clip(clipId), arrangement()[1]]).toEqual([undefined, ["Voice", "Take 6+8", SONG]]);
    expect(getAppView().activeCompositionSettings.tempo).toBe(120);
    await redoLastChange();
    expect(arrangement()[1]).toEqual(["Voice", "Take 2 0+8", "Take 6+8", SONG]);
  });

  it("leaves what was played in front of it whole, and goes through the middle of a longer one where it was played", async () => {
    await take({});
    await take({ startBeat: 4, endBeat: 8 });
    expect(arrangement()[1]).toEqual(["Voice", "Take 0+8", "Take 2 4+8", SONG]);
    await take({ startBeat: 1, endBeat: 2, sourceDurationSeconds: 1 });
    const sounds = () =>
      [...getAppView().entities.clips.values()]
        .filter(({ trackId, startBeat }) => trackId === VOICE && startBeat < 100)
        .map(({ startBeat, audioState }) => [
          startBeat,
          audioState?.sourceStartSeconds,
          audioState?.sourceDurationSeconds,
        ])
        .sort(([one = 0], [other = 0]) => one - other);
    expect(sounds()).toEqual([
      [0, 0, 1],
      [1, 0, 1],
      [2, 2, 2],
      [4, 0, 4],
    ]);
    await undoLastChange();
    await undoLastChange();
    expect(arrangement()[1]).toEqual(["Voice", "Take 0+8", SONG]);
  });

  it("leaves the project's tempo, also while that is dragged", async () => {
    await take({});
    stageProjectSettingDraft(projectId, "tempo", { tempo: 150 });
    await take({ startBeat: 4, endBeat: 8 });
    discardProjectSettingDraft(projectId, "tempo");
    expect(getAppView().activeCompositionSettings.tempo).toBe(120);
    expect(arrangement()[1]).toEqual(["Voice", "Take 0+8", "Take 2 4+8", SONG]);
  });

  it("finds its room also while a faster tempo is being stored", async () => {
    await take({});
    const stored = queueProjectMetadataUpdate(projectId, { tempo: 240 });
    await take({ startBeat: 8, endBeat: 16 });
    await stored;
    expect(arrangement()[1]).toEqual(["Voice", "Take 0+16", "Take 2 8+16", "Song 100+16"]);
  });

  it("leaves chosen what was while it was stored", async () => {
    const taken = take({});
    selectionStore.getState().switchClip(CHORUS);
    await taken;
    expect([chosenClipIdOf(getAppView()), arrangement()[1]]).toEqual([CHORUS, ["Voice", "Take 0+8", SONG]]);
  });

  it("comes once, however often it is asked for", async () => {
    const requestKey = crypto.randomUUID();
    const first = await take({ requestKey });
    expect(await take({ requestKey })).toEqual(first);
    expect(arrangement()[1]).toEqual(["Voice", "Take 0+8", SONG]);
  });

  it("is refused when there is nothing of it, or no track for it", async () => {
    await expect(take({ sourceOffsetSeconds: 4 })).rejects.toThrow("ends before the start of the timeline");
    await expect(take({ trackId: BASS })).rejects.toThrow("Select an audio track");
  });
});

it("an imported file goes only where there is room, and leaves chosen what was", async () => {
  const place = (startBeat = 0) =>
    commitRecordedAudioClip({ kind: "file", trackId: VOICE, importResult: recording(4), startBeat });
  // The track's only clip opens by itself when the new one is gone.
  selectionStore.getState().switchClip(CHORUS);
  await expect(place(100)).rejects.toThrow("Clip overlaps an existing clip");
  expect(chosenClipIdOf(getAppView())).toBe(CHORUS);
  const { clipId } = await place();
  selectionStore.getState().switchClip(CHORUS);
  await expect(place()).rejects.toThrow("Clip overlaps an existing clip");
  expect(getAppView()).toMatchObject({ trackId: BASS, activeClipId: CHORUS });
  selectionStore.getState().switchClip(null);
  await expect(place()).rejects.toThrow("Clip overlaps an existing clip");
  expect(getAppView()).toMatchObject({ trackId: BASS, activeClipId: null });
  expect(arrangement()[1]).toEqual(["Voice", placeOf(clipId), SONG]);
  await undoLastChange();
  expect([arrangement()[1], currentHistory()?.undo]).toEqual([["Voice", SONG], []]);
});

it("whoever undoes an import or a take is back at the clip that was chosen before it", async () => {
  const destinations = [{ kind: "new-track" }, { kind: "into-track", trackId: BASS }] as const;
  const edits = [
    ...destinations.map((destination) => () => importMidiParts({ parts: [part("Piano")], destination, timing: null })),
    () => commitRecordedAudioClip({ kind: "file", trackId: VOICE, importResult: recording(4) }),
    () => commitRecordedAudioClip({ kind: "take", trackId: VOICE, importResult: recording(4) }),
  ];
  for (const edit of edits) {
    selectTrack(BASS);
    selectionStore.getState().switchClip(CHORUS);
    await edit();
    expect(chosenClipIdOf(getAppView())).not.toBe(CHORUS);
    await undoLastChange();
    expect(getAppView()).toMatchObject({ trackId: BASS, activeClipId: CHORUS });
  }
});

it("the keys mean the clips that an import has brought, and no notes", async () => {
  shellStore.getState().setWorkspaceFocusTarget("piano-roll");
  await importMidiParts({ parts: [part("Piano")], destination: { kind: "new-track" }, timing: null });
  expect(shellStore.getState()).toMatchObject({ workspaceFocusTarget: "arrangement", areTracksMeant: false });
});

it("an import that takes the place of the chosen clip is chosen instead of it", async () => {
  selectTrack(BASS);
  selectionStore.getState().switchClip(CHORUS);
  const destination = { kind: "overwrite", trackId: BASS } as const;
  const { clipId } = await importMidiParts({ parts: [part("Piano")], destination, timing: null });
  expect(chosenClipIdOf(getAppView())).toBe(clipId);
});
