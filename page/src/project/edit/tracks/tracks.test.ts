/*
 * Runs the track commands against one studio page and checks what the user would see: names,
 * order, selection, loading state and undo history. Each test gets a project of its own with three
 * tracks, two clips and one automation lane. Many tests look at the selection twice, right after
 * the call and again after its promise has settled, because commands may move it before the store
 * answers. Refusals and delays are brought about by intercepting the page's calls to the store.
 */
import { crossfadeTo, testAudioClip } from "@corvane/project-ops/testing/audioClips.ts";
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import { getAppView } from "../../../appState/appView.ts";
import { restoreTrackSelection, selectSingleTrack } from "../../../appState/selectionRepair.ts";
import { chosenClipIdOf, selectionStore } from "../../../appState/selectionSlice.ts";
import { shellStore } from "../../../appState/shellSlice.ts";
import { memoryStorage } from "../../../appState/testing/memoryStorage.ts";
import { closeProjectProjection } from "../../core/adoption/publishProjection.ts";
import { onHistoryNotice } from "../../core/history/historyNotice.ts";
import { currentHistory } from "../../core/history/undoHistory.ts";
import { submitProjectOps } from "../../core/mutations/submitProjectMutation.ts";
import { requireLocalProjectBridge } from "../../core/store/localProjectBridge.ts";
import { openProject, openStudioPage, type StudioPage } from "../../core/testing/openStudioPage.ts";
import { testClip, testId, testProject, testTrack } from "../../core/testing/projects.ts";
import { listTrackClips } from "../../read/selectors/projectMembership.ts";
import { selectTrack } from "../../read/selectors/trackListSelection.ts";
import { deleteClip } from "../clips/deleteClip.ts";
import { redoLastChange, undoLastChange } from "../undoRedo.ts";
import { persistTransportStopModes, setTrackAutomationMode } from "./automationModes.ts";
import { commitNewTrack, createAudioTrack, createFirstTrack, createMidiTrack } from "./createTrack.ts";
import { deleteTrack } from "./deleteTrack.ts";
import { duplicateTrack, duplicateTracks } from "./duplicateTrack.ts";
import { clearRecordArms, setTrackRecordArmed, toggleTrackRecordArm } from "./recordArming.ts";
import { setTrackColor, updateTrack } from "./updateTrack.ts";

/**
 * The same numbers are given to testTrack below, so these ids name the three tracks of every fresh
 * project.
 */
const [BASS, KEYS, LEAD] = [1, 2, 3].map(testId);
/**
 * It belongs to BASS, so that copying or deleting that track has automation to carry along.
 */
const lane = {
  id: "lane",
  trackId: BASS,
  target: { kind: "track", trackId: BASS, param: "volume" },
  points: [{ timeBeats: 0, value: 0.5, curveToNext: "linear" }],
  enabled: true,
} as const;

let page: StudioPage;
let projectId: string;
/**
 * Raised before each test, so the first project is 700_001. Tests that open a second project add
 * 50_000 or 60_000 to stay clear of these ids.
 */
let projectNumber = 700_000;

beforeAll(async () => {
  page = await openStudioPage();
  vi.stubGlobal("localStorage", memoryStorage());
});
afterAll(() => page.close());
beforeEach(async () => {
  projectNumber += 1;
  projectId = testId(projectNumber);
  // The names matter for counting: "Track 3" makes the next MIDI track "Track 4", and "Audio 2"
  // makes the next audio track "Audio 3". The armed tracks and the modes are what the recording
  // tests start from.
  const tracks = [
    testTrack(1, { name: "Bass", orderIndex: 0, colorIndex: 1, recordArmed: true, automationMode: "write" }),
    testTrack(2, { name: "Track 3", orderIndex: 1, recordArmed: true, automationMode: "latch" }),
    testTrack(3, { name: "Audio 2", orderIndex: 2, trackKind: "audio", automationMode: "read" }),
  ];
  // Both clips lie on BASS; the other two tracks are empty.
  const clips = [testClip(11, 1), testClip(12, 1, { startBeat: 8 })];
  await openProject({ ...testProject(projectId, tracks, clips), automationLanes: [lane] });
  // Opening the project makes calls too. They are dropped here so that a test counts only its own.
  page.calls.length = 0;
});
afterEach(() => {
  // The page is shared by all tests, so a refusal left in place would reach the next one.
  page.intercept(null);
  closeProjectProjection(projectId, { wasActive: true });
});

