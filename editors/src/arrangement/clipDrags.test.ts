import { getAppView } from "@corvane/page/appState";
import { whenChangesAreStored } from "@corvane/page/desktop";
import { onHistoryNotice } from "@corvane/page/project/core";
import { openProject, openStudioPage } from "@corvane/page/project/core/testing";
import { applyClipUpdate, slipAudioSourceOps, trimAudioClipOps } from "@corvane/page/project/edit";
import {
  type AudioClipStateV1,
  applyProjectOperations,
  buildAudioClipGainOps,
  type ClipRecord,
  entityVersion,
  type ProjectOperation,
} from "@corvane/project-ops";
import { crossfadeTo, testAudioClip } from "@corvane/project-ops/testing/audioClips.ts";
import { testClip, testSnapshot, testTrack, uuid } from "@corvane/project-ops/testing/project.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { songProject } from "../pianoRoll/testing/song.ts";
import { type AudioClipEdit, AudioClipEditQueue, runWaitingAudioClipEdits } from "./clips/AudioClipEditQueue.ts";
import { unlessAtLimit } from "./clips/audioClipEdit.ts";
import { canSplitClipAt, findAdjacentAudioClips } from "./clips/clipNeighbours.ts";
import { assertFitsTrack, computeClipDragPreview, resolveClipDragCommit } from "./clips/drag/clipDrag.ts";
import type { ClipDragMode } from "./clips/drag/clipDragState.ts";
import { planClipMoves } from "./clips/drag/planClipMoves.ts";
import { trimKeyDelta } from "./clips/drag/useClipDragController.ts";
import { planClipCopies } from "./clips/planClipCopies.ts";

/**
 * Shared by the tests that need a whole song. They spread its clips into new objects instead of
 * changing them, so that no test depends on the order in which they run.
 */
const song = songProject(uuid("a", 1));
/**
 * Matches the end of the id, so the number must be one that no other clip's id ends with. A number
 * that matches nothing gives undefined despite the assertion.
 */
const songClip = (number: number) => song.clips.find(({ id }) => id.endsWith(`${number}`))!;

