/*
 * Drives project edits through an opened studio page and compares what is shown, what the store
 * holds, the undo history and the calls made. The page is shared by the tests, while a new project
 * is opened before each of them. Many tests rely on when they look: before the `await` they see
 * the edit laid over the stored state, after it the state adopted from the store's answer. Writes
 * made straight through the local bridge stand for somebody else's, which the page hasn't heard of
 * yet.
 */
import { createAudioClipState, entityVersion, type ProjectOperation } from "@corvane/project-ops";
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import { getAppView } from "../../appState/appView.ts";
import { bindAudioProjectionSink } from "../../appState/audioProjection.ts";
import { transportPort } from "../../appState/ports.ts";
import type { StampedProjectionChange } from "../../appState/projectView.ts";
import { selectionStore } from "../../appState/selectionSlice.ts";
import { onProjectAdoption, type ProjectAdoptionSummary } from "./adoption/adoptionSummary.ts";
import { rereadWorkingState } from "./adoption/adoptTransition.ts";
import { startLegacySixEightMigration } from "./adoption/legacySixEight.ts";
import { startOwnNotesMigration } from "./adoption/ownNotesOfTracks.ts";
import { closeProjectProjection } from "./adoption/publishProjection.ts";
import { getCatalogProject } from "./catalog/catalogClient.ts";
import { submitClipDelete, submitClipScriptUpdate, submitClipUpdate } from "./commands/clipCommands.ts";
import { commitProjectSettingDraft, stageProjectSettingDraft } from "./commands/projectSettingDrafts.ts";
import { queueProjectMetadataUpdate } from "./commands/queueProjectMetadataUpdate.ts";
import { updateProject } from "./commands/updateProject.ts";
import { markProjectDeleting } from "./deletionMarks.ts";
import { getHistoryAvailability } from "./history/historyAvailability.ts";
import { beginHistoryGesture } from "./history/historyGesture.ts";
import { currentHistory } from "./history/undoHistory.ts";
import { requireAcceptedChange } from "./mutations/mutationOutcome.ts";
import {
  commitProjectMutation,
  submitPlannedProjectMutation,
  submitProjectMutation,
} from "./mutations/submitProjectMutation.ts";
import { changeProjectMeter, submitResolvedCommand } from "./mutations/submitResolvedCommand.ts";
import { getWorkingAppView } from "./projection/workingAppView.ts";
import {
  acceptedSessionState,
  type ProjectSession,
  pendingSessionIntents,
  startProjectSession,
} from "./projectSession.ts";
import { requireLocalProjectBridge } from "./store/localProjectBridge.ts";
import { getOpQueueStore } from "./store/opQueueStore.ts";
import { openProject, openStudioPage, type StudioPage } from "./testing/openStudioPage.ts";
import { testClip, testId, testProject, testTrack } from "./testing/projects.ts";

let page: StudioPage;
/**
 * Counted up before use, so each project opened this way has an id of its own, well above the
 * small fixed ids used for tracks and clips.
 */
let projectNumber = 100_000;
let session: ProjectSession;
let projectId: string;
/**
 * BASS and DRUMS are tracks. VERSE and CHORUS are clips on BASS, FILL is a clip on DRUMS. Clips
 * start at version 1, so `VERSION` fits the first edit and a stored edit leaves version 2.
 */
const [BASS, DRUMS, VERSE, CHORUS, FILL] = [1, 2, 11, 12, 21].map(testId);
const VERSION = entityVersion(1);

beforeAll(async () => {
  page = await openStudioPage();
});
afterAll(() => page.close());

/**
 * VERSE takes beats 0 to 8 and CHORUS begins at 8, so they touch without overlapping. Tests that
 * move one of them count on this.
 */
async function open(project = {}, verse = "N: C4 @2:1 → 1") {
  projectNumber += 1;
  projectId = testId(projectNumber);
  const clips = [
    testClip(11, 1, { ravoscript: verse, lengthBeats: 8 }),
    testClip(12, 1, { startBeat: 8 }),
    testClip(21, 2),
  ];
  session = await openProject(testProject(projectId, [testTrack(1), testTrack(2)], clips, project));
}
beforeEach(() => open());
// Closes whichever project `projectId` names by now, so a test that opens another one has to
// assign it there.
afterEach(() => {
  page.intercept(null);
  closeProjectProjection(projectId, { wasActive: true });
  vi.restoreAllMocks();
});