const track = (id: string) => getAppView().entities.tracks.get(id);
const trackNames = () =>
  getAppView()
    .lists.tracksByProject.get(projectId)!
    .map((id) => track(id)!.name);
/**
 * Read afresh at each call, so a result kept from before a command can be compared with one from
 * after it.
 */
const focus = () => {
  const { trackId, activeClipId, selectedTrackIds, projectLoading } = getAppView();
  return { trackId, activeClipId, selectedTrackIds, projectLoading };
};
/** Lets the store refuse whatever comes next. */
const refuse = () =>
  page.intercept(async () => ({ ok: false, error: { code: "INVALID_REQUEST", message: "No", issues: [] } }));

describe("new tracks", () => {
  it("leave the user on his own where they are made for him", async () => {
    selectTrack(BASS);
    const before = focus();
    // In the background neither the focus at once nor the one after storing takes place, so only
    // the number of tracks changes, from 3 to 4.
    await createMidiTrack(undefined, { inBackground: true });
    expect([focus(), trackNames().length]).toEqual([before, 4]);
  });

  it("go on counting, stand empty and play at once", async () => {
    // The requested number isn't kept: the name goes on from the highest one in use, which is 3.
    const midi = await createMidiTrack("Track 1");
    expect(midi).toMatchObject({ name: "Track 4", presetId: "Sine Wave", deviceKind: "synth" });
    expect(midi.colorIndex).toBeGreaterThan(0);
    expect(await createAudioTrack()).toMatchObject({ name: "Audio 3", trackKind: "audio" });
    // "Bass" is taken and belongs to neither family of numbered names, so it gets a number of its
    // own.
    expect((await createMidiTrack("Bass")).name).toBe("Bass 1");
    expect(trackNames()).toEqual(["Bass", "Track 3", "Audio 2", "Track 4", "Audio 3", "Bass 1"]);
    expect(getAppView().lists.clipsByTrack.get(midi.id) ?? []).toEqual([]);
    await undoLastChange();
    expect(trackNames()).toEqual(["Bass", "Track 3", "Audio 2", "Track 4", "Audio 3"]);
    await undoLastChange();
    await undoLastChange();
    // Three creations and three undos leave the history empty, which shows that each creation was
    // one step.
    expect([trackNames(), currentHistory()?.undo]).toEqual([["Bass", "Track 3", "Audio 2"], []]);
    await redoLastChange();
    expect(track(midi.id)).toMatchObject({ name: "Track 4", presetId: "Sine Wave" });
  });

  it("give the selection back when they are undone, and get it when they are redone", async () => {
    selectTrack(BASS);
    const before = focus();
    const { id } = await createMidiTrack();
    await undoLastChange();
    expect(focus()).toEqual(before);
    shellStore.getState().setSelectedContextArea("arrangement");
    await redoLastChange();
    expect(focus()).toMatchObject({ trackId: id, selectedTrackIds: [id] });
    // Ctrl+D copies it, as when it was made.
    expect(shellStore.getState().areTracksMeant).toBe(true);
    // Who has gone on elsewhere stays there.
    selectTrack(KEYS);
    await undoLastChange();
    expect(focus()).toMatchObject({ trackId: KEYS, selectedTrackIds: [KEYS] });
  });

  it("that a project begins with are nothing to undo", async () => {
    // It asks for "Track 1" and gets the next free name like any other, but leaves no undo step
    // behind.
    const { id } = await createFirstTrack();
    expect([track(id)?.name, currentHistory()?.undo]).toEqual(["Track 4", []]);
  });

  it("are selected once they are stored, where the project was still being opened", async () => {
    // The call has already selected the new track when it returns its promise. Clearing the track
    // after that gives the state of a project still being opened, where an empty id counts as
    // waiting for the new track.
    const creation = createFirstTrack();
    selectionStore.getState().setTrack("");
    const { id } = await creation;
    expect(focus()).toMatchObject({ trackId: id, selectedTrackIds: [id] });
  });

  it("are selected at once, and give the selection back when there will be none", async () => {
    selectTrack(BASS);
    const before = focus();
    const create = (id: string) => {
      const track = testTrack(4, { id, presetId: "Strings" });
      // The clip is named only in the operation, while the caller passes null for it. So the clip
      // can't be opened before the store has answered, and activeClipId goes from null to this id.
      const op = { type: "track.create", track: { id, name: track.name, initialClipId: testId(14) } } as const;
      return commitNewTrack({ ops: [op], intent: { tracks: { [id]: track } }, track, initialClipId: null });
    };
    const creation = create(testId(4));
    const only = { trackId: testId(4), selectedTrackIds: [testId(4)] };
    // Checked before the promise is awaited: the track is already selected and the project counts
    // as loading.
    expect(focus()).toEqual({ ...only, activeClipId: null, projectLoading: true });
    expect(await creation).toMatchObject({ id: testId(4), projectId });
    expect(focus()).toEqual({ ...only, activeClipId: testId(14), projectLoading: false });

    selectTrack(BASS);
    refuse();
    const refused = create(testId(5));
    // The refusal isn't known yet, so the new track is in focus for a moment.
    expect(focus().trackId).toBe(testId(5));
    await expect(refused).rejects.toThrow("No");
    expect(focus()).toEqual(before);

    // The array runs its entries from left to right: the creation selects its track, then the user
    // picks KEYS. The refusal that follows must not pull him back to BASS.
    const [late] = [create(testId(6)), selectTrack(KEYS)];
    await expect(late).rejects.toThrow("No");
    expect(focus()).toMatchObject({ trackId: KEYS, selectedTrackIds: [KEYS] });
  });

  it("are copies with all that the original has", async () => {
    selectTrack(BASS);
    const copy = await duplicateTrack(BASS);
    expect(trackNames()).toEqual(["Bass", "Bass 2", "Track 3", "Audio 2"]);
    const { lists } = getAppView();
    // Two clips and one lane are what BASS has in the project set up for each test.
    expect(lists.clipsByTrack.get(copy.id)).toHaveLength(2);
    expect(lists.automationLanesByTrack.get(copy.id)).toHaveLength(1);
    expect(focus()).toMatchObject({ trackId: copy.id, selectedTrackIds: [copy.id], projectLoading: false });
    await undoLastChange();
    expect(trackNames()).toEqual(["Bass", "Track 3", "Audio 2"]);
    // The next command would otherwise look for a track that isn't there.
    expect(focus()).toMatchObject({ trackId: BASS, activeClipId: null, selectedTrackIds: [BASS] });
    await redoLastChange();
    expect(focus()).toMatchObject({ trackId: copy.id, selectedTrackIds: [copy.id] });
    // A copy of the copy, undone again, has to lead back to the first copy and not to BASS.
    await duplicateTrack(copy.id);
    await undoLastChange();
    // Its first clip is open, but nobody has chosen that: the next Ctrl+D is for the track.
    expect(focus()).toMatchObject({ trackId: copy.id, activeClipId: expect.any(String) });
    expect(chosenClipIdOf(selectionStore.getState())).toBeNull();
  });

  it("are copies of all that are selected together, each below its own, in one step", async () => {
    selectTrack(BASS);
    // The selection lists LEAD first, but BASS stays the track in focus. The copies come back in
    // the order asked for, so ids[1] is the copy of BASS and the one to be shown.
    restoreTrackSelection({ selectedTrackIds: [LEAD, BASS], anchorId: LEAD });
    const copies = await duplicateTracks([LEAD, BASS]);
    expect(trackNames()).toEqual(["Bass", "Bass 2", "Track 3", "Audio 2", "Audio 2 2"]);
    const ids = copies.map(({ id }) => id);
    expect(focus()).toMatchObject({ trackId: ids[1], selectedTrackIds: ids });
    await undoLastChange();
    expect(trackNames()).toEqual(["Bass", "Track 3", "Audio 2"]);
    expect(focus()).toMatchObject({ trackId: BASS, selectedTrackIds: [LEAD, BASS] });
    await redoLastChange();
    expect(focus()).toMatchObject({ selectedTrackIds: ids });

    // Only one of them was deleted since: with the other beside it, the next Delete would take both.
    selectTrack(ids[1]!);
    await deleteTrack(ids[1]!);
    await undoLastChange();
    expect(focus()).toMatchObject({ trackId: ids[1], selectedTrackIds: [ids[1]] });
  });

  it("have the crossfades of the originals, which one undo takes back with them", async () => {
    const first = testAudioClip(1, crossfadeTo(2), { trackId: LEAD });
    // It starts on the beat where the first one ends, so that the two are neighbours on the track.
    const next = testAudioClip(2, {}, { trackId: LEAD, startBeat: first.lengthBeats });
    const otherId = testId(projectNumber + 60_000);
    await openProject(testProject(otherId, [testTrack(3, { trackKind: "audio" })], [first, next]));
    const { id } = await duplicateTrack(LEAD);
    const [copy, nextCopy] = listTrackClips(getAppView(), id);
    // The crossfade has to lead to the copied neighbour. With the old id it would point to a clip
    // on the original track.
    expect(copy!.audioState).toEqual({
      ...first.audioState,
      crossfadeToNext: { ...first.audioState!.crossfadeToNext, nextClipId: nextCopy!.id },
    });
    // The copy and its crossfades are submitted together, so a single undo removes the track and
    // leaves LEAD as it was.
    await undoLastChange();
    expect([track(id), track(LEAD)]).toEqual([undefined, expect.anything()]);
    // The common cleanup closes only the project opened before each test, so this second one is
    // closed here.
    closeProjectProjection(otherId, { wasActive: true });
  });

  it("leave the user on the track that was selected while they were stored", async () => {
    // The two differ in when they select: a copy only after it is stored, a new audio track at
    // once. In both cases the later choice of KEYS has to hold.
    for (const create of [() => duplicateTrack(BASS), createAudioTrack]) {
      selectTrack(BASS);
      const creation = create();
      selectTrack(KEYS);
      await creation;
      expect(focus()).toMatchObject({ trackId: KEYS, selectedTrackIds: [KEYS], projectLoading: false });
    }
  });

  it("come in order when several copies are asked for at once, and the last one is selected", async () => {
    selectTrack(BASS);
    // None of the calls waits for the one before it. Each later copy is placed below the latest
    // copy, which gives "Bass 2", "Bass 3", "Bass 4" from top to bottom; placed directly below
    // BASS, they would stand in reverse.
    const copies = await Promise.all([1, 2, 3].map(() => duplicateTrack(BASS)));
    expect(trackNames()).toEqual(["Bass", "Bass 2", "Bass 3", "Bass 4", "Track 3", "Audio 2"]);
    const { lists } = getAppView();
    expect(copies.map(({ id }) => lists.clipsByTrack.get(id)?.length)).toEqual([2, 2, 2]);
    expect(focus()).toMatchObject({ trackId: copies[2]!.id, selectedTrackIds: [copies[2]!.id] });

    const more = [1, 2].map(() => duplicateTrack(LEAD));
    // The user leaves while both copies are on their way, so neither the first nor the one queued
    // behind it may take the focus.
    selectTrack(KEYS);
    await Promise.all(more);
    expect(focus().trackId).toBe(KEYS);
  });

  it("stay out of a copy of the project that was opened before their turn came", async () => {
    const opened = Promise.withResolvers<void>();
    page.intercept(async (channel, _, send) => {
      // Holds back changes to the project until the second project is open. Other calls go
      // through, or that project could not be opened.
      if (channel.endsWith("apply-local-mutation")) await opened.promise;
      return send();
    });
    const copies = [1, 2].map(() => duplicateTrack(KEYS));
    const otherId = testId(projectNumber + 50_000);
    // It has a track with the same id as KEYS, so finding the source track wouldn't be enough to
    // notice the change of project.
    await openProject(testProject(otherId, [testTrack(2, { name: "Keys" })], []));
    opened.resolve();
    // The first copy was submitted while its project was open, and is completed. The second was
    // still waiting for it, finds another project open and fails.
    expect((await Promise.allSettled(copies)).map(({ status }) => status)).toEqual(["fulfilled", "rejected"]);
    const state = await requireLocalProjectBridge().getProjectState(otherId);
    closeProjectProjection(otherId, { wasActive: true });
    expect(state?.workingSnapshot.tracks.map(({ name }) => name)).toEqual(["Keys"]);
  });

  it("go with one more undo after each change of theirs", async () => {
    // Four of the steps from here on can be undone: the copy, the name, the colour and the
    // instrument. Arming and the automation mode add none.
    const { id } = await duplicateTrack(BASS);
    await toggleTrackRecordArm(id);
    await setTrackAutomationMode(id, "touch");
    await updateTrack(id, { name: "Sub" });
    await setTrackColor(id, 5);
    await updateTrack(id, { presetId: "Rhodes" });
    // Takes back the instrument alone; the name and the colour set before it stay.
    await undoLastChange();
    expect(track(id)).toMatchObject({ name: "Sub", colorIndex: 5 });
    expect(track(id)?.presetId).not.toBe("WarmRhodes:default");
    // These two take back the colour and then the name, which leaves the copy as it was made.
    await undoLastChange();
    await undoLastChange();
    expect(track(id)?.name).toBe("Bass 2");
    await undoLastChange();
    expect(trackNames()).toEqual(["Bass", "Track 3", "Audio 2"]);
  });
});