test("a dragged clip stays in the arrangement, and as long as it may be", () => {
  const orderedTrackIds = song.tracks.map(({ id }) => id);
  // Holds the first clip one beat behind its start, because offsetBeats is 1. A move with the
  // pointer at beat 25 therefore aims for beat 24. Each result reads as track row, start and
  // length.
  const preview = (mode: ClipDragMode, clips: readonly ClipRecord[], pointerBeat: number, row = 0) =>
    computeClipDragPreview(
      { mode, clips, offsetBeats: 1 },
      {
        pointerBeat,
        trackId: orderedTrackIds[row]!,
        tempo: 120,
        // Whole beats here, and never below 0. The test further down that drags upbeats snaps to
        // bars of four instead.
        snapBeat: (beat) => Math.max(0, Math.round(beat)),
        isFarOut: false,
        orderedTrackIds,
        tracks: new Map(song.tracks.map((track) => [track.id, track])),
        clips: new Map(),
      },
    ).map(({ placement }) => [orderedTrackIds.indexOf(placement.trackId), placement.startBeat, placement.lengthBeats]);
  // All three begin at beat 16 and are 16 beats long, on rows 1, 2 and 3, which the expected
  // figures build on.
  const [bass, voice, chords] = [songClip(202), songClip(302), songClip(402)];
  // The pointer at 0 less the offset of 1 would put the start at -1. It is held at 0, and the
  // length stays 16 instead of being cut.
  expect(preview("move", [bass], 0)).toEqual([[0, 0, 16]]);
  // The end is pulled far in front of the start at 16, and one beat of the clip is left.
  expect(preview("resize-end", [bass], 2, 1)).toEqual([[1, 16, 1]]);
  // Pulling the start of a clip with notes to the left changes nothing: it stays at 16 with its 16
  // beats.
  expect(preview("resize-start", [bass], 2, 1)).toEqual([[1, 16, 16]]);
  // Its file goes on for 4 seconds on either side.
  expect(preview("resize-end", [voice], 99, 2)).toEqual([[2, 16, 24]]);
  // At 120 beats a minute, 4 seconds are 8 beats. The start can go from 16 back to 8 and no
  // further, while the end stays at 32, which makes 24 beats.
  expect(preview("resize-start", [voice], 0, 2)).toEqual([[2, 8, 24]]);
  // The row above is for notes.
  expect(preview("resize-start", [voice], 0, 1)).toEqual([[2, 8, 24]]);
  // The lowest track holds both back.
  expect(preview("move", [bass, chords], 25, 3)).toEqual([
    [1, 24, 16],
    [3, 24, 16],
  ]);
  // Rows 1 and 2: a track for notes and one for sounds, used below for the refused drops.
  const [, notes, sounds] = song.tracks;
  // Held at what was recorded into it between the beats, a loop stays in time.
  const [repair, rest] = [
    { ...voice, startBeat: 21.3, lengthBeats: 2 },
    { ...voice, startBeat: 23.3, lengthBeats: 8.7 },
  ];
  // The held piece aims for 38.4 - 1 = 37.4, which is 16.1 beats on from 21.3. The earliest piece
  // would go from 16 to 32.1 and lands on 32, so all three move by exactly 16. Snapping the held
  // piece itself would put it on 37 and the loop off the beat.
  const loop = preview("move", [repair, { ...voice, lengthBeats: 5.3 }, rest], 38.4, 2);
  expect(loop.map(([, startBeat]) => startBeat)).toEqual([37.3, 32, 39.3]);
  // A take that was doubled between the beats begins on one, whichever of its pieces is held.
  const doubled = preview("move", [rest, { ...repair, startBeat: 21.1 }], 34.4, 2);
  // The held piece aims for 33.4, a shift of 10.1, which takes the earliest from 21.1 to 31.2 and
  // so to 31. The shift becomes 9.9, and 23.3 goes to 33.2, compared loosely because that sum is
  // not exact in binary.
  expect(doubled.map(([, startBeat]) => startBeat)).toEqual([expect.closeTo(33.2), 31]);
  // The mismatch is refused in both directions, each with a message that names the kind of track
  // that is needed.
  expect(() => assertFitsTrack(voice, notes)).toThrow("Drop it on an audio track.");
  expect(() => assertFitsTrack(bass, sounds)).toThrow("Drop them on a MIDI track.");
});

// Uses a tempo at which seconds and beats don't convert evenly, so a start that is computed back
// from the file's edge may differ from the old one in its last digits.
test("an edge that is pulled against its file's end trims nothing, whatever the rounding says", () => {
  const [tempo, startBeat] = [70, 16];
  const state = { sourceStartSeconds: 0, ...crossfadeTo(2) };
  // Two seconds at 70 beats a minute are 2.333… beats, which no floating-point number holds
  // exactly.
  const clip = testAudioClip(1, state, { startBeat, lengthBeats: (2 * tempo) / 60 });
  const { trackId } = clip;
  const [dragged] = computeClipDragPreview(
    { mode: "resize-start", clips: [clip], offsetBeats: 0 },
    {
      pointerBeat: 13,
      trackId,
      tempo,
      snapBeat: Math.round,
      isFarOut: false,
      orderedTrackIds: [trackId],
      tracks: new Map(),
      clips: new Map(),
    },
  );
  // The pointer at 13 asks for sound from before the file's beginning, where there is none. Null
  // means that there is nothing to commit. A tiny remainder taken for a trim would become an edit
  // that nobody made.
  expect(resolveClipDragCommit("resize-start", dragged)).toBeNull();
});