const clip = (id: string) => getAppView().entities.clips.get(id);
/**
 * Reads past the view, straight from the store, to tell a stored change from one that is merely
 * shown.
 */
const storedClip = async (id: string) =>
  (await requireLocalProjectBridge().getProjectState(projectId))?.workingSnapshot.clips.find((each) => each.id === id);
const rename = (name: string, requestKey?: string) =>
  submitClipUpdate(projectId, VERSE, VERSION, { name }, { requestKey, history: { label: "arrangement" } });
const APPLY = "localproject/apply-local-mutation";

describe("an edit", () => {
  it("is shown at once, stored when it is answered, and leaves everything else untouched", async () => {
    const heard: ProjectAdoptionSummary[] = [];
    const sounded: StampedProjectionChange[] = [];
    const stops = [
      onProjectAdoption((summary) => heard.push(summary)),
      bindAudioProjectionSink({ apply: (change) => sounded.push(change) }),
    ];
    const before = getAppView();
    const edit = submitClipUpdate(projectId, VERSE, VERSION, { startBeat: 20 }, { history: { label: "arrangement" } });
    // Nothing has been awaited yet, so this is the edit as shown ahead of the store's answer. The
    // working view below still has the old beat 0, and no adoption has been announced.
    expect(clip(VERSE)?.startBeat).toBe(20);
    // The list is in order of start: VERSE at 20 now comes after CHORUS at 8.
    expect(getAppView().lists.clipsByTrack.get(BASS)).toEqual([CHORUS, VERSE]);
    expect(getWorkingAppView().entities.clips.get(VERSE)?.startBeat).toBe(0);
    expect(heard).toEqual([]);

    const outcome = requireAcceptedChange(await edit);
    for (const stop of stops) stop();
    expect(outcome).toMatchObject({
      adoption: "adopted",
      receipt: { affected: { clipIds: [VERSE] }, idempotent: false },
    });
    expect(await storedClip(VERSE)).toMatchObject({ startBeat: 20, version: 2 });
    const after = getAppView();
    expect(clip(VERSE)).toMatchObject({ startBeat: 20, version: 2 });
    // With nothing pending there is nothing to lay over the working view, so both are the very
    // same object.
    expect(getWorkingAppView()).toBe(after);
    expect(heard).toMatchObject([{ source: "transition", playableClipIds: [VERSE], trackListChanged: false }]);
    expect(sounded.map(({ geometry }) => geometry)).toEqual([{ clipIds: [VERSE], trackListChanged: false }]);
    // Identity is checked, not equality: views that compare by reference would otherwise look
    // again at parts the edit didn't touch.
    for (const part of ["tracks", "automationLanes"] as const) expect(after.entities[part]).toBe(before.entities[part]);
    expect(clip(FILL)).toBe(before.entities.clips.get(FILL));
    expect(after.lists.clipsByTrack.get(DRUMS)).toBe(before.lists.clipsByTrack.get(DRUMS));
    expect(page.diagnostics.at(-1)).toMatchObject({ event: "project.mutation.committed", context: { projectId } });
    expect(getHistoryAvailability()).toMatchObject({ canUndo: true, canRedo: false });
    expect(getOpQueueStore().listAll(["pending"]).at(-1)).toMatchObject({ projectId, clientOpId: outcome.requestKey });
  });

  it("leaves views nothing to look at again when the answer only confirms what is shown", async () => {
    const edit = submitClipDelete(projectId, VERSE, VERSION);
    // Taken before the answer. The maps must still be the same objects afterwards, although the
    // deletion has been stored in between.
    const shown = getAppView();
    expect(shown.entities.clips.has(VERSE)).toBe(false);
    requireAcceptedChange(await edit);
    const { entities, lists } = getAppView();
    expect(entities.clips).toBe(shown.entities.clips);
    expect(lists.clipsByTrack).toBe(shown.lists.clipsByTrack);
  });

  it("keeps what a later one does, and is gone when the store refuses it", async () => {
    // All three are submitted before any is answered. The last is refused because of the second:
    // VERSE then covers 20 to 28, and CHORUS would start at 21.
    const [first, second, refused] = [
      rename("one"),
      submitClipUpdate(projectId, VERSE, VERSION, { name: "two", startBeat: 20 }),
      submitClipUpdate(projectId, CHORUS, VERSION, { startBeat: 21 }, { history: { label: "arrangement" } }),
    ];
    expect([clip(VERSE)?.name, clip(CHORUS)?.startBeat]).toEqual(["two", 21]);
    await first;
    // Version 2 comes from the stored first edit, while name and start come from the second, which
    // is still laid over it.
    expect(clip(VERSE)).toMatchObject({ name: "two", startBeat: 20, version: 2 });
    await second;
    expect(await refused).toMatchObject({
      status: "rejected",
      error: { message: expect.stringContaining("overlaps") },
    });
    expect(clip(CHORUS)?.startBeat).toBe(8);
    expect(pendingSessionIntents(session)).toEqual([]);
    // One step remains: the second edit was given no history, and the refused one leaves none.
    expect(currentHistory()?.undo).toHaveLength(1);
  });

  it("is written once, whichever answers are lost", async () => {
    // Lets the write reach the store and then throws its answer away, for the first `count`
    // answers. With `lookup`, the question whether a change was stored is answered by that
    // function instead.
    const lose = (count: number, lookup?: () => Promise<unknown>) => {
      let lost = 0;
      page.intercept(async (channel, _, send) => {
        if (channel.includes("get-local-mutation") && lookup) return lookup();
        const reply = await send();
        if (channel !== APPLY || lost === count) return reply;
        lost += 1;
        throw new Error("The bridge broke");
      });
    };
    const version = async () => (await storedClip(VERSE))?.version;
    lose(1);
    // The second try finds the change already stored, hence `idempotent`. Version 2 shows that it
    // was written once.
    expect(await rename("one")).toMatchObject({
      status: "accepted",
      receipt: { idempotent: true },
      adoption: "reread",
    });
    expect([clip(VERSE)?.name, await version()]).toEqual(["one", 2]);
    lose(2);
    // Both answers are lost, but the lookup still works, so the change is recognised as accepted.
    expect(await rename("two")).toMatchObject({ status: "accepted", adoption: "reread", step: { meter: {} } });
    expect([clip(VERSE)?.name, await version()]).toEqual(["two", 3]);
    lose(2, () => Promise.reject(new Error("again")));
    // Now the lookup fails too, and nobody can say whether the change was stored. The step stays
    // in the history as "unknown".
    expect(await rename("three")).toMatchObject({ status: "unknown", error: { message: "The bridge broke" } });
    await vi.waitFor(() => expect(clip(VERSE)?.name).toBe("three"));
    expect(currentHistory()?.undo.map(({ steps }) => steps[0].status)).toEqual(["accepted", "accepted", "unknown"]);
    // Unlike the submit call, which returns an unknown outcome, this one throws and names the
    // request key.
    await expect(commitProjectMutation({ projectId, ops: [], requestKey: "key" })).rejects.toThrow(
      "Could not confirm whether project change key was saved",
    );
  });

  it("tells an agent that the project moved on, and is planned anew once", async () => {
    const ops: ProjectOperation[] = [{ type: "clip.update", clipId: VERSE, patch: { name: "planned" } }];
    await expect(
      commitProjectMutation({ projectId, ops, expectedWorkingGeneration: 7 as never }),
    ).rejects.toMatchObject({ message: "Working generation conflict: expected 7, found 1", code: "REVISION_CONFLICT" });

    // Writes past the session, so the store moves on while the page still holds the older state.
    // Each call needs a new id, or it would count as the same change.
    const moveOn = (clientOpId: string) =>
      requireLocalProjectBridge().applyLocalMutation({
        projectId,
        clientOpId,
        ops: [{ type: "project.update", updates: { tempo: 90 } }],
      });
    const names: (string | undefined)[] = [];
    const plan = (
      _: unknown,
      { clips, metadata }: { clips: ReadonlyMap<string, { name: string }>; metadata: { tempo?: number | null } | null },
    ) => {
      names.push(`${clips.get(VERSE)?.name} at ${metadata?.tempo}`);
      return { ops, intent: { clips: { [VERSE]: { name: "planned" } } } };
    };
    await moveOn("a");
    expect(await submitPlannedProjectMutation(projectId, plan)).toMatchObject({
      outcome: { status: "accepted" },
      plan: { ops },
    });
    // The first plan was made from the page's outdated tempo of 120. After the conflict the plan
    // is made again from the state with 90.
    expect(names).toEqual(["Clip 11 at 120", "Clip 11 at 90"]);
    expect(clip(VERSE)?.name).toBe("planned");

    // Here each planning moves the store on again, so the second plan is outdated as well. It is
    // rejected after two rounds instead of being tried without end.
    let round = 0;
    const { outcome } = await submitPlannedProjectMutation(projectId, () => {
      round += 1;
      void moveOn(`b${round}`);
      return { ops };
    });
    expect([round, outcome.status]).toEqual([2, "rejected"]);
  });

  it("of another project than the open one is stored, and changes nothing that is shown", async () => {
    const edited = projectId;
    const other = testId(99);
    // Starting another session makes the edited project a background one: its change is written,
    // but the answer isn't adopted.
    startProjectSession(other);
    const shown = getAppView().entities;
    expect(await rename("elsewhere")).toMatchObject({ status: "accepted", adoption: "dropped" });
    expect((await storedClip(VERSE))?.name).toBe("elsewhere");
    expect(getAppView().entities).toBe(shown);
    closeProjectProjection(other, { wasActive: true });
    projectId = edited;
  });
});

