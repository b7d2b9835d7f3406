/*
 * Checks how the chosen track and clip move together, how they are repaired after the project
 * changes, what clicks with modifier keys select, and how instruments are named. The store tests
 * run against a studio state that is started and stopped around each test, with a mocked layout
 * that records which track was remembered. The click and naming tests call plain functions with
 * their own inputs and don't use that state.
 */
import { testClip, testTrack } from "@corvane/project-ops/testing/project.ts";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { normalizeInstrumentDisplayId, trackInstrumentDisplayId } from "./instrumentDisplayId.ts";
import { reconcileTrackSelection, reselectTrackInProject } from "./selectionRepair.ts";
import { selectionStore } from "./selectionSlice.ts";
import { showProject, startStudioState } from "./testing/studioState.ts";
import { clickTrackSelection, type SelectionModifiers } from "./trackSelection.ts";

let studio: ReturnType<typeof startStudioState>;
beforeEach(() => {
  studio = startStudioState();
});
afterEach(() => studio.stop());

describe("the selected track and clip", () => {
  // The names tell how many clips a track has: none, one or two. The next line puts clip 1 on the
  // second track and clips 2 and 3 on the third.
  const [empty, single, full] = [testTrack(1), testTrack(2), testTrack(3)];
  const [only, one, two] = [single, full, full].map(({ id: trackId }, index) => testClip(index + 1, { trackId }));
  // Condenses the selection to track, clip and the kind of editor target, so one comparison covers
  // all three.
  const selected = () => {
    const { trackId, activeClipId, editorTarget } = selectionStore.getState();
    return [trackId, activeClipId, editorTarget?.kind ?? null];
  };
  // Runs after the outer beforeEach, which has to have made the studio first. The "ready" status
  // matters for what is remembered, as the test that sets "loading" shows.
  beforeEach(() => {
    showProject("song", [empty, single, full], [only, one, two]);
    studio.store.setState({ projectId: "song", bootstrapStatus: "ready" });
  });

  it("follow each other", () => {
    const { switchTrack, switchClip } = selectionStore.getState();
    // A track's only clip is chosen along with it; with two clips, as in the next switch, none is,
    // and the track itself becomes the target.
    switchTrack(single.id);
    expect(selected()).toEqual([single.id, only.id, "clip"]);
    switchTrack(full.id);
    expect(selected()).toEqual([full.id, null, "track"]);
    switchClip(two.id);
    // Unknown ids change nothing, and choosing the current track again keeps its clip, so clip two
    // is still selected afterwards.
    switchTrack("unknown");
    switchClip("unknown");
    switchTrack(full.id);
    expect(selected()).toEqual([full.id, two.id, "clip"]);
    switchClip(null);
    expect(selected()).toEqual([full.id, null, "track"]);
    switchTrack(empty.id);
    expect(selected()).toEqual([empty.id, null, "track"]);
    switchTrack(null);
    expect(selected()).toEqual(["", null, null]);
    // Nine switches leave five entries: unknown ids leave none, and giving up the track is
    // remembered as null although the state then holds an empty trackId.
    expect(studio.layout.rememberSelectedTrack.mock.calls).toEqual(
      [single.id, full.id, full.id, empty.id, null].map((id) => ["song", id]),
    );
  });

  it("are found again in a project that has changed, and remembered only once it is open", () => {
    studio.store.setState({ bootstrapStatus: "loading" });
    const { switchClip, setTrackListSelection } = selectionStore.getState();
    switchClip(two.id);
    setTrackListSelection({ selectedTrackIds: [single.id, full.id, full.id], anchorId: single.id });
    // Takes away the track "single" and clip two while the selection still names them, so there is
    // something to repair.
    showProject("song", [full], [one]);
    // Asking on behalf of a project that isn't open must leave even the outdated clip selected.
    reselectTrackInProject("another");
    expect(selected()).toEqual([full.id, two.id, "clip"]);
    reselectTrackInProject("song");
    // Clip two is gone, so the selection falls to the one clip that the track has left.
    expect(selected()).toEqual([full.id, one.id, "clip"]);
    // The list held a missing track and the same track twice; one entry remains, and the anchor
    // moves off the missing track.
    reconcileTrackSelection([full.id], full.id);
    expect(selectionStore.getState()).toMatchObject({ selectedTrackIds: [full.id], trackSelectionAnchorId: full.id });
    expect(studio.layout.rememberSelectedTrack).not.toHaveBeenCalled();
  });

  it("leave a copy behind that outlasts the clip", () => {
    const { copyClipToArrangementClipboard } = selectionStore.getState();
    copyClipToArrangementClipboard(one.id);
    showProject("song", []);
    // The clip no longer exists at this second call, which must not empty or replace the copy made
    // before.
    copyClipToArrangementClipboard(one.id);
    expect(selectionStore.getState().arrangementClipboard?.clip).toMatchObject({ name: one.name, asset: null });
  });
});