describe("a track that is changed", () => {
  it("keeps its name its own", async () => {
    await updateTrack(KEYS, { name: "  Organ " });
    expect(track(KEYS)?.name).toBe("Organ");
    // Emptied after the successful rename, so that the check at the end proves that the three
    // failing updates never reached the store.
    page.calls.length = 0;
    await expect(updateTrack(KEYS, { name: " Bass" })).rejects.toThrow("Track name already exists: Bass");
    await expect(updateTrack(KEYS, { name: " " })).rejects.toThrow("Track name cannot be empty");
    await expect(updateTrack("gone", {})).rejects.toThrow("Track not found: gone");
    expect(page.calls).toEqual([]);
  });

  it("isn't another colour for long where the store refuses that, and says why", async () => {
    const tell = vi.fn();
    const stop = onHistoryNotice(tell);
    refuse();
    // The promise resolves in spite of the refusal. The reason comes as a notice instead, and the
    // colour is back at 1.
    await setTrackColor(BASS, 5);
    stop();
    expect(track(BASS)?.colorIndex).toBe(1);
    expect(tell).toHaveBeenCalledWith({ type: "warn", message: "No" });
  });

  it("gets the whole of an instrument, and keeps its other effects", async () => {
    await updateTrack(KEYS, { presetId: "Rhodes" });
    expect(track(KEYS)).toMatchObject({ presetId: "WarmRhodes:default", instrumentId: "WarmRhodes" });
    await updateTrack(KEYS, { effects: { reverb: { enabled: true } } });
    // This update names only the delay. The reverb set before it has to remain, ahead of it in the
    // order.
    await updateTrack(KEYS, { effects: { delay: { enabled: true } } });
    expect(track(KEYS)?.effects?.insertOrder).toEqual(["reverb", "delay"]);
    expect(focus().projectLoading).toBe(false);
  });
});

