/*
 * Follows script text on its way to what is heard: lines become notes, a clip's window cuts them,
 * and they are placed on the timeline and given playback keys. Most cases use bare notes and
 * windows, without any app state. The last two are about identity: the same list has to come back
 * as long as text, meter and clip are the same. For that, the final case starts the studio state,
 * edits it step by step and stops it at the end.
 */
import { normalizeRavoScript, parseRavoScript } from "@corvane/midi-shared";
import { entityVersion } from "@corvane/project-ops";
import { testClip, testTrack, uuid } from "@corvane/project-ops/testing/project.ts";
import { expect, it, vi } from "vitest";
import { getAppView } from "../../../appState/appView.ts";
import { compositionStore } from "../../../appState/compositionSlice.ts";
import { getProjectReplica, setProjectReplica } from "../../../appState/projectReplica.ts";
import { showProject, startStudioState } from "../../../appState/testing/studioState.ts";
import { selectNotesByTrack } from "../selectors/trackRecords.ts";
import { CLIP_NOTES_CACHE_LIMIT, clipSourceNotes, getClipProjectedNotes, trackProjectedNotes } from "./clipNotes.ts";
import { audioClipWindow, midiClipWindow, midiWindowCoveringNotes } from "./clipWindow.ts";
import { performedClipNotes, toClipLocalNotes, toTimelineNotes, visibleClipNotes } from "./noteView.ts";
import { assignPlaybackKeys, requireStablePlaybackKey } from "./playbackKeys.ts";
import { isRavoScriptEmpty, knownScript, projectRavoScriptToNotesWithId } from "./projectScript.ts";

it("knows each note by its line, with the lines that it has swallowed", () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  const script = [
    "// verse",
    "N: C4 @1:1 → 1",
    "C: Cmaj7 @1:1 → 4",
    "N: rest @2:1 → 1",
    "nonsense",
    "N: C4 @1:1 → 1",
    "N: C4 @1:2 → 1 ~90",
    "N: D4 @1:1 → 4",
    "N: D4 @1:3 → 1",
  ].join("\r\n");
  const notes = projectRavoScriptToNotesWithId(script, "clip-7");
  expect(
    notes.map(({ id, pitch, startBeats, durationBeats, velocity }) => [id, pitch, startBeats, durationBeats, velocity]),
  ).toEqual([
    ["note:clip-7:line_5", 60, 0, 1, 100],
    ["note:clip-7:line_7", 62, 0, 2, 100],
    ["note:clip-7:line_6", 60, 1, 1, 90],
    ["note:clip-7:line_8", 62, 2, 1, 100],
  ]);
  const said = { pitch: 60, startBeats: 0, durationBeats: 1, velocity: 100 };
  expect(notes[0]).toMatchObject({
    occurrence: { line: 5, note: said, ordinal: 1 },
    collapsed: [{ line: 1, note: said, ordinal: 0 }],
  });
  // Cut by the one after it, and still known as it was written.
  expect(notes[1]?.occurrence.note.durationBeats).toBe(4);
  // The unreadable line costs one warning and doesn't keep the others from being read.
  expect(warn).toHaveBeenCalledTimes(1);
  warn.mockRestore();

  // A number, also one written as text, becomes the track; any other key here leaves it at 1.
  const keyed = ([undefined, 12, "12", "song"] as const).map((key) => {
    const [note] = projectRavoScriptToNotesWithId("N: C4 @1:1 → 1", key);
    return [note?.id, note?.track];
  });
  expect(keyed).toEqual([
    ["note:track_anon:line_0", 1],
    ["note:12:line_0", 12],
    ["note:12:line_0", 12],
    ["note:song:line_0", 1],
  ]);
  // A rest or a chord counts as content, although neither is projected to a note.
  expect(["", " \n", "// none", "N: rest @1:1 → 1", "C: Am @1:1 → 1"].map((text) => isRavoScriptEmpty(text))).toEqual([
    true,
    true,
    true,
    false,
    false,
  ]);
});

const note = (startBeats: number, durationBeats: number, pitch = 60) => ({
  pitch,
  startBeats,
  durationBeats,
  velocity: 100,
});
const window = (startBeat: number, lengthBeats: number, contentOffsetBeats = 0) =>
  midiClipWindow({ startBeat, lengthBeats, contentOffsetBeats });

it.each([
  ["N: C4 @1:1 → 1\r\nC: Am @1:1 → 4\r\nN: rest @2:1 → 1\r\nN: C4 @1:2 → 1\r\n"],
  ["N: C4 @1:1 → 1\nN: C4 @1:1 → 1"],
  ["N: C4 @1:1 → 2\nN: C4 @1:2 → 1"],
  ["nonsense\nN: C4 @1:1 → 1"],
])("knows of %j what another reading would tell", (script) => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  // This reading has to come first: knownScript tells only what a reading in the same meter has
  // found, so it has no answer for 4/4 below.
  projectRavoScriptToNotesWithId(script, "clip", "3/4");
  const { notes, errors } = parseRavoScript(script, "3/4");
  const isNormal = normalizeRavoScript(script, "3/4") === script;
  const noteCount = notes.filter(({ type }) => type === "note").length;
  expect(knownScript(script, "3/4")).toEqual(errors.length > 0 ? undefined : { meter: "3/4", noteCount, isNormal });
  expect(knownScript(script, "4/4")).toBeUndefined();
  warn.mockRestore();
});