it("keeps the notes and points that the store has got from others and the page hasn't shown yet", async () => {
  const laneId = testId(31);
  const point = (timeBeats: number) => ({ timeBeats, value: -timeBeats });
  const target = { kind: "track", trackId: BASS, param: "volume" } as const;
  const lane = { id: laneId, trackId: BASS, target, points: [point(0)] };
  await commitProjectMutation({ projectId, ops: [{ type: "automation.lane.create", lane }] });

  // Both writers start from C4 and the point at 0, and add one note and one point of their own.
  // Neither write contains the other's addition, so simply replacing the text or the points would
  // lose one of them.
  const write = (note: string, beat: number): ProjectOperation[] => [
    { type: "clip.update", clipId: VERSE, patch: { ravoscript: `N: C4 @2:1 → 1\n${note}` } },
    { type: "automation.points.replace", laneId, points: [point(0), point(beat)] },
  ];
  const theirs = { projectId, clientOpId: "theirs", ops: write("N: G4 @1:1 → 1", 4) };
  await requireLocalProjectBridge().applyLocalMutation(theirs);
  await commitProjectMutation({ projectId, ops: write("N: E4 @1:2 → 1", 8) });
  const { clips, automationLanes } = getAppView().entities;
  expect(clips.get(VERSE)?.ravoscript.split("\n").sort()).toEqual([
    "N: C4 @2:1 → 1",
    "N: E4 @1:2 → 1",
    "N: G4 @1:1 → 1",
  ]);
  expect(automationLanes.get(laneId)?.points).toEqual([0, 4, 8].map(point));
});

