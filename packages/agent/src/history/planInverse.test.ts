/*
 * Checks how a batch of project operations is undone after other people have edited the same
 * project. Most cases run an agent's batch on a small starting project, build a guarded inverse
 * from the states before and after it, apply the others' edits on top and hand the result to
 * `planInverseOn`. The expectations then compare clips, notes, automation points, sounds or whole
 * projects with what should be left. The last test does the same with generated projects and
 * batches, where a refusal with a reason can also be a valid outcome.
 */
import {
  affectedEntityIds,
  applyProjectOperations,
  buildGuardedProjectInverse,
  type EngineProjectSnapshot,
  operationRefusal,
  type ProjectOperation,
  validateOps,
} from "@corvane/project-ops";
import { testAudioClip } from "@corvane/project-ops/testing/audioClips.ts";
import { applyWish, batchWishes, hasOverlaps, projects } from "@corvane/project-ops/testing/generatedProjects.ts";
import { testLane } from "@corvane/project-ops/testing/lane.ts";
import { testClip, testSnapshot, testTrack, uuid } from "@corvane/project-ops/testing/project.ts";
import { projectContent, soundContent } from "@corvane/project-ops/testing/projectContent.ts";
import * as fc from "fast-check";
import { describe, expect, it } from "vitest";
import { planMeterChangeOps } from "../meter/meterChangePlan.ts";
import { historyMeterOf } from "./historyMeter.ts";
import { isRevertible, planInverseOn } from "./planInverse.ts";

/**
 * These ids match the numbered fixtures: `testTrack(1)` is `bass` and `testClip(1)` is `x`. The
 * song below has neither `pad` nor `z`, so tests can create those without a clash.
 */
const [bass, lead, pad] = [uuid("a", 1), uuid("a", 2), uuid("a", 3)];
const [x, y, z] = [uuid("c", 1), uuid("c", 2), uuid("c", 3)];
const song = testSnapshot({
  tracks: [testTrack(1), testTrack(2)],
  clips: [testClip(1, { ravoscript: "N: C4 @1:4 → 1" }), testClip(2)],
});

/**
 * With no operations the very same snapshot object comes back, so a plan with nothing to do leaves
 * `live` untouched.
 */
const after = (snapshot: EngineProjectSnapshot, ...operations: readonly ProjectOperation[]) =>
  operations.length > 0 ? applyProjectOperations(snapshot, operations).snapshot : snapshot;
const updateClip = (clipId: string, patch: object): ProjectOperation => ({ type: "clip.update", clipId, patch });
const deleteClip = (clipId: string): ProjectOperation => ({ type: "clip.delete", clipId });
/**
 * The extra fields are spread last, so a test can put the clip on another track than `bass` by
 * passing its own `trackId`.
 */
const createClip = (id: string, startBeat: number, fields: object = {}): ProjectOperation => ({
  type: "clip.create",
  clip: { id, trackId: bass, startBeat, ...fields },
});

/** What becomes of the project when the agent's batch is taken back after the user's. */
function takeBack(
  agents: readonly ProjectOperation[],
  users: (edited: EngineProjectSnapshot) => ProjectOperation[],
  before = song,
) {
  // The inverse needs both sides of the agent's batch, so it is built before the others'
  // operations are applied. Built from the live project, it would count their edits as the
  // agent's.
  const result = applyProjectOperations(before, agents);
  const inverse = buildGuardedProjectInverse(before, result.snapshot, affectedEntityIds(result));
  // The others' operations are made from the edited project, since some of them, such as a meter
  // change, have to be planned from what the clips contain at that moment.
  const live = after(result.snapshot, ...users(result.snapshot));
  const plan = planInverseOn(live, inverse, { meter: historyMeterOf(before, result.snapshot) });
  // Runs in each test that uses this helper: applying the planned operations to the live project
  // must give the snapshot that the plan promises.
  expect(projectContent(after(live, ...plan.operations))).toEqual(projectContent(plan.snapshot));
  return { ...plan, live };
}