const [shift, toggle]: SelectionModifiers[] = [{ shiftKey: true }, { toggleKey: true }];

// Each letter is a track, and the list shows A to D in that order. A row gives the selection,
// focus, anchor, clicked track and keys, then the selection, focus and anchor expected. With C as
// anchor, a shift click on A turns BCD into ABC: the range replaces the old selection and the
// anchor stays. In the last row Z isn't listed, so it goes, and the anchor passes to A.
it.each<[string, string, string | null, string | null, string, SelectionModifiers, string, string, string]>([
  ["alone", "AB", "B", "A", "C", {}, "C", "C", "C"],
  ["alone when it isn't listed", "AB", "B", "A", "X", shift, "X", "X", "X"],
  ["with the range up to it", "B", "B", "B", "D", shift, "BCD", "D", "B"],
  ["with the range back to it", "BCD", "D", "C", "A", shift, "ABC", "A", "C"],
  ["too", "A", "A", "A", "C", toggle, "AC", "C", "A"],
  ["no longer, and the next one has the focus", "ABC", "B", "A", "B", toggle, "AC", "C", "A"],
  ["no longer, and the one above has the focus", "AD", "D", "D", "D", toggle, "A", "A", "A"],
  ["still, as the last one", "A", "A", "A", "A", toggle, "A", "A", "A"],
  ["while tracks that are gone are dropped", "AZ", "Z", "Z", "B", toggle, "AB", "B", "A"],
])("selects a clicked track %s", (_how, selected, focusedTrackId, anchorId, clicked, keys, ...expected) => {
  const before = { orderedTrackIds: [..."ABCD"], selectedTrackIds: [...selected], focusedTrackId, anchorId };
  const after = clickTrackSelection(before, clicked, keys);
  expect([after.selectedTrackIds.join(""), after.focusedTrackId, after.anchorId]).toEqual(expected);
});

it("names an instrument in one way", () => {
  // "Rhodes:soft" loses its variant because replaced instruments have one fixed successor. Blank
  // and null both fall back to "Sine Wave", which gets no ":default", as with "Saw Wave".
  const names = ["Rhodes:soft", " Strings ", "Strings:soft", " ", null, "Saw Wave"].map((id) =>
    normalizeInstrumentDisplayId(id),
  );
  expect(names).toEqual([
    "WarmRhodes:default",
    "Strings:default",
    "Strings:soft",
    "Sine Wave",
    "Sine Wave",
    "Saw Wave",
  ]);
  // The cast lets this shortened sample pass the type check; the naming code reads only its asset
  // id.
  const samplerSample = { asset: { assetId: "kick" }, label: "Kick", rootMidiNote: 60 } as never;
  const track = { presetId: "Tr808", instrumentSource: { samplerSample } };
  expect(trackInstrumentDisplayId(track)).toBe("UserSample-kick:default");
  // Without a deviceKind the track counted as a sampler and was named after its sample; as "drums"
  // it goes by its preset, though the sample is still there.
  expect(trackInstrumentDisplayId({ ...track, deviceKind: "drums" })).toBe("Tr808:default");
});