test("an upbeat stays one when only its track changes, and when it is moved far out", () => {
  const tracks = new Map(song.tracks.map((track) => [track.id, track]));
  const orderedTrackIds = [...tracks.keys()];
  // Begins 1.5 beats before the bar line at 16. That distance is what has to survive in some of
  // the cases below and not in others.
  const upbeat = { ...songClip(402), startBeat: 14.5 };
  const about = (beat: number) => expect.closeTo(beat);
  const drag = (
    pointerBeat: number,
    { row = 3, isFarOut = false, clip = upbeat, others = new Map<string, ClipRecord>() } = {},
  ) => {
    // Bars of four beats. It can't return a negative beat, so code that snaps a distance with it
    // must handle moves to the left separately.
    const snapBeat = (beat: number) => Math.max(0, Math.round(beat / 4) * 4);
    const place = {
      pointerBeat,
      trackId: orderedTrackIds[row]!,
      tempo: 120,
      snapBeat,
      isFarOut,
      orderedTrackIds,
      tracks,
      clips: others,
    };
    // With an offset of 0, the pointer's beat is the wanted start itself.
    return computeClipDragPreview({ mode: "move", clips: [clip], offsetBeats: 0 }, place)[0].placement;
  };
  const move = (...args: Parameters<typeof drag>) => drag(...args).startBeat;
  // On its own track, the clip snaps from 14.5 to 16. With the same pointer on another track it
  // keeps 14.5, since only the track is taken to change. A pointer at 19 is far enough to count as
  // a move in time, and snaps to 20.
  expect([move(16), move(16, { row: 1 }), move(19, { row: 1 })]).toEqual([16, 14.5, 20]);
  // Far out, the clip moves by whole bars and keeps its distance to the line: 23 is 8.5 beats on,
  // so it moves by 8 to 22.5, and 5 is 9.5 beats back, so it moves by 8 to 6.5. The last would
  // begin before the song and is held at 0.
  expect([16, 23, 5, -9].map((beat) => move(beat, { isFarOut: true }))).toEqual([14.5, 22.5, 6.5, 0]);
  // A take that begins with an early first hit is in time only a touch before the line.
  const take = { ...songClip(302), startBeat: 15.95 };
  // The take lies 0.05 before the line at 16. Dragged to 24.3 it lands 0.05 before 24, and a
  // pointer at 15.9 leaves it where it was.
  expect([24.3, 15.9].map((beat) => move(beat, { row: 2, clip: take }))).toEqual([23.95, 15.95].map(about));
  // So is its copy, which lies where it ends. Moved by whole bars, that would never be in time.
  const copy = { ...take, startBeat: 21.1 };
  // The only difference between the two calls below is whether the original take is among the
  // other clips, which is how the copy can be recognised as one.
  const moveFarOut = (others: Map<string, ClipRecord>) => move(33, { row: 2, clip: copy, others, isFarOut: true });
  // By whole bars the copy would go from 21.1 to 33.1, as it does when the take isn't known. With
  // the take at hand it lands on 31.95, as far before the line at 32 as the take is before 16.
  expect([moveFarOut(new Map([[take.id, take]])), moveFarOut(new Map())]).toEqual([31.95, 33.1].map(about));
  // One that was cut out of a loop is a hit itself.
  const { audioState } = take;
  // Starts one second later in the same file than the take does, so it no longer contains the
  // early first hit, and its own start belongs on the line.
  const hit = { ...take, audioState: { ...audioState!, sourceStartSeconds: audioState!.sourceStartSeconds + 1 } };
  const others = new Map([[take.id, take]]);
  expect(move(24.3, { row: 2, clip: hit, others })).toBe(24);
  // Dropped at the very beginning, it starts at 0 with its whole length. Nothing is cut off to
  // make up for an early start.
  const { startBeat, lengthBeats } = drag(0, { row: 2, clip: hit, others, isFarOut: true });
  expect([startBeat, lengthBeats]).toEqual([0, hit.lengthBeats]);
  // So is the first beat of a song that was dropped at the start, and trimmed up to there.
  const trimmed = { ...take, audioState: { ...audioState!, sourceStartSeconds: 7.975 } };
  expect(move(24.3, { row: 2, clip: trimmed })).toBe(24);
  // Sounds that are dropped together begin where the one before them ends.
  const dropped = { ...take, audioState: { ...audioState!, sourceStartSeconds: 0 } };
  // A sound that is used from the first moment of its file has nothing before it that could make
  // it an early hit, so it snaps to the line.
  expect(move(24.3, { row: 2, clip: dropped })).toBe(24);
});