/**
 * Keyed by id, so that the order of the clips doesn't matter. The three values are name, start and
 * length in beats.
 */
const clipsOf = ({ clips }: EngineProjectSnapshot) =>
  Object.fromEntries(clips.map((clip) => [clip.id, [clip.name, clip.startBeat, clip.lengthBeats]]));

describe("taking a batch back", () => {
  it("finds a name and a place for a clip whose own are used by now", () => {
    // `x` lay on beats 0 to 4. The new clip takes 2 to 4, so `x` comes back with the two beats
    // that are left, and with a number after its name because "Clip 1" is taken.
    const { snapshot } = takeBack([deleteClip(x)], () => [createClip(z, 2, { name: "Clip 1", lengthBeats: 2 })]);
    expect(clipsOf(snapshot)).toEqual({ [x]: ["Clip 1 2", 0, 2], [y]: ["Clip 2", 4, 4], [z]: ["Clip 1", 2, 2] });
  });

  it("says when there is no place, and takes nothing back by halves", () => {
    // The new clip starts on the very beat where `x` did, so no front part is left for it. The
    // rename of `y` could be undone by itself, but without `mayLeaveRest` the whole plan throws
    // and the caller gets no operations.
    expect(() => takeBack([deleteClip(x), updateClip(y, { name: "Verse" })], () => [createClip(z, 0)])).toThrow(
      `"Clip 1" can't go back to where it was: other clips are there by now. Undo what put them there, or move them away from bar 1 of "Track 1"`,
    );
  });

  it("says from where clips have to go that lie in a part of the place only", () => {
    // `y` reaches from beat 4 to 16 before the agent cuts it to 4 to 8. The other clip starts at
    // beat 12, which in 4/4 is bar 12 / 4 + 1 = 4, and the message names that bar rather than the
    // one where `y` begins.
    const long = updateClip(y, { lengthBeats: 12 });
    const others = () => [createClip(z, 12)];
    expect(() => takeBack([updateClip(y, { lengthBeats: 4 })], others, after(song, long))).toThrow(
      'move them away from bar 4 of "Track 1"',
    );
  });

  it("leaves out what others have deleted", () => {
    const twoClips = [createClip(z, 8), createClip(uuid("c", 4), 12)];
    expect(clipsOf(takeBack(twoClips, () => [deleteClip(z)]).snapshot)).toEqual(clipsOf(song));
    // With both new clips gone there is nothing left to delete, so the list of operations is empty
    // and the snapshot is the live project.
    const both = takeBack(twoClips, () => [deleteClip(z), deleteClip(uuid("c", 4))]);
    expect(both).toMatchObject({ operations: [], snapshot: both.live });

    // Deleting the track takes `z` and the moved `x` with it. `x` isn't created again on its old
    // track, since its deletion was the others' doing; only the old name of `y` comes back.
    const onBothTracks = [
      createClip(z, 0, { trackId: lead }),
      updateClip(x, { trackId: lead, startBeat: 8 }),
      updateClip(y, { name: "Verse" }),
    ];
    const { snapshot } = takeBack(onBothTracks, () => [{ type: "track.delete", trackId: lead }]);
    expect(clipsOf(snapshot)).toEqual({ [y]: ["Clip 2", 4, 4] });

    // The lane moves a parameter of the delay. Once the delay is gone the lane has no target, and
    // `planInverseOn` doesn't count such a lane as a refusal, so the result is an empty plan and
    // not an error.
    const delay = { type: "effect.add", trackId: bass, kind: "delay" } as const;
    const lane = testLane("wet", { kind: "effectInstance", trackId: bass, effectInstanceId: "delay", param: "wet" });
    const edited = after(song, delay, { type: "automation.lane.create", lane });
    const deletion = applyProjectOperations(edited, [{ type: "automation.lane.delete", laneId: "wet" }]);
    const inverse = buildGuardedProjectInverse(edited, deletion.snapshot, affectedEntityIds(deletion));
    const withoutDelay = after(deletion.snapshot, { type: "effect.remove", trackId: bass, effectInstanceId: "delay" });
    expect(planInverseOn(withoutDelay, inverse).operations).toEqual([]);
  });

  it("overwrites what others have made of the same values, and nothing else of theirs", () => {
    const agents: ProjectOperation[] = [
      updateClip(x, { name: "Verse" }),
      createClip(z, 8),
      { type: "track.update", trackId: bass, updates: { volume: 0.2 } },
      { type: "effect.add", trackId: lead, kind: "delay" },
    ];
    // Each edit shares an entity with the agent's batch, but only some share a value. Name and
    // volume go back to what they were before the agent, while start 20, pan 1 and the reverb
    // stay. The delay goes although its `wet` was changed, because the agent had added it.
    const { snapshot } = takeBack(agents, () => [
      deleteClip(z),
      updateClip(x, { name: "Mine", startBeat: 20 }),
      { type: "track.update", trackId: bass, updates: { volume: 0.3, pan: 1 } },
      { type: "effect.add", trackId: lead, kind: "reverb" },
      { type: "effect.setParams", trackId: lead, effectInstanceId: "delay", params: { wet: 1 } },
    ]);
    expect(clipsOf(snapshot)).toEqual({ [x]: ["Clip 1", 20, 4], [y]: ["Clip 2", 4, 4] });
    expect(snapshot.tracks).toMatchObject([{ volume: 0.85, pan: 1 }, { effects: { insertOrder: ["reverb"] } }]);
  });

  it("leaves what others have turned at the same instrument", () => {
    const turn = (path: string, value: number) =>
      ({ type: "device.setParam", trackId: bass, path: `instrument.synth.${path}`, value }) as const;
    // Another parameter of the same synth. Writing back the instrument's settings as a whole would
    // lose it, so the result has to equal the song with just this turn applied.
    const theirs = turn("oscA.fineCents", 20);
    const { snapshot } = takeBack([turn("filter.cutoffHz", 500)], () => [theirs]);
    expect(soundContent(snapshot.tracks[0]!)).toEqual(soundContent(after(song, theirs).tracks[0]!));
  });

  it("brings the former instrument back as it was, and leaves one that others have chosen since", () => {
    const turn = (value: number) =>
      ({ type: "device.setParam", trackId: bass, path: "instrument.synth.filter.cutoffHz", value }) as const;
    const choose = (name: string) =>
      ({ type: "device.assign", trackId: bass, instrumentId: name, presetId: name, deviceKind: "synth" }) as const;
    const soundOf = (snapshot: EngineProjectSnapshot) => soundContent(snapshot.tracks[0]!);
    // The cutoff of 900 was set on the agent's instrument, so it goes away with it, and the former
    // sound returns without a trace of it.
    expect(soundOf(takeBack([choose("Sine Wave")], () => [turn(900)]).snapshot)).toEqual(soundOf(song));
    // The reverse case: the agent's cutoff belonged to an instrument that is no longer there, so
    // its old value must not be written into the one chosen since.
    const theirs = [choose("Square Wave"), turn(900)];
    expect(soundOf(takeBack([turn(500)], () => theirs).snapshot)).toEqual(soundOf(after(song, ...theirs)));
  });

  it("leaves the notes that others have written beside its own, also in another meter", () => {
    // `moved` is the agent's `d` two beats later, from beat 1 to beat 3 of the first bar. `mine`
    // is a new pitch that the agent never wrote.
    const [c, d, mine, moved] = ["N: C4 @1:4 → 1", "N: D4 @1:1 → 1", "N: G4 @1:2 → 1", "N: D4 @1:3 → 1"];
    const write = (...notes: string[]) => updateClip(x, { ravoscript: notes.join("\n") });
    const textOf = ({ clips }: EngineProjectSnapshot) => clips.find(({ id }) => id === x)?.ravoscript;
    expect(textOf(takeBack([write(c, d)], () => [write(c, d, mine)]).snapshot)).toBe(`${c}\n${mine}`);
    // The agent's own note goes wherever others have moved it.
    expect(textOf(takeBack([write(c, d)], () => [write(c, moved)]).snapshot)).toBe(c);
    const inThreeFour = (live: EngineProjectSnapshot) => {
      const edited = after(live, write(c, d, mine));
      return [write(c, d, mine), ...planMeterChangeOps(edited, "3/4")];
    };
    expect(textOf(takeBack([write(c, d)], inThreeFour).snapshot)).toBe(`N: C4 @2:1 → 1\n${mine}`);
  });

  // Each row lists the beats of the points before the agent's batch, after it and after the
  // others' edits, then the beats expected once it is undone. In the first row the agent added 4
  // and the others 8, so just 4 goes. In the second, 16 was moved to 18 but still counts as the
  // agent's, so 4 and 8 return in place of 12 and 18.
  it.each<[string, readonly number[][], readonly number[]]>([
    ["leaves the automation points that others have drawn beside its own", [[0], [0, 4], [0, 4, 8]], [0, 8]],
    [
      "takes along where others have moved its points",
      [
        [0, 4, 8],
        [0, 12, 16],
        [0, 12, 18],
      ],
      [0, 4, 8],
    ],
    [
      "takes along what others have put in their place",
      [
        [0, 4, 8],
        [0, 12, 16],
        [0, 5, 20, 24],
      ],
      [0, 4, 8],
    ],
  ])("%s", (_, [found, left, present], expected) => {
    const lane = testLane("volume", { kind: "track", trackId: bass, param: "volume" });
    // A replacement writes the whole lane, so the recorded inverse would drop points drawn since.
    // The value is the same throughout, which leaves the beats as the only difference.
    const draw = (...beats: number[]): ProjectOperation => {
      const points = beats.map((timeBeats) => ({ timeBeats, value: 0.5 }));
      return { type: "automation.points.replace", laneId: "volume", points };
    };
    const before = after(song, { type: "automation.lane.create", lane }, draw(...found));
    const result = applyProjectOperations(before, [draw(...left)]);
    const inverse = buildGuardedProjectInverse(before, result.snapshot, affectedEntityIds(result));
    const { snapshot } = planInverseOn(after(result.snapshot, draw(...present)), inverse);
    expect(snapshot.automationLanes?.[0]?.points.map(({ timeBeats }) => timeBeats)).toEqual(expected);
  });

  it("leaves a clip where others have moved it, and its fades as they have set them", () => {
    const clip = testAudioClip(3, {}, { trackId: pad });
    const before = testSnapshot({ tracks: [testTrack(3, { trackKind: "audio" })], clips: [clip] });
    // The audio state is written as one object, yet it has to be undone field by field: gain goes
    // from 6 back to 0, and the fade that arrived in a later write of the same object stays.
    const louder = { ...clip.audioState!, gainDb: 6 };
    const result = applyProjectOperations(before, [updateClip(clip.id, { audioState: louder })]);
    const inverse = buildGuardedProjectInverse(before, result.snapshot, affectedEntityIds(result));
    const others = updateClip(clip.id, { startBeat: 40, audioState: { ...louder, fadeInSeconds: 1 } });
    const { snapshot } = planInverseOn(after(result.snapshot, others), inverse);
    expect(snapshot.clips).toMatchObject([{ startBeat: 40, audioState: { gainDb: 0, fadeInSeconds: 1 } }]);
  });

  it("brings a clip's front back where others have moved or slipped the clip", () => {
    // Cuts one beat off the front, so the clip starts at 1 with 3 beats left. Moved to 21 since,
    // it gets that beat back in front: start 21 - 1 = 20, length 4, and not its old start 0.
    const trim = updateClip(x, { startBeat: 1, lengthBeats: 3, contentOffsetBeats: 1 });
    const { snapshot } = takeBack([trim], () => [{ type: "clip.move", clipId: x, startBeat: 21 }]);
    expect(clipsOf(snapshot)[x]).toEqual(["Clip 1", 20, 4]);

    const clip = testAudioClip(3, {}, { trackId: pad, startBeat: 8 });
    const before = testSnapshot({ tracks: [testTrack(3, { trackKind: "audio" })], clips: [clip] });
    // Sets where the clip starts and which second of the source it plays from. The second call
    // with 6 stands for others slipping the sound inside a clip that stays at beat 10.
    const show = (sourceStartSeconds: number) =>
      updateClip(clip.id, {
        startBeat: 10,
        audioState: { ...clip.audioState!, sourceStartSeconds, sourceDurationSeconds: 1 },
      });
    const result = applyProjectOperations(before, [show(5)]);
    const inverse = buildGuardedProjectInverse(before, result.snapshot, affectedEntityIds(result));
    const slipped = planInverseOn(after(result.snapshot, show(6)), inverse).snapshot;
    // The front returns two beats earlier, from 10 to 8. Two seconds fill four beats here, so that
    // is one second of sound, and the slipped start goes from 6 to 5. The slip itself survives.
    const audioState = { sourceStartSeconds: 5, sourceDurationSeconds: 2 };
    expect(slipped.clips).toMatchObject([{ startBeat: 8, lengthBeats: 4, audioState }]);
  });

  it("doesn't lay a sound under another one that others have drawn out to there, though it had changed that as well", () => {
    const [first, second] = [testAudioClip(1), testAudioClip(2)];
    const before = testSnapshot({ tracks: [testTrack(1, { trackKind: "audio" })], clips: [first, second] });
    const setSound = (changes: object) => updateClip(x, { audioState: { ...first.audioState!, ...changes } });
    // Three seconds are six beats, so `x` now covers the front of the place of `y`. `y` comes back
    // as its last two beats, 6 to 8, and `x` keeps its new length though its gain is undone.
    const longer = setSound({ gainDb: -6, sourceDurationSeconds: 3 });
    const { snapshot } = takeBack([deleteClip(y), setSound({ gainDb: -6 })], () => [longer], before);
    expect(snapshot.clips).toMatchObject([
      { id: x, startBeat: 0, lengthBeats: 6, audioState: { gainDb: 0 } },
      { id: y, startBeat: 6, lengthBeats: 2 },
    ]);
    // Five seconds are ten beats, which is past the end of `y` at beat 8. Nothing of its place is
    // free, so the plan has to fail.
    const overAll = setSound({ sourceDurationSeconds: 5 });
    expect(() => takeBack([deleteClip(y)], () => [overAll], before)).toThrow("can't go back to where it was");
  });

  it("leaves the tempo to others where a sound needs another one to get back under the next", () => {
    const [long, covered] = [testAudioClip(3, { sourceStartSeconds: 0, sourceDurationSeconds: 10 }), testAudioClip(4)];
    const clips = [long, covered].map((clip, index) => ({ ...clip, trackId: pad, startBeat: 20 * index }));
    const slow = testSnapshot({ tracks: [testTrack(3, { trackKind: "audio" })], clips });
    const setTempo = (tempo: number): ProjectOperation => ({ type: "project.update", updates: { tempo } });
    // At two beats a second the ten seconds end on beat 20, just where the next clip starts. At
    // 180 they would take 30 beats and at 150 still 25, so the two sounds overlap at both tempos.
    const before = after(slow, setTempo(180));
    const result = applyProjectOperations(before, [
      { type: "project.update", updates: { description: "Sea" } },
      deleteClip(covered.id),
    ]);
    const inverse = buildGuardedProjectInverse(before, result.snapshot, affectedEntityIds(result));
    const { snapshot } = planInverseOn(after(result.snapshot, setTempo(150)), inverse);
    // Recorded operations that pass through another tempo would end on the old one.
    // `planInverseOn` skips them when the batch itself left the tempo alone, so the 150 set by
    // others has to remain.
    expect([snapshot.project.tempo, clipsOf(snapshot)]).toEqual([150, clipsOf(after(before, setTempo(150)))]);
  });

  it("deletes a new track with all that others have put on it", () => {
    // `z` goes on `bass` and not on the new track, so its deletion by others is independent of the
    // track's removal.
    const agents: ProjectOperation[] = [{ type: "track.create", track: { id: pad, name: "Pad" } }, createClip(z, 8)];
    const volume = testLane("volume", { kind: "track", trackId: pad, param: "volume" });
    const { snapshot } = takeBack(agents, () => [
      deleteClip(z),
      createClip(uuid("c", 4), 0, { trackId: pad }),
      { type: "automation.lane.create", lane: volume },
    ]);
    expect(projectContent(snapshot)).toEqual(projectContent(song));
  });

  it("brings notes back to their beats when the meter is another by now", () => {
    const toThreeFour = (live: EngineProjectSnapshot) => planMeterChangeOps(live, "3/4");
    const textOf = ({ clips }: EngineProjectSnapshot) => clips.find(({ id }) => id === x)?.ravoscript;
    // The fourth beat is the second bar's first in 3/4.
    expect(textOf(takeBack([deleteClip(x)], toThreeFour).snapshot)).toBe("N: C4 @2:1 → 1");
    // Undoing an edit of the text needs the same conversion as bringing a deleted clip back: the
    // old text was written in 4/4 and can't be copied as it is.
    expect(textOf(takeBack([updateClip(x, { ravoscript: "" })], toThreeFour).snapshot)).toBe("N: C4 @2:1 → 1");

    const added = createClip(z, 8, { ravoscript: "N: C4 @2:1 → 1" });
    const { snapshot } = takeBack(planMeterChangeOps(song, "3/4"), () => [added]);
    expect(snapshot.project.timeSignature).toBe("4/4");
    expect(snapshot.clips.map(({ ravoscript }) => ravoscript)).toEqual(["N: C4 @1:4 → 1", "", "N: C4 @1:4 → 1"]);
  });
});

