import { type EngineProjectSnapshot, findClip, operationRefusal, type ProjectOperation } from "@corvane/project-ops";
import * as fc from "fast-check";
import { expect, it } from "vitest";
import { type EditWish, editWishes, makeEdit } from "../../testing/generatedEdits.ts";
import { HostedService } from "../../testing/hostedService.ts";
import { openTestStore } from "../../testing/openTestStore.ts";
import { testClip, testId, testSnapshot } from "../../testing/projects.ts";
import { SyncedDevice } from "../../testing/syncedDevice.ts";
import { hasConflictedOperations } from "../operationLog.ts";
import { seedProjectState } from "../projectSeed.ts";
import { getProjectState } from "../projectState.ts";
import { pinSnapshotRevision } from "../replay.ts";

type Step = (device: SyncedDevice, service: HostedService) => unknown;

const undo: Step = (device) => device.takeBack("undo");
const redo: Step = (device) => device.takeBack("redo");

const steps: fc.Arbitrary<Step> = fc.oneof(
  { weight: 3, arbitrary: fc.tuple(fc.boolean(), fc.nat(5)).map(([inLane, which]) => adding(inLane, which)) },
  { weight: 5, arbitrary: fc.tuple(editWishes, fc.boolean()).map(([wish, strict]) => editing(wish, strict)) },
  { weight: 3, arbitrary: fc.constantFrom(undo, undo, redo) },
  { weight: 3, arbitrary: fc.constant<Step>((device) => device.send()) },
  { weight: 3, arbitrary: fc.constant<Step>((device) => device.receive()) },
  {
    weight: 3,
    arbitrary: fc.constantFrom<Step[]>(
      (device) => unlessRefused(() => device.changeMeter("3/4")),
      (device) => unlessRefused(() => device.changeMeter("4/4")),
      (device) => device.loseAnswer(),
      (device) => device.restart(),
      (device) => device.catchUp(),
      (device) => device.catchUp(1),
      (device) => device.isInConflict && device.keepLocal(),
      (device) => device.isInConflict && discard(device),
      (device) => device.reseed(false),
      (device) => device.reseed(true),
      (_, service) => service.renumber(),
      (device) => device.takeOver(),
    ),
  },
);

const DISCARDED = Symbol();
function discard(device: SyncedDevice): typeof DISCARDED {
  device.restoreCloud();
  return DISCARDED;
}

/** The user is asked first, and told what was given up. */
function force(device: SyncedDevice): typeof DISCARDED | undefined {
  const { length } = device.givenUp;
  device.keepLocal(true);
  return device.givenUp.length > length ? DISCARDED : undefined;
}

let ids = 100;
const newId = () => testId(++ids);

/** Puts a note into a clip, or a point into a lane, that nobody else makes: it can be looked for later. */
function adding(inLane: boolean, which: number): Step {
  return (device) => {
    const { clips, automationLanes = [] } = device.state.workingSnapshot;
    const number = ++ids;
    const clip = clips[which % clips.length];
    const lane = automationLanes[which % automationLanes.length];
    const note = `N: ${PITCHES[number % PITCHES.length]} @2:1 → 1`;
    const operation: ProjectOperation | undefined = inLane
      ? lane && {
          type: "automation.points.replace",
          laneId: lane.id,
          points: [...lane.points, { timeBeats: number, value: 0 }],
        }
      : clip && { type: "clip.content.replace", clipId: clip.id, ravoscript: `${clip.ravoscript}\n${note}`.trim() };
    if (operation) unlessRefused(() => device.edit([operation], "latest"));
  };
}

/** None that the other edits write, and nowhere where those do: one could pass for what others made of the other. */
const PITCHES = ["D", "D#", "E", "F", "F#", "G", "G#", "A", "A#", "B"].flatMap((name) =>
  [0, 1, 2, 3, 4, 5, 6, 7, 8].map((octave) => name + octave),
);

const ADDED_NOTES = /^N: [ABD-G].*$/gm;

function addedWork({ clips, automationLanes = [] }: EngineProjectSnapshot): ReadonlySet<string | number> {
  const notes = clips.flatMap(
    ({ ravoscript }) => ravoscript.match(ADDED_NOTES)?.map((line) => line.split(" ")[1]!) ?? [],
  );
  // Other automation goes with the track or the effect that it moves.
  const lanes = automationLanes.filter(({ trackId }) => trackId === null);
  return new Set([...notes, ...lanes.flatMap(({ points }) => points.map(({ timeBeats }) => timeBeats))]);
}

