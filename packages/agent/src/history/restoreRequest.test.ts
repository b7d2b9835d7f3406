/*
 * Each scenario runs edits on immutable project snapshots, turns them into recorded history steps,
 * and asks the restore planner to take those steps back while other people's edits lie in between.
 * The helper edit applies operations and records the step; restore plans the undo or redo and
 * applies the plan through edit again, so that an undo has a step of its own which can be undone
 * in turn. Most scenarios therefore follow one path: a starting snapshot, an own edit, an edit by
 * others, then the undo of the own step. The assertions read the resulting snapshot together with
 * the planner's counts of what it restored and skipped.
 */
import {
  affectedEntityIds,
  applyProjectOperations,
  buildClearSpanOps,
  buildHistoryStepBasis,
  type ClipRecord,
  type EngineProjectSnapshot,
  type HistoryStepBasis,
  type OperationOf,
  type ProjectOperation,
  type TrackRecord,
} from "@corvane/project-ops";
import { crossfadeTo, testAsset, testAudioState } from "@corvane/project-ops/testing/audioClips.ts";
import { projectContent, soundContent } from "@corvane/project-ops/testing/projectContent.ts";
import { describe, expect, it } from "vitest";
import { historyMeterOf } from "./historyMeter.ts";
import { type HistoryDirection, planHistoryRestore } from "./planHistoryRestore.ts";
import { planRestoreRequest } from "./restoreRequest.ts";

/**
 * Builds readable ids in the shape of a UUID: id("a", 1) is aaaaaaaa-0000-4000-8000-000000000001.
 * The letter must be a hexadecimal digit for that shape to hold, and tells the kinds apart at a
 * glance: a for tracks, b for the project, c for clips, d for assets, f for lanes.
 */
const id = (letter: string, number: number) => `${letter.repeat(8)}-0000-4000-8000-${String(number).padStart(12, "0")}`;
const [bass, lead, voice] = [id("a", 1), id("a", 2), id("a", 3)];
const [x, y, z] = [id("c", 1), id("c", 2), id("c", 3)];

const track = (trackId: string, name: string, fields: object = {}): ProjectOperation => ({
  type: "track.create",
  track: { id: trackId, name, ...fields },
});
/**
 * The fields are spread last, so a scenario can override the bass track with its own trackId.
 * Without lengthBeats or audio the clip gets four beats, on which the expected places below rely.
 */
const clip = (clipId: string, startBeat: number, fields: Partial<OperationOf<"clip.create">["clip"]> = {}) =>
  ({ type: "clip.create", clip: { id: clipId, trackId: bass, startBeat, ...fields } }) as const;
const move = (clipId: string, startBeat: number) => ({ type: "clip.move", clipId, startBeat }) as const;
const updateTrack = (trackId: string, updates: OperationOf<"track.update">["updates"]) =>
  ({ type: "track.update", trackId, updates }) as const;
const updateProject = (updates: OperationOf<"project.update">["updates"]) =>
  ({ type: "project.update", updates }) as const;

/**
 * What comes out of one edit: the state to go on from, and the step to hand to undo. Chaining
 * edits through now while keeping an earlier step is how others come in between.
 */
interface Session {
  readonly now: EngineProjectSnapshot;
  readonly step: HistoryStepBasis;
}

/** Someone's edits, and the step that they make in that person's history. */
function edit(before: EngineProjectSnapshot, ...operations: ProjectOperation[]): Session {
  // The operations go in together and make a single step, however many they are. A scenario that
  // needs several steps calls edit several times.
  const result = applyProjectOperations(before, operations);
  const now = result.snapshot;
  // The step is built from the two snapshots on either side and the ids that the operations
  // touched, so it holds states to return to rather than inverse operations. The meter is handed
  // over as well, because note positions are written in bars and beats and mean nothing without
  // it.
  return { now, step: buildHistoryStepBasis(before, now, affectedEntityIds(result), historyMeterOf(before, now)) };
}

/**
 * Several bases stand for the steps of one gesture, passed in the order in which they were made.
 * The plan is computed against the live snapshot, which may have moved on since the last of them.
 */
function restore(direction: HistoryDirection, live: EngineProjectSnapshot, ...bases: HistoryStepBasis[]) {
  const plan = planRestoreRequest({ bases, direction }, live);
  // A plan without operations isn't applied: now is then the live snapshot itself and step stays
  // undefined. That is why scenarios that undo an undo write step! and rely on the first undo
  // having changed something.
  const now = plan.ops.length > 0 ? edit(live, ...plan.ops) : undefined;
  return { ...plan, now: now?.now ?? live, step: now?.step };
}
const undo = (live: EngineProjectSnapshot, ...bases: HistoryStepBasis[]) => restore("undo", live, ...bases);

/**
 * Start and length by clip id, so that a comparison doesn't depend on the order of the clips. It
 * leaves out the track, which scenarios check separately where a clip may have changed it.
 */
const places = ({ clips }: EngineProjectSnapshot) =>
  Object.fromEntries(clips.map(({ id: clipId, startBeat, lengthBeats }) => [clipId, [startBeat, lengthBeats]]));
/**
 * The cast hides that the clip may be absent. Scenarios in which it should be gone compare the
 * result with undefined instead of reading a field of it.
 */
const clipIn = ({ clips }: EngineProjectSnapshot, clipId: string) =>
  clips.find((one) => one.id === clipId) as ClipRecord;
const trackIn = ({ tracks }: EngineProjectSnapshot, trackId: string) =>
  tracks.find((one) => one.id === trackId) as TrackRecord;

/**
 * At 120 beats per minute a second lasts two beats, which the audio scenarios count on: two
 * seconds of sound fill 4 beats here, and 2 × 180 / 60 = 6 beats once the tempo is 180.
 */
const empty: EngineProjectSnapshot = {
  projectId: id("b", 1),
  revision: 0,
  project: { id: id("b", 1), name: "Song", revision: 0, tempo: 120, timeSignature: "4/4" },
  tracks: [],
  clips: [],
};
/**
 * The common starting point: x covers beats 0 to 4 and y beats 4 to 8 on the bass track, with no
 * gap between them, while the lead track is empty. Because they touch, a clip that grows or moves
 * by any amount meets its neighbour.
 */
const song = edit(empty, track(bass, "Bass"), track(lead, "Lead"), clip(x, 0), clip(y, 4)).now;