it("keeps the settings that the store has got from others and the page hasn't shown yet", async () => {
  const asset = { assetId: testId(50), contentHash: "0".repeat(64), byteLength: 9, durationSeconds: 4 };
  const audioState = createAudioClipState(asset);
  const delay = { wet: 0.1, feedback: 0.1 };
  const padsOf = (...keys: number[]) => Object.fromEntries(keys.map((key) => [key, { asset, label: "Hit" }]));
  const tracks = [
    testTrack(1, { trackKind: "audio" }),
    testTrack(2, { instrumentSource: { drumPads: padsOf(36) }, effects: { insertOrder: ["delay"], delay } }),
  ];
  projectId = testId(99_999);
  await openProject(testProject(projectId, tracks, [testClip(11, 1, { lengthBeats: 8, asset, audioState })]));

  // Each write carries the whole object, with old values where it changes nothing: theirs has
  // feedback 0.1 and ours has wet 0.1. The result must take from each side just what that side
  // changed, so wet and feedback both end at 0.5, and pads 37 and 38 join 36.
  const set = (sound: object, pad: number, echo: object): ProjectOperation[] => {
    const instrumentSource = { drumPads: padsOf(36, pad) };
    const effects = { insertOrder: ["delay" as const], delay: { ...delay, ...echo } };
    return [
      { type: "clip.update", clipId: VERSE, patch: { audioState: { ...audioState, ...sound } } },
      { type: "track.update", trackId: DRUMS, updates: { instrumentSource, effects } },
    ];
  };
  const theirs = { projectId, clientOpId: "theirs", ops: set({ fadeInSeconds: 1 }, 37, { wet: 0.5 }) };
  await requireLocalProjectBridge().applyLocalMutation(theirs);
  await commitProjectMutation({ projectId, ops: set({ gainDb: -3 }, 38, { feedback: 0.5 }) });
  const { instrumentSource, effects } = getAppView().entities.tracks.get(DRUMS)!;
  expect(clip(VERSE)?.audioState).toMatchObject({ fadeInSeconds: 1, gainDb: -3 });
  expect(instrumentSource?.drumPads).toEqual(padsOf(36, 37, 38));
  expect(effects?.delay).toMatchObject({ wet: 0.5, feedback: 0.5 });
});

