/*
 * Checks the selectors against a real studio state that is started anew for each test. The tests
 * put tracks and clips into the project "song", bend the replica or the selection where a case
 * needs it, and then read through the app view. Since the state is shared by all stores, a view
 * taken before a change doesn't show that change and has to be read again.
 */
import { type AutomationLaneRecord, entityVersion } from "@corvane/project-ops";
import { testClip, testTrack, uuid } from "@corvane/project-ops/testing/project.ts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { getAppView } from "../../../appState/appView.ts";
import { compositionStore } from "../../../appState/compositionSlice.ts";
import { getProjectReplica, setProjectReplica } from "../../../appState/projectReplica.ts";
import { selectionStore } from "../../../appState/selectionSlice.ts";
import { memoryStorage } from "../../../appState/testing/memoryStorage.ts";
import { showProject, startStudioState } from "../../../appState/testing/studioState.ts";
import { sessionStore } from "../../../session/sessionSlice.ts";
import { listedEntities } from "../listedEntities.ts";
import { selectActiveEditTarget } from "./activeEditTarget.ts";
import { buildAgentProjectSnapshot } from "./agentProjectSnapshot.ts";
import { resolveAutomationGesturePolicy } from "./automationGesturePolicy.ts";
import { readTargetScript, resolveClipEditorTarget, resolveEditorTarget } from "./editorTarget.ts";
import { resolveInputTrackIds, resolvePrimaryInputTrackId } from "./inputTracks.ts";
import { allocateTrackName } from "./newTrack.ts";
import {
  isProjectAutomationLane,
  isProjectClip,
  isProjectTrack,
  listProjectClips,
  listProjectTracks,
  listTrackAutomationLaneIds,
  listTrackClips,
  projectHasContent,
} from "./projectMembership.ts";
import { selectProjectView } from "./projectView.ts";
import { clickSelectTrack, getSelectedTrackIds, resolveGestureTrackIds } from "./trackListSelection.ts";

let stop: () => void;
beforeEach(() => {
  stop = startStudioState().stop;
  sessionStore.setState({ projectId: "song" });
});
afterEach(() => stop());

/**
 * The ids that testTrack gives to tracks 1, 2 and 3. Clips get theirs from the letter "c" in the
 * same way, so an expected id can be written without keeping the record.
 */
const [FIRST, SECOND, THIRD] = [1, 2, 3].map((number) => uuid("a", number));

/** Changes the lists alone, as when they are ahead of the entities. */
const setLists = (lists: Partial<ReturnType<typeof getProjectReplica>["lists"]>) =>
  setProjectReplica({ lists: { ...getProjectReplica().lists, ...lists } });

// The lists here disagree with the entities on purpose: an id is listed twice, one has no record,
// and one belongs to something else. The order of the list must survive the sifting.
it("counts only what exists and says itself where it belongs", () => {
  const elsewhere = testClip(3, { trackId: SECOND });
  showProject("song", [testTrack(1), testTrack(2)], [testClip(1), testClip(2), elsewhere]);
  const { entities } = getProjectReplica();
  const foreign = { ...testTrack(3), projectId: "other" };
  // The third track exists and will be listed under "song", but its own record names another
  // project.
  setProjectReplica({ entities: { ...entities, tracks: new Map([...entities.tracks, [THIRD, foreign]]) } });
  setLists({
    tracksByProject: new Map([["song", [SECOND, FIRST, SECOND, "gone", THIRD]]]),
    clipsByTrack: new Map([[FIRST, [uuid("c", 2), "gone", uuid("c", 1), uuid("c", 2), elsewhere.id]]]),
  });
  const view = getAppView();
  // Of the five listed ids the second SECOND is a repeat, "gone" has no record and THIRD says it
  // is in "other". That leaves two, in the order of the list.
  expect(listProjectTracks(view).map(({ id }) => id)).toEqual([SECOND, FIRST]);
  // The clip that lies on the second track is dropped although the first track's list names it,
  // because the clip's own trackId decides.
  expect(listTrackClips(view, FIRST).map(({ id }) => id)).toEqual([uuid("c", 2), uuid("c", 1)]);
  // A track without a list has the clips that point to it.
  expect(listProjectClips(view).map(({ id }) => id)).toEqual([elsewhere.id, uuid("c", 2), uuid("c", 1)]);
  // Membership follows the same rule: the wrongly listed clip is still in the project, through the
  // track it names.
  expect([elsewhere.id, uuid("c", 1), "gone"].map((id) => isProjectClip(view, id))).toEqual([true, true, false]);
  expect([FIRST, "gone", ""].map((id) => isProjectTrack(view, id))).toEqual([true, false, false]);
  // The entities and lists are all still there; only the project's id is taken away, and that
  // alone must empty the results.
  const closed = { ...view, projectId: "" };
  expect([listProjectTracks(closed), listProjectClips(closed), projectHasContent(closed)]).toEqual([[], [], false]);
  expect(projectHasContent(view)).toBe(true);
});