describe("undo", () => {
  it("takes back what nobody has changed since", () => {
    // Volume and pan are restored separately, hence a count of 2 for a single operation. The
    // expected 0.85 and 0 are the values that the track had before without anyone having set them.
    const { now, step } = edit(song, updateTrack(bass, { volume: 0.5, pan: 1 }));
    expect(undo(now, step)).toMatchObject({ restored: 2, skipped: 0, now: { tracks: [{ volume: 0.85, pan: 0 }, {}] } });
    // Someone else has set the volume since, so only the pan still has the value that the step
    // left. The volume keeps 0.6 and is counted as skipped, without holding back the pan.
    const later = edit(now, updateTrack(bass, { volume: 0.6 })).now;
    expect(undo(later, step)).toMatchObject({
      restored: 1,
      skipped: 1,
      now: { tracks: [{ volume: 0.6, pan: 0 }, {}] },
    });
    // A request without steps is valid and plans nothing, rather than failing.
    expect(planRestoreRequest({ bases: [], direction: "undo" }, now)).toMatchObject({ ops: [], restored: 0 });
  });

  it("brings all clips of a track back that a faster tempo has laid over one another", () => {
    // The lengths are written straight into the snapshot, so that x covers 0 to 12 and y covers 4
    // to 10. When both are recreated, x has to end where y begins: it comes back with 4 beats, and
    // y keeps its 6.
    const { now, step } = edit(
      { ...song, clips: song.clips.map((one) => ({ ...one, lengthBeats: one.id === x ? 12 : 6 })) },
      { type: "track.delete", trackId: bass },
    );
    expect(places(undo(now, step).now)).toEqual({ [x]: [0, 4], [y]: [4, 6] });
  });

  it("leaves a new clip that someone has moved", () => {
    // Undoing the creation would delete z, but its place is no longer the one that the step left.
    // The deletion is dropped and counted, so that the other person's move isn't lost with the
    // clip.
    const { now, step } = edit(song, clip(z, 8));
    expect(undo(edit(now, move(z, 12)).now, step)).toMatchObject({ ops: [], skipped: 1 });
  });

  it("takes new recordings away, too, whose crossfade another tempo has ended", () => {
    // The first recording fades into the next at beat 4, where the second one begins. Both are
    // created in one step, so the undo has to remove both.
    const before = edit(song, track(voice, "Voice", { trackKind: "audio" })).now;
    const [first, next] = [testAudioState(crossfadeTo(4)), testAudioState()];
    const { now, step } = edit(
      before,
      clip(z, 0, { trackId: voice, asset: testAsset, audioState: first }),
      clip(id("c", 4), 4, { trackId: voice, asset: testAsset, audioState: next }),
    );
    // Makes sure that the crossfade was really stored. Without it the tempo change would have
    // nothing to end, and the rest would pass without testing anything.
    expect(clipIn(now, z).audioState).toEqual(first);
    // At 90 beats per minute the sounds fill fewer beats, so the first no longer reaches the
    // second. What changes in the clips through this is a consequence of the tempo and must not
    // count as someone's work on them.
    const later = edit(now, updateProject({ tempo: 90 })).now;
    expect(places(undo(later, step).now)).toEqual(places(before));
  });

  it("brings deleted tracks back in their order, with their mixer, clips and lanes", () => {
    // The lane has no id here, as it is added where the lane is created.
    const lane = { trackId: lead, target: { kind: "track", trackId: lead, param: "pan" } as const, points: [] };
    const before = edit(
      song,
      updateTrack(lead, { volume: 0.7 }),
      { type: "automation.lane.create", lane: { id: "pan", ...lane } },
      clip(z, 0, { trackId: lead }),
    ).now;
    // Lead is deleted before bass, against their order in the project. The undo must not simply go
    // through the deletions in this or the reverse order, but create the tracks by the places they
    // had.
    const { now, step } = edit(
      before,
      { type: "track.delete", trackId: lead },
      { type: "track.delete", trackId: bass },
    );
    const restored = undo(now, step);
    // Tracks come first, since clips and lanes need theirs to exist. The volume follows in an
    // update of its own after the creation.
    expect(restored.ops.slice(0, 3)).toMatchObject([
      { type: "track.create", track: { id: bass } },
      { type: "track.create", track: { id: lead } },
      { type: "track.update", trackId: lead, updates: { volume: 0.7 } },
    ]);
    expect(restored).toMatchObject({ skipped: 0, now: { automationLanes: [{ id: "pan" }] } });
    expect(places(restored.now)).toEqual(places(before));

    // Differs from the deleted Lead only in case, which is enough to take the name. The returning
    // tracks are placed one after the other: with only this track standing, bass goes in at 0 and
    // Lead at 1, which gives Bass, Lead 2, lead. The direct call of planHistoryRestore below
    // doesn't ask for numbered names, so there the track stays away and takes what belongs to it
    // along.
    const taken = edit(now, track(voice, "lead")).now;
    const numbered = undo(taken, step);
    expect(numbered.skipped).toBe(0);
    expect(numbered.now.tracks.map(({ name }) => name)).toEqual(["Bass", "Lead 2", "lead"]);
    expect(places(numbered.now)).toEqual(places(before));
    // The track, its clip and its lane.
    expect(planHistoryRestore(step, "undo", taken).skipped).toBe(3);
  });

  // Both rows shift the numbers above the deleted track, one up and one down. Its recorded number
  // would then put it in the wrong place, and only its former neighbours tell where it belongs.
  it.each<[string, ProjectOperation, readonly string[]]>([
    [
      "copied",
      {
        type: "track.duplicate",
        sourceTrackId: bass,
        newTrackId: id("a", 9),
        clipIds: { [x]: id("c", 8), [y]: id("c", 9) },
      },
      ["Bass", "Bass 2", "Lead", "Voice", "Last"],
    ],
    ["deleted", { type: "track.delete", trackId: bass }, ["Lead", "Voice", "Last"]],
  ])("brings a deleted track back between its neighbours when others have %s one above them", (_, theirs, order) => {
    // The order is Bass, Lead, Voice, Last, so Voice has number 2 and Last stands right below it.
    const before = edit(song, track(voice, "Voice"), track(id("a", 8), "Last")).now;
    const { now, step } = edit(before, { type: "track.delete", trackId: voice });
    // After the copy, Lead is number 2 and Last number 3; after the deletion, Last is number 1.
    // Voice is put right above Last both times, at 3 and at 1, where its old number 2 would have
    // put it above Lead or below Last.
    const undone = undo(edit(now, theirs).now, step);
    expect(undone.now.tracks.map(({ name }) => name)).toEqual(order);
    expect(undone.skipped).toBe(0);
  });

  it("gives an agent's new track the instrument back that it played by default", () => {
    // The track was created without naming an instrument. Undoing the assignment therefore can't
    // just clear the fields, but has to write out what the track had been playing.
    const { now, step } = edit(song, {
      type: "device.assign",
      trackId: bass,
      presetId: "Violin",
      deviceKind: "sampler",
    });
    expect(trackIn(undo(now, step).now, bass)).toMatchObject({ presetId: "Sine Wave", deviceKind: "synth" });
  });

  // Each row leaves out part of what identifies an instrument. The undo is expected to fill in the
  // kind, and the preset where only an instrument is named, so that the track plays what it did
  // and isn't left with Cello's values in the gaps.
  it.each([
    [{ presetId: "Violin" }, "Violin", "sampler"],
    [{ instrumentId: "Tr808" }, "Tr808", "drums"],
    [{ instrumentId: "Tr808", presetId: "Tr808:default" }, "Tr808:default", "drums"],
  ])("gives a track its instrument back of which the record says only %o", (stored, presetId, deviceKind) => {
    // Removes all three fields before the row's own are added. An empty field would be something
    // else than a missing one, and a leftover would hide what the row is about.
    const { instrumentId: _instrument, presetId: _preset, deviceKind: _kind, ...plain } = trackIn(song, bass);
    const old = { ...song, tracks: [{ ...plain, ...stored }, trackIn(song, lead)] };
    const cello = { instrumentId: "Cello", presetId: "Cello:default", deviceKind: "sampler" } as const;
    const { now, step } = edit(old, { type: "device.assign", trackId: bass, ...cello });
    expect(trackIn(undo(now, step).now, bass)).toMatchObject({ presetId, deviceKind });
  });
});