it("cuts notes to the clip's window, and never to nothing when they are played", () => {
  const clip = window(8, 4, 2);
  // The window shows beats 2 to 6 of the content. The first note ends just where it begins and the
  // last one starts where it ends, so both go. The second loses its first beat, and the third is
  // cut to 0.001 beats, which only playing lengthens to 1/64.
  const notes = [note(0, 2), note(1, 2), note(5.999, 0.0015, 72), note(6, 1)];
  expect(visibleClipNotes(clip, notes)).toMatchObject({
    span: { startBeats: 2, endBeats: 6 },
    pitchRange: { min: 60, max: 72 },
    notes: [{ startBeats: 2, durationBeats: 1 }, { startBeats: 5.999 }],
  });
  const performed = performedClipNotes(clip, notes);
  expect(performed.notes[1]?.durationBeats).toBe(1 / 64);
  expect(toTimelineNotes(performed)[0]?.startBeats).toBe(8);
  expect(toClipLocalNotes(performed)[0]?.startBeats).toBe(0);
  expect(performedClipNotes(window(0, 0), [note(0, 1)]).notes).toEqual([]);
  // The last note ends at 7, and the window begins at 2.
  expect(midiWindowCoveringNotes({ startBeat: 1, lengthBeats: 0, contentOffsetBeats: 2 }, notes).lengthBeats).toBe(5);
  expect(window(Number.NaN, -1, -1)).toEqual(window(0, 0, 0));

  const asset = { assetId: uuid("e", 1), durationSeconds: 10 } as never;
  expect(audioClipWindow(testClip(1))).toBeNull();
  // At 60 beats a minute a beat lasts one second, so the offset of 2 beats is 2 seconds into the
  // sound.
  expect(audioClipWindow(testClip(1, { asset, contentOffsetBeats: 2 }), 60)).toMatchObject({
    tempo: 60,
    audio: { sourceStartSeconds: 2, sourceDurationSeconds: 4 },
  });
});

it("plays no note twice where a clip was split: the text rounds their places", () => {
  // A bar of 6/8 has 3 beats and a felt beat 1.5, so 1:2.667 is read as 2.5005. This eighth ends
  // at 3.0005, which is within the 0.0008 allowed for rounding and must not sound again in the
  // part that begins at 3.
  const eighths = ["1:2.667", "2:1", "3:2.333"].map((place, step) => `N: ${"CDE"[step]}4 @${place} → 0.5`).join("\n");
  const notes = projectRavoScriptToNotesWithId(eighths, "clip", "6/8");
  const heard = (from: number, to: number) =>
    performedClipNotes(window(from, to - from, from), notes).notes.map(({ pitch }) => pitch);
  expect([heard(0, 3), heard(3, 7), heard(7, 9)]).toEqual([[60], [62], [64]]);
});

it("strikes a note once where a played clip is cut at a bar, in the part to which it belongs", () => {
  // Both start less than 1/8 before beat 4 and have their middle behind it, so they belong to the
  // second part.
  const early = [note(3.98, 1, 60), note(3.96, 0.1, 62)];
  // This one reaches only 0.05 beyond the cut, so the second part leaves it out.
  const late = [note(3, 1.05, 64)];
  // The first has 0.15 on either side, more than a hair, and is played in both parts, as is the
  // long one.
  const own = [note(3.85, 0.3, 65), note(2, 4, 67), note(5, 1, 69)];
  const heard = (from: number, notes = [...early, ...late, ...own]) =>
    performedClipNotes(window(20, 4, from), notes).notes.map(({ startBeats, pitch }) => [pitch, startBeats]);
  expect(heard(0)).toEqual([
    [64, 3],
    [65, 3.85],
    [67, 2],
  ]);
  expect(heard(4)).toEqual([
    [60, 4],
    [62, 4],
    [65, 4],
    [67, 4],
    [69, 5],
  ]);
  // Only the last chord follows.
  expect([heard(0, early), heard(4, early)]).toEqual([
    [],
    [
      [60, 4],
      [62, 4],
    ],
  ]);
  // Nothing does: whoever played this clip struck its last note there.
  expect(heard(0, early.slice(1))).toEqual([[62, 3.96]]);
  // Its middle lies on the cut, but for the rounding of the sums.
  const even = [note(3.955, 0.09, 72), note(6, 1)];
  // The note at 6 shows that the content goes on. A middle on the cut doesn't count as behind it,
  // so the first part keeps the note and the second drops it.
  expect([heard(0, even), heard(4, even)]).toEqual([[[72, 3.955]], [[60, 6]]]);
});

