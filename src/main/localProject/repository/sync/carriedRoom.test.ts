/*
 * Checks what two devices come to when one covers a clip, or clears room on its track, while the
 * other moves, trims, splits, deletes or rewrites it. The cases seed both stores from one
 * snapshot, make edits that conflict or overlap, and sync in a chosen order, since the later
 * device has to fit its waiting edits onto what came in first. They then compare places and
 * contents, the notices about lost or shifted work, and whether the user is asked. At the tempo of
 * 120 that the audio cases use, two beats last one second, which ties beats to source seconds
 * throughout.
 */
import { planMeterChangeOps, type RebasedWork } from "@corvane/agent";
import {
  buildClearSpanOps,
  type OperationOf,
  type ProjectOperation,
  retimeAudioClipToTempo,
  trimClipEndToBeat,
  withoutGuardVersion,
} from "@corvane/project-ops";
import { describe, expect, it } from "vitest";
import { testAudioClip } from "../../testing/audioClips.ts";
import { openTestStore } from "../../testing/openTestStore.ts";
import { testAsset, testClip, testId, testSnapshot, testTrack } from "../../testing/projects.ts";
import { bringInStep, connectDevices, type SyncedDevice } from "../../testing/syncedDevice.ts";

type ClipPatch = OperationOf<"clip.update">["patch"];

// One device puts a clip over a clip of eight beats while another one moves that.

const verse = testClip({ name: "Verse", startBeat: 8, lengthBeats: 8, ravoscript: "N: C4 @1:1 → 1" });
const take = testAudioClip(1, { name: "Take", startBeat: 8, asset: testAsset(1, { durationSeconds: 60 }) });

describe.each([verse, take])("a clip that others move while another one is put over it: $name", (clip) => {
  // Covers the clip here and moves it there, then gives what is left of it as rows of start beat,
  // end beat and the beat of its content with which it begins. With isUndone the cover is sent and
  // then undone before the other device moves the clip; with endBeat what the cover has left is
  // trimmed as well.
  function moveWhileCovered(overBeat: number, overBeats: number, toBeat: number, isUndone = false, endBeat?: number) {
    const kind = clip.asset ? "audio" : "midi";
    // The source has to last as long as the clip: 4 beats are 2 seconds at 120. It begins at
    // second 20, apart from the start of the covered clip's own sound.
    const sound = { ...take.audioState!, sourceStartSeconds: 20, sourceDurationSeconds: overBeats / 2 };
    const over = testClip({
      ...(clip.asset && { asset: clip.asset, audioState: sound }),
      id: testId(9),
      startBeat: 100,
      lengthBeats: overBeats,
    });
    const seed = testSnapshot({ tracks: [testTrack({ trackKind: kind })], clips: [clip, over] }, { tempo: 120 });
    const { devices } = connectDevices([openTestStore(), openTestStore()], seed);
    const [here, there] = devices as [SyncedDevice, SyncedDevice];
    const place = { trackId: clip.trackId, startBeat: overBeat, lengthBeats: overBeats };
    // The fixed id is enough because one span can cut at most one new piece off a clip: covering
    // 10 to 14 of a clip from 8 to 16 keeps 8 to 10 and needs a new clip for 14 to 16.
    const room = buildClearSpanOps([clip], place, { tempo: 120, normalize: String, createClipId: () => testId(300) });
    const move = (clipId: string, startBeat: number): ProjectOperation => ({
      type: "clip.update",
      clipId,
      patch: { startBeat },
    });
    // Room and move go into one edit, so that they are sent and undone together.
    here.edit([...room.map(withoutGuardVersion), move(over.id, overBeat)], "latest");
    // The cover is sent before it is undone, so the other device can come to see the shortened
    // clip and move that one, instead of the whole clip.
    if (isUndone) {
      here.send();
      here.receive();
      here.takeBack("undo");
    }
    if (endBeat !== undefined) {
      // The trim has to start from what the cover has left in the working snapshot, not from the
      // seeded clip: after a cover from 6 to 10 that is 10 to 16.
      const left = here.state.workingSnapshot.clips.find(({ id }) => id === clip.id)!;
      const { lengthBeats, audioState } = trimClipEndToBeat(left, endBeat, 120, { minimumLengthBeats: 1 })!;
      const patch = { lengthBeats, ...(audioState && { audioState }) };
      here.edit([{ type: "clip.update", clipId: clip.id, patch }], "latest");
    }
    there.catchUp();
    there.edit([move(clip.id, toBeat)], "latest");
    // The device that moved the clip sends first, so the covering one has to fit its edit onto the
    // move. The further rounds carry the result back, and no round may end in a conflict, not just
    // the last.
    for (const device of [there, there, here, here, here, there]) {
      device.catchUp();
      device.send();
      device.receive();
      expect(device.isInConflict).toBe(false);
    }
    const [parts, others] = [here, there].map(({ state }) =>
      state.workingSnapshot.clips
        .filter(({ id }) => id !== over.id)
        .map(({ startBeat, lengthBeats, contentOffsetBeats, audioState }) => {
          // Audio shows its offset in source seconds and notes show it in beats. Times two turns
          // seconds into beats at 120, so both kinds of clip can share the same expected rows.
          const shown = audioState ? audioState.sourceStartSeconds * 2 : contentOffsetBeats;
          return [startBeat, startBeat + lengthBeats, shown];
        }),
    );
    // Both devices must have arrived at the same clips before the result of one can stand for
    // both.
    expect(others).toEqual(parts);
    return parts;
  }

  // Moved to 40, the clip is out from under the cover and is whole again, even where the cover had
  // hidden all of it. Moved to 9 it spans 9 to 17 and the cover still reaches to 10, so one beat
  // goes: 10 to 17, beginning with beat 1 of its content.
  it.each([
    ["the front", 6, 4, 40, [40, 48, 0]],
    ["the front, where it still is in part", 6, 4, 9, [10, 17, 1]],
    ["the end", 14, 4, 40, [40, 48, 0]],
    ["the middle", 10, 4, 40, [40, 48, 0]],
    ["all of it", 7, 10, 40, [40, 48, 0]],
  ])("%s", (_, overBeat, overBeats, toBeat, expected) => {
    expect(moveWhileCovered(overBeat, overBeats, toBeat)).toEqual([expected]);
  });

  // The other device moved what it saw. With the front covered that was the rest from beat 10,
  // whose content begins at beat 2, so placing it at 40 puts the restored clip at 38. With the end
  // covered the start was unchanged, and the whole clip lies at 40.
  it.each([
    ["the front", 6, [38, 46, 0]],
    ["the end", 14, [40, 48, 0]],
  ])("stays there when that is undone: %s", (_, overBeat, expected) => {
    expect(moveWhileCovered(overBeat, 4, 40, true)).toEqual([expected]);
  });

  // The front comes back with the move but the trim holds: cut at 14 instead of 16, the clip has
  // lost its last two beats, so 8 beats become 6, from 40 to 46.
  it("ends there where it was trimmed since its front was covered", () => {
    expect(moveWhileCovered(6, 4, 40, false, 14)).toEqual([[40, 46, 0]]);
  });
});