describe("notes written while another change is being stored", () => {
  it("stay at their beats when that changes the meter", async () => {
    const script = "N: C4 @2:1 → 1\nN: E4 @2:3 → 1";
    const [meter, edit, paste] = [
      changeProjectMeter("3/4"),
      submitClipScriptUpdate(projectId, VERSE, { ravoscript: script, expectedVersion: VERSION }),
      submitProjectMutation({
        projectId,
        ops: [
          { type: "clip.create", clip: { id: testId(13), trackId: BASS, startBeat: 12, ravoscript: "N: C4 @2:1 → 1" } },
        ],
      }),
    ];
    expect(await meter).toMatchObject({ status: "accepted", applied: true });
    await Promise.all([edit, paste]);
    expect(clip(VERSE)?.ravoscript).toBe("N: C4 @2:2 → 1\nN: E4 @3:1 → 1");
    expect(clip(testId(13))?.ravoscript).toBe("N: C4 @2:2 → 1");
    expect(transportPort.read().read().loopEnd).toBe(12);
  });

  it("join what the agent writes in the same clip", async () => {
    const agentText = "N: C4 @2:1 → 1\nN: G4 @1:1 → 1";
    const [agent, edit] = [
      submitProjectMutation({
        projectId,
        ops: [{ type: "clip.update", clipId: VERSE, patch: { ravoscript: agentText } }],
      }),
      submitClipScriptUpdate(projectId, VERSE, { ravoscript: "N: C4 @2:2 → 1", expectedVersion: VERSION }),
    ];
    await Promise.all([agent, edit]);
    expect(clip(VERSE)?.ravoscript.split("\n").sort()).toEqual(["N: C4 @2:2 → 1", "N: G4 @1:1 → 1"]);
  });
});

it("stores the notes of one stroke together that wait for their turn, but for what comes after another change", async () => {
  const gesture = beginHistoryGesture("note-edit");
  // Each write holds the whole script so far, as an editor would send it, not just the new note.
  const write = (ravoscript: string, lengthBeats?: number) =>
    submitClipScriptUpdate(
      projectId,
      VERSE,
      { ravoscript: `N: C4 @2:1 → 1\n${ravoscript}`, lengthBeats, expectedVersion: VERSION },
      { history: { label: "note-edit", gesture } },
    );
  const [one, two, three, four] = ["N: D4 @1:1 → 1", "N: E4 @1:2 → 1", "N: F4 @1:3 → 1", "N: G4 @1:4 → 1"];
  // The two ticks after the first write let it go out alone, so that the next ones find it under
  // way and have to wait.
  page.calls.length = 0;
  const first = write(one);
  // It has its turn.
  await Promise.resolve();
  await Promise.resolve();
  // These two wait together and can be stored as one. The second gives no length, and the 6 of the
  // first must survive the joining.
  const waiting = [write(`${one}\n${two}`, 6), write(`${one}\n${two}\n${three}`)];
  const renamed = rename("sung");
  // Comes after the renaming, so it can't join the notes waiting before it without changing the
  // order of the edits.
  const last = write(`${one}\n${two}\n${three}\n${four}`);
  expect(clip(VERSE)?.ravoscript).toContain("G4");
  for (const edit of [first, ...waiting, renamed, last]) requireAcceptedChange(await edit);
  gesture.seal();

  // The four are the first write, the two joined ones, the renaming and the last write. The prefix
  // also matches the channel for coalesced writes.
  expect(page.calls.filter((call) => call.startsWith("apply"))).toHaveLength(4);
  const stored = await storedClip(VERSE);
  expect(stored).toMatchObject({ name: "sung", lengthBeats: 6 });
  expect(stored?.ravoscript.split("\n").sort()).toEqual(["N: C4 @2:1 → 1", one, two, three, four].sort());
  expect(pendingSessionIntents(session)).toEqual([]);
});