describe("clips that come back", () => {
  // Shared by the scenarios that need both bass clips gone in a single step. It is only read, as
  // later edits return new snapshots.
  const deleted = edit(song, { type: "clip.delete", clipId: x }, { type: "clip.delete", clipId: y });

  it("take the room and the names that others have left", () => {
    // z covers beats 1 to 3, inside the old place of x. So x comes back with the one beat before
    // z, which counts as restored and also as skipped for what it lost. It was called Clip, a name
    // that z has now, and gets the next free number.
    const { now } = edit(deleted.now, clip(z, 1, { lengthBeats: 2, name: "Clip" }));
    const restored = undo(now, deleted.step);
    expect(restored).toMatchObject({ restored: 2, skipped: 1 });
    expect(places(restored.now)).toEqual({ [z]: [1, 2], [x]: [0, 1], [y]: [4, 4] });
    expect(clipIn(restored.now, x).name).toBe("Clip 3");
  });

  it("get a new track below their own where others have taken all of their place", () => {
    const target = { kind: "track", trackId: bass, param: "volume" } as const;
    const lane = { id: id("f", 1), trackId: bass, target, points: [{ timeBeats: 0, value: -12 }] };
    // The volume and the armed state are set to tell apart what the new track takes over: the
    // sound of the original, but not its readiness to record.
    const sound = updateTrack(bass, { volume: 0.5, recordArmed: true });
    const own = edit(song, sound, { type: "automation.lane.create", lane }).now;
    const { now, step } = edit(own, { type: "clip.delete", clipId: x }, { type: "clip.delete", clipId: y });
    // z covers exactly beats 0 to 4, so nothing of x's place is left. Shortening can't help here
    // as it did above, and a second track is made below the first.
    const taken = edit(now, clip(z, 0)).now;
    const restored = undo(taken, step);
    expect(restored).toMatchObject({ restored: 2, skipped: 0, onNewTrack: true });
    expect(places(restored.now)).toEqual({ [z]: [0, 4], [x]: [0, 4], [y]: [4, 4] });
    const { trackId } = clipIn(restored.now, x);
    expect(restored.now.tracks.map(({ name }) => name)).toEqual(["Bass", "Bass 2", "Lead"]);
    expect(trackIn(restored.now, trackId)).toMatchObject({ name: "Bass 2", volume: 0.5, recordArmed: false });
    // The copied lane has to point at the new track twice, as its owner and within its target. A
    // target still naming the old track would automate the wrong one.
    const copied = { trackId, target: { ...target, trackId }, points: lane.points };
    expect(restored.now.automationLanes).toMatchObject([lane, copied]);
    // Undoing the undo must take away the track and the lane that it made, although no step of the
    // user's had created them, and a third round must bring them back.
    const redone = undo(restored.now, restored.step!);
    expect(projectContent(redone.now)).toEqual(projectContent(taken));
    expect(projectContent(undo(redone.now, redone.step!).now)).toEqual(projectContent(restored.now));
  });

  it("go on where rounding has moved the end of a split recording", () => {
    // The numbers are uneven on purpose: 1.256 seconds of sound with the window ending just at its
    // end, at 137 beats per minute, so that the clip ends at about beat 8. Converting between
    // seconds and beats then leaves small differences after a split.
    const asset = { assetId: id("d", 1), contentHash: "0".repeat(64), byteLength: 9, durationSeconds: 1.256 };
    const window = { sourceStartSeconds: 0.3449369186301702, sourceDurationSeconds: 0.9110630813698298 };
    const fades = { fadeInSeconds: 0, fadeOutSeconds: 0 };
    const audioState = { version: 1, ...window, ...fades, gainDb: 0, reversed: false } as const;
    const start = edit(
      empty,
      updateProject({ tempo: 137 }),
      track(voice, "Voice", { trackKind: "audio" }),
      clip(x, 5.9197392975388885, { trackId: voice, asset, audioState }),
    ).now;
    const split = edit(start, { type: "clip.split", clipId: x, splitBeat: 7, createdClipId: z });
    // Fading the tail and undoing that rewrites its window, which can come out a tiny bit
    // different. The split must still recognise the tail as the one it made; an exact comparison
    // would take the difference for someone's change and skip it.
    const faded = { ...clipIn(split.now, z).audioState!, fadeOutSeconds: 0.2 };
    const { now, step } = edit(split.now, { type: "clip.update", clipId: z, patch: { audioState: faded } });
    const undone = undo(undo(now, step).now, split.step);
    expect(undone.skipped).toBe(0);
    expect(projectContent(undone.now)).toEqual(projectContent(start));
  });

  it.each([
    ["notes", { lengthBeats: 8 }, { lengthBeats: 7 }],
    [
      "sound",
      { trackId: voice, asset: testAsset, audioState: testAudioState() },
      { audioState: testAudioState({ sourceDurationSeconds: 1.75 }) },
    ],
  ])(
    "stay away where a clip whose end they were plays their %s again, and ends elsewhere since",
    (_, fields, patch) => {
      // z covers 8 to 16 in the first row, and the second row has a recording of 4 beats from the
      // same place.
      const start = edit(song, track(voice, "Voice", { trackKind: "audio" }), clip(z, 8, fields)).now;
      const part = { type: "clip.split", clipId: z, splitBeat: 10, createdClipId: id("c", 4) } as const;
      // The tail is cut off at beat 10 and moved to 11 within the same step. Undoing it makes z
      // whole again and removes the tail.
      const moved = edit(start, part, move(id("c", 4), 11));
      const back = undo(moved.now, moved.step);
      // z is now shorter, ending at 15 or at 11.5, but still plays music from behind beat 10.
      // Redoing the split would play that part twice or drop the new ending, so nothing is done.
      const shorter = edit(back.now, { type: "clip.update", clipId: z, patch }).now;
      expect(undo(shorter, back.step!)).toMatchObject({ ops: [], restored: 0 });
    },
  );

  it("have what was written in their clip since, are as loud, and fade out where it ends", () => {
    // In 4/4 the third bar begins 8 beats into a clip. z begins at 8 and is split at 16, so the
    // note sits right on the cut and sounds only in the second part.
    const [note, later] = ["N: C4 @3:1 → 1", "N: D4 @3:1 → 1"];
    const sound = { trackId: voice, asset: testAsset, audioState: testAudioState() };
    const [copy, sung, part, sungPart] = [id("c", 4), id("c", 5), id("c", 6), id("c", 7)];
    const notes = { lengthBeats: 12, ravoscript: note };
    // The copy holds the same notes as z but isn't split. It is there to show that text written
    // into z since doesn't reach a clip that only looks alike.
    const clips = [clip(z, 8, notes), clip(copy, 40, notes), clip(sung, 0, sound)];
    const start = edit(song, track(voice, "Voice", { trackKind: "audio" }), ...clips).now;
    const cut = edit(
      start,
      { type: "clip.split", clipId: z, splitBeat: 16, createdClipId: part },
      { type: "clip.split", clipId: sung, splitBeat: 2, createdClipId: sungPart },
      move(part, 18),
      move(sungPart, 12),
    );
    const back = undo(cut.now, cut.step);
    // A fade-out belongs to the end of the sound. When the split is redone, the louder gain must
    // reach both parts, but the fade only the one that now holds the end.
    const louder = testAudioState({ gainDb: 6, fadeOutSeconds: 0.5 });
    const changed = edit(
      back.now,
      { type: "clip.update", clipId: z, patch: { ravoscript: later } },
      { type: "clip.update", clipId: sung, patch: { audioState: louder } },
    ).now;
    const again = undo(changed, back.step!);
    expect(places(again.now)).toEqual(places(cut.now));
    // Both parts carry the whole text, each showing its own stretch of it, so the new note must be
    // in both.
    expect([z, part, copy].map((clipId) => clipIn(again.now, clipId).ravoscript)).toEqual([later, later, note]);
    const sounds = [sung, sungPart].map((clipId) => clipIn(again.now, clipId).audioState);
    expect(sounds).toMatchObject([
      { gainDb: 6, fadeOutSeconds: 0 },
      { gainDb: 6, fadeOutSeconds: 0.5 },
    ]);
    expect(projectContent(undo(again.now, again.step!).now)).toEqual(projectContent(changed));
  });

  it("have what was written in their own track's clip since, also where another track had played the same", () => {
    const [note, later, third] = ["N: C4 @3:1 → 1", "N: D4 @3:1 → 1", "N: E4 @3:1 → 1"];
    const [doubled, part, doubledPart] = [id("c", 4), id("c", 5), id("c", 6)];
    const notes = { lengthBeats: 12, ravoscript: note };
    // Both clips have the same place, length and notes and differ only in their track. Matching a
    // part to its clip by content alone could pick the wrong one.
    const start = edit(song, clip(z, 8, notes), clip(doubled, 8, { ...notes, trackId: lead })).now;
    const cut = edit(
      start,
      { type: "clip.split", clipId: z, splitBeat: 16, createdClipId: part },
      { type: "clip.split", clipId: doubled, splitBeat: 16, createdClipId: doubledPart },
      // Behind where the whole clips end.
      move(part, 32),
      move(doubledPart, 32),
    );
    const back = undo(cut.now, cut.step);
    const write = (clipId: string, ravoscript: string) =>
      ({ type: "clip.update", clipId, patch: { ravoscript } }) as const;
    // Each whole clip gets a different note, so that a mix-up between the tracks would show in the
    // text of the parts.
    const again = undo(edit(back.now, write(z, later), write(doubled, third)).now, back.step!).now;
    expect([z, part].map((clipId) => clipIn(again, clipId).ravoscript)).toEqual([later, later]);
    expect([doubled, doubledPart].map((clipId) => clipIn(again, clipId).ravoscript)).toEqual([third, third]);
  });

  it("come where their clip was moved to since, unless it still plays them there, or they were elsewhere", () => {
    const [part, copy, copyPart] = [id("c", 4), id("c", 5), id("c", 6)];
    const [sung, sungPart, outro, outroPart] = [id("c", 7), id("c", 8), id("c", 9), id("c", 10)];
    const split = (clipId: string, splitBeat: number, createdClipId: string) =>
      ({ type: "clip.split", clipId, splitBeat, createdClipId }) as const;
    // Four cases side by side: z will be moved to another track, the copy not at all, the
    // recording along its own track, and the outro away from a part that had been placed far off.
    const start = edit(
      song,
      track(voice, "Voice", { trackKind: "audio" }),
      clip(z, 8, { lengthBeats: 8 }),
      clip(copy, 24, { lengthBeats: 8 }),
      clip(sung, 0, { trackId: voice, asset: testAsset, audioState: testAudioState() }),
      clip(outro, 0, { trackId: lead, lengthBeats: 8, ravoscript: "N: C4 @1:1 → 1" }),
    ).now;
    const cuts = [split(z, 12, part), split(copy, 28, copyPart), split(sung, 2, sungPart), split(outro, 4, outroPart)];
    // One part ends up a beat behind its cut and still belongs with its clip. The other goes to
    // beat 80, far from the outro, and is to be treated as standing for itself.
    const cut = edit(start, ...cuts, move(part, 13), move(outroPart, 80));
    const back = undo(cut.now, cut.step);
    // z goes from 8 to 40, which is 32 beats. Its part was at 13 and is expected at 13 + 32 = 45,
    // on the lead track too. The recording's part goes from 2 to 22 with it, while the part at 80
    // doesn't follow the outro.
    const moved = edit(back.now, { ...move(z, 40), trackId: lead }, move(sung, 20), move(outro, 16)).now;
    const again = undo(moved, back.step!);
    const others = {
      [copyPart]: [28, 4],
      [sung]: [20, 2],
      [sungPart]: [22, 2],
      [outro]: [16, 4],
      [outroPart]: [80, 4],
    };
    expect(places(again.now)).toMatchObject({ ...others, [z]: [40, 4], [part]: [45, 4] });
    expect(clipIn(again.now, part).trackId).toBe(lead);
    expect(projectContent(undo(again.now, again.step!).now)).toEqual(projectContent(moved));
    // z has been moved as before but also ends a beat earlier, and it still plays what the part
    // would. So z keeps its 7 beats and the part stays away, while the other three splits are
    // redone regardless.
    const shorter = edit(moved, { type: "clip.resize", clipId: z, lengthBeats: 7 }).now;
    const played = places(undo(shorter, back.step!).now);
    expect(played).toMatchObject({ ...others, [z]: [40, 7] });
    expect(played).not.toHaveProperty(part);
  });

  it("stay away where another part plays them, which was cut off their clip since", () => {
    const [part, later] = [id("c", 4), id("c", 5)];
    const start = edit(song, clip(z, 8, { lengthBeats: 16 })).now;
    const split = (splitBeat: number, createdClipId: string) =>
      ({ type: "clip.split", clipId: z, splitBeat, createdClipId }) as const;
    const cut = edit(start, split(16, part), move(part, 18));
    const back = undo(cut.now, cut.step);
    // z is cut again at 12, and the piece from there, moved to 13, holds the music of the part
    // that would return. Bringing that back would let it sound twice.
    const cutSince = edit(back.now, split(12, later), move(later, 13)).now;
    expect(undo(cutSince, back.step!)).toMatchObject({ ops: [], restored: 0 });
    // What nothing plays any more does come back.
    const trimmed = edit(back.now, { type: "clip.resize", clipId: z, lengthBeats: 4 }).now;
    // Here z ends at beat 12 and no other clip holds the music from 16 on, so the part returns
    // with its full 8 beats and z stays as short as it was made.
    expect(places(undo(trimmed, back.step!).now)).toMatchObject({ [z]: [8, 4], [part]: [18, 8] });
    // So does what a copy plays as well, which begins in its place.
    const copied = edit(back.now, { type: "clip.duplicate", sourceClipId: z, newClipId: later, startBeat: 24 }).now;
    // The part would cover 18 to 26, but the copy begins at 24. It comes back with the 6 beats
    // before that, and a copy playing the same music elsewhere is no reason to keep it away.
    expect(places(undo(copied, back.step!).now)).toMatchObject({ [z]: [8, 8], [part]: [18, 6], [later]: [24, 16] });
  });

  it("come all but those that would lie over the clip that plays them: copies hold the same music", () => {
    const [copy, part, second, third] = [id("c", 4), id("c", 5), id("c", 6), id("c", 7)];
    const split = (clipId: string, splitBeat: number, createdClipId: string) =>
      ({ type: "clip.split", clipId, splitBeat, createdClipId }) as const;
    const repeat = (newClipId: string, startBeat: number) =>
      ({ type: "clip.duplicate", sourceClipId: part, newClipId, startBeat }) as const;
    const start = edit(song, clip(z, 8, { lengthBeats: 8 }), clip(copy, 40, { lengthBeats: 8 })).now;
    // Redoes a split after the whole clip was given a new end. The names of the results are left
    // out so that each case only states its places.
    const backAfterNewEnd = (shortened: string, ...operations: ProjectOperation[]) => {
      const cut = edit(start, ...operations);
      const back = undo(cut.now, cut.step);
      const shorter = edit(back.now, { type: "clip.resize", clipId: shortened, lengthBeats: 7 }).now;
      return places(undo(shorter, back.step!).now);
    };
    const bothCut = [split(z, 12, part), split(copy, 44, second), move(part, 13), move(second, 45)];
    // The copy now covers 40 to 47, and its second part would begin at 45, over the very clip that
    // plays it. The other pair has the same music but no such conflict, so it is split as before.
    expect(backAfterNewEnd(copy, ...bothCut)).toEqual({
      ...places(song),
      [z]: [8, 4],
      [part]: [13, 4],
      [copy]: [40, 7],
    });
    // The part that begins at 12 would lie over z, which reaches 15. The repeats at 16 and 20 are
    // free of it and return, although they were made from the part that stays away.
    const repeated = backAfterNewEnd(z, split(z, 12, part), repeat(second, 16), repeat(third, 20));
    const repeats = { [second]: [16, 4], [third]: [20, 4] };
    expect(repeated).toEqual({ ...places(song), [z]: [8, 7], [copy]: [40, 8], ...repeats });
  });

  describe("where a faster tempo had laid them over their neighbour", () => {
    const asset = { assetId: id("d", 1), contentHash: "0".repeat(64), byteLength: 9, durationSeconds: 10 };
    const state = { version: 1, sourceStartSeconds: 0, sourceDurationSeconds: 2, gainDb: 0, reversed: false } as const;
    const sound = { trackId: voice, asset, audioState: { ...state, fadeInSeconds: 0, fadeOutSeconds: 0 } };
    // The clips touch when they are placed. At 180 the two seconds take 6 beats instead of 4, so x
    // covers 0 to 6 and y covers 4 to 10: an overlap that no one made by moving a clip.
    const start = edit(
      empty,
      track(voice, "Voice", { trackKind: "audio" }),
      clip(x, 0, sound),
      clip(y, 4, sound),
      updateProject({ tempo: 180 }),
    ).now;

    const short = { ...state, fadeInSeconds: 0, fadeOutSeconds: 0, sourceDurationSeconds: 1 };
    // Ten seconds fill 20 beats at first and 30 at the faster tempo. The shorter clip, placed at
    // 20, then lies entirely within the longer one.
    const long = { ...sound, audioState: { ...sound.audioState, sourceDurationSeconds: 10 } };
    const covered = edit(
      empty,
      track(voice, "Voice", { trackKind: "audio" }),
      clip(x, 0, long),
      clip(y, 20, sound),
      updateProject({ tempo: 180 }),
    ).now;

    it.each<[string, EngineProjectSnapshot, ProjectOperation]>([
      ["deleted", start, { type: "clip.delete", clipId: x }],
      ["deleted under a longer one", covered, { type: "clip.delete", clipId: y }],
      ["moved away from under it", covered, move(y, 40)],
      ["trimmed", start, { type: "clip.update", clipId: x, patch: { audioState: short } }],
      ["split", start, { type: "clip.split", clipId: x, splitBeat: 3, createdClipId: z }],
      ["deleted with their track", covered, { type: "track.delete", trackId: voice }],
    ])("lie there again after they were %s", (_, before, operation) => {
      // The overlap was there before the step, so returning to it is no conflict: the clips must
      // not be shortened or sent to another track as they would be for someone else's clip. Going
      // round twice more shows that redoing keeps it as well.
      const { now, step } = edit(before, operation);
      const undone = undo(now, step);
      expect(undone.skipped).toBe(0);
      expect(projectContent(undone.now)).toEqual(projectContent(before));
      const redone = undo(undone.now, undone.step!);
      expect(projectContent(redone.now)).toEqual(projectContent(now));
      expect(projectContent(undo(redone.now, redone.step!).now)).toEqual(projectContent(before));
    });

    it.each<[string, ProjectOperation]>([
      ["deleted", { type: "clip.delete", clipId: y }],
      ["trimmed", { type: "clip.update", clipId: x, patch: { audioState: short } }],
      ["moved", move(y, 40)],
    ])("are whole again when they were %s before the tempo changed", (_, operation) => {
      // The step is recorded while the tempo is taken away and undone when it is 180 again.
      // Lengths measured during the step no longer hold then, and both clips must come back with
      // the 6 beats that their sound now takes.
      const slow = edit(start, updateProject({ tempo: null })).now;
      const { now, step } = edit(slow, operation);
      const undone = undo(edit(now, updateProject({ tempo: 180 })).now, step);
      expect(projectContent(undone.now)).toEqual(projectContent(start));
      expect(undone.placesTaken).toBeFalsy();
    });

    it("are whole again when what was placed on the longer one is undone", () => {
      // With y moved to 12, the long clip covers 0 to 30 and y covers 12 to 18, inside it.
      const over = { ...covered, clips: covered.clips.map((one) => (one.id === y ? { ...one, startBeat: 12 } : one)) };
      const place = { trackId: voice, startBeat: 24, lengthBeats: 3 };
      const options = { tempo: 180, normalize: String, createClipId: () => crypto.randomUUID() };
      const take = clip(z, 24, { ...sound, audioState: short });
      // Clearing beats 24 to 27 for the take also settles the older overlap. The long clip is left
      // in three pieces, 0 to 12, 18 to 24 and 27 to 30, and the undo has to join them and let it
      // lie under y again.
      const { now, step } = edit(over, ...buildClearSpanOps(over.clips, place, options), take);
      expect(Object.values(places(now)).sort(([one = 0], [other = 0]) => one - other)).toEqual([
        [0, 12],
        [12, 6],
        [18, 6],
        [24, 3],
        [27, 3],
      ]);
      expect(projectContent(undo(now, step).now)).toEqual(projectContent(over));
    });

    it("come back on a new track when another begins on the same beat by now", () => {
      const { now, step } = edit(start, { type: "clip.delete", clipId: y });
      // z begins at 4, just where y did, and covers all of its place. Two clips can't begin
      // together on a track here, so y goes to a new one, which has to be an audio track to hold
      // it.
      const undone = undo(edit(now, { type: "clip.delete", clipId: x }, clip(z, 4, long)).now, step);
      expect(undone).toMatchObject({ restored: 1, skipped: 0, onNewTrack: true });
      expect(trackIn(undone.now, clipIn(undone.now, y).trackId)).toMatchObject({ name: "Voice 2", trackKind: "audio" });
    });

    it("come back there without the piece of them that was left", () => {
      const { now, step } = edit(
        start,
        { type: "clip.split", clipId: x, splitBeat: 5, createdClipId: z },
        { type: "clip.delete", clipId: x },
      );
      // Made in a snapshot without other clips and then put in by hand, so that adding it doesn't
      // cut the ones that the scenario is about.
      const theirs = clipIn(edit({ ...now, clips: [] }, clip(id("c", 9), 0, long)).now, id("c", 9));
      const undone = undo({ ...now, clips: [...now.clips, theirs] }, step);
      // The split had left z at 5 to 6 as the rest of x. With x whole again on another track, that
      // rest must be gone, or its beat would play twice.
      expect(places(undone.now)).toEqual({ [theirs.id]: [0, 30], [x]: [0, 6], [y]: [4, 6] });
    });

    it("stay whole rather than lose an end that would begin with the next one", () => {
      // The tail would begin at 4, the same beat as y. Undoing the split works, but redoing it
      // would put two clips on one beat, so it is refused and x keeps its end.
      const { now, step } = edit(start, { type: "clip.split", clipId: x, splitBeat: 4, createdClipId: z });
      const undone = undo(now, step);
      expect(places(undone.now)).toEqual(places(start));
      expect(undo(undone.now, undone.step!)).toMatchObject({ ops: [], skipped: 2 });
    });

    it("come back shorter where others have drawn a clip out to there that was changed with them", () => {
      const slow = edit(start, updateProject({ tempo: 120 })).now;
      const quieter = { ...state, fadeInSeconds: 0, fadeOutSeconds: 0, gainDb: -6 };
      const update = (audioState: object) =>
        ({ type: "clip.update", clipId: x, patch: { audioState } }) as ProjectOperation;
      const { now, step } = edit(slow, { type: "clip.delete", clipId: y }, update(quieter));
      // At 120 the three seconds make x reach beat 6, into the old place of y. The step changed x
      // as well, but this length isn't the step's, so y gives way and returns with beats 6 to 8.
      const undone = undo(edit(now, update({ ...quieter, sourceDurationSeconds: 3 })).now, step);
      expect(undone).toMatchObject({ skipped: 1, placesTaken: true });
      expect(places(undone.now)).toEqual({ [x]: [0, 6], [y]: [6, 2] });
    });

    it("come back on a new track where others have put something over all of their place", () => {
      const { now, step } = edit(start, { type: "clip.delete", clipId: y });
      const theirs = (startBeat: number) => edit(now, clip(z, startBeat, sound)).now;
      // Here y fits between the end of x at 6 and the other clip at 8, losing some at both ends.
      // That is preferred to a new track as long as anything of its place is free.
      expect(places(undo(theirs(8), step).now)).toEqual({ [x]: [0, 6], [z]: [8, 6], [y]: [6, 2] });
      const gone = edit(now, { type: "clip.delete", clipId: x }, clip(z, 0, long)).now;
      const undone = undo(gone, step);
      expect(places(undone.now)).toEqual({ [z]: [0, 30], [y]: [4, 6] });
      expect(undone).toMatchObject({ restored: 1, skipped: 0, onNewTrack: true });
      const both = edit(start, { type: "clip.delete", clipId: x }, { type: "clip.delete", clipId: y });
      const inPlaceOfOne = edit(both.now, clip(z, 0, sound)).now;
      // y begins at 6 instead of 4 and keeps its end at 10. The length comes from converting
      // seconds, so it is compared only approximately.
      expect(places(undo(inPlaceOfOne, both.step).now)).toEqual({
        [z]: [0, 6],
        [x]: [0, 6],
        [y]: [6, expect.closeTo(4)],
      });
    });
  });
});