it.each([verse, take])(
  "is told to whoever has moved a clip when others had put another one over a part of it: $name",
  (clip) => {
    const { trackId, asset } = clip;
    const patch = { startBeat: 40 };
    const move = { type: "clip.update", clipId: clip.id, patch } as const;
    // Takes the others' edits one by one and gives the start and length of the moved clip,
    // followed by the names of which the moving device is told. A result without a name therefore
    // means that no notice came.
    const exchange = (...theirs: ProjectOperation[][]) => {
      const track = testTrack({ trackKind: asset ? "audio" : "midi" });
      const tracks = [track, { ...track, id: testId(5), orderIndex: 1 }];
      const over = { ...clip, id: testId(9), startBeat: 100 };
      // Lies on the second track at the beat where a cover would begin, so a mere change of track
      // puts it over the clip.
      const beside = { ...clip, id: testId(10), name: "Beside", trackId: testId(5), startBeat: 14 };
      const seed = testSnapshot({ tracks, clips: [clip, over, beside] }, { tempo: 120 });
      const { devices } = connectDevices([openTestStore(), openTestStore()], seed);
      const [here, there] = devices as [SyncedDevice, SyncedDevice];
      for (const ops of theirs) there.edit(ops, "latest");
      here.edit([move], "latest");
      // One round for each of the others' edits, so that these go out before the own move is
      // brought in step with them.
      for (const _ of theirs) {
        there.send();
        there.receive();
      }
      bringInStep([here, there]);
      const { startBeat, lengthBeats } = there.state.workingSnapshot.clips.find(({ id }) => id === clip.id)!;
      return [
        startBeat,
        lengthBeats,
        ...here.news.flatMap(({ coveredMoves = [] }) => coveredMoves.map(({ name }) => name)),
      ];
    };
    // The first argument says where the clip lies when it gets covered, since others may have
    // moved it before. The room is worked out from that place, not from the seeded one.
    const cover = (startBeat: number, overBeat: number) => {
      const place = { trackId, startBeat: overBeat, lengthBeats: 8 };
      const options = { tempo: 120, normalize: String, createClipId: () => testId(300) };
      const trim = buildClearSpanOps([{ ...clip, startBeat }], place, options).map(withoutGuardVersion);
      return { trim, over: { type: "clip.update", clipId: testId(9), patch: { startBeat: overBeat } } as const };
    };
    const { trim, over } = cover(clip.startBeat, 14);
    // The cover from 14 cuts the clip from 8 beats to 6, and the cut stays when the own move takes
    // it to 40.
    expect(exchange([...trim, over])).toEqual([40, 6, clip.name]);
    // Moved to 20, the clip ends at 28, and a cover from 26 again leaves 6 beats. The later move
    // to 40 decides the place, and the notice must come although the cover was made at another
    // place than the one seen here.
    const later = cover(20, 26);
    const moveOn = { ...move, patch: { startBeat: 20 } };
    expect(exchange([moveOn], [...later.trim, later.over])).toEqual([40, 6, clip.name]);
    expect(exchange([...trim, over], [{ ...move, patch: { startBeat: 60 } }])).toEqual([40, 6, clip.name]);
    const fromBeside = { type: "clip.update", clipId: testId(10), patch: { trackId } } as const;
    expect(exchange([...trim, fromBeside])).toEqual([40, 6, clip.name]);
    // The same trim with nothing put in the freed room is no cover, so the length changes but
    // nobody is told.
    expect(exchange(trim)).toEqual([40, 6]);
  },
);

