import { type EngineProjectSnapshot, operationRefusal } from "@corvane/project-ops";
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

const steps: fc.Arbitrary<Step> = fc.oneof(
  { weight: 5, arbitrary: fc.tuple(editWishes, fc.boolean()).map(([wish, strict]) => editing(wish, strict)) },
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
      (device) => device.isInConflict && device.restoreCloud(),
      (device) => device.reseed(false),
      (device) => device.reseed(true),
      (_, service) => service.renumber(),
      (device) => device.takeOver(),
    ),
  },
);

let ids = 100;
const newId = () => testId(++ids);

function editing(wish: EditWish, strict: boolean): Step {
  return (device) => {
    const operation = makeEdit(device.state.workingSnapshot, wish, newId);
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
    const standing = (index: number) => ({
      isUndecided: hasConflictedOperations(stores[index]!, seed.projectId),
      editCount: devices[index]!.edits.length,
      seen: contentOf(pinSnapshotRevision(devices[index]!.state.workingSnapshot, 0)),
    });
    for (const [index, step] of story) {
      const before = standing(index);
      step(devices[index]!, service);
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
        // What others have made impossible can't be kept.
        if (device.isInConflict && device[decision]().status === "conflict") device.restoreCloud();
        device.catchUp();
        device.send();
      }
    }
    const accepted = service.events.map(({ clientOpId }) => clientOpId);
    for (const { state, edits, givenUp } of devices) {
      expect(contentOf(state.workingSnapshot)).toEqual(contentOf(service.snapshot));
      expect(contentOf(state.confirmedSnapshot)).toEqual(contentOf(service.snapshot));
      expect(edits.filter((id) => !accepted.includes(id) && !givenUp.includes(id))).toEqual([]);
    }
  });
  await fc.assert(property, { numRuns: 150 });
}, 60_000);

/** Each device has its own time of the last change. */
function contentOf({ project, ...rest }: EngineProjectSnapshot) {
  return { ...rest, project: { ...project, updatedAt: null } };
}