test("clips that move together may take each other's places, and cut only what stays", () => {
  const [chords, verse, verse2, lift] = [401, 402, 403, 404].map(songClip) as [ClipRecord, ...ClipRecord[]];
  const trackOrder = song.tracks.map(({ id }) => id);
  // Plans against the song as it is, applies the operations, and returns a reader for one track.
  // Each move names a clip and its start, and stays on the clip's own track unless a third value
  // is given.
  const apply = (moves: readonly (readonly [ClipRecord, number, string?])[]) => {
    const { ops } = planClipMoves(
      song.clips,
      moves.map(([clip, startBeat, trackId = clip.trackId]) => ({ clipId: clip.id, trackId, startBeat })),
      { trackOrder, tempo: 120, timeSignature: "4/4" },
    );
    const { clips } = applyProjectOperations(song, ops as ProjectOperation[]).snapshot;
    return (trackId: string) =>
      clips
        .filter((clip) => clip.trackId === trackId)
        .sort((one, other) => one.startBeat - other.startBeat)
        .map(({ name, startBeat, lengthBeats }) => `${name} ${startBeat}+${lengthBeats}`);
  };
  const shifted = apply([
    [chords, 8],
    [verse!, 24],
    [verse2!, 40],
  ]);
  // The three moved clips pass over each other's old places unharmed. Only Lift stays, and Verse
  // chords 2 now reaches to 56, so Lift keeps its last 8 beats, from 56 to 64.
  expect(shifted(chords.trackId)).toEqual([
    "Intro chords 8+16",
    "Verse chords 24+16",
    "Verse chords 2 40+16",
    "Lift 56+8",
  ]);
  const [drums, bass] = [trackOrder[0]!, trackOrder[1]!];
  const [groove, answer] = [songClip(103), songClip(203)];
  // Two tracks change in one plan: Groove goes to beat 32 on the bass track, while the other clip
  // goes to beat 32 on the track of Lift. What a clip leaves must count as free for the one that
  // arrives.
  const lowered = apply([
    [groove, 32, bass],
    [answer, 32, lift!.trackId],
  ]);
  expect([lowered(bass), lowered(drums).length]).toEqual([["Verse bass 16+16", "Groove 32+16", "Walk up 48+16"], 3]);
});

// A sum like 7.3 + 7.3 + … is rounded at every step. Shifting all the starts rounds them anew, so
// a clip's end may come out a hair behind the next one's start.
test("clips that touch go on touching, wherever a rounded sum puts them", () => {
  const lengthBeats = 7.3;
  let end = 0;
  const clips = Array.from({ length: 20 }, (_, index) => {
    const startBeat = end;
    end += lengthBeats;
    return testClip(index + 1, { startBeat, lengthBeats });
  });
  const before = testSnapshot({ clips });
  const context = { trackOrder: [clips[0]!.trackId], tempo: 120, timeSignature: "4/4" };
  const placed = clips.map(({ id: clipId, trackId, startBeat }) => ({ clipId, trackId, startBeat: startBeat + 0.1 }));
  const copies = clips.map((source, index) => {
    const { trackId, startBeat } = source;
    // By now end is the sum of all 20 lengths, about 146 beats, so the copies begin where the
    // originals stop.
    return { id: uuid("d", index), source, timeSignature: "4/4", trackId, startBeat: startBeat + end };
  });
  for (const { ops } of [planClipMoves(clips, placed, context), planClipCopies(clips, copies, context)]) {
    // Applying is the check: a plan that takes such a hair for a real overlap, or leaves
    // operations that don't fit together, fails here.
    expect(() => applyProjectOperations(before, ops)).not.toThrow();
  }
});