it.each([verse, take])(
  "stays where it was put over another one's end when others had moved it further: $name",
  (clip) => {
    const tracks = [testTrack({ trackKind: clip.asset ? "audio" : "midi" })];
    const other = { ...clip, id: testId(9), startBeat: 40 };
    const seed = testSnapshot({ tracks, clips: [clip, other] }, { tempo: 120 });
    const { devices } = connectDevices([openTestStore(), openTestStore()], seed);
    const [here, there] = devices as [SyncedDevice, SyncedDevice];
    const move = (startBeat: number) => ({ type: "clip.update", clipId: clip.id, patch: { startBeat } }) as const;
    const place = { trackId: clip.trackId, startBeat: 44, lengthBeats: 8 };
    const room = buildClearSpanOps([other], place, { tempo: 120, normalize: String, createClipId: () => testId(300) });
    there.edit([move(100)], "latest");
    here.edit([...room.map(withoutGuardVersion), move(44)], "latest");
    bringInStep([there, here]);
    // The cut to 4 beats of the other clip, 40 to 44, fits the clip being at 44. Had the earlier
    // move to 100 won, that end would have been cut off for nothing.
    const places = there.state.workingSnapshot.clips.map(({ startBeat, lengthBeats }) => [startBeat, lengthBeats]);
    expect(places).toEqual([
      [44, 8],
      [40, 4],
    ]);
  },
);

it.each([verse, take])(
  "stays where others have put it when one that plays the same comes into its former place: $name",
  (clip) => {
    const tracks = [testTrack({ trackKind: clip.asset ? "audio" : "midi" })];
    const same = { ...clip, id: testId(9), name: "Same", startBeat: 40 };
    // A create operation gets the clip without its version, and the sound fields are put back only
    // when both are there, so that a clip of notes has no empty audio keys.
    const { asset, audioState, version: _, ...others } = clip;
    const sound = asset && audioState ? { asset, audioState } : {};
    const copy = { ...others, ...sound, id: testId(10), name: "Copy" };
    const cut: ProjectOperation = { type: "clip.delete", clipId: same.id };
    const move: ProjectOperation = { type: "clip.update", clipId: same.id, patch: { startBeat: clip.startBeat } };
    const paste: ProjectOperation = { type: "clip.create", clip: copy };
    // The ways in which a like clip can come into the former place: moved there, pasted, pasted
    // after the source was cut in an edit of its own, and pasted by an edit that was undone and
    // redone. In none of them may the likeness make the others' move be taken for the clip that
    // was put there.
    const over: { put: ProjectOperation; earlier?: ProjectOperation; isRedone?: boolean }[] = [
      { put: move },
      { put: paste },
      { put: paste, earlier: cut },
      { put: paste, isRedone: true },
    ];
    for (const { put, earlier, isRedone } of over) {
      const seed = testSnapshot({ tracks, clips: [clip, same] }, { tempo: 120 });
      const { devices } = connectDevices([openTestStore(), openTestStore()], seed);
      const [here, there] = devices as [SyncedDevice, SyncedDevice];
      there.edit([{ type: "clip.update", clipId: clip.id, patch: { startBeat: 100 } }], "latest");
      if (earlier) here.edit([earlier], "latest");
      here.edit([{ type: "clip.delete", clipId: clip.id }, put], "latest");
      if (isRedone) for (const direction of ["undo", "redo"] as const) here.takeBack(direction);
      bringInStep([there, here]);
      // The deletion made here must not win over the move: one clip has to lie at 100, whatever
      // else is left on the track.
      expect(there.state.workingSnapshot.clips.map(({ startBeat }) => startBeat)).toContain(100);
    }
  },
);

it("stays where others have put it when a new clip that begins with the same note comes into its former place", () => {
  // The clip has a second note that the new one lacks. Sharing the first note and the place must
  // not be enough to treat the new clip as the old one carried on.
  const clip = { ...verse, ravoscript: `${verse.ravoscript}\nN: E4 @1:2 → 1` };
  const { devices } = connectDevices([openTestStore(), openTestStore()], testSnapshot({ clips: [clip] }));
  const [here, there] = devices as [SyncedDevice, SyncedDevice];
  const { trackId, startBeat, lengthBeats, ravoscript } = verse;
  const played = { id: testId(9), trackId, name: "Played", startBeat, lengthBeats, ravoscript };
  there.edit([{ type: "clip.update", clipId: clip.id, patch: { startBeat: 100 } }], "latest");
  here.edit(
    [
      { type: "clip.delete", clipId: clip.id },
      { type: "clip.create", clip: played },
    ],
    "latest",
  );
  bringInStep([there, here]);
  expect(there.state.workingSnapshot.clips.map((each) => each.startBeat)).toContain(100);
});