// Each lane names a track twice, once as its owner and once in its target, and both have to agree.
// A master lane has neither.
it("takes a lane for a track's only when the lane moves that track", () => {
  showProject("song", [testTrack(1)]);
  const lane = (id: string, trackId: string | null, target: object) =>
    ({ id, trackId, target, points: [] }) as unknown as AutomationLaneRecord;
  const lanes = [
    lane("volume", FIRST, { kind: "mixer", trackId: FIRST, param: "volume" }),
    lane("stray", FIRST, { kind: "mixer", trackId: SECOND, param: "volume" }),
    lane("odd", FIRST, { kind: "master", param: "volume" }),
    lane("master", null, { kind: "master", param: "volume" }),
  ];
  // All four ids go into both the track's list and the master's, so the lists can't help and the
  // answer must come from the lanes.
  const ids = lanes.map(({ id }) => id);
  setProjectReplica({
    entities: { ...getProjectReplica().entities, automationLanes: new Map(lanes.map((each) => [each.id, each])) },
  });
  setLists({ automationLanesByTrack: new Map([[FIRST, ids]]), masterAutomationLaneIds: ids });
  const view = getAppView();
  expect(listTrackAutomationLaneIds(view, FIRST)).toEqual(["volume"]);
  // "stray" belongs to the first track but moves the second, and "odd" belongs to a track but
  // moves the master. Both are refused everywhere, not handed to the other side.
  expect(ids.map((id) => isProjectAutomationLane(view, id))).toEqual([true, false, false, true]);
});

// Readers compare these results by identity, so equal content in a new object would already count
// as a change.
it("gives the same objects while nothing in them has changed", () => {
  showProject("song", [testTrack(1), testTrack(2)], [testClip(1), testClip(2)]);
  const clipIds = getAppView().lists.clipsByTrack.get(FIRST);
  const read = () => [selectProjectView(getAppView()), listedEntities(getAppView().entities.clips, clipIds)];
  const before = read();
  // Scrolling makes a new app view without touching the project.
  compositionStore.getState().setCompositionSettings({ scrollX: 7 });
  expect(read()).toEqual(before);
  expect(read()[0]).toBe(before[0]);

  const { entities } = getProjectReplica();
  const other = testClip(9, { trackId: SECOND });
  // The new clip lies on the second track, and the map of clips is replaced as a whole. The
  // project view must therefore be new, while the list of the first track's clips must not.
  setProjectReplica({ entities: { ...entities, clips: new Map([...entities.clips, [other.id, other]]) } });
  expect(read()[0]).not.toBe(before[0]);
  expect(read()[1]).toBe(before[1]);
});