function editing(wish: EditWish, strict: boolean): Step {
  return (device) => {
    const { workingSnapshot } = device.state;
    let operation = makeEdit(workingSnapshot, wish, newId);
    if (operation?.type === "clip.content.replace") {
      const added = findClip(workingSnapshot, operation.clipId)?.ravoscript.match(ADDED_NOTES) ?? [];
      operation = { ...operation, ravoscript: [operation.ravoscript, ...added].join("\n") };
    }
    if (operation) unlessRefused(() => device.edit([operation], strict ? undefined : "latest"));
  };
}

function unlessRefused(act: () => void): void {
  try {
    act();
  } catch (error) {
    if (!operationRefusal(error)) throw error;
  }
}

it("gives two devices the same project, and loses no edit without a word", async () => {
  const stores = [openTestStore(), openTestStore()];
  for (const { db } of stores) db.pragma("synchronous = OFF");
  const stories = fc.array(fc.tuple(fc.nat(1), steps), { minLength: 10, maxLength: 60, size: "max" });
  const decisions = fc.constantFrom("keepLocal", "restoreCloud");
  const property = fc.property(stories, decisions, (story, decision) => {
    const clips = [testClip(), testClip({ id: testId(4), name: "Other", startBeat: 8 })];
    const seed = testSnapshot({ projectId: newId(), clips });
    const service = new HostedService(seed);
    const devices = stores.map((store, index) => {
      seedProjectState(store, seed);
      return new SyncedDevice(`device ${index}`, store, service);
    });
    const added = new Set<string | number>();
    const takenAway = new Set<string | number>();
    /** What the user of a device does themselves, with what they see there. */
    const asUser = (device: SyncedDevice, act: () => unknown) => {
      const [count, before] = [device.edits.length, addedWork(device.state.workingSnapshot)];
      const discards = act() === DISCARDED;
      const after = addedWork(device.state.workingSnapshot);
      if (!discards && device.edits.length === count) return;
      for (const each of after.difference(before)) added.add(each);
      for (const each of before.difference(after)) takenAway.add(each);
    };
    const standing = (index: number) => ({
      isUndecided: hasConflictedOperations(stores[index]!, seed.projectId),
      editCount: devices[index]!.edits.length,
      seen: contentOf(pinSnapshotRevision(devices[index]!.state.workingSnapshot, 0)),
    });
    for (const [index, step] of story) {
      const before = standing(index);
      asUser(devices[index]!, () => step(devices[index]!, service));
      const after = standing(index);
      // As long as the user has to decide, only they change what they see.
      if (before.isUndecided && after.isUndecided && after.editCount === before.editCount) {
        expect(after.seen).toEqual(before.seen);
      }
      // What is stored needs no repair: it is what a replay of the waiting edits gives.
      const { workingGeneration } = devices[index]!.state;
      expect(getProjectState(stores[index]!, seed.projectId)).toMatchObject({ workingGeneration });
    }

    for (let round = 0; !devices.every(({ isInStep }) => isInStep); round += 1) {
      if (round > 100) throw new Error("The devices never come to rest");
      for (const device of devices) {
        device.receive();
        if (device.isInConflict && decision === "restoreCloud") asUser(device, () => discard(device));
        // What others have made impossible can't be kept.
        if (device.isInConflict && device.keepLocal().status === "conflict") asUser(device, () => force(device));
        device.catchUp();
        device.send();
      }
    }
    const lost = added.difference(takenAway).difference(addedWork(service.snapshot));
    expect([...lost]).toEqual([]);
    const accepted = service.events.map(({ clientOpId }) => clientOpId);
    for (const { state, edits, givenUp } of devices) {
      expect(contentOf(state.workingSnapshot)).toEqual(contentOf(service.snapshot));
      expect(contentOf(state.confirmedSnapshot)).toEqual(contentOf(service.snapshot));
      expect(edits.filter((id) => !accepted.includes(id) && !givenUp.includes(id))).toEqual([]);
    }
  });
  // The same ones each time, so that a rare fault doesn't end somebody else's tests; STORIES=2000 looks for new ones.
  const { STORIES } = process.env;
  await fc.assert(property, STORIES ? { numRuns: Number(STORIES) } : { numRuns: 150, seed: 1 });
}, 1_200_000);

/** Each device has its own time of the last change. */
function contentOf({ project, ...rest }: EngineProjectSnapshot) {
  return { ...rest, project: { ...project, updatedAt: null } };
}