it.each(["a clip", "a new clip"])(
  "asks whoever has put %s over one that others have deleted, too, to put another one there",
  (kind) => {
    // The two clips to be put over the verse wait at beats 90 and 100, well away from its 8 to 16.
    const clips = [verse, ...[9, 10].map((id) => ({ ...verse, id: testId(id), startBeat: 10 * id }))];
    const seed = testSnapshot({ tracks: [testTrack()], clips }, { tempo: 120 });
    const { devices } = connectDevices([openTestStore(), openTestStore()], seed);
    const [here, there] = devices as [SyncedDevice, SyncedDevice];
    const isNew = kind === "a new clip";
    const { trackId, lengthBeats, ravoscript } = verse;
    const added = { id: testId(11), trackId, name: "Added", startBeat: 110, lengthBeats, ravoscript };
    // The new clip is created in an edit of its own, so the edit that deletes the verse and moves
    // something over it looks the same in both cases.
    if (isNew) here.edit([{ type: "clip.create", clip: added }], "latest");
    for (const [device, id] of [
      [here, isNew ? 11 : 9],
      [there, 10],
    ] as const) {
      const over = { type: "clip.update", clipId: testId(id), patch: { startBeat: verse.startBeat } } as const;
      device.edit([{ type: "clip.delete", clipId: verse.id }, over], "latest");
    }
    // The order decides who is asked: the other device sends first, so the conflict comes up here.
    // Both have deleted the verse, and two different clips would end up at its beat 8.
    for (const device of [there, here]) {
      device.catchUp();
      device.send();
      device.receive();
    }
    expect(here.isInConflict).toBe(true);
  },
);

it("is told also when what is put over it had been cut off it before", () => {
  const seed = testSnapshot({ tracks: [testTrack()], clips: [verse] }, { tempo: 120 });
  const { devices } = connectDevices([openTestStore(), openTestStore()], seed);
  const [here, there] = devices as [SyncedDevice, SyncedDevice];
  // Cuts the verse into 8 to 12 and 12 to 16. Both devices get this first, so what follows is an
  // ordinary cover: the verse is shortened to 8 to 10 and the piece that came from it moves to 10.
  there.edit([{ type: "clip.split", clipId: verse.id, splitBeat: 12, createdClipId: testId(9) }], "latest");
  bringInStep([there, here, there]);
  there.edit(
    [
      { type: "clip.update", clipId: verse.id, patch: { lengthBeats: 2 } },
      { type: "clip.update", clipId: testId(9), patch: { startBeat: 10 } },
    ],
    "latest",
  );
  here.edit([{ type: "clip.update", clipId: verse.id, patch: { startBeat: 40 } }], "latest");
  bringInStep([there, here, there]);
  expect(here.news.flatMap(({ coveredMoves = [] }) => coveredMoves.map(({ name }) => name))).toEqual([verse.name]);
});

it.each([verse, take])(
  "is told to whoever has put something over its front and moved the rest, when others had moved it, too: $name",
  (clip) => {
    const { trackId, asset, startBeat } = clip;
    const exchange = (theirs: number, isMoved: boolean) => {
      const tracks = [testTrack({ trackKind: asset ? "audio" : "midi" })];
      const over = { ...clip, id: testId(9), startBeat: 100 };
      const seed = testSnapshot({ tracks, clips: [clip, over] }, { tempo: 120 });
      const { devices } = connectDevices([openTestStore(), openTestStore()], seed);
      const [here, there] = devices as [SyncedDevice, SyncedDevice];
      there.edit([{ type: "clip.move", clipId: clip.id, startBeat: theirs }], "latest");
      // Covers 4 to 12, so that the clip as seen here, from 8 to 16, loses its first four beats
      // and 12 to 16 is what gets moved to 40.
      const place = { trackId, startBeat: startBeat - 4, lengthBeats: 8 };
      const room = buildClearSpanOps([clip], place, { tempo: 120, normalize: String, createClipId: () => testId(300) });
      const cover = { type: "clip.update", clipId: testId(9), patch: { startBeat: place.startBeat } } as const;
      here.edit([...room.map(withoutGuardVersion), cover], "latest");
      if (isMoved) here.edit([{ type: "clip.move", clipId: clip.id, startBeat: 40 }], "latest");
      bringInStep([there, here, there]);
      return here.news.flatMap(({ shiftedMoves = [] }) => shiftedMoves.map(({ name }) => name));
    };
    // At 10 the cover hides only two beats of the clip, and at 6 it hides six, not the four seen
    // here when the rest was moved. Without an own move, as in the third case, there is nothing to
    // tell.
    expect(exchange(startBeat + 2, true)).toEqual([clip.name]);
    expect(exchange(startBeat - 2, true)).toEqual([clip.name]);
    expect(exchange(startBeat + 2, false)).toEqual([]);
    // Nothing covers it there: the rest is moved with the whole front.
    expect(exchange(startBeat + 20, true)).toEqual([]);
  },
);