describe("clips that others change as well", () => {
  const asset = { assetId: id("d", 1), contentHash: "0".repeat(64), byteLength: 9, durationSeconds: 100 };
  // The window begins at second 9 of a long asset, so there is sound on both sides of it to trim
  // back to or slip into.
  const state = { version: 1, sourceStartSeconds: 9, sourceDurationSeconds: 4, gainDb: 0, reversed: false } as const;
  const setSound = (fields: object): ProjectOperation => ({
    type: "clip.update",
    clipId: z,
    patch: { audioState: { ...state, fadeInSeconds: 0, fadeOutSeconds: 0, ...fields } },
  });
  const start = edit(song, track(voice, "Voice", { trackKind: "audio" }), clip(z, 0, { trackId: voice, asset })).now;
  const before = edit(start, setSound({})).now;
  const resize = { type: "clip.resize", clipId: y, lengthBeats: 3 } as const;
  // Takes a beat off the front of y: the start moves later, the length shrinks and the content
  // offset grows by the same beat, which keeps the notes where they sound.
  const trimFront = (startBeat: number): ProjectOperation => {
    return { type: "clip.update", clipId: y, patch: { startBeat, lengthBeats: 3, contentOffsetBeats: 1 } };
  };
  // Sets place and window at once. At 120, beginning 2 beats later goes with a source start 1
  // second later, as in show(2, 10, 3), which cuts the front off the original 4 seconds from 9.
  const show = (startBeat: number, sourceStartSeconds: number, sourceDurationSeconds: number, reversed = false) => {
    const audioState = {
      ...state,
      fadeInSeconds: 0,
      fadeOutSeconds: 0,
      sourceStartSeconds,
      sourceDurationSeconds,
      reversed,
    };
    return { type: "clip.update", clipId: z, patch: { startBeat, audioState } } as const;
  };

  // The last column is the result that the others' change would have had without the own one. For
  // the third row from the end: the front second is trimmed off and others slip the window to 30,
  // so giving that second back means 4 seconds from 29.
  it.each<[string, ProjectOperation, ProjectOperation, ProjectOperation]>([
    ["moved, and are shorter by now", move(y, 20), resize, resize],
    ["shortened, and are elsewhere by now", resize, move(y, 20), move(y, 20)],
    ["moved, and are louder by now", move(z, 20), setSound({ gainDb: 6 }), setSound({ gainDb: 6 })],
    [
      "made louder, and fade in by now",
      setSound({ gainDb: 6 }),
      setSound({ gainDb: 6, fadeInSeconds: 1 }),
      setSound({ fadeInSeconds: 1 }),
    ],
    ["moved, and begin later by now", move(y, 20), trimFront(21), trimFront(5)],
    ["trimmed at the front, and play another part by now", show(2, 10, 3), show(2, 30, 3), show(0, 29, 4)],
    ["trimmed at the front, and end earlier by now", show(2, 10, 3), show(2, 10, 1), show(0, 9, 2)],
    [
      "trimmed at the front, and are turned around elsewhere by now",
      show(2, 10, 3),
      show(22, 10, 3, true),
      show(20, 9, 4, true),
    ],
  ])("are taken back to where they were %s", (_, mine, theirs, onlyTheirs) => {
    const own = edit(before, mine);
    const both = edit(own.now, theirs);
    const undone = undo(both.now, own.step);
    expect(undone).toMatchObject({ restored: 1, skipped: 0 });
    const contentOf = ({ now }: Pick<Session, "now">) => projectContent(now).clips;
    expect(contentOf(undone)).toEqual(contentOf(edit(before, onlyTheirs)));
    // The redo uses the first step again and not the step of the undo, and has to arrive at the
    // state with both changes.
    expect(contentOf(restore("redo", undone.now, own.step))).toEqual(contentOf(both));
  });

  it("stay where others have changed the same, or leave them no sound", () => {
    // Both cases want the trimmed second back. In the first, others have trimmed the same edge
    // further; in the second, the window begins at 0 and there is no sound before it to give back.
    const trimmed = edit(before, show(2, 10, 3));
    expect(undo(edit(trimmed.now, show(4, 11, 2)).now, trimmed.step)).toMatchObject({ ops: [], skipped: 1 });
    expect(undo(edit(trimmed.now, show(2, 0, 3)).now, trimmed.step)).toMatchObject({ ops: [], skipped: 1 });
    // Moved, slipped back and drawn out.
    const slipped = edit(before, show(0, 10, 4));
    expect(undo(edit(slipped.now, show(20, 9, 6)).now, slipped.step)).toMatchObject({ ops: [], skipped: 1 });
  });
});