describe("a deleted track", () => {
  it("hands its place to the nearest that is selected, or else to its neighbour, and comes back with all that it had", async () => {
    selectTrack(BASS);
    // All three are selected and BASS is in focus, so the focus has to pass to KEYS, the nearest
    // of the two that stay selected.
    restoreTrackSelection({ selectedTrackIds: [BASS, KEYS, LEAD], anchorId: BASS });
    const deletion = deleteTrack(BASS);
    expect(focus()).toEqual({
      trackId: KEYS,
      activeClipId: null,
      selectedTrackIds: [KEYS, LEAD],
      projectLoading: true,
    });
    await deletion;
    // Both clips of the project were on BASS, so none is left.
    expect(getAppView().entities.clips.size).toBe(0);
    await undoLastChange();
    expect(trackNames()).toEqual(["Bass", "Track 3", "Audio 2"]);
    const { clips, automationLanes } = getAppView().entities;
    expect([clips.size, automationLanes.size]).toEqual([2, 1]);

    selectTrack(LEAD);
    // LEAD is the last track and the only one selected, so the focus goes up to KEYS.
    await deleteTrack(LEAD);
    expect(focus()).toMatchObject({ trackId: KEYS, selectedTrackIds: [KEYS] });
  });

  it("comes back beside one of somebody else that has its name", async () => {
    const { id } = await createMidiTrack();
    await deleteTrack(id);
    const theirs = { type: "track.create", track: { id: testId(4), name: "Track 4" } } as const;
    // Submitted without a history entry, so the undo that follows takes back the deletion and not
    // this track.
    await submitProjectOps(projectId, [theirs], {});
    await undoLastChange();
    // The name was taken in the meantime, so the restored track gets a number added and returns to
    // its place ahead of the newer one.
    expect(trackNames()).toEqual(["Bass", "Track 3", "Audio 2", "Track 4 2", "Track 4"]);
  });

  it("is selected again when the store keeps it", async () => {
    selectTrack(KEYS);
    const before = focus();
    refuse();
    const deletion = deleteTrack(KEYS);
    // The track below takes over while the answer is still open.
    expect(focus().trackId).toBe(LEAD);
    await expect(deletion).rejects.toThrow("No");
    expect(focus()).toEqual({ ...before, projectLoading: false });

    // Its only clip opens with it, and was never chosen: Delete would take it next.
    page.intercept(null);
    // Leaves BASS with clip 11 alone, the one expected to be open after the refusal.
    await deleteClip(testId(12));
    selectTrack(BASS);
    refuse();
    await expect(deleteTrack(BASS)).rejects.toThrow("No");
    expect([focus().activeClipId, chosenClipIdOf(getAppView())]).toEqual([testId(11), null]);

    const [late] = [deleteTrack(BASS), selectTrack(LEAD)];
    await expect(late).rejects.toThrow("No");
    expect(focus()).toMatchObject({ trackId: LEAD, selectedTrackIds: [LEAD] });
  });
});