it("follows the store over a gap with one more read, and refuses what is older", async () => {
  const edit = (clientOpId: string, tempo: number) =>
    requireLocalProjectBridge().applyLocalMutation({
      projectId,
      clientOpId,
      ops: [{ type: "project.update", updates: { tempo } }],
    });
  // Takes the store from generation 1 to 2 unseen. The renaming then makes it 3, and since the
  // page still knows 1, its answer can't be applied on top and the state is read again.
  await edit("a", 80);
  const { clips } = getAppView().entities;
  page.calls.length = 0;
  expect(await rename("after a gap")).toMatchObject({ adoption: "reread" });
  expect(page.calls).toEqual(["apply-local-mutation", "get-project-state"]);
  expect(getAppView().activeCompositionSettings.tempo).toBe(80);
  // Even a full read keeps the objects of clips that haven't changed.
  expect(clip(FILL)).toBe(clips.get(FILL));

  page.calls.length = 0;
  // Four requests at once share two reads, and the generation stays at 3.
  await Promise.all([1, 2, 3, 4].map(() => rereadWorkingState(session)));
  expect(page.calls).toEqual(["get-project-state", "get-project-state"]);
  expect(acceptedSessionState(session)?.workingGeneration).toBe(3);
});

it("keeps the clip open that somebody works on when it comes to another track", async () => {
  selectionStore.getState().switchClip(VERSE);
  // The selected track, the editor's target and the track selection must all follow the clip, not
  // just the active clip stay.
  await submitClipUpdate(projectId, VERSE, VERSION, { trackId: DRUMS, startBeat: 16 });
  expect(selectionStore.getState()).toMatchObject({
    trackId: DRUMS,
    activeClipId: VERSE,
    editorTarget: { kind: "clip", trackId: DRUMS },
    selectedTrackIds: [DRUMS],
  });
});

it("selects anew what an edit took from under the editors, and keeps a deleted project closed", async () => {
  selectionStore.getState().switchClip(VERSE);
  await submitClipDelete(projectId, VERSE, VERSION);
  expect(selectionStore.getState()).toMatchObject({ trackId: BASS, activeClipId: CHORUS });

  closeProjectProjection(projectId, { wasActive: true });
  expect(getAppView()).toMatchObject({ entities: { clips: new Map() }, confirmedRevision: 0 });
  await open();
  // The edit is still unanswered when the project is marked as deleted. Its late answer must not
  // bring the project back into view, so the project shown is noted after the marking and compared
  // once the edit has settled.
  const late = rename("late");
  markProjectDeleting(projectId);
  const root = getAppView().projectId;
  await late;
  expect(getAppView().projectId).toBe(root);
});

it("hears a setting while it is moved, and writes it once if it is another one in the end", async () => {
  // Staging alone reaches the transport, without any write to the store.
  stageProjectSettingDraft(projectId, "tempo", { tempo: 100 });
  expect(transportPort.read().read().tempo).toBe(100);
  page.calls.length = 0;
  const saved = commitProjectSettingDraft(projectId, "tempo", { history: { label: "project" } });
  // Read before the store has answered: the tempo must not jump back to the old one between the
  // commit and its answer.
  expect(transportPort.read().read().tempo).toBe(100);
  expect(await saved).toMatchObject({ status: "accepted" });
  // 100 is the stored tempo by now, so the commit returns null and adds no second call.
  stageProjectSettingDraft(projectId, "tempo", { tempo: 100 });
  expect(commitProjectSettingDraft(projectId, "tempo")).toBeNull();
  expect(page.calls).toEqual(["apply-coalesced-local-mutation"]);
});