describe("moved clips", () => {
  it("swap their places again", () => {
    // x is parked at 40, since y has to leave 4 first. The step only knows where both clips began
    // and ended, so the undo has to handle the exchange without a free place.
    const { now, step } = edit(song, move(x, 40), move(y, 0), move(x, 4));
    const restored = undo(now, step);
    expect(restored).toMatchObject({ restored: 2, skipped: 0 });
    expect(places(restored.now)).toEqual(places(song));
  });

  it("stay where they are when others stand in their old place, and so does who wants theirs", () => {
    // z takes the old place of x, so x must stay at 4. That in turn keeps y from returning there,
    // although nobody has touched y.
    const { now, step } = edit(song, move(y, 8), move(x, 4));
    const restored = undo(edit(now, clip(z, 0)).now, step);
    expect(restored).toMatchObject({ ops: [], restored: 0, skipped: 2 });
  });

  it("can still be renamed while a faster tempo lays them over one another", () => {
    const overlapping = { ...song, clips: song.clips.map((one) => ({ ...one, lengthBeats: 6 })) };
    // Only the name was changed, so the existing overlap of x with y must not be checked or
    // repaired on the way back.
    const { now, step } = edit(overlapping, { type: "clip.update", clipId: x, patch: { name: "Verse" } });
    expect(clipIn(undo(now, step).now, x).name).toBe("Clip");
  });

  it("leave a new track before it goes", () => {
    // The clip has to move back to the bass track before the new one is deleted, or it would be
    // deleted with it. The redo needs the opposite order: the track first, then the clip.
    const { now, step } = edit(song, track(voice, "Voice"), { type: "clip.transfer", clipId: x, trackId: voice });
    const undone = undo(now, step);
    expect([undone.now.tracks.length, clipIn(undone.now, x).trackId]).toEqual([2, bass]);
    const redone = restore("redo", undone.now, step);
    expect(clipIn(redone.now, x).trackId).toBe(voice);
  });
});