describe("recording", () => {
  it("arms tracks one by one, and disarms them together", async () => {
    selectSingleTrack(null);
    await toggleTrackRecordArm(BASS);
    // BASS is disarmed already and the next call names no track, so the toggle before them
    // accounts for the only call.
    await setTrackRecordArmed(BASS, false);
    await setTrackRecordArmed(null, true);
    expect([track(BASS)?.recordArmed, page.calls.length]).toEqual([false, 1]);
    await toggleTrackRecordArm(BASS);
    // BASS and KEYS are both armed at this point and are disarmed in one call, the third. Clearing
    // again finds nothing armed and adds none.
    await clearRecordArms();
    await clearRecordArms();
    expect([track(BASS)?.recordArmed, track(KEYS)?.recordArmed, page.calls.length]).toEqual([false, false, 3]);
  });

  it("remembers after a restart which tracks were armed here", async () => {
    // BASS starts out armed, and arming it again would be skipped without a note. KEYS is armed in
    // the project too, but not from this page, so it isn't listed below.
    await setTrackRecordArmed(BASS, false);
    await setTrackRecordArmed(BASS, true);
    // The import that follows gets a fresh module, so the list can't come from what the old one
    // held in memory.
    vi.resetModules();
    const { listArmedHere } = await import("../../read/selectors/inputTracks.ts");
    expect(listArmedHere(projectId)).toMatchObject([{ trackId: BASS }]);
  });

  it("says so when a track couldn't be armed", async () => {
    const told = vi.fn();
    const stop = onHistoryNotice(told);
    refuse();
    const before = track(BASS)?.recordArmed;
    // It resolves although the store refuses: the track goes back to its former state and the user
    // gets one notice.
    await toggleTrackRecordArm(BASS);
    stop();
    expect(track(BASS)?.recordArmed).toBe(before);
    expect(told.mock.calls).toEqual([[{ type: "warn", message: "No" }]]);
  });

  it("of automation stops writing with the transport", async () => {
    // LEAD is on "read" already, so this makes no call.
    await setTrackAutomationMode(LEAD, "read");
    expect(page.calls).toEqual([]);
    await persistTransportStopModes();
    // The first stop moved BASS from "write" and KEYS from "latch" in one call. The second finds
    // neither mode, so the count stays at 1.
    await persistTransportStopModes();
    expect([BASS, KEYS, LEAD].map((id) => track(id)?.automationMode)).toEqual(["touch", "touch", "read"]);
    expect(page.calls).toHaveLength(1);
    refuse();
    await setTrackAutomationMode(BASS, "write").catch(() => {});
    await expect(persistTransportStopModes()).resolves.toBeUndefined();
  });
});