it("plays the tracks that record, else the selected one, else those that are monitored", () => {
  vi.stubGlobal("localStorage", memoryStorage());
  // Shows one track for each entry, numbered from 1, selects a track, and answers with all input
  // tracks and the primary one.
  const inputs = (fields: readonly object[], trackId = "") => {
    showProject(
      "song",
      fields.map((field, index) => testTrack(index + 1, field)),
    );
    selectionStore.setState({ trackId });
    return [resolveInputTrackIds(getAppView()), resolvePrimaryInputTrackId(getAppView())];
  };
  const [plain, armed, monitored] = [{}, { recordArmed: true }, { monitorEnabled: true }];
  // The selected track isn't armed, so it gets no input, and the first armed track becomes the
  // primary one.
  expect(inputs([armed, plain, armed], SECOND)).toEqual([[FIRST, THIRD], FIRST]);
  // Being selected as well as armed makes the third track primary, ahead of the first.
  expect(inputs([armed, plain, armed], THIRD)).toEqual([[FIRST, THIRD], THIRD]);
  // With nothing armed the selected track wins over the monitored one; in the next case the
  // selection points to no track, so monitoring decides.
  expect(inputs([plain, monitored], FIRST)).toEqual([[FIRST], FIRST]);
  expect(inputs([plain, monitored], "gone")).toEqual([[SECOND], SECOND]);
  expect(inputs([plain])).toEqual([[], null]);
});

it("moves all selected tracks with one of them, and selects one that is outside", () => {
  showProject("song", [testTrack(1), testTrack(2), testTrack(3)]);
  clickSelectTrack(FIRST);
  clickSelectTrack(SECOND, { shiftKey: true });
  // The shift click extends the selection from the first track to the second, so a gesture on
  // either moves both.
  expect(resolveGestureTrackIds(FIRST)).toEqual([FIRST, SECOND]);
  // This call also changes the selection, which is why the two selected tracks are checked before
  // it and the new selection after it.
  expect(resolveGestureTrackIds(THIRD)).toEqual([THIRD]);
  expect([getSelectedTrackIds(), getAppView().trackId]).toEqual([[THIRD], THIRD]);
});

it("lets a hand record only where automation is written", () => {
  // Starts from touch mode while playing, with an enabled lane and writing allowed, changes only
  // what is given, and joins the names of the members that are set. The order of the names is that
  // of the policy's own members.
  const policy = (situation: Partial<Parameters<typeof resolveAutomationGesturePolicy>[0]>) => {
    const base = { mode: "touch", isPlaying: true, hasEnabledLane: true, isWriteEnabled: true } as const;
    const members = Object.entries(resolveAutomationGesturePolicy({ ...base, ...situation }));
    return members.flatMap(([member, isSet]) => (isSet ? [member] : [])).join(" ");
  };
  expect(policy({})).toBe("readback allowRecordingGesture");
  // Holding the control ends the readback, so that the lane doesn't pull against the hand.
  expect(policy({ gestureActive: true })).toBe("allowRecordingGesture");
  expect(policy({ mode: "write" })).toBe("allowWritePassRecording");
  // Write mode records the whole pass with or without a hand; a gesture adds its own permission to
  // that.
  expect(policy({ mode: "write", gestureActive: true })).toBe("allowRecordingGesture allowWritePassRecording");
  // The lane goes on playing back here, so a manual move is blocked rather than left to be
  // overridden.
  expect(policy({ isWriteEnabled: false })).toBe("readback blockManualMove");
  expect(policy({ mode: "read", isPlaying: false })).toBe("punchOutOnGesture");
  // Stopped, or without an enabled lane, touch mode sets no member at all.
  expect([policy({ isPlaying: false }), policy({ hasEnabledLane: false })]).toEqual(["", ""]);
});

it("names a new track by the next number, or by what was asked for", () => {
  const family = { base: "Track", pattern: /^Track(?:\s+(\d+))?$/ };
  // Takes the wish first and then the names already in use.
  const name = (requested: string, ...taken: string[]) => {
    showProject(
      "song",
      taken.map((each, index) => testTrack(index + 1, { name: each })),
    );
    return allocateTrackName(getAppView(), "song", requested, family);
  };
  // "Track 7" fits the family's pattern, so its number is ignored and counting starts at 1. With
  // "Track" and "Track 3" taken, the next is one above the highest, 4, and not the free 1 or 2.
  // "Bass" is outside the family and stays as it is until taken, then gets a number too.
  expect([name("Track 7"), name("Track", "Track", "Track 3"), name("Bass"), name("Bass", "Bass", "Bass 1")]).toEqual([
    "Track 1",
    "Track 4",
    "Bass",
    "Bass 2",
  ]);
});

