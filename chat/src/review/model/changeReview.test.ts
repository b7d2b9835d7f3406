/*
 * Feeds small hand-made change sets through the review model and the arrangement preview, and
 * checks the titles, summary lines, values and lanes that a reader would see. `mutation` wraps
 * changes as one receipt, `turn` wraps receipts as one turn, and `names` and `lookups` stand for
 * the project's known tracks. Summary tests join receipts with `combineGroupMutations` before
 * `buildChangeGroupView` words them, while field tests call `buildFieldGroups` directly. The
 * shared fixtures are only read, so the tests don't depend on their order.
 */
import type { AgentTurnMutation } from "@corvane/agent";
import { DEFAULT_TRACK_VOLUME } from "@corvane/page/project/read";
import type { NormalizedChange } from "@corvane/project-ops";
import { expect, it } from "vitest";
import { buildArrangementPreviewModel, type PreviewEditChange } from "../previews/arrangementPreview.ts";
import { arrangementBarTicks } from "../previews/previewScale.ts";
import { changeGroupIdentity, groupMutationsByTrack, namesOfGone, turnTitle } from "./changeGroups.ts";
import { buildChangeGroupView } from "./changeGroupView.ts";
import { combineGroupMutations } from "./combineGroupMutations.ts";
import { buildFieldGroups } from "./fieldGroups.ts";
import { resolveReceiptMeters } from "./receiptMeters.ts";
import { withSoundNames } from "./soundNames.ts";

/**
 * Takes the changes as loose arguments, so one receipt can hold several. Clip previews and
 * affected references start empty; a test that needs them spreads the result and puts its own in.
 */
const mutation = (receiptReference: string, ...changes: NormalizedChange[]): AgentTurnMutation => ({
  receiptReference,
  changes,
  ordinal: 0,
  toolName: "edit_ravoscript",
  revertStatus: "available",
  baseWorkingGeneration: null,
  resultingWorkingGeneration: null,
  affectedEntityReferences: [],
  clipPreviews: [],
});
const turn = (...mutations: AgentTurnMutation[]) => ({ assistantMessageId: "a", terminalAt: 0, runId: "r", mutations });
const names = new Map([
  ["track:a", "Bass"],
  ["track:b", "Lead"],
]);
/**
 * Both clip and lane lookups are empty, so grouping has to find the tracks from the change paths
 * and the affected references alone.
 */
const lookups = { names, clipTrackById: new Map(), automationTrackById: new Map() };

// The second receipt edits the text of a clip that the first one made, so its change must be
// folded into the creation and not stand beside it.
it("merges what a group did without changing what it is told", () => {
  const record = { id: "c", trackId: "a", name: "Verse", ravoscript: "N: C4 @1:1 → 1", startBeat: 0, lengthBeats: 4 };
  const track = { id: "a", name: "Bass", trackId: "a" };
  const made = mutation("1", { path: "tracks.a", after: track }, { path: "clips.c", after: record });
  const after = "N: C4 @1:1 → 1\nN: D4 @1:2 → 1";
  const edited = mutation("2", { path: "clips.c.ravoscript", before: record.ravoscript, after });
  const combined = combineGroupMutations("track:a", [made, edited], new Map());
  // Three changes go in and two come out: `clips.c.ravoscript` is written into the `after` of
  // `clips.c`, and the track's creation passes through as it was.
  expect(combined.changes).toEqual([made.changes[0], { path: "clips.c", after: { ...record, ravoscript: after } }]);
  // The second receipt says that there was one note before, but the clip didn't exist before the
  // group. The null of the first receipt has to win, which is why the summary counts two new notes
  // and not one.
  expect(combined.clipPreviews).toMatchObject([{ clipId: "c", beforeRavoscript: null, afterRavoscript: after }]);
  // Folding must copy the record: it belongs to the first receipt, which is still read on its own.
  expect(record.ravoscript).toBe("N: C4 @1:1 → 1");
  expect(buildChangeGroupView(combined, names).summary).toEqual(["New track", "Notes +2"]);
});