test("clips can be moved and copied together where a faster tempo has laid them over one another", () => {
  const tracks = [testTrack(1, { trackKind: "audio" })];
  // Each clip is 5 beats long and starts 4 after the one before, so neighbours share one beat,
  // from 4 to 5 and from 8 to 9.
  const clips = [0, 4, 8].map((startBeat, index) => testAudioClip(index + 1, {}, { startBeat, lengthBeats: 5 }));
  const before = testSnapshot({ tracks, clips }, { tempo: 150 });
  const context = { trackOrder: [tracks[0]!.id], tempo: 150, timeSignature: "4/4" };
  const shifted = clips.map(({ id: clipId, trackId, startBeat }) => ({ clipId, trackId, startBeat: startBeat + 2 }));
  const copies = clips.map((source, index) => {
    const { trackId, startBeat } = source;
    // Beat 13 is where the last original ends, so no copy touches an original.
    return { id: uuid("d", index), source, timeSignature: "4/4", trackId, startBeat: startBeat + 13 };
  });
  const places = ({ ops }: { readonly ops: readonly ProjectOperation[] }) =>
    applyProjectOperations(before, ops)
      .snapshot.clips.map(({ startBeat, lengthBeats }) => [startBeat, lengthBeats])
      .sort(([one], [other]) => one! - other!);
  expect(places(planClipMoves(clips, shifted, context))).toEqual([2, 6, 10].map((beat) => [beat, 5]));
  // Of one that stays, only what is newly covered goes.
  expect(places(planClipMoves(clips, shifted.slice(1), context))).toEqual([0, 6, 10].map((beat) => [beat, 5]));
  // The first clip now covers 2 to 7. The second stays at 4 to 9 and keeps only 7 to 9. Its old
  // overlap with the third, from 8 to 9, is not trimmed, because nothing that moved has caused it.
  expect(places(planClipMoves(clips, shifted.slice(0, 1), context))).toEqual([
    [2, 5],
    [7, 2],
    [8, 5],
  ]);
  expect(places(planClipCopies(clips, copies, context)).slice(3)).toEqual([13, 17, 21].map((beat) => [beat, 5]));
});

// Both cases in one plan: sounds that really overlap by a beat, and notes whose edges differ only
// by rounding. What is done for one kind must not shorten the other.
test("sounds that lie over one another stay whole also when clips of notes that touch are moved with them", () => {
  const tracks = [testTrack(1, { trackKind: "audio" }), testTrack(2)];
  const sounds = [0, 4].map((startBeat, index) => testAudioClip(index + 1, {}, { startBeat, lengthBeats: 5 }));
  let end = 0;
  const notes = Array.from({ length: 20 }, (_, index) => {
    const place = { trackId: tracks[1]!.id, startBeat: end, lengthBeats: 7.3 };
    end += place.lengthBeats;
    return testClip(index + 3, place);
  });
  const clips = [...sounds, ...notes];
  const moves = clips.map(({ id: clipId, trackId, startBeat }) => ({ clipId, trackId, startBeat: startBeat + 0.1 }));
  const context = { trackOrder: tracks.map(({ id }) => id), tempo: 150, timeSignature: "4/4" };
  const { ops } = planClipMoves(clips, moves, context);
  const { snapshot } = applyProjectOperations(testSnapshot({ tracks, clips }, { tempo: 150 }), ops);
  const lengths = sounds.map(({ id }) => snapshot.clips.find((clip) => clip.id === id)?.lengthBeats);
  expect(lengths).toEqual([5, 5]);
});

test("a long sound that lies over a short one stays whole when both are moved or copied", () => {
  const track = testTrack(1, { trackKind: "audio" });
  const long = testAudioClip(1, {}, { lengthBeats: 5 });
  // At 150 beats a minute, 0.4 seconds are exactly one beat. The clip lies at 2 to 3, wholly
  // inside the long one, which would be cut in two if the short one were taken to cover it.
  const short = testAudioClip(2, { sourceDurationSeconds: 0.4 }, { startBeat: 2, lengthBeats: 1 });
  const clips = [long, short];
  const context = { trackOrder: [track.id], tempo: 150, timeSignature: "4/4" };
  // Serves both planners: the move reads clipId, the copy reads id and source.
  const there = clips.map((source, index) => {
    const place = { trackId: track.id, startBeat: source.startBeat + 10 };
    return { id: uuid("d", index), clipId: source.id, source, timeSignature: "4/4", ...place };
  });
  const start = long.audioState!.sourceStartSeconds;
  const shortOne = [12, 1, start];
  for (const { ops } of [planClipMoves(clips, there, context), planClipCopies(clips, there, context)]) {
    const { snapshot } = applyProjectOperations(testSnapshot({ tracks: [track], clips }, { tempo: 150 }), ops);
    // Copying leaves the originals at 0 and 2, so only what begins at 10 or later is compared.
    const placed = snapshot.clips
      .filter(({ startBeat }) => startBeat >= 10)
      .sort((one, other) => one.startBeat - other.startBeat)
      .map(({ startBeat, lengthBeats, audioState }) => [startBeat, lengthBeats, audioState!.sourceStartSeconds]);
    // The start within the file is compared too, since a clip that was cut at its front and then
    // put back to the same length would play other sound.
    expect(placed).toEqual([[10, 5, start], shortOne]);
  }
});