it.each([verse, take])(
  "tells all that also after a conflict in which the user has kept their changes: $name",
  (clip) => {
    const { trackId, asset } = clip;
    const [over, disputed] = [9, 10].map((id) => ({ ...clip, id: testId(id), startBeat: 100 * id }));
    const putOver = (startBeat: number): ProjectOperation[] => {
      const place = { trackId, startBeat, lengthBeats: 8 };
      const room = buildClearSpanOps([clip], place, { tempo: 120, normalize: String, createClipId: () => testId(300) });
      return [...room.map(withoutGuardVersion), { type: "clip.update", clipId: over!.id, patch: { startBeat } }];
    };
    const move = (clipId: string, startBeat: number, expectedVersion?: typeof clip.version): ProjectOperation => ({
      type: "clip.move",
      clipId,
      startBeat,
      expectedVersion,
    });
    // Produces a conflict on a clip that has nothing to do with the one under test, then keeps the
    // local work. The notices are read from the result of that choice, not from the news.
    const exchange = (theirs: readonly ProjectOperation[], ...own: readonly ProjectOperation[][]) => {
      const tracks = [testTrack({ trackKind: asset ? "audio" : "midi" })];
      const seed = testSnapshot({ tracks, clips: [clip, over!, disputed!] }, { tempo: 120 });
      const { devices } = connectDevices([openTestStore(), openTestStore()], seed);
      const [here, there] = devices as [SyncedDevice, SyncedDevice];
      there.edit([...theirs, move(disputed!.id, 1100)], "latest");
      // Both devices move the disputed clip, and this move carries the version it expects. That is
      // what brings about the conflict; the other edits are made on the latest state.
      here.edit([move(disputed!.id, 1200, disputed!.version)]);
      for (const ops of own) here.edit(ops, "latest");
      there.send();
      there.receive();
      here.catchUp();
      expect(here.isInConflict).toBe(true);
      const { coveredMoves, shiftedMoves, lostTrims } = here.keepLocal() as RebasedWork;
      // Lists that are absent come out as undefined, which toEqual treats like missing keys, so {}
      // below means that none of the three notices was given.
      return { coveredMoves, shiftedMoves, lostTrims };
    };
    const told = [{ id: clip.id, name: clip.name }];
    const moved = [move(clip.id, 40)];
    expect(exchange(putOver(14), moved)).toEqual({ coveredMoves: told });
    expect(exchange([move(clip.id, 10)], putOver(4), moved)).toEqual({ shiftedMoves: told });
    const cut: ProjectOperation = { type: "clip.split", clipId: clip.id, splitBeat: 12, createdClipId: testId(300) };
    const { lengthBeats, audioState } = trimClipEndToBeat(clip, 10, 120, { minimumLengthBeats: 1 });
    const patch = audioState ? { audioState } : { lengthBeats };
    const trim: ProjectOperation = { type: "clip.update", clipId: clip.id, patch };
    // The others' cut at 12 has made 12 to 16 a clip of its own. A trim to 10 would have taken
    // away all of it, and that this did not happen has to be said.
    expect(exchange([cut], [trim])).toEqual({ lostTrims: told });
    const slower: ProjectOperation = { type: "project.update", updates: { tempo: 96 } };
    const later = trimClipEndToBeat(retimeAudioClipToTempo(clip, 96), 13, 96, { minimumLengthBeats: 1 });
    const trimLater = later.audioState ? { audioState: later.audioState } : { lengthBeats: later.lengthBeats };
    // For the clip of notes, a trim to 13 ends behind the cut at 12 and so leaves a part of the
    // piece that was cut off: nothing is lost, and nothing is told. The tempo change before it
    // must not upset this, which is why the audio clip is retimed before its trim is worked out.
    expect(exchange([cut], [slower], [{ ...trim, patch: trimLater }])).toEqual({});
    // A cut or a move by others without a cover leaves nothing to report about an own move.
    for (const theirs of [cut, move(clip.id, 10)]) expect(exchange([theirs], moved)).toEqual({});
  },
);