describe("the steps of one gesture", () => {
  const resize = (clipId: string, lengthBeats: number) => ({ type: "clip.resize", clipId, lengthBeats }) as const;

  it("are taken back only as far as nobody else came between them", () => {
    const first = edit(song, resize(y, 3));
    // Someone moves y between the two resizes. The gesture went from 4 beats to 3 and then to 2,
    // but only the last step is taken back, and the other person's place at 12 stays.
    const last = edit(edit(first.now, move(y, 12)).now, resize(y, 2));
    expect(places(undo(last.now, first.step, last.step).now)).toEqual({ [x]: [0, 4], [y]: [12, 3] });

    // Without anyone between them the steps are one change, and y returns to its first place and
    // length.
    const alone = edit(first.now, move(y, 12));
    expect(places(undo(alone.now, first.step, alone.step).now)).toEqual(places(song));
  });

  it("take a track back to its first place although others were added before it", () => {
    const first = edit(song, { type: "track.reorder", trackId: bass, toIndex: 1 });
    // The new track at the top shifts the numbers that the first step had recorded. The result has
    // to be the first place, above the lead track, and not a number counted from the shifted ones.
    const theirs = edit(first.now, track(voice, "Voice", { orderIndex: 0 }));
    const last = edit(theirs.now, { type: "track.reorder", trackId: bass, toIndex: 1 });
    const { tracks } = undo(last.now, first.step, last.step).now;
    expect(tracks.map(({ name }) => name)).toEqual(["Bass", "Lead", "Voice"]);
  });

  it.each<[string, ProjectOperation]>([
    ["resized", resize(z, 2)],
    ["split", { type: "clip.split", clipId: z, splitBeat: 10, createdClipId: id("c", 9) }],
  ])("keep a new clip that someone else has %s", (_, operation) => {
    // The second step comes after the other person's change and contains it in its starting state.
    // Joined naively, the gesture would read as creating z and moving it, and the undo would
    // delete it with their work.
    const first = edit(song, clip(z, 8));
    const last = edit(edit(first.now, operation).now, move(z, 20));
    expect(undo(last.now, first.step, last.step)).toMatchObject({ ops: [], skipped: 1 });
  });

  it("give an instrument that others have chosen between them nothing of the former one", () => {
    const before = edit(song, {
      type: "device.setParam",
      trackId: bass,
      path: "instrument.synth.filter.q",
      value: 3,
    }).now;
    // The old patch is recorded as what the first step removed. By the time that the track is
    // restored it plays another instrument, for which that patch was not made, so it must not be
    // put back with it.
    const first = edit(before, { type: "device.clearPatch", trackId: bass });
    const violin = { type: "device.assign", trackId: bass, presetId: "Violin", deviceKind: "sampler" } as const;
    const last = edit(edit(first.now, violin).now, { type: "track.delete", trackId: bass });
    const restored = trackIn(undo(last.now, first.step, last.step).now, bass);
    expect(restored).toMatchObject({ presetId: "Violin" });
    expect(restored.instrumentSource).not.toHaveProperty("synthPatch");
  });

  it("leave the effects and the automation that others have added", () => {
    const effect = (kind: "delay" | "eq" | "chorus" | "reverb") =>
      ({ type: "effect.add", trackId: bass, kind }) as const;
    const reorder = (...effectInstanceIds: string[]) =>
      ({ type: "effect.reorder", trackId: bass, effectInstanceIds }) as const;
    const orderIn = ({ now }: Pick<Session, "now">) => trackIn(now, bass).effects?.insertOrder;

    const delay = edit(song, effect("delay"));
    // The own steps add the delay and later order it behind an equalizer that someone else added.
    // Taking back both removes the delay and must not treat the equalizer as part of the gesture.
    const ordered = edit(edit(delay.now, effect("eq")).now, reorder("eq", "delay"));
    expect(orderIn(undo(ordered.now, delay.step, ordered.step))).toEqual(["eq"]);

    const two = edit(song, effect("chorus"), effect("delay")).now;
    const reordered = edit(two, reorder("delay", "chorus"));
    // Addressed by slot, and at this moment slot 0 is the delay. After the undo slot 0 is the
    // chorus, so the lane has to be tied to the effect itself to stay with the delay.
    const lane = {
      id: "wet",
      trackId: bass,
      target: { kind: "effect", trackId: bass, slot: 0, param: "wet" },
    } as const;
    const drawn = edit(reordered.now, { type: "automation.lane.create", lane: { ...lane, points: [] } });
    const reverb = edit(drawn.now, effect("reverb"));
    const undone = undo(reverb.now, reordered.step, reverb.step);
    expect(orderIn(undone)).toEqual(["chorus", "delay"]);
    expect(undone.now.automationLanes).toMatchObject([{ id: "wet", target: { effectInstanceId: "delay" } }]);
  });
});