it("takes any batch back, whatever others have done since, or says why not", async () => {
  await fc.assert(
    fc.property(projects(), batchWishes(), fc.option(batchWishes()), (before, wish, othersWish) => {
      // A wish that can't be carried out on this project gives no result, and the run ends without
      // checking anything. The same goes below for batches that can't be undone.
      const edited = applyWish(before, wish);
      if (!edited) return;
      const inverse = buildGuardedProjectInverse(before, edited.snapshot, affectedEntityIds(edited));
      if (!isRevertible(inverse)) return;
      // Falls back to the same object when there is no second batch or it can't be applied. The
      // comparisons with `===` below rely on that to tell whether others have changed anything.
      const live = (othersWish && applyWish(edited.snapshot, othersWish)?.snapshot) ?? edited.snapshot;
      const meter = historyMeterOf(before, edited.snapshot);
      // Without the recorded operations, everything is planned anew.
      for (const recorded of [inverse, { ...inverse, inverseOps: [deleteClip(uuid("f", 1))] }]) {
        try {
          const { operations, snapshot } = planInverseOn(live, recorded, { meter });
          if (operations.length > 0) validateOps(operations);
          // An exact return to the old project is asked for only when nobody else has edited it
          // and no clips overlap, before or after. Otherwise names, places or lengths may rightly
          // differ.
          const isWhole = live === edited.snapshot && !hasOverlaps(before) && !hasOverlaps(live);
          if (isWhole) expect(projectContent(snapshot)).toEqual(projectContent(before));
        } catch (error) {
          // Beside a deleted track, there can be an instrument that no operation takes away again.
          const mayRefuse = live !== edited.snapshot || !inverse.supported;
          // A failed expectation from the `try` block lands here too, so anything but a refusal is
          // thrown on. A refusal passes only if others have made changes or the inverse has no
          // full set of recorded operations.
          if (!operationRefusal(error) || !mayRefuse) throw error;
        }
      }
    }),
    { numRuns: 300 },
  );
});