describe.each([verse, take])("what others have trimmed off a clip while a take is put over it: $name", (clip) => {
  const { trackId, asset } = clip;
  // The clip's content between two beats of its first place, 8 to 16. From 12 to 16 it begins 4
  // beats in, which is second 2 of the source, and lasts 2 seconds.
  const part = (from: number, to: number) => {
    const sound = { sourceStartSeconds: (from - 8) / 2, sourceDurationSeconds: (to - from) / 2 };
    const shown = asset ? { audioState: { ...take.audioState!, ...sound } } : { contentOffsetBeats: from - 8 };
    return { startBeat: from, lengthBeats: to - from, ...shown };
  };

  // The first pair is what the trim leaves of the clip, the second the span that the take covers.
  // The flag says which of the two edits goes out first, which decides whose edit has to be fitted
  // onto the other.
  function trimWhileCovered([from, to]: number[], [start, end]: number[], isTrimmedFirst: boolean) {
    const seed = testSnapshot(
      { tracks: [testTrack({ trackKind: asset ? "audio" : "midi" })], clips: [clip] },
      { tempo: 120 },
    );
    const { devices } = connectDevices([openTestStore(), openTestStore()], seed);
    const [here, there] = devices as [SyncedDevice, SyncedDevice];
    const span = { trackId, startBeat: start!, lengthBeats: end! - start! };
    const room = buildClearSpanOps([clip], span, { tempo: 120, normalize: String, createClipId: () => testId(300) });
    const sound = asset && { asset: testAsset(2), audioState: part(8, 8 + span.lengthBeats).audioState };
    here.edit([...room, { type: "clip.create", clip: { ...span, ...sound, id: testId(9), name: "New" } }], "latest");
    const trimmed = part(from!, to!);
    there.edit([{ type: "clip.update", clipId: clip.id, patch: trimmed }], "latest");
    // This round with a single device settles the order. In the next one both take part, and
    // nobody may be asked.
    bringInStep([isTrimmedFirst ? there : here]);
    bringInStep(devices, { decide: ({ isInConflict }) => expect(isInConflict).toBe(false) });
    const others = there.state.workingSnapshot.clips.filter(({ id }) => id !== testId(9));
    return { here, there, trimmed, others: others.sort((one, other) => one.startBeat - other.startBeat) };
  }

  // What is left is the trimmed window less the take: 10 to 16 without 12 to 14 gives 10 to 12 and
  // 14 to 16. In the third case the take at 9 to 11 lies wholly in what was trimmed off, so the
  // window stays as it is and no piece of the old front may remain before it.
  it.each<[string, number[], number[], number[][]]>([
    ["the front, with the end covered", [12, 16], [14, 22], [[12, 14]]],
    [
      "the front, with the middle covered",
      [10, 16],
      [12, 14],
      [
        [10, 12],
        [14, 16],
      ],
    ],
    ["the front, and only that was covered", [12, 16], [9, 11], [[12, 16]]],
    ["the end, with the front covered", [8, 12], [6, 10], [[10, 12]]],
  ])("doesn't come back: %s", (_, window, span, left) => {
    const { here, trimmed, others } = trimWhileCovered(window, span, true);
    expect(others).toMatchObject(left.map(([first, last]) => part(first!, last!)));
    // Undoing the take gives back the clip as the others had trimmed it, in one piece, and not the
    // full clip that the take had found.
    here.takeBack("undo");
    expect(here.state.workingSnapshot.clips).toMatchObject([trimmed]);
  });

  // The trim to 8 to 15 has to reach the piece that the take had split off, 12 to 16. The trim to
  // 13 to 16 keeps nothing of the one part that the take has left, 8 to 12, so carrying it out
  // would leave no clip at all; the part stays and the trimming device is told once.
  it.each<[string, number[], number[], number[][], number]>([
    [
      "goes from the part behind the take",
      [8, 15],
      [10, 12],
      [
        [8, 10],
        [12, 15],
      ],
      0,
    ],
    ["stays, and that is said, when nothing else is left", [13, 16], [12, 18], [[8, 12]], 1],
  ])("%s, where the take was there first", (_, window, span, left, count) => {
    const { there, others } = trimWhileCovered(window, span, false);
    expect(others).toMatchObject(left.map(([first, last]) => part(first!, last!)));
    expect(there.news.flatMap(({ lostTrims = [] }) => lostTrims)).toHaveLength(count);
  });

  it("goes with the rest, and that is said, when the take covers all that they have left", () => {
    // The same spans as before, but with the trim out first. The take at 12 to 18 hides the whole
    // window from 13 to 16, and 8 to 12 is what remains on both ways. The notice goes to the one
    // who trimmed, not to the one who recorded.
    const { here, there, others } = trimWhileCovered([13, 16], [12, 18], true);
    expect(others).toMatchObject([part(8, 12)]);
    const told = [there, here].map(({ news }) => news.flatMap(({ lostEnds = [] }) => lostEnds));
    expect(told).toEqual([[{ id: clip.id, name: clip.name }], []]);
  });
});