it("goes on with the loop that the transport has for the moment, until the project's own is set", async () => {
  const { apply, read } = transportPort.read();
  const loop = { loopStart: 8, loopEnd: 12, isLooping: true };
  // Sets the loop on the transport alone, past the project. Changing the tempo must then leave the
  // loop as it is, though the project's settings are applied again.
  apply(loop);
  expect(await queueProjectMetadataUpdate(projectId, { tempo: 90 })).toMatchObject({ status: "accepted" });
  expect(read()).toMatchObject({ ...loop, tempo: 90 });
  // It is switched off by then already, as far as the project knows.
  await queueProjectMetadataUpdate(projectId, { loopEnabled: false });
  expect(read().isLooping).toBe(false);
});

it("gives a project the name that the store took, and says when a setting is refused", async () => {
  const bridge = requireLocalProjectBridge();
  // Both projects are created, one after the other, but just the first is kept at hand. The second
  // is there to occupy the name "Taken".
  const [{ catalog: song }] = [
    await bridge.createLocalProject({ name: "Song" }),
    await bridge.createLocalProject({ name: "Taken" }),
  ];
  projectId = song.projectId;
  session = startProjectSession(projectId);
  await rereadWorkingState(session);
  page.calls.length = 0;
  await updateProject(projectId, { name: " Taken ", tempo: 90, timeSignature: "3/4", arrangementTrackHeights: {} });
  const { name } = (await getCatalogProject(projectId)) ?? {};
  // The store had to choose another name, and the view must show that one, not the one asked for.
  expect(name).not.toBe("Taken");
  expect(getAppView().projectName).toBe(name);
  expect(page.calls).not.toContain("apply-local-mutation");
  expect(getAppView().activeCompositionSettings).toMatchObject({ tempo: 90, timeSignature: "3/4" });

  // Keeps the expected error out of the test output. The clean-up after each test restores the
  // console.
  vi.spyOn(console, "error").mockReturnValue();
  await expect(updateProject(projectId, { tempo: 90.5 })).rejects.toThrow();
});

it("leaves no trace of a command that had nothing to do", async () => {
  // The project is in 4/4 already. The command is accepted but not applied, so there must be no
  // undo step, and the intent given along with it must not stay pending.
  const command = { kind: "meter.change", timeSignature: "4/4" } as const;
  const intent = { metadata: { timeSignature: "4/4" } };
  const result = await submitResolvedCommand({
    projectId,
    requestKey: testId(5),
    command,
    intent,
    history: { label: "meter" },
  });
  expect(result).toMatchObject({ status: "accepted", applied: false, createdClipIds: [], step: null });
  expect([currentHistory()?.undo, pendingSessionIntents(session)]).toEqual([[], []]);
});

it("undoes the changes of one gesture as one", async () => {
  const gesture = beginHistoryGesture("mixer");
  // The reservation is held until both changes are stored, and the gesture is sealed after that.
  const release = gesture.reserve();
  const setVolume = (trackId: string) =>
    submitProjectMutation({
      projectId,
      ops: [{ type: "track.update", trackId, updates: { volume: 0.5 } }],
      history: { label: "mixer", gesture },
    });
  await Promise.all([BASS, DRUMS].map(setVolume));
  release();
  gesture.seal();
  // One undo entry with two steps, so a single undo takes back both volumes.
  expect(currentHistory()?.undo.map(({ steps }) => steps.map(({ status }) => status))).toEqual([
    ["accepted", "accepted"],
  ]);
  const { basis } = currentHistory()!.undo[0].steps[0];
  expect(basis).toHaveProperty(["before", "tracks", BASS]);
  // The basis holds the state from before the change, so the new volume must not be found in it.
  expect(basis).not.toHaveProperty(["before", "tracks", BASS, "volume"], 0.5);
});

it("rewrites clips from the time of six beats in a bar of 6/8, once", async () => {
  // Has to run before the project is opened below, as it works on projects being adopted.
  const stop = startLegacySixEightMigration();
  await open({ timeSignature: "6/8" }, "N: C4 @1:4 → 1");
  await vi.waitFor(async () => expect((await storedClip(VERSE))?.ravoscript).toBe("N: C4 @2:1 → 1"));
  await vi.waitFor(() => expect(clip(VERSE)?.version).toBe(2));
  stop();
});