describe("a new track", () => {
  // Shared by the scenarios below: one step that makes a track with a clip on it. Deleting the
  // track again would also delete whatever others have put there.
  const { now, step } = edit(song, track(voice, "Voice"), clip(z, 0, { trackId: voice }));

  it.each<[string, ProjectOperation]>([
    ["added a clip", clip(id("c", 9), 8, { trackId: voice })],
    ["changed its clip", { type: "clip.update", clipId: z, patch: { ravoscript: "N: C4 @1:1 → 1" } }],
    [
      "automated it",
      {
        type: "automation.lane.create",
        lane: { id: "pan", trackId: voice, target: { kind: "track", trackId: voice, param: "pan" }, points: [] },
      },
    ],
  ])("stays when someone else has %s", (_, operation) => {
    const later = edit(now, operation).now;
    const restored = undo(later, step);
    expect(restored.skipped).toBeGreaterThan(0);
    expect(trackIn(restored.now, voice)).toBeDefined();
    // Applies to the row that writes notes. It makes sure that the track isn't merely kept while
    // its clip is emptied.
    if (operation.type === "clip.update") expect(clipIn(restored.now, z).ravoscript).not.toBe("");
  });

  it.each<[string, ProjectOperation[]]>([
    ["added a clip", []],
    [
      "added a clip and an effect",
      [{ type: "effect.add", trackId: voice, kind: "reverb", effectInstanceId: "reverb" }],
    ],
  ])("keeps the automation that came with it when someone else has %s", (_, effects) => {
    const target = { kind: "track", trackId: voice, param: "volume" } as const;
    const lane = { id: id("f", 1), trackId: voice, target, points: [{ timeBeats: 0, value: -12 }] };
    const made = edit(song, track(voice, "Voice"), clip(z, 0, { trackId: voice }), {
      type: "automation.lane.create",
      lane,
    });
    // The other person's clip keeps the track alive. The own clip z still goes, but the lane
    // shapes how the track sounds and so has to stay with it.
    const later = edit(made.now, clip(id("c", 9), 8, { trackId: voice }), ...effects).now;
    const undone = undo(later, made.step);
    expect(clipIn(undone.now, z)).toBeUndefined();
    expect(undone.now.automationLanes).toMatchObject([lane]);
    expect(projectContent(undo(undone.now, undone.step!).now)).toEqual(projectContent(later));
    // The contrast: when nobody else has touched the track, the lane goes with it. The list may be
    // missing or empty then, and both will do.
    expect(undo(made.now, made.step).now.automationLanes ?? []).toEqual([]);
  });

  it("goes after it was muted and unmuted, or made room for another", () => {
    const muted = edit(now, updateTrack(voice, { muted: true }));
    // The track has its old values again but has been written twice since the step. Comparing
    // contents rather than versions lets it still count as untouched.
    const unmuted = undo(muted.now, muted.step).now;
    expect(undo(unmuted, step).now.tracks).toHaveLength(2);
    const first = track(id("a", 9), "First", { orderIndex: 0 });
    // The other track is inserted above and changes only the number of this one. That is no work
    // on it, so Bass, Lead and First remain.
    expect(undo(edit(now, first).now, step).now.tracks).toHaveLength(3);
    expect(undo(edit(unmuted, first).now, step).now.tracks).toHaveLength(3);
  });
});

describe("an instrument that others turn at as well", () => {
  const turn = (path: string, value: number) =>
    ({ type: "device.setParam", trackId: bass, path: `instrument.${path}`, value }) as const;
  const patch = (synthPatch: object) => ({ type: "device.applyPatch", trackId: bass, patch: { synthPatch } }) as const;
  const route = (source: string, depth: number) => patch({ modMatrix: [{ source, target: "filterCutoff", depth }] });
  const withoutRoute = patch({ modMatrix: [{ source: "env2", target: "filterCutoff", remove: true }] });
  const asset = { assetId: id("d", 1), contentHash: "0".repeat(64), byteLength: 9, durationSeconds: 10 };
  const pads = (...notes: number[]) =>
    updateTrack(bass, {
      instrumentSource: { drumPads: Object.fromEntries(notes.map((note) => [note, { asset, label: "Kick" }])) },
    });
  const synth = { presetId: "Saw Wave", deviceKind: "synth" } as const;
  // Compares the sound as it plays rather than the stored fields, so that a default written out is
  // no difference.
  const soundIn = ({ now }: Pick<Session, "now">) => soundContent(trackIn(now, bass));

  it.each<[string, object, ProjectOperation, ProjectOperation, ProjectOperation]>([
    [
      "a knob of its oscillator",
      synth,
      turn("synth.oscA.fineCents", 10),
      turn("synth.oscA.level", 0.3),
      turn("synth.oscA.level", 0.3),
    ],
    ["a modulation", synth, route("lfo1", 0.5), route("env2", 0.3), route("env2", 0.3)],
    ["a modulation that goes", synth, withoutRoute, route("lfo1", 0.5), route("lfo1", 0.5)],
    [
      "a sampler's knob",
      { presetId: "Violin", deviceKind: "sampler" },
      turn("sampler.attack", 0.1),
      turn("sampler.release", 0.2),
      turn("sampler.release", 0.2),
    ],
    ["a pad's sample", { presetId: "Tr808:default", deviceKind: "drums" }, pads(36), pads(36, 38), pads(38)],
  ])("undoes and redoes %s alone", (_, device, mine, theirs, onlyTheirs) => {
    const start = edit(song, { type: "device.assign", trackId: bass, ...device }).now;
    const own = edit(start, mine);
    const both = edit(own.now, theirs);
    // The two changes touch different parts of one instrument. In the row with pads, for example,
    // others have written 36 and 38, and undoing the own 36 has to leave 38 alone.
    const undone = undo(both.now, own.step);
    expect(undone).toMatchObject({ restored: 1, skipped: 0 });
    expect(soundIn(undone)).toEqual(soundIn(edit(start, onlyTheirs)));
    const redone = restore("redo", undone.now, own.step);
    expect(soundIn(redone)).toEqual(soundIn(both));
  });

  it("says so when they have turned one of its own knobs", () => {
    // The two knobs are judged one by one: the cutoff goes back, while the q that others have set
    // to 3 stays and is reported.
    const own = edit(song, turn("synth.filter.q", 2), turn("synth.filter.cutoffHz", 500));
    const undone = undo(edit(own.now, turn("synth.filter.q", 3)).now, own.step);
    expect(undone).toMatchObject({ restored: 1, skipped: 1 });
    expect(soundIn(undone)).toEqual(soundIn(edit(song, turn("synth.filter.q", 3))));
  });

  it("comes back after a knob of the next one was only touched, which rounding has moved", () => {
    const shaped = edit(song, turn("synth.amp.envelope.attackMs", 40)).now;
    const square = { type: "device.assign", trackId: bass, presetId: "Square Wave", deviceKind: "synth" } as const;
    const chosen = edit(shaped, square, turn("synth.amp.envelope.attackMs", 4));
    // This differs from 4 only in the last digits that a number can hold. After the touch is
    // undone, what is left of that must not pass for someone's change and keep the former
    // instrument from coming back.
    const touched = edit(chosen.now, turn("synth.amp.envelope.attackMs", 3.9999999999999996));
    const undone = undo(undo(touched.now, touched.step).now, chosen.step);
    expect(undone.skipped).toBe(0);
    expect(soundIn(undone)).toEqual(soundIn({ now: shaped }));
  });

  it("keeps an instrument with what they have made of it, and gives another none of its sound", () => {
    const square = { type: "device.assign", trackId: bass, presetId: "Square Wave", deviceKind: "synth" } as const;
    const chosen = edit(song, square);
    // The turned knob is work on the chosen instrument. Changing back to the former one would lose
    // it, so the whole choice stays.
    const turned = edit(chosen.now, turn("synth.filter.q", 3));
    expect(undo(turned.now, chosen.step)).toMatchObject({ ops: [], skipped: 1 });

    const shaped = edit(song, turn("synth.filter.q", 3)).now;
    const cleared = edit(shaped, { type: "device.clearPatch", trackId: bass });
    // Undoing the clearing would put a q of 3 back, but that belonged to the instrument before.
    // The track plays another by now, and the step does nothing.
    expect(undo(edit(cleared.now, square).now, cleared.step)).toMatchObject({ ops: [], skipped: 1 });
  });
});

