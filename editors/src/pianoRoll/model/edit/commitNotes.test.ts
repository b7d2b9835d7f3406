// The text, the notes and the selection after edits, over the real project store.
import { compositionStore, getAppView, selectionStore } from "@corvane/page/appState";
import {
  beginHistoryGesture,
  getHistoryAvailability,
  historyScopeMatches,
  submitProjectOps,
} from "@corvane/page/project/core";
import {
  openProject,
  openStudioPage,
  type StudioPage,
  testClip,
  testId,
  testProject,
  testTrack,
} from "@corvane/page/project/core/testing";
import { createMidiTrack, redoLastChange, undoLastChange, writeClipScript } from "@corvane/page/project/edit";
import { composeStoreSlices } from "@corvane/page/store";
import { afterAll, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { readProjectionSnapshot } from "../selection/currentNotes.ts";
import { editingSlice, editingStore } from "../selection/editingSlice.ts";
import { resolveNoteSelection } from "../selection/noteSelection.ts";
import { selectNoteIds } from "../selection/noteSelectionState.ts";
import { captureEditorTarget } from "./editableTarget.ts";
import { createNoteMoves } from "./noteMoves.ts";
import { createOperationPipeline } from "./operationPipeline.ts";
import { createProjectedRavoscript } from "./projectedRavoscript.ts";

/**
 * The numbers match those given to testClip, so testClip(11, …) is the clip that VERSE names and
 * testClip(12, …) the one that CHORUS names.
 */
const [VERSE, CHORUS] = [11, 12].map(testId) as [string, string];
/**
 * One mock takes the messages of the pipeline, of the note functions and of the keyboard moves. A
 * count of its calls therefore covers all three, and it is cleared before each test so that counts
 * start at zero.
 */
const onStale = vi.fn();
const pipeline = createOperationPipeline(onStale);
const { createNote, createNotes, deleteNotes } = createProjectedRavoscript(onStale);
const moveSelected = createNoteMoves(onStale);
let page: StudioPage;
/**
 * Raised at each open, so that no two of them share a project id and what one test wrote isn't
 * found by the next.
 */
let projectNumber = 830_000;

beforeAll(async () => {
  page = await openStudioPage();
  composeStoreSlices(editingSlice).bind();
});
afterAll(() => page.close());
beforeEach(() => onStale.mockClear());

async function open(script: string, clips = [testClip(11, 1, { ravoscript: script })]) {
  projectNumber += 1;
  await openProject(testProject(testId(projectNumber), [testTrack(1)], clips));
  selectionStore.getState().switchClip(clips[0]?.id ?? null);
  // The editing store outlives a test. Without this, addresses selected in an earlier project
  // would still be there.
  editingStore.getState().clearSelection();
}

/**
 * Trimmed first, so that the line end after the last note doesn't count as a line. An empty text
 * gives one empty string, not an empty list, and a clip that is gone gives undefined.
 */
const script = (clipId = VERSE) => getAppView().entities.clips.get(clipId)?.ravoscript.trim().split("\n");
/**
 * Lines count from 0 and the clip is always VERSE. The id names a place in the text rather than a
 * note: once a line is put in above, the same note answers to the next number.
 */
const idAt = (line: number) => `note:${VERSE}:line_${line}`;
/**
 * Resolved anew at each call against the text as it is now, so it shows where the selected notes
 * have gone, and whether some were lost.
 */
const selected = () => resolveNoteSelection(editingStore.getState().noteSelection, readProjectionSnapshot());

it("shows a gesture while it runs, writes it once at its end, and keeps its notes selected", async () => {
  await open("N: C4 @1:1 → 1\nN: E4 @1:1 → 1\nN: G4 @1:1 → 1");
  selectNoteIds([idAt(0), idAt(2)]);
  pipeline.beginGesture();
  // Two ticks of one drag. Each replaces the one before it for the same note: start 1 gives way to
  // 2, and velocity 41 to 42.
  for (const beats of [1, 2]) {
    pipeline.onElementOperations([
      { type: "moveNote", noteId: idAt(0), changes: { startBeats: beats } },
      { type: "setVelocity", noteId: idAt(2), changes: { velocity: 40 + beats } },
    ]);
  }
  const { notes, velocities } = editingStore.getState().ephemeralTransforms;
  expect([[...notes], [...velocities]]).toEqual([[[idAt(0), { startBeats: 2 }]], [[idAt(2), 42]]]);
  expect(script()).toHaveLength(3);

  pipeline.commitEphemeral();
  expect(script()).toEqual(["N: C4 @1:3 → 1", "N: E4 @1:1 → 1", "N: G4 @1:1 → 1 ~42"]);
  expect(editingStore.getState().ephemeralTransforms.notes.size).toBe(0);
  expect(selected()).toEqual({ noteIds: [idAt(0), idAt(2)], anchorId: idAt(0), lost: false });
  // A single undo takes back the drag, although it came in two ticks.
  await undoLastChange();
  expect(script()?.[0]).toBe("N: C4 @1:1 → 1");
});

it("tells of a note that an edit moves out of the clip, where it falls silent, and only then", async () => {
  await open("N: C4 @1:4.5 → 0.5");
  const moveTo = (startBeats: number) =>
    pipeline.commitOperationsImmediately([{ type: "moveNote", noteId: idAt(0), changes: { startBeats } }]);
  // The note began at 3.5. Start 3 is still within the clip and 4 is already past its end. The
  // move on to 5 adds no message, since the note was silent before it.
  moveTo(3);
  expect(onStale).not.toHaveBeenCalled();
  moveTo(4);
  expect(onStale).toHaveBeenCalledWith(expect.stringContaining("after the clip's end"));
  moveTo(5);
  expect(onStale).toHaveBeenCalledTimes(1);
  const ravoscript = "N: C4 @1:4 → 0.5";
  // The clip now plays only beats 2 to 4 of its content, and the note stands at 3. Start 2 is the
  // first beat heard, so only the move to 1 falls out in front. The mock isn't cleared in between,
  // hence the count that stays at 1.
  await open("", [testClip(11, 1, { ravoscript, contentOffsetBeats: 2, lengthBeats: 2 })]);
  moveTo(2);
  expect(onStale).toHaveBeenCalledTimes(1);
  moveTo(1);
  expect(onStale).toHaveBeenLastCalledWith(expect.stringContaining("before the clip's start"));
});

it("tells of repeated notes that an edit puts on each other, where they become one", async () => {
  await open("N: C4 @1:1 → 0.4\nN: C4 @1:1.5 → 0.4\nN: E4 @1:1.5 → 0.4");
  const moveTo = (line: number, startBeats: number) =>
    pipeline.commitOperationsImmediately([{ type: "moveNote", noteId: idAt(line), changes: { startBeats } }]);
  moveTo(2, 0);
  expect(onStale).not.toHaveBeenCalled();
  moveTo(1, 0);
  expect(script()).toHaveLength(2);
  expect(onStale).toHaveBeenCalledExactlyOnceWith(expect.stringContaining("3 are now 2"));
});

it("writes nothing for a gesture that is cancelled, or whose notes have changed meanwhile", async () => {
  await open("N: C4 @1:1 → 1\nN: E4 @1:1 → 1");
  selectNoteIds([idAt(0), idAt(1)]);
  const move = () => pipeline.onElementOperations([{ type: "moveNote", noteId: idAt(1), changes: { startBeats: 8 } }]);
  // The cancel drops the pending move, so the commit after it finds nothing to write. The
  // selection isn't part of the gesture and keeps both notes.
  move();
  pipeline.cancelGesture();
  pipeline.commitEphemeral();
  expect([script(), selected().noteIds.length]).toEqual([["N: C4 @1:1 → 1", "N: E4 @1:1 → 1"], 2]);

  move();
  await writeClipScript(VERSE, "N: D4 @1:1 → 1\nN: E4 @1:1 → 1");
  expect(selected()).toEqual({ noteIds: [idAt(1)], anchorId: idAt(1), lost: true });
  pipeline.commitEphemeral();
  pipeline.commitOperationsImmediately([]);
  // The selection still holds the address of the lost C4. One address that can't be found refuses
  // the whole deletion, so the E4 stays too.
  expect(await deleteNotes(editingStore.getState().noteSelection.addresses)).toBe(false);
  expect(onStale).toHaveBeenCalledTimes(3);
  expect(script()).toEqual(["N: D4 @1:1 → 1", "N: E4 @1:1 → 1"]);
});

/** As another device does it. */
async function replaceVerse(startBeat = 0) {
  const { projectId, entities } = getAppView();
  const { trackId, name, lengthBeats, ravoscript } = entities.clips.get(VERSE)!;
  const replacement = { id: CHORUS, trackId, name, startBeat, lengthBeats, ravoscript };
  // Both go in one submission: the notes, the track and the length stay the same, and only the id
  // is new. With startBeat 0 the new clip lies where the old one was, with 16 it lies elsewhere.
  const ops = [{ type: "clip.delete", clipId: VERSE } as const, { type: "clip.create", clip: replacement } as const];
  await submitProjectOps(projectId, ops, undefined);
  selectionStore.getState().switchClip(CHORUS);
}

it("writes a gesture in the piece of another device that has taken the place of the one in which it began", async () => {
  const notes = ["N: C4 @1:1 → 1", "N: E4 @1:1 → 1"];
  const drag = () => {
    pipeline.beginGesture();
    pipeline.onElementOperations([{ type: "moveNote", noteId: idAt(1), changes: { startBeats: 2 } }]);
  };
  await open(notes.join("\n"));
  // The dragged note is known by an id that names VERSE, which is gone by the time of the commit.
  // The move must still find the equal line in CHORUS.
  drag();
  await replaceVerse();
  pipeline.commitEphemeral();
  expect(script(CHORUS)).toEqual(["N: C4 @1:1 → 1", "N: E4 @1:3 → 1"]);

  await open(notes.join("\n"));
  pipeline.beginGesture();
  await replaceVerse();
  const copy = { pitch: 64, startBeats: 2, durationBeats: 1, velocity: 100 };
  pipeline.commitOperationsImmediately([{ type: "createNote", note: copy }], { selectCreated: true });
  pipeline.commitEphemeral();
  expect(script(CHORUS)).toEqual([...notes, "N: E4 @1:3 → 1"]);
  expect(onStale).not.toHaveBeenCalled();

  // The same notes elsewhere in the song aren't those that were dragged.
  await open(notes.join("\n"));
  drag();
  await replaceVerse(16);
  pipeline.commitEphemeral();
  expect(script(CHORUS)).toEqual(notes);
  expect(onStale).toHaveBeenCalledTimes(1);
});

it("knows a selection by its lines, and not in another clip", async () => {
  await open("", [
    testClip(11, 1, { ravoscript: "N: C4 @1:1 → 1\nN: E4 @1:1 → 1" }),
    testClip(12, 1, { ravoscript: "N: C4 @1:1 → 1", startBeat: 4 }),
  ]);
  // The repeated id is kept once, and without an anchor the first id given becomes it. The order
  // is that of the choice, not of the text.
  selectNoteIds([idAt(1), idAt(0), idAt(1)], { anchorId: null });
  expect(editingStore.getState().noteSelection.addresses).toHaveLength(2);
  expect(selected().anchorId).toBe(idAt(1));
  selectionStore.getState().switchClip(CHORUS);
  // Nothing is lost here: the addresses belong to the other clip, and they count again as soon as
  // that one is shown.
  expect(selected()).toEqual({ noteIds: [], anchorId: null, lost: false });
  selectionStore.getState().switchClip(VERSE);
  // The new first line pushes C4 from 0 to 1 and E4 from 1 to 2. The selection follows the lines
  // and keeps its order, E4 first.
  await writeClipScript(VERSE, "N: A3 @1:1 → 1\nN: C4 @1:1 → 1\nN: E4 @1:1 → 1");
  expect(selected()).toEqual({ noteIds: [idAt(2), idAt(1)], anchorId: idAt(2), lost: false });
});

it("creates, copies and deletes notes, and answers a note for each that was asked for", async () => {
  await open("N: C4 @1:1 → 1");
  const [low, twin, high] = await createNotes([{ pitch: 50 }, { pitch: 50 }, { startBeats: 2, velocity: 80 }]);
  expect(script()).toEqual(["N: C4 @1:1 → 1", "N: D3 @1:1 → 1", "N: C4 @1:3 → 1 ~80"]);
  expect([low?.id, high?.id]).toEqual([idAt(1), idAt(2)]);
  // The second D3 equals the first and gets no line of its own. It is answered all the same, so
  // that the results match the request by position; the index -1 and an id without the note prefix
  // mark it as unwritten.
  expect([twin?.id, twin?.sourceLineIndex]).toEqual([expect.not.stringMatching("note:"), -1]);

  pipeline.commitOperationsImmediately(
    [{ type: "createNote", note: { pitch: 72, startBeats: 0, durationBeats: 1, velocity: 100 } }],
    { selectCreated: true },
  );
  await vi.waitFor(() => expect(selected().noteIds).toEqual([idAt(2)]));
  expect(script()?.[2]).toBe("N: C5 @1:1 → 1");
  expect(await deleteNotes(editingStore.getState().noteSelection.addresses)).toBe(true);
  expect(script()).toHaveLength(3);

  vi.spyOn(console, "warn").mockImplementation(() => {});
  await open("", [testClip(11, 1), testClip(12, 1, { startBeat: 4 })]);
  // With no clip open and two on the track, there is no single one for the note to go to, so
  // neither is written.
  selectionStore.getState().switchClip(null);
  expect((await createNote({ pitch: 50 })).sourceLineIndex).toBe(-1);
  expect([script(VERSE), script(CHORUS)]).toEqual([[""], [""]]);
});

it("undoes a track's first note together with its clip", async () => {
  await open("", []);
  selectionStore.getState().switchTrack(testId(1));
  // The clip doesn't exist yet, so the gesture begins with a null clip id. The creation of the
  // clip and the first note share it, which makes them one step to undo.
  const history = beginHistoryGesture("note-edit", { trackId: testId(1), clipId: null });
  await createNote({ pitch: 50 }, { history });
  history.seal();
  const clips = () => [...getAppView().entities.clips.values()].map(({ ravoscript }) => ravoscript.trim());
  expect(clips()).toEqual(["N: D3 @1:1 → 1"]);
  const clipId = getAppView().activeClipId;
  // The step must also count as one of the new clip, or undo wouldn't be offered in the editor
  // that now shows it.
  expect(historyScopeMatches(getHistoryAvailability().undoScopes, { clipId })).toBe(true);
  await undoLastChange();
  expect(clips()).toEqual([]);
  await redoLastChange();
  expect(clips()).toEqual(["N: D3 @1:1 → 1"]);

  // Also when the next one is drawn before the clip is stored.
  await undoLastChange();
  // Both strokes start before either is awaited, so the second can't see a stored clip. They must
  // still end in one clip, each with its own undo step: the first undo removes E3, the second D3
  // along with the clip.
  const strokes = [50, 52].map(async (pitch) => {
    const stroke = beginHistoryGesture("note-edit", { trackId: testId(1), clipId: null });
    await createNote({ pitch, startBeats: pitch - 50 }, { history: stroke });
    stroke.seal();
  });
  await Promise.all(strokes);
  expect(clips()).toEqual(["N: D3 @1:1 → 1\nN: E3 @1:3 → 1"]);
  await undoLastChange();
  expect(clips()).toEqual(["N: D3 @1:1 → 1"]);
  await undoLastChange();
  expect(clips()).toEqual([]);

  // Both are the track's on which they were drawn.
  const other = await createMidiTrack();
  selectionStore.getState().switchTrack(testId(1));
  const drawn = [50, 52].map((pitch) => createNote({ pitch, startBeats: pitch - 50 }));
  // The track is left while both notes are under way. They go where they were drawn, and finishing
  // them must not bring the user back from the other track.
  selectionStore.getState().switchTrack(other.id);
  await Promise.all(drawn);
  expect(clips()).toEqual(["N: D3 @1:1 → 1\nN: E3 @1:3 → 1"]);
  expect(selectionStore.getState().trackId).toBe(other.id);
});

it("leaves alone what is selected in the clip that is shown by now", async () => {
  const note = "N: C4 @1:1 → 1";
  await open(note, [testClip(11, 1, { ravoscript: note }), testClip(12, 1, { startBeat: 16, ravoscript: note })]);
  // Captured while VERSE is shown. Passed on below, it sends the note there even though CHORUS is
  // open by then, and the new note doesn't take over the selection in CHORUS.
  const target = captureEditorTarget();
  selectionStore.getState().switchClip(CHORUS);
  const there = [`note:${CHORUS}:line_0`];
  selectNoteIds(there);
  await createNote({ pitch: 64 }, { target });
  expect([script(), selected().noteIds]).toEqual([[note, "N: E4 @1:1 → 1"], there]);
});

it("moves notes step by step without harm to those that they pass, and a held key as one step to undo", async () => {
  const chord = ["N: C4 @1:1 → 1", "N: E4 @1:1 → 1", "N: G4 @1:1 → 1"];
  await open(chord.join("\n"));
  selectNoteIds([idAt(0)]);
  // The second argument says that the key is held: false for the first press, true for the
  // repeats. Four semitones lead from C4 to E4, onto a note that is already there.
  for (let step = 0; step < 4; step++) moveSelected({ pitch: 1, beats: 0 }, step > 0);
  // Just now, the two E are one.
  expect(script()).toHaveLength(2);
  // The E4 that was left out comes back, so a step can't work from the shortened text alone: it
  // needs the notes as they were before the run.
  moveSelected({ pitch: 1, beats: 0 }, true);
  expect(script()).toEqual(["N: F4 @1:1 → 1", ...chord.slice(1)]);
  expect(selected().noteIds).toEqual([idAt(0)]);
  // The key was held. Pressed anew, it is undone by itself.
  moveSelected({ pitch: 12, beats: 0 });
  expect(script()).toContain("N: F5 @1:1 → 1");
  // The first undo takes back only the octave, the second all five steps of the held key.
  await undoLastChange();
  expect(script()).toEqual(["N: F4 @1:1 → 1", ...chord.slice(1)]);
  await undoLastChange();
  expect(script()).toEqual(chord);

  // At an edge all of them stop, octaves at a whole one, and come back at the first step.
  selectNoteIds([idAt(0), idAt(1)]);
  for (let step = 0; step < 3; step++) moveSelected({ pitch: 0, beats: -1 });
  // C4 and E4 are 60 and 64, and the highest pitch is 127. Five octaves bring E4 to 124; a sixth
  // would pass the edge, so both stop there and keep their distance. The presses beyond aren't
  // saved up, so one semitone down shows at once.
  for (let step = 0; step < 9; step++) moveSelected({ pitch: 12, beats: 0 });
  expect(script()).toEqual(["N: C9 @1:1 → 1", "N: E9 @1:1 → 1", "N: G4 @1:1 → 1"]);
  expect(onStale.mock.lastCall).toEqual([expect.stringContaining("G9 is the highest")]);
  moveSelected({ pitch: -1, beats: 0 });
  expect(script()?.[1]).toBe("N: D#9 @1:1 → 1");
  // An upbeat begins before the first beat.
  await open("N: C4 @0:4 → 1\nN: E4 @1:1 → 1");
  selectNoteIds([idAt(0), idAt(1)]);
  moveSelected({ pitch: 1, beats: 0 });
  expect(script()).toEqual(["N: C#4 @0:4 → 1", "N: F4 @1:1 → 1"]);

  // Also those whose line is the one that the text leaves out: above, shorter, or a little to the right.
  await open(chord.join("\n"));
  selectNoteIds([idAt(2)]);
  for (let step = 0; step < 4; step++) moveSelected({ pitch: -1, beats: 0 });
  expect(script()).toEqual([...chord.slice(0, 2), "N: D#4 @1:1 → 1"]);
  const uneven = ["N: C4 @1:1 → 2 ~80", "N: D4 @1:1 → 1"];
  await open(uneven.join("\n"));
  selectNoteIds([idAt(0)]);
  for (let step = 0; step < 3; step++) moveSelected({ pitch: 1, beats: 0 });
  expect(script()).toEqual(["N: D#4 @1:1 → 2 ~80", uneven[1]]);
  const repeated = ["N: C4 @1:1 → 0.5", "N: C4 @1:2 → 0.5"];
  await open(repeated.join("\n"));
  selectNoteIds([idAt(0)]);
  for (let step = 0; step < 16; step++) moveSelected({ pitch: 0, beats: 0.125 });
  expect(script()).toEqual(["N: C4 @1:3 → 0.5", repeated[1]]);

  // From one equal note to the next, it's the selection that shows where the note has come to.
  const equal = ["N: C4 @1:1 → 1", "N: C4 @1:2 → 1", "N: C4 @1:3 → 1"];
  await open(equal.join("\n"));
  selectNoteIds([idAt(2)]);
  // The first step puts the third note on the second, the next one on the first. Both leave the
  // same two lines, so only the selected line tells them apart. Two steps back bring out all three
  // again.
  for (let step = 0; step < 2; step++) moveSelected({ pitch: 0, beats: -1 });
  expect([script(), selected().noteIds]).toEqual([equal.slice(0, 2), [idAt(0)]]);
  for (let step = 0; step < 2; step++) moveSelected({ pitch: 0, beats: 1 });
  expect([script(), selected().noteIds]).toEqual([equal, [idAt(2)]]);
});

it("says so wherever notes become one, or leave no room for another", async () => {
  const move = { type: "moveNote" as const, noteId: idAt(0), changes: { startBeats: 1 } };
  const copy = { pitch: 60, startBeats: 1, durationBeats: 1, velocity: 80 };
  // The number before counts what there would be if no notes met: a move keeps the 2, while a new
  // note makes 3 of them.
  const edits: [edit: () => unknown, before: number, after: number][] = [
    [() => moveSelected({ pitch: 0, beats: 1 }), 2, 1],
    [() => pipeline.commitOperationsImmediately([move]), 2, 1],
    [() => pipeline.commitOperationsImmediately([{ type: "createNote", note: copy }]), 3, 2],
    [() => createNotes([copy]), 3, 2],
  ];
  for (const [edit, before, after] of edits) {
    await open("N: C4 @1:1 → 1\nN: C4 @1:2 → 1");
    selectNoteIds([idAt(0)]);
    onStale.mockClear();
    await edit();
    const message = `Notes that came to lie on each other became one: ${before} are now ${after}. Undo brings them back.`;
    await vi.waitFor(() => expect(onStale.mock.calls).toEqual([[message]]));
  }
  // One that is deleted isn't meant to stay.
  onStale.mockClear();
  // The count expected after a deletion is already lowered by the notes removed, so the missing
  // one isn't taken for two that became one.
  await deleteNotes(editingStore.getState().noteSelection.addresses);
  expect(onStale).not.toHaveBeenCalled();

  await open("N: C4 @1:1 → 1\nN: C4 @1:2 → 1");
  // The longer C4 would reach over the next one, which begins at 1, and the note added after it is
  // already there. Each leaves the text as it was and is answered with a message.
  pipeline.commitOperationsImmediately([{ type: "resizeNote", noteId: idAt(0), changes: { durationBeats: 2 } }]);
  await createNotes([{ startBeats: 1 }]);
  const nothing = [expect.stringContaining("Nothing changes")];
  expect(onStale.mock.calls).toEqual([nothing, nothing]);
});

it("keeps short notes that an edit lets reach into the next one of their pitch", async () => {
  const hats = Array.from({ length: 8 }, (_, step) => `N: F#2 @1:${1 + step / 4} → 0.25`);
  await open(hats.join("\n"));
  // Even steps come later by 0.03 and odd ones earlier. The first two then begin at 0.03 and 0.22,
  // only 0.19 apart, so the first is cut to 0.19. The second has 0.31 until the next and keeps its
  // 0.25.
  const later = (step: number) => ({ startBeats: step / 4 + (step % 2 ? -0.03 : 0.03) });
  const move = (step: number) => ({ type: "moveNote" as const, noteId: idAt(step), changes: later(step) });
  pipeline.commitOperationsImmediately(hats.map((_, step) => move(step)));
  expect(script()).toHaveLength(8);
  expect(script()?.slice(0, 2)).toEqual(["N: F#2 @1:1.03 → 0.19", "N: F#2 @1:1.22 → 0.25"]);

  // One that the text leaves out stays away.
  await open("N: C4 @1:1 → 1\nN: C4 @1:1.1 → 1\nN: E4 @1:1 → 1");
  // The first C4 is covered by the one that begins 0.1 later. Editing another note must neither
  // bring it back nor turn it into a note of 0.1 beats.
  pipeline.commitOperationsImmediately([{ type: "moveNote", noteId: idAt(2), changes: { pitch: 65 } }]);
  expect(script()).toEqual(["N: C4 @1:1.1 → 1", "N: F4 @1:1 → 1"]);
});

it("says so when notes can't be added, since their track's first clip was refused", async () => {
  await open("", []);
  const message = "The disk is full.";
  page.intercept(async () => ({ ok: false, error: { code: "INVALID_REQUEST", message, issues: [] } }));
  await createNotes([{ pitch: 60 }]);
  // The page is shared by the tests, so the refusal has to be lifted before the next one submits
  // anything.
  page.intercept(null);
  expect(onStale.mock.calls).toEqual([[message]]);
  expect(getAppView().entities.clips.size).toBe(0);
});

it("edits in the project's meter, and in a clip that isn't open as one step of a gesture", async () => {
  await open("N: C4 @1:1 → 1");
  compositionStore.getState().setCompositionSettings({ timeSignature: "3/4" });
  const history = beginHistoryGesture("note-edit", { clipId: VERSE, trackId: testId(1) });
  for (const startBeats of [3, 6]) await createNotes([{ startBeats }], { history });
  history.seal();
  expect(script()).toEqual(["N: C4 @1:1 → 1", "N: C4 @2:1 → 1", "N: C4 @3:1 → 1"]);
  await undoLastChange();
  expect(script()).toEqual(["N: C4 @1:1 → 1"]);
});

it("writes a drag into the clip in which it began, as one step to undo", async () => {
  const before = "N: C4 @1:1 → 1";
  await open(before, [testClip(11, 1, { ravoscript: before }), testClip(12, 1, { startBeat: 16 })]);
  const scripts = () => [script(), script(CHORUS)];
  const note = { pitch: 64, startBeats: 1, durationBeats: 1, velocity: 100 };
  // Two ways to end a drag: a note that is written at once, and a move that waits for the commit.
  // Both must land in VERSE.
  const drops: [drop: () => void, written: string[]][] = [
    [() => pipeline.commitOperationsImmediately([{ type: "createNote", note }]), [before, "N: E4 @1:2 → 1"]],
    [
      () => pipeline.onElementOperations([{ type: "moveNote", noteId: idAt(0), changes: { pitch: 64 } }]),
      ["N: E4 @1:1 → 1"],
    ],
  ];
  for (const [drop, written] of drops) {
    selectionStore.getState().switchClip(VERSE);
    pipeline.beginGesture();
    // An import that ends meanwhile opens its clip.
    selectionStore.getState().switchClip(CHORUS);
    drop();
    pipeline.commitEphemeral();
    expect(scripts()).toEqual([written, [""]]);
    // Also sets the text back for the next row, as the project is opened only once.
    await undoLastChange();
    expect(scripts()).toEqual([[before], [""]]);
  }
});