it("gives a note its key by pitch and time, and tells equal ones apart", () => {
  const [later, earlier, twin] = assignPlaybackKeys([
    { id: "b", window: window(4, 4), notes: [note(0.1, 1), note(0, 1)] },
    { id: "c", window: window(0, 4, 0.5), notes: [note(0, 1)] },
    { id: "a", window: window(4, 4), notes: [note(0, 1), note(0, 2)] },
  ]).map((notes) => notes.map(({ playbackKey, playbackOrdinal }) => `${playbackKey}_o${playbackOrdinal}`));
  // Keys hold the timeline start in millionths of a beat. Equal ones are numbered by the id of
  // their list, not by its place: "a" takes 0 and 1, which leaves 2 for "b", though "b" was given
  // first.
  expect(later).toEqual(["n60_b4100000_o0", "n60_b4000000_o2"]);
  // The note lies half a beat before its window, which starts at 0, hence the negative place.
  expect(earlier).toEqual(["n60_b-500000_o0"]);
  expect(twin).toEqual(["n60_b4000000_o0", "n60_b4000000_o1"]);

  expect(requireStablePlaybackKey("region-1")).toBe("region-1");
  // The third has the form of a note's own key, which nothing else may use.
  for (const key of ["", "-a", "n60_b-5", "a".repeat(129)]) {
    expect(() => requireStablePlaybackKey(key)).toThrow(`needs a stable non-note ID, got "${key}"`);
  }
});

it("reads a text once for as long as the clip has it, and forgets the oldest first", () => {
  const read = (clip: number, text = "N: C4 @1:1 → 1", meter = "4/4") =>
    getClipProjectedNotes(`clip-${clip}`, text, meter);
  const [first, second] = [read(0), read(1)];
  // Fills the cache to its limit without pushing anything out.
  for (let clip = 2; clip < CLIP_NOTES_CACHE_LIMIT; clip++) read(clip);
  expect(read(0)).toBe(first);
  // One more drops clip 0, though it was asked for just before: age counts from when a text was
  // read, not from its last use.
  read(CLIP_NOTES_CACHE_LIMIT);
  expect(read(1)).toBe(second);
  expect(read(0)).not.toBe(first);
  // Passing undefined picks the default text, so the two differ in nothing but the meter.
  expect(read(CLIP_NOTES_CACHE_LIMIT, undefined, "3/4")).not.toBe(read(CLIP_NOTES_CACHE_LIMIT));
});

it("keeps the notes of every track that an edit leaves alone", () => {
  const { stop } = startStudioState();
  const tracks = [testTrack(1), testTrack(2), testTrack(3, { ravoscript: "N: E4 @2:1 → 1" })];
  // The second C4 starts at beat 4, where the window of this clip ends. Track 3 has no clip, so
  // its own text plays.
  const clips = [
    testClip(1, { ravoscript: "N: C4 @1:1 → 1\nN: C4 @2:1 → 1" }),
    testClip(2, { ravoscript: "N: D4 @1:2 → 1" }),
    testClip(3, { ravoscript: "N: D4 @1:1 → 1", trackId: tracks[1]!.id }),
  ];
  const notes = () => tracks.map(({ id }) => trackProjectedNotes(getAppView(), id));
  showProject("song", tracks, clips);
  const before = notes();
  // What lies behind the clip's window isn't played.
  expect(before.map((list) => list.map(({ startBeats }) => startBeats))).toEqual([[0, 5], [8], [4]]);
  expect(clipSourceNotes(getAppView(), clips[0]!.id)).toHaveLength(2);
  const view = { ...getAppView(), projectId: "song" };
  const byTrack = selectNotesByTrack(view);
  expect(selectNotesByTrack({ ...view })).toBe(byTrack);

  const { entities } = getProjectReplica();
  const moved = { ...clips[1]!, startBeat: 8, version: entityVersion(2) };
  // Only the moved clip becomes a new object. Notes are remembered by object, so the others must
  // stay the very same ones for the checks below.
  setProjectReplica({ entities: { ...entities, clips: new Map([...entities.clips, [moved.id, moved]]) } });
  const after = notes();
  // Its text is the same, so the note keeps its id and just its place changes: beat 1 of a clip
  // that now starts at 8.
  expect(after[0]?.[1]).toMatchObject({ id: before[0]![1]!.id, startBeats: 9 });
  // The track's list is new, but the note from the clip that stayed is not.
  expect(after[0]?.[0]).toBe(before[0]![0]);
  expect(after[1]).toBe(before[1]);
  expect(selectNotesByTrack({ ...getAppView(), projectId: "song" })).not.toBe(byTrack);

  compositionStore.getState().setCompositionSettings({ timeSignature: "3/4" });
  // Bar 2 begins at beat 3 instead of 4, so notes remembered for the old meter must not come back.
  expect(notes()[2]?.[0]?.startBeats).toBe(3);
  stop();
});