it("counts the notes that are heard, where pieces of a clip keep its whole text", () => {
  // In 4/4 the notes lie at beats 0, 4 and 8, one for each bar, so a window of four beats holds
  // exactly one of them.
  const ravoscript = "N: C4 @1:1 → 1\nN: D4 @2:1 → 1\nN: E4 @3:1 → 1";
  const clip = { trackId: "a", name: "Verse", ravoscript, startBeat: 0, lengthBeats: 12, contentOffsetBeats: 0 };
  const window = { beforeStartBeat: 0, afterStartBeat: 0, beforeContentOffsetBeats: 0, afterContentOffsetBeats: 0 };
  const texts = { beforeRavoscript: ravoscript, afterRavoscript: ravoscript };
  const meters = { beforeTimeSignature: "4/4", afterTimeSignature: "4/4" };
  const front = { clipId: "c", trackId: "a", name: "Verse", beforeLengthBeats: 12, afterLengthBeats: 4 };
  const summaryWithRest = (rest: object) => {
    const changes = [
      { path: "clips.c.lengthBeats", before: 12, after: 4 },
      { path: "clips.d", after: { ...clip, id: "d", name: "Verse 2", startBeat: 4, ...rest } },
    ];
    // The text of clip `c` comes only from this preview, since its one change speaks of the
    // length. It is the same on both sides, so just the window can tell which notes are heard.
    const cut = { ...mutation("1", ...changes), clipPreviews: [{ ...front, ...texts, ...window, ...meters }] };
    return buildChangeGroupView(combineGroupMutations("track:a", [cut], new Map()), names).summary.join();
  };
  // The front keeps C4 and the rest plays beats 4 to 12 of the text, which hold D4 and E4. Three
  // notes were heard before and three are now.
  expect(summaryWithRest({ lengthBeats: 8, contentOffsetBeats: 4 })).not.toContain("Notes");
  // With an offset of 8 the rest plays only E4. D4 falls between the two pieces, so one note is
  // lost although both clips still carry the whole text.
  expect(summaryWithRest({ lengthBeats: 4, contentOffsetBeats: 8 })).toContain("Notes −1");
});

it("says once what several clips have got alike, and names those that differ", () => {
  const clipNames = new Map([...names, ["clip:0", "Verse"], ["clip:1", "Chorus"]]);
  const summary = (...lengths: number[]) => {
    // The place in the list serves as clip id, so the first length goes to "Verse" and the second
    // to "Chorus".
    const cuts = lengths.map((after, id) => ({ path: `clips.${id}.lengthBeats`, before: 64, after }));
    return buildChangeGroupView(combineGroupMutations("several", [mutation("1", ...cuts)], new Map()), clipNames)
      .summary;
  };
  expect(summary(60)).toEqual(["Length 60 beats"]);
  // Clips 2 and 3 have no name in the map, which doesn't matter here: a shared line gives a count
  // in place of names.
  expect(summary(60, 60, 60, 60)).toEqual(["Length 60 beats in 4 clips"]);
  expect(summary(60, 56)).toEqual(["Verse: Length 60 beats", "Chorus: Length 56 beats"]);
});

it("says nothing of a level that was set and put back", () => {
  // The change has no `before`, as for a track whose volume was never set. The usual volume has to
  // take its place.
  const fieldsAt = (volume: number) => {
    const [group] = buildFieldGroups(mutation("1", { path: "tracks.a.volume", after: volume }), names);
    return group?.fields.map(({ before, after }) => [before, after]);
  };
  // With both sides at the usual volume there is no line, and a group without lines isn't made, so
  // `group` itself is undefined.
  expect(fieldsAt(DEFAULT_TRACK_VOLUME)).toBeUndefined();
  // Zero is a real level and must not be taken for a missing one.
  expect(fieldsAt(0)).toEqual([["0 dB", "−∞ dB"]]);
});

it("draws a part that was transposed on one scale with what it was", () => {
  const side = (pitch: string) => `N: ${pitch} @1:1 → 1`;
  const clip = { clipId: "c", trackId: "a", before: side("C4"), after: side("C5") } as PreviewEditChange;
  const entities = { tracks: new Map(), clips: new Map() };
  const model = buildArrangementPreviewModel([{ trackId: "a", changes: [clip] }], entities, "4/4");
  // C4 is 60 and C5 is 72, so both sides need the range of the two together. With a range of its
  // own, each side would hold a single pitch and the move of an octave couldn't be seen.
  for (const lanes of [model?.beforeLanes, model?.afterLanes]) {
    expect(lanes).toMatchObject([{ pitchRange: { min: 60, max: 72 } }]);
  }
});

// The start beat decides whether a clip is there, not its text: `deleted` and `emptied` both end
// with an empty text, but only `emptied` still has a place.
it("draws a clip only on the side where there is one", () => {
  const script = "N: C4 @1:1 → 1";
  const made = { clipId: "made", trackId: "a", before: "", beforeStartBeat: null, after: script, afterStartBeat: 8 };
  const deleted = { clipId: "gone", trackId: "a", before: script, beforeStartBeat: 8, after: "", afterStartBeat: null };
  const emptied = { clipId: "empty", trackId: "a", before: script, beforeStartBeat: 0, after: "", afterStartBeat: 0 };
  const changes = [made, deleted, emptied] as PreviewEditChange[];
  const entities = { tracks: new Map(), clips: new Map() };
  const model = buildArrangementPreviewModel([{ trackId: "a", changes }], entities, "4/4");
  const drawn = [model?.beforeLanes, model?.afterLanes].map((lanes) => lanes?.[0]?.clips.map(({ clipId }) => clipId));
  expect(drawn).toEqual([
    ["gone", "empty"],
    ["made", "empty"],
  ]);
});