test("clips that lie over one another can leave a track whose other clips stay", () => {
  const [first, second] = [testTrack(1, { trackKind: "audio" }), testTrack(2, { trackKind: "audio" })];
  const clips = [0, 4, 12].map((startBeat, index) => testAudioClip(index + 1, {}, { startBeat, lengthBeats: 5 }));
  const before = testSnapshot({ tracks: [first, second], clips }, { tempo: 150 });
  // Only the track changes, and the beats stay as they are. The two overlap from 4 to 5 before and
  // after.
  const moves = clips.slice(0, 2).map(({ id: clipId, startBeat }) => ({ clipId, trackId: second.id, startBeat }));
  const context = { trackOrder: [first.id, second.id], tempo: 150, timeSignature: "4/4" };
  const { ops } = planClipMoves(clips, moves, context);
  const moved = applyProjectOperations(before, ops as ProjectOperation[]).snapshot.clips;
  expect(moved.map(({ trackId, startBeat }) => [trackId, startBeat])).toEqual([
    [second.id, 0],
    [second.id, 4],
    [first.id, 12],
  ]);
});

test("recordings that fade into each other do so as copies, too", () => {
  const track = testTrack(1, { trackKind: "audio" });
  const [first, next] = [testAudioClip(1), testAudioClip(2)];
  const crossfadeToNext = { nextClipId: next.id, durationSeconds: 0.5 };
  const left = { ...first, audioState: { ...first.audioState!, crossfadeToNext } };
  // Placed exactly where the first one ends, as a crossfade needs the two to meet.
  const clips = [left, { ...next, startBeat: left.startBeat + left.lengthBeats }];
  const context = { tempo: 120, timeSignature: "4/4" };
  const copies = clips.map((source, index) => {
    const { trackId, startBeat } = source;
    return { id: uuid("d", index), source, timeSignature: "4/4", trackId, startBeat: startBeat + 40 };
  });
  const fadeOfCopy = (copied: typeof copies) => {
    const { ops } = planClipCopies(clips, copied, context);
    const { snapshot } = applyProjectOperations(testSnapshot({ tracks: [track], clips }), ops);
    return snapshot.clips.find(({ id }) => id === copies[0]!.id)?.audioState?.crossfadeToNext;
  };
  // The copied fade points to the copy of the next clip, not to the original.
  expect(fadeOfCopy(copies)).toEqual({ nextClipId: copies[1]!.id, durationSeconds: 0.5 });
  // Copied alone, the first has no partner beside it. A fade that still named the original next
  // clip would point to one 40 beats away.
  expect(fadeOfCopy(copies.slice(0, 1))).toBeUndefined();
});

test("a clip that is cut in two leaves the placed ones their names", () => {
  const [first, second] = [testTrack(1), testTrack(2)];
  const [lead, fill] = [testClip(1, { name: "Clip" }), testClip(2, { name: "Fill", startBeat: 20 })];
  // Covers 16 to 48 on the second track, so the clip that is placed at 20 splits it. It shares the
  // name Clip with one of the placed clips.
  const long = testClip(3, { name: "Clip", trackId: second.id, startBeat: 16, lengthBeats: 32 });
  const before = testSnapshot({ tracks: [first, second], clips: [lead, fill, long] });
  const context = { trackOrder: [first.id, second.id], tempo: 120, timeSignature: "4/4" };
  const placed = [lead, fill].map((source) => ({ source, trackId: second.id, startBeat: source.startBeat }));
  const moves = placed.map((place) => ({ ...place, clipId: place.source.id }));
  const copies = placed.map((place, index) => ({ ...place, id: uuid("d", index), timeSignature: "4/4" }));
  for (const { ops } of [planClipMoves(before.clips, moves, context), planClipCopies(before.clips, copies, context)]) {
    const { clips } = applyProjectOperations(before, ops).snapshot;
    const names = clips.filter(({ trackId }) => trackId === second.id).map(({ name }) => name);
    // Four clips result: the two placed ones and the two pieces. The names that are taken go on
    // counting, so no two clips on the track are called the same.
    expect(names.sort()).toEqual(["Clip", "Clip 2", "Clip 3", "Fill"]);
    // Others may be setting a tempo meanwhile.
    expect(ops.filter(({ type }) => type === "project.update")).toEqual([]);
  }
});