describe("effects", () => {
  const added = edit(song, { type: "effect.add", trackId: bass, kind: "delay", params: { wet: 0.4 } });

  it("come back switched on", () => {
    const undone = undo(added.now, added.step).now;
    // Compares the whole record, not only the presence of the delay, so its wet value and its
    // being switched on must both return.
    const redone = restore("redo", undone, added.step).now;
    expect(trackIn(redone, bass).effects).toEqual(trackIn(added.now, bass).effects);
  });

  it("go and come back beside those that others have added", () => {
    const later = edit(added.now, { type: "effect.add", trackId: bass, kind: "eq", index: 0 }).now;
    const undone = undo(later, added.step);
    expect(trackIn(undone.now, bass).effects?.insertOrder).toEqual(["eq"]);
    const redone = restore("redo", undone.now, added.step).now;
    // The step knows the delay only as first in an empty chain, so on the way back it goes before
    // the equalizer, although that had been inserted ahead of it.
    expect(trackIn(redone, bass).effects).toMatchObject({ insertOrder: ["delay", "eq"], delay: { enabled: true } });
  });

  it.each<[string, ProjectOperation, string[]]>([
    [
      "comes back behind the one behind which it was",
      { type: "effect.remove", trackId: bass, effectInstanceId: "reverb" },
      ["eq", "delay", "reverb"],
    ],
    [
      "comes back before the one before which it was",
      { type: "effect.remove", trackId: bass, effectInstanceId: "delay" },
      ["eq", "delay", "reverb"],
    ],
    [
      "goes back to its place among the others",
      { type: "effect.reorder", trackId: bass, effectInstanceIds: ["reverb", "delay"] },
      ["eq", "delay", "reverb"],
    ],
  ])("%s when others have put another one first since", (_, change, order) => {
    // Every row begins with the delay followed by the reverb. The equalizer that is added later
    // shifts both by one, so places must be found from the neighbours, not from an index.
    const both = edit(added.now, { type: "effect.add", trackId: bass, kind: "reverb" }).now;
    const changed = edit(both, change);
    const later = edit(changed.now, { type: "effect.add", trackId: bass, kind: "eq", index: 0 }).now;
    const undone = undo(later, changed.step);
    expect(undone.skipped).toBe(0);
    expect(trackIn(undone.now, bass).effects?.insertOrder).toEqual(order);
  });

  it("stay in the order that others have given them since", () => {
    const all = edit(
      added.now,
      { type: "effect.add", trackId: bass, kind: "reverb" },
      { type: "effect.add", trackId: bass, kind: "chorus" },
    ).now;
    const order = (...effectInstanceIds: string[]) =>
      ({ type: "effect.reorder", trackId: bass, effectInstanceIds }) as const;
    const changed = edit(all, order("reverb", "delay", "chorus"));
    // Mine is reverb, delay, chorus, and theirs is chorus, delay, reverb. No effect came or went
    // and the common ones stand differently, so the chain's order counts as changed since and is
    // left alone.
    const later = edit(changed.now, order("chorus", "delay", "reverb")).now;
    expect(undo(later, changed.step)).toMatchObject({ ops: [], skipped: 1 });
  });

  it("stay while someone else automates them", () => {
    const target = { kind: "effectInstance", trackId: bass, effectInstanceId: "delay", param: "wet" } as const;
    const lane = { id: "wet", trackId: bass, target, points: [] };
    // Removing the delay would leave the lane without its target. The new name is there as well,
    // to show that an unrelated change of the track makes no difference.
    const later = edit(added.now, { type: "automation.lane.create", lane }, updateTrack(bass, { name: "Sub" })).now;
    expect(undo(later, added.step)).toMatchObject({ ops: [], skipped: 1 });
  });
});

describe("automation", () => {
  it("of an effect comes back although the effect has moved", () => {
    const target = { kind: "effectInstance", trackId: bass, effectInstanceId: "delay", param: "wet", slot: 0 } as const;
    const before = edit(
      song,
      { type: "effect.add", trackId: bass, kind: "delay" },
      { type: "automation.lane.create", lane: { id: "wet", trackId: bass, target, points: [] } },
    ).now;
    const { now, step } = edit(before, { type: "automation.lane.delete", laneId: "wet" });
    // The equalizer pushes the delay from slot 0 to slot 1. The lane names both the effect and the
    // old slot, and the effect has to decide.
    const moved = edit(now, { type: "effect.add", trackId: bass, kind: "eq", index: 0 }).now;
    expect(undo(moved, step)).toMatchObject({ skipped: 0, now: { automationLanes: [{ id: "wet" }] } });
  });

  it("that no longer fits its track is skipped, and nothing else", () => {
    const target = { kind: "instrument", trackId: bass, param: "filter.cutoffHz" } as const;
    const before = edit(
      song,
      { type: "device.assign", trackId: bass, presetId: "Saw Wave", deviceKind: "synth" },
      { type: "automation.lane.create", lane: { id: "cutoff", trackId: bass, target, points: [] } },
    ).now;
    const deletion = { type: "automation.lane.delete", laneId: "cutoff" } as const;
    const { now, step } = edit(before, deletion, updateTrack(bass, { name: "Sub" }));
    const sampler = { type: "device.assign", trackId: bass, presetId: "Violin", deviceKind: "sampler" } as const;
    // The lane controls a filter of the synth that the sampler doesn't offer. It alone is dropped,
    // and the name from the same step still goes back.
    const restored = undo(edit(now, sampler).now, step);
    expect(restored).toMatchObject({ restored: 1, skipped: 1 });
    expect(trackIn(restored.now, bass).name).toBe("Bass");
  });
});

describe("a change of the time signature", () => {
  // The same moment, 4 beats after the beginning, in two meters: in 4/4 it is the first beat of
  // bar 2, in 3/4 one beat further, 3 + 1 = 4. A right conversion changes the text and not the
  // sound.
  const [atBar2, atBar2InThree] = ["N: C4 @2:1 → 1", "N: C4 @2:2 → 1"];
  const notes = (clipId: string, ravoscript: string) =>
    ({ type: "clip.update", clipId, patch: { ravoscript } }) as const;
  const before = edit(song, notes(x, atBar2)).now;
  const change = edit(before, updateProject({ timeSignature: "3/4" }), notes(x, atBar2InThree));

  it("is undone with the notes as they were written, and everyone else's in place", () => {
    const later = edit(change.now, notes(y, atBar2InThree)).now;
    const restored = undo(later, change.step);
    expect(restored).toMatchObject({ textMeter: "4/4", finalMeter: "4/4", now: { project: { timeSignature: "4/4" } } });
    expect([x, y].map((clipId) => clipIn(restored.now, clipId).ravoscript)).toEqual([atBar2, atBar2]);
    // The step doesn't contain y, so its rewriting is added after the step's own operations. It
    // carries the version that was read, so that a later change to y can't be overwritten
    // unnoticed.
    expect(restored.ops.at(-1)).toMatchObject({ clipId: y, patch: { expectedVersion: clipIn(later, y).version } });
  });

  it("is undone with a note that others have added beside those in its place, too", () => {
    const later = edit(change.now, notes(x, `${atBar2InThree}\nN: E4 @2:3 → 1`)).now;
    // The added note lies 5 beats in: 3 + 2 in 3/4, and 4 + 1 in 4/4, which is beat 2 of the
    // second bar. The step's own line returns in its original wording.
    expect(clipIn(undo(later, change.step).now, x).ravoscript).toBe(`${atBar2}\nN: E4 @2:2 → 1`);
  });

  it("that came with an imported clip leaves the clip's notes in place when that one stays", () => {
    const imported = edit(song, updateProject({ timeSignature: "3/4" }), clip(z, 8, { ravoscript: atBar2 }));
    const renamed = edit(imported.now, { type: "clip.update", clipId: z, patch: { name: "Theirs" } }).now;
    // The rename keeps z in the project although the step created it. Its text is still what the
    // step left, but the state before the step had no such clip, so the notes are converted and
    // not left as written.
    const restored = undo(renamed, imported.step);
    // The second bar's first beat is the fourth beat.
    expect(clipIn(restored.now, z).ravoscript).toBe("N: C4 @1:4 → 1");
  });

  it("keeps older notes from being written back, but not deleted clips", () => {
    const typed = edit(before, notes(x, ""));
    const inThree = updateProject({ timeSignature: "3/4" });
    // The old text is in 4/4 and the project is in 3/4 now. Writing it into a clip that still
    // exists is refused, and this is reported apart from ordinary skips.
    expect(undo(edit(typed.now, inThree).now, typed.step)).toMatchObject({ ops: [], meterSkipped: 1 });

    const removal = edit(before, { type: "clip.delete", clipId: x });
    // A deleted clip is created anew, so there is no present text to clash with, and its notes are
    // converted to the meter that the project has now.
    const restored = undo(edit(removal.now, inThree).now, removal.step);
    expect(clipIn(restored.now, x).ravoscript).toBe(atBar2InThree);
    // Nobody knows any more in which meter the notes were written.
    const meterChange = edit(removal.now, inThree);
    expect(undo(meterChange.now, removal.step, meterChange.step)).toMatchObject({ meterSkipped: 1 });
  });
});