describe("asks the user before a clip goes that others have moved, and that is covered as a whole there", () => {
  const over = testClip({ id: testId(9), startBeat: 100, lengthBeats: 12 });
  const notes = `${verse.ravoscript}\nN: D4 @1:2 → 1`;
  const cut = { startBeat: 12, lengthBeats: 4, contentOffsetBeats: 4 };

  // In both cases the moved verse lies wholly under the 12 beats of the cover: 9 to 17 under 6 to
  // 18, and 2 to 10 under 0 to 12. In the second one the cover had left the verse's end at 12 to
  // 16, so nothing had been deleted here.
  it.each<[string, ProjectOperation, number, ClipPatch]>([
    ["when they have written in it", { type: "clip.delete", clipId: verse.id }, 6, { startBeat: 9, ravoscript: notes }],
    ["when only its front was here", { type: "clip.update", clipId: verse.id, patch: cut }, 0, { startBeat: 2 }],
  ])("%s", (_, makeRoom, startBeat, patch) => {
    const { devices } = connectDevices([openTestStore(), openTestStore()], testSnapshot({ clips: [verse, over] }));
    const [here, there] = devices as [SyncedDevice, SyncedDevice];
    here.edit([makeRoom, { type: "clip.move", clipId: over.id, startBeat }], "latest");
    there.edit([{ type: "clip.update", clipId: verse.id, patch }], "latest");
    there.send();
    there.receive();
    here.catchUp();
    expect(here.isInConflict).toBe(true);
    // Keeping the local work in this way must still leave the verse with the others' place and
    // notes.
    here.keepLocal(true);
    const kept = here.state.workingSnapshot.clips.find(({ id }) => id === verse.id);
    expect(kept).toMatchObject(patch);
  });
});

const moveAway: ProjectOperation = { type: "clip.update", clipId: verse.id, patch: { startBeat: 60 } };
const nudge: ProjectOperation = { type: "clip.update", clipId: verse.id, patch: { startBeat: 9 } };

// The expected rows are the others' edit less what the import covers. Lengthened to 16 beats the
// clip reaches from 8 to 24, and an import over 8 to 12 leaves 12 beats from 12. Nudged to 9 it
// lies wholly under 4 to 24 and goes. The deleted clip is not covered at all, but the import has
// planned a change of meter for it, which must not bring it back.
it.each<[string, number, number, ProjectOperation, number[][]]>([
  ["moves it from under a part of that", 8, 4, moveAway, [[60, 8]]],
  ["moves it from under that", 8, 8, moveAway, [[60, 8]]],
  ["moves it a little, to where that covers all of it", 4, 20, nudge, []],
  ["makes it longer", 8, 4, { type: "clip.resize", clipId: verse.id, lengthBeats: 16 }, [[12, 12]]],
  ["deletes it", 40, 4, { type: "clip.delete", clipId: verse.id }, []],
])(
  "while a file with another meter is imported, leaves a clip to whoever %s",
  (_, startBeat, lengthBeats, edit, expected) => {
    const song = testSnapshot({ clips: [{ ...verse, ravoscript: "N: C4 @2:1 → 1" }] });
    const { devices } = connectDevices([openTestStore(), openTestStore()], song);
    const [here, there] = devices as [SyncedDevice, SyncedDevice];
    const clip = { id: testId(9), trackId: verse.trackId, name: "March", startBeat, lengthBeats };
    const room = buildClearSpanOps(song.clips, clip, {
      tempo: 120,
      normalize: String,
      createClipId: () => testId(300),
    });
    const retimed = planMeterChangeOps(song, "3/4");
    here.edit([...retimed, ...room.map(withoutGuardVersion), { type: "clip.create", clip }], "latest");
    there.edit([edit], "latest");
    bringInStep([there]);
    bringInStep(devices, { decide: ({ isInConflict }) => expect(isInConflict).toBe(false) });
    // The import must come through whole: being overtaken by the others' edit is no reason to give
    // up any of it here.
    expect(here.givenUp).toEqual([]);
    const others = there.state.workingSnapshot.clips.filter(({ id }) => id !== clip.id);
    expect(others.map((each) => [each.startBeat, each.lengthBeats])).toEqual(expected);
  },
);