it("names the effect that a changed setting belongs to", () => {
  // Both paths end in `enabled`, so without the effect's name the two lines would read the same.
  const added = ["reverb", "delay"].map((kind) => ({ path: `tracks.a.effects.${kind}.enabled`, after: true }));
  const combined = combineGroupMutations("track:a", [mutation("1", ...added)], new Map());
  expect(buildChangeGroupView(combined, names).summary).toEqual(["Reverb Enabled On", "Delay Enabled On"]);
});

it("groups by the tracks that are touched", () => {
  const both = mutation("1", { path: "tracks.b.pan", after: 1 }, { path: "tracks.a.pan", after: 1 });
  const tempo = mutation("2", { path: "project.tempo", before: 120, after: 96 });
  // The key is `tracks:a,b` although `b` is touched first, so the order of the changes doesn't
  // split a group. With more than one track there is no single `trackId`.
  expect(groupMutationsByTrack([both, tempo], lookups)).toMatchObject([
    { key: "tracks:a,b", title: "Bass, Lead", trackId: null },
    { key: "project", title: "Project settings", trackIds: [] },
  ]);

  // A new track moves those below it down a row.
  const moved = { path: "tracks.b.orderIndex", before: 1, after: 2 };
  const made = { ...mutation("3", { path: "tracks.a", after: {} }, moved), affectedEntityReferences: ["track:b"] };
  // Track `b` is both moved and listed as affected, yet the group is called "Bass" alone. The one
  // entry in `changes` shows that the move has been left out.
  expect(groupMutationsByTrack([made], lookups)).toMatchObject([{ title: "Bass", mutations: [{ changes: [{}] }] }]);
  // The same move without a new track is a change in its own right and keeps its group.
  expect(groupMutationsByTrack([mutation("4", moved)], lookups)).toMatchObject([{ title: "Lead" }]);
});

it("calls what was deleted, or never came to stay, by its name", () => {
  const deleted = mutation("1", { path: "tracks.gone", before: { name: "Drums" } }, { path: "tracks.a.pan", after: 1 });
  const made = mutation(
    "2",
    { path: "tracks.new", after: { name: "Organ" } },
    { path: "tracks.gone", after: { name: "Track" } },
  );
  // "Drums" stands although a later receipt puts "Track" at the same path. Track `a` is missing
  // from the result because only its pan was touched.
  expect(Object.fromEntries(namesOfGone([deleted, made]))).toEqual({ "track:gone": "Drums", "track:new": "Organ" });
});

it("names each track of a turn once", () => {
  const names = new Map([
    ["track:a", "Bass"],
    ["track:b", "Organ"],
  ]);
  // An empty list of tracks stands for the project.
  const groups = [["b"], ["a", "b"], [], ["a"]].map((trackIds) => changeGroupIdentity(trackIds, { names }));
  // The project comes first although its group is third. The tracks follow in the order in which
  // they first appear, `b` before `a`, and their repeats are dropped.
  expect(turnTitle(groups, names)).toBe("Project settings, Organ, Bass");
});

it("walks the meters back from the live one", () => {
  const waltz = mutation("2", { path: "project.timeSignature", before: "4/4", after: "3/4" });
  // The newest turn is given first. It ends at the live 3/4 and its own change leads back to 4/4,
  // so the older receipt has 4/4 on both sides.
  const meters = resolveReceiptMeters([turn(waltz), turn(mutation("1"))], "3/4");
  expect([...meters]).toEqual([
    ["2", { before: "4/4", after: "3/4" }],
    ["1", { before: "4/4", after: "4/4" }],
  ]);
});