test("edits of one clip wait for each other, and each begins with the clip as it then is", async () => {
  let clip = testClip(1, { startBeat: 1 });
  // Stands in for the store: it answers a moment later, refuses a start of 2, and raises the
  // version with each edit that it takes.
  const updateClip = vi.fn(async (_clipId: string, { version: _version, ...fields }: Partial<ClipRecord>) => {
    await Promise.resolve();
    if (fields.startBeat === 2) throw new Error("refused");
    clip = { ...clip, ...fields, version: entityVersion(Number(clip.version) + 1) };
  });
  const queue = new AudioClipEditQueue({ readClips: () => new Map([[clip.id, clip]]), updateClip });
  // The edit is a function of the clip, not a finished patch, so its sum uses the start that the
  // clip has when its turn comes.
  const add = (beats: number) =>
    queue.enqueue(clip.id, ({ id, startBeat }) => [
      { type: "clip.update", clipId: id, patch: { startBeat: startBeat + beats } },
    ]);
  // Settled together at once, so that the refusal is already handled when it comes. The last edit
  // names a clip that doesn't exist and never reaches the store, which leaves three calls.
  const edits = Promise.allSettled([add(1), add(4), add(10), queue.enqueue(uuid("c", 9), () => [])]);
  await whenChangesAreStored();
  expect(updateClip).toHaveBeenCalledTimes(3);
  const outcomes = await edits;
  expect(outcomes.map((outcome) => outcome.status === "rejected" && outcome.reason.message)).toEqual([
    "refused",
    false,
    false,
    `Clip not found: ${uuid("c", 9)}`,
  ]);
  // From 1, adding 1 gives 2 and is refused. The next starts from 1 again and gives 5, and the
  // last gives 15. Its version is 2, because only one edit had been stored before it.
  expect([clip.startBeat, updateClip.mock.calls.at(-1)![1].version]).toEqual([15, 2]);
});

test("edits that wait for an earlier one are made before their project is left", async () => {
  const song = new Map([[testClip(1).id, testClip(1, { startBeat: 0 })]]);
  const [clip] = song.values();
  const stored = Promise.withResolvers<void>();
  // Changes the clip at once, but its promise stays open until the test resolves it, as with a
  // store that is slow to answer.
  const updateClip = vi.fn((id: string, { version: _version, ...fields }: Partial<ClipRecord>) => {
    song.set(id, { ...song.get(id)!, ...fields });
    return stored.promise;
  });
  const queue = new AudioClipEditQueue({ readClips: () => song, updateClip });
  const edits = [1, 2, 4].map((beats) =>
    queue.enqueue(clip!.id, ({ id, startBeat }) => [
      { type: "clip.update", clipId: id, patch: { startBeat: startBeat + beats } },
    ]),
  );
  runWaitingAudioClipEdits();
  // All three have been applied, 0 + 1 + 2 + 4, although the first is still unanswered. Were the
  // later ones left waiting, this would be 1.
  expect(song.get(clip!.id)?.startBeat).toBe(7);
  // The project is gone before the answer comes. The edits must still settle, and none may be made
  // a second time or look for its clip again.
  song.clear();
  stored.resolve();
  await Promise.all(edits);
  expect(updateClip).toHaveBeenCalledTimes(3);
});