it("edits the clip that is meant, and a track's own text only while the track has no clips", () => {
  // Two clips lie on the first track and one on the second. The third has none, only a text of its
  // own.
  const [verse, chorus] = [testClip(1, { ravoscript: "verse" }), testClip(2, { ravoscript: "chorus" })];
  const only = testClip(3, { trackId: SECOND, ravoscript: "only" });
  showProject("song", [testTrack(1), testTrack(2), testTrack(3, { ravoscript: "own" })], [verse, chorus, only]);
  const clipOf = ({ trackId, id: clipId }: typeof verse) => ({ kind: "clip", trackId, clipId }) as const;
  // Answers with the edit target, the clip target and the text for one situation. Selection is
  // laid over the view, so the stores stay untouched.
  const look = (
    trackId: string,
    activeClipId: string | null,
    preferred?: Parameters<typeof resolveEditorTarget>[1],
  ) => {
    const view = { ...getAppView(), trackId, activeClipId };
    const target = resolveEditorTarget(view, preferred);
    return [target, resolveClipEditorTarget(view, preferred), readTargetScript(view, target)];
  };
  const track = (trackId: string) => ({ kind: "track", trackId }) as const;
  expect(look("", null)).toEqual([null, null, ""]);
  // Two clips and none active: neither is picked, and the track itself is the target.
  expect(look(FIRST, null)).toEqual([track(FIRST), null, ""]);
  expect(look(FIRST, chorus.id)).toEqual([clipOf(chorus), clipOf(chorus), "chorus"]);
  // A bare track id as the preference beats the active clip, and a track with just one clip leads
  // straight to that clip.
  expect(look(FIRST, chorus.id, SECOND)).toEqual([clipOf(only), clipOf(only), "only"]);
  // The track stays the target when asked for explicitly, yet the text read for it is the active
  // clip's, since this track has clips.
  expect(look(FIRST, chorus.id, track(FIRST))).toEqual([track(FIRST), clipOf(chorus), "chorus"]);
  expect(look(FIRST, null, track(THIRD))).toEqual([track(THIRD), null, "own"]);
  // The preferred clip is said to be on a track it isn't on, so the preference is dropped and the
  // active clip is used.
  expect(look(FIRST, chorus.id, { ...clipOf(only), trackId: FIRST })[0]).toEqual(clipOf(chorus));

  // The active clip is on the first track while the third is selected, so it must not become the
  // target.
  const view = { ...getAppView(), trackId: THIRD, activeClipId: chorus.id };
  const target = selectActiveEditTarget(view);
  expect(target).toMatchObject({ trackId: THIRD, clipId: null, ravoscript: "own", presetId: "Sine Wave" });
  // The view is a new object with one unrelated field, and the target must still be the same
  // object.
  expect(selectActiveEditTarget({ ...view, tracks: 1 } as typeof view)).toBe(target);
});

it("tells the agent what is known of the project, and nothing else", () => {
  // The tracks are listed as 3, 2, 1, but the snapshot is expected to give the armed ones as 2, 3,
  // so its order doesn't depend on the list.
  const armed = [3, 2].map((number) => testTrack(number, { recordArmed: true }));
  showProject("song", [...armed, testTrack(1, { presetId: "Tr808:default" })], [testClip(1)]);
  const snapshot = buildAgentProjectSnapshot(getAppView(), { isLooping: true });
  expect(snapshot).toMatchObject({
    projectId: "song",
    trackId: null,
    loopEnabled: true,
    armedTrackIds: [SECOND, THIRD],
    snapshotWarnings: [{ code: "LOOP_BOUNDS_UNAVAILABLE" }],
  });
  // Looping without known bounds is reported by the warning; no bound may be made up.
  expect(snapshot).not.toHaveProperty("loopStart");
  expect(snapshot.entities.tracks.get(FIRST)).toMatchObject({ deviceKind: "drums", version: entityVersion(1) });
  // The track was created without a volume. The snapshot leaves the field out and fills in no
  // default.
  expect(snapshot.entities.tracks.get(FIRST)).not.toHaveProperty("volume");
  // A loop start of 0 is a known bound and must not be mistaken for an absent one.
  expect(buildAgentProjectSnapshot(getAppView(), { loopStart: 0, loopEnd: 4 })).not.toHaveProperty("snapshotWarnings");
});