describe.each([verse, take])(
  "asks nobody when something is put over a clip while another person works there: $name",
  (clip) => {
    const { lengthBeats, audioState } = trimClipEndToBeat(clip, 14, 120, { minimumLengthBeats: 1 });
    const patch = { lengthBeats, ...(audioState && { audioState }) };
    const cut: ProjectOperation = { type: "clip.split", clipId: clip.id, splitBeat: 12, createdClipId: testId(10) };

    // Start and length of what is left, apart from the import. Cut at 15 with 10 to 14 covered,
    // the clip falls into 8 to 10, 14 to 15 and 15 to 16; cut at 12, under the cover, it leaves no
    // seam there, just 8 to 10 and 14 to 16.
    it.each<[string, ProjectOperation, number, number[][]]>([
      ["trims the end that is covered", { type: "clip.update", clipId: clip.id, patch }, 12, [[8, 4]]],
      ["cuts the clip where that begins", cut, 12, [[8, 4]]],
      [
        "cuts the clip behind that",
        { ...cut, splitBeat: 15 },
        10,
        [
          [8, 2],
          [14, 1],
          [15, 1],
        ],
      ],
      [
        "cuts the clip in the middle of that",
        cut,
        10,
        [
          [8, 2],
          [14, 2],
        ],
      ],
    ])("%s", (_, edit, startBeat, left) => {
      const tracks = [testTrack({ trackKind: clip.asset ? "audio" : "midi" })];
      const sound = { asset: testAsset(2), audioState: { ...take.audioState!, sourceDurationSeconds: 2 } };
      const place = { trackId: clip.trackId, startBeat, lengthBeats: 4 };
      const over = { id: testId(9), name: "Import", ...place, ...(clip.asset && sound) };
      const room = buildClearSpanOps([clip], place, { tempo: 120, normalize: String, createClipId: () => testId(300) });
      // Both orders must lead to the same clips, so the outcome doesn't hang on whose edit arrives
      // first. A new pair of stores for each keeps them apart.
      for (const first of [0, 1]) {
        const song = testSnapshot({ tracks, clips: [clip] }, { tempo: 120 });
        const { devices } = connectDevices([openTestStore(), openTestStore()], song);
        devices[0]!.edit([...room.map(withoutGuardVersion), { type: "clip.create", clip: over }], "latest");
        devices[1]!.edit([edit], "latest");
        const decide = ({ isInConflict }: SyncedDevice) => expect(isInConflict).toBe(false);
        bringInStep(first === 0 ? devices : devices.toReversed(), { decide });
        const clips = devices[0]!.state.workingSnapshot.clips.filter(({ id }) => id !== over.id);
        const places = clips.map((each) => [each.startBeat, each.lengthBeats] as const);
        expect(places.sort(([one], [other]) => one - other)).toEqual(left);
      }
    });
  },
);

it("leaves the notes of a piece that others have cut off at their beats when an import with another meter over it is undone", () => {
  const song = testSnapshot({ clips: [{ ...verse, ravoscript: "N: C4 @2:2 → 1" }] });
  const { devices } = connectDevices([openTestStore(), openTestStore()], song);
  const [here, there] = devices as [SyncedDevice, SyncedDevice];
  const clip = { id: testId(9), trackId: verse.trackId, name: "March", startBeat: 12, lengthBeats: 4 };
  const room = buildClearSpanOps(song.clips, clip, { tempo: 120, normalize: String, createClipId: () => testId(300) });
  const retimed = planMeterChangeOps(song, "3/4");
  here.edit([...retimed, ...room.map(withoutGuardVersion), { type: "clip.create", clip }], "latest");
  there.edit([{ type: "clip.split", clipId: verse.id, splitBeat: 11, createdClipId: testId(10) }], "latest");
  // The import goes out first, so the split made in 4/4 has to be fitted onto notes already
  // written for 3/4.
  bringInStep([here]);
  bringInStep(devices);
  here.takeBack("undo");
  const { clips, project } = here.state.workingSnapshot;
  expect(project.timeSignature).toBe("4/4");
  // The note lies 5 beats into the clip: bar 2, beat 2 in 4/4, but bar 2, beat 3 in 3/4. The piece
  // that was cut off came about during the import's meter, so the undo has to turn its text back
  // as well as the first clip's.
  expect(clips.map(({ ravoscript }) => ravoscript)).toEqual(["N: C4 @2:2 → 1", "N: C4 @2:2 → 1"]);
});

it("takes all of an import back but its meter when another person has brought another one", () => {
  const found = { ...verse, ravoscript: "N: C4 @2:2 → 1" };
  const { devices } = connectDevices([openTestStore(), openTestStore()], testSnapshot({ clips: [found] }));
  const [here, there] = devices as [SyncedDevice, SyncedDevice];
  const march = { id: testId(9), trackId: verse.trackId, name: "March", startBeat: 40, ravoscript: "N: C4 @2:1 → 1" };
  // Replaces the notes after the change of meter, so the undo has to restore the text from before
  // both steps.
  const written: ProjectOperation = { type: "clip.content.replace", clipId: verse.id, ravoscript: "N: D4 @2:3 → 1" };
  const retimed = planMeterChangeOps(here.state.workingSnapshot, "3/4");
  here.edit([...retimed, written, { type: "clip.create", clip: { ...march, lengthBeats: 8 } }], "latest");
  bringInStep(devices);
  there.edit(planMeterChangeOps(there.state.workingSnapshot, "5/4"), "latest");
  bringInStep(devices);
  expect(here.takeBack("undo")).toBe(1);
  const { clips, project } = here.state.workingSnapshot;
  expect(project.timeSignature).toBe("5/4");
  // The old note comes back at its beat, not with its old text: 5 beats in are bar 2, beat 2 in
  // the 4/4 it was written for and bar 2, beat 1 in the 5/4 that stays. The single entry also
  // shows that the imported clip is gone.
  expect(clips.map(({ ravoscript }) => ravoscript)).toEqual(["N: C4 @2:1 → 1"]);
});