// Each row gives a path, its two values and the expected label with both texts. An empty list
// means that the change is not shown: `recordArmed` isn't among a track's listed fields, and
// `sampleId` is a nested key that ends in `Id`.
it.each([
  ["project.tempo", 120, 96, [["Tempo", "120 BPM", "96 BPM"]]],
  ["tracks.a.effects.reverb.wet", 0.25, 0.5, [["Reverb Mix", "0.25", "0.5"]]],
  ["tracks.a.effects.reverb.preDelayMs", 10, 20, [["Reverb · Pre Delay", "10 ms", "20 ms"]]],
  ["tracks.a.effects.insertOrder", ["eq"], ["eq", "delay"], [["Effect order", "EQ", "EQ → Delay"]]],
  ["tracks.a.instrumentSource.synthPatch.oscA.fineCents", 0, 7, [["Osc A Fine", "0", "7"]]],
  ["tracks.a.instrumentSource.attack", 0.5, 0.1, [["Sound · Attack", "0.5", "0.1"]]],
  [
    "tracks.a.instrumentSource.synthPatch.modMatrix",
    [],
    [{ source: "lfo1", target: "filterCutoff", depth: 0.5 }],
    [["Sound · Modulation", "None", "LFO 1 → Filter Cutoff: 0.5"]],
  ],
  ["tracks.a.volume", 0.85, 0, [["Volume", "0 dB", "−∞ dB"]]],
  // A track that nobody has touched says nothing of these.
  ["tracks.a.volume", undefined, 0, [["Volume", "0 dB", "−∞ dB"]]],
  ["tracks.a.muted", undefined, true, [["Mute", "Off", "On"]]],
  ["tracks.a.automationMode", undefined, "touch", [["Automation mode", "read", "touch"]]],
  ["tracks.a.pan", 0, -0.5, [["Pan", "Center", "25L"]]],
  ["tracks.a.recordArmed", false, true, []],
  ["tracks.a.effects.sampleId", "x", "y", []],
])("says what changed at %s", (path, before, after, expected) => {
  const groups = buildFieldGroups(mutation("1", { path, before, after }), names);
  // Flattening the groups lets a hidden change compare as an empty list, since it makes no group
  // at all.
  expect(groups.flatMap(({ fields }) => fields.map((each) => [each.label, each.before, each.after]))).toEqual(expected);
});

it("says a sound by its name, and once", () => {
  const [noise, other] = ["ravo.synth.factory.fx.01", "Grand Piano:default"];
  // An id without a known name comes back as it is, so "Grand Piano:default" still has to be made
  // readable further on.
  const nameOf = (id: string) => (id === noise ? "Noise Sweep" : id);
  const changed = ["instrumentId", "presetId"].map((field) => ({
    path: `tracks.a.${field}`,
    before: other,
    after: noise,
  }));
  const made = { path: "tracks.b", after: { name: "Lead", presetId: noise, instrumentId: noise } };
  // Names are put in before the fields are built. Two fields that changed to the same sound must
  // then give one "Instrument" line, and so must a new track that carries both.
  const groups = buildFieldGroups(mutation("1", ...withSoundNames([...changed, made], nameOf)), names);
  expect(groups.map(({ fields }) => fields.map((each) => [each.label, each.before, each.after]))).toEqual([
    [["Instrument", "Grand Piano", "Noise Sweep"]],
    [["Instrument", "—", "Noise Sweep"]],
  ]);
});

it("counts what came several times, so that the rest is seen", () => {
  // Each lane has a path of its own, so combining keeps all 40 changes and the counting is left to
  // the summary.
  const lanes = Array.from({ length: 40 }, (_, at) => ({ path: `automationLanes.${at}`, after: { trackId: "a" } }));
  const tempo = { path: "project.tempo", before: 120, after: 96 };
  const { summary } = buildChangeGroupView(
    combineGroupMutations("track:a", [mutation("1", ...lanes, tempo)], new Map()),
    names,
  );
  expect(summary).toEqual(["New automation ×40", "Tempo 96 BPM"]);
});

it("names a lane that is gone by what is known of it", () => {
  const point = { timeBeats: 0, value: 0.5 };
  const points = mutation("1", { path: "automationLanes.x.points", before: [], after: [point] });
  const removed = mutation("2", { path: "automationLanes.y", before: { target: { kind: "midi", controller: 7 } } });
  // No names are passed in. Lane `x` has only its points to show and gets the general title, while
  // the deleted record of `y` still tells its target.
  const titles = [points, removed].flatMap((each) => buildFieldGroups(each)).map(({ title }) => title);
  expect(titles).toEqual(["Automation", "CC 7 automation"]);
});

it("labels as many bars as there is room for", () => {
  // Twelve bars of four beats get a label at every fourth bar, and the line where the range ends
  // counts too, as bar 13.
  expect(arrangementBarTicks(0, 48, 4).map(({ bar }) => bar)).toEqual([1, 5, 9, 13]);
  // The second argument is the end and not a length: beats 4, 8 and 12 start bars 2, 3 and 4.
  expect(arrangementBarTicks(4, 12, 4).map(({ bar }) => bar)).toEqual([2, 3, 4]);
});