test("says that an edit has ended a crossfade at an edge that stays, and keeps them where nothing can move", async () => {
  const page = await openStudioPage();
  onTestFinished(() => page.close());
  const told = vi.fn();
  onTestFinished(onHistoryNotice(told));
  const queue = new AudioClipEditQueue({
    readClips: () => getAppView().entities.clips,
    updateClip: applyClipUpdate,
  });
  /** How many notices came, and which of the crossfades into the edited clip and behind it are left. */
  const after = async (edit: AudioClipEdit, state: Partial<AudioClipStateV1> = crossfadeTo(3, 0.5)) => {
    // The listener is shared by all the cases, so its count has to start from zero in each.
    told.mockClear();
    const clips = [
      testAudioClip(1, crossfadeTo(2, 0.5)),
      testAudioClip(2, state, { startBeat: 4 }),
      testAudioClip(3, {}, { startBeat: 8 }),
    ];
    const snapshot = testSnapshot({ tracks: [testTrack(1, { trackKind: "audio" })], clips });
    // A new id for each case, so that every one opens as a project of its own.
    const projectId = crypto.randomUUID();
    await openProject({ ...snapshot, projectId, project: { ...snapshot.project, id: projectId } });
    await queue.enqueue(uuid("c", 2), edit);
    const { clips: now } = getAppView().entities;
    // The first number counts notices, and the rest name the clips that still have a crossfade. So
    // [1] means one notice and no fade left, and [0, 1] means no notice and the fade out of clip 1
    // kept.
    return [told.mock.calls.length, ...[1, 2].filter((n) => now.get(uuid("c", n))?.audioState?.crossfadeToNext)];
  };
  // Both fades end. The one at the trimmed edge goes without a word, and the notice is for the one
  // into clip 3, at the edge that stayed.
  expect(await after((clip) => trimAudioClipOps(clip, "trim-left", 5, 120))).toEqual([1]);
  // Here the fade into clip 3 ends at the very edge that was moved, so nothing is told, and the
  // one at the start is kept.
  expect(await after((clip) => trimAudioClipOps(clip, "trim-right", 5, 120))).toEqual([0, 1]);
  expect(await after((clip) => buildAudioClipGainOps(clip, -3, 120))).toEqual([0, 1, 2]);
  // Nothing is hidden any more that could be faded in.
  expect(await after((clip) => slipAudioSourceOps(clip, -4, 120), {})).toEqual([1]);
  // Without this wrapper, a slip that has no room would still be an edit, and could end the
  // crossfades although the sound stays where it is.
  const slipOn = (clip: ClipRecord) => unlessAtLimit(clip, slipAudioSourceOps(clip, 1, 120));
  expect(await after(slipOn, { sourceStartSeconds: 8, ...crossfadeTo(3, 0.5) })).toEqual([0, 1, 2]);
});

test("audio clips are neighbours when they touch, and a clip is cut where both pieces are whole beats", () => {
  const [voice, next] = [songClip(302), songClip(303)];
  const neighbours = (gap: number) =>
    findAdjacentAudioClips([voice, { ...next, startBeat: next.startBeat + gap }], voice, 120).next?.id;
  // A gap of 0.0000005 beats still counts as touching, and one of 0.000002 does not, so rounding
  // can't part neighbours but a real gap does.
  expect([neighbours(0), neighbours(5e-7), neighbours(2e-6)]).toEqual([next.id, next.id, undefined]);
  const cut = (beat: number | null) => canSplitClipAt({ startBeat: 4, lengthBeats: 3 }, beat);
  // For a clip from 4 to 7: a cut at 4 would leave an empty piece, 4.5 and 6.5 aren't whole beats,
  // and null is a pointer without a beat.
  expect([4, 4.5, 5, 6, 6.5, null].map(cut)).toEqual([false, false, true, true, false, false]);
  const deltas = [trimKeyDelta("ArrowRight", false, "start"), trimKeyDelta("ArrowDown", true, "end")];
  // Negative values shorten the clip: the start moves right, or the end moves back. The flag makes
  // the step ten times as large, and a key that isn't for trimming gives null.
  expect([...deltas, trimKeyDelta("a", false, "end")]).toEqual([-0.01, -0.1, null]);
});