it("puts notes that an older project has on a track itself into its first clip, for good", async () => {
  const stop = startOwnNotesMigration();
  projectId = testId(++projectNumber);
  // The last note starts at beat 8 and lasts 2, so it ends at 10. The new clip is rounded up to
  // whole bars of four and gets a length of 12.
  const ravoscript = "N: C4 @1:1 → 1\nN: D4 @3:1 → 2";
  const tracks = [testTrack(1, { ravoscript }), testTrack(2, { ravoscript: "No notes" })];
  page.calls.length = 0;
  session = await openProject(testProject(projectId, tracks, []));
  const clips = () => [...getAppView().entities.clips.values()];
  await vi.waitFor(() => expect(clips()).toMatchObject([{ trackId: BASS, startBeat: 0, lengthBeats: 12, ravoscript }]));
  await vi.waitFor(() => expect(pendingSessionIntents(session)).toEqual([]));
  // The text has left the track, and the migration isn't something the user can undo.
  expect([getAppView().entities.tracks.get(BASS)?.ravoscript, currentHistory()?.undo ?? []]).toEqual(["", []]);
  expect(page.calls.filter((call) => call === "apply-local-mutation")).toHaveLength(1);

  // The user takes the hosted service's project, and gives up all that waits here.
  await requireLocalProjectBridge().discardConflictedOperations(projectId);
  // The migration was among the discarded changes, so after this read the notes are on the track
  // again and have to be moved a second time.
  await rereadWorkingState(session);
  await vi.waitFor(async () => expect(await storedClip(clips()[0]!.id)).toMatchObject({ ravoscript }));
  await vi.waitFor(() => expect(pendingSessionIntents(session)).toEqual([]));

  // A clip the user deletes stays deleted: the track's text is empty by now, so another read finds
  // nothing to move.
  await submitClipDelete(projectId, clips()[0]!.id, VERSION);
  await rereadWorkingState(session);
  expect([clips(), pendingSessionIntents(session)]).toEqual([[], []]);
  stop();
});

it("shows the notes that an older project has on a track itself also where an empty clip hides them", async () => {
  const stop = startOwnNotesMigration();
  projectId = testId(++projectNumber);
  const ravoscript = "N: C4 @1:1 → 1\nN: D4 @3:1 → 2";
  const tracks = [testTrack(1, { ravoscript }), testTrack(2, { ravoscript })];
  // The empty clip on BASS covers 8 to 16 and is in the way of the new one, which needs 0 to 12.
  // It gives way and keeps 12 to 16. The clip on DRUMS has notes, so that track gets no new clip.
  const clips = [
    testClip(11, 1, { name: "Clip", ravoscript: "", startBeat: 8, lengthBeats: 8 }),
    testClip(21, 2, { ravoscript: "N: E4 @1:1 → 1" }),
  ];
  session = await openProject(testProject(projectId, tracks, clips));
  const shown = (trackId: string) =>
    (getAppView().lists.clipsByTrack.get(trackId) ?? []).map((id) => {
      const { startBeat, lengthBeats, ravoscript: text } = clip(id)!;
      return [startBeat, lengthBeats, text];
    });
  const written = [0, 12, ravoscript];
  await vi.waitFor(() => expect(shown(BASS)).toEqual([written, [12, 4, ""]]));
  await vi.waitFor(() => expect(pendingSessionIntents(session)).toEqual([]));
  expect(getAppView().entities.tracks.get(BASS)?.ravoscript).toBe("");
  // Here the clip's notes have taken their place.
  expect(shown(DRUMS)).toEqual([[clips[1]!.startBeat, clips[1]!.lengthBeats, clips[1]!.ravoscript]]);
  stop();
});

it("gives a track's own notes from the time of six beats in a bar of 6/8 a clip that is long enough", async () => {
  const stop = startOwnNotesMigration();
  projectId = testId(++projectNumber);
  const tracks = [testTrack(1, { ravoscript: "N: C4 @1:4 → 1\nN: D4 @10:1 → 1" })];
  session = await openProject(testProject(projectId, tracks, [], { timeSignature: "6/8" }));
  const written = { startBeat: 0, lengthBeats: 57, ravoscript: "N: C4 @2:1 → 1\nN: D4 @19:1 → 1" };
  // Until the clip exists the empty id finds nothing, so the expectation fails and `waitFor` tries
  // again.
  const firstClip = () => clip(getAppView().lists.clipsByTrack.get(BASS)?.[0] ?? "");
  await vi.waitFor(() => expect(firstClip()).toMatchObject(written));
  await vi.waitFor(() => expect(pendingSessionIntents(session)).toEqual([]));
  stop();
});
